import QtQuick
import Korvel.Ssh
import Korvel.Ui

// The page on which an SSH client, or the file store behind one, is made or changed. It ends with the
// id of what was saved.
AppPage {
    id: root

    property string clientId // of the storage profile in SFTP mode; empty: a new one
    property bool sftpMode: false
    // The page beneath opens a new client itself.
    property bool returnSavedProfile: false

    function test() { SshClientFormActions.testNetworkRoute(formState); }
    function save() { SshClientFormActions.save(formState, returnSavedProfile); }

    readonly property string kind: sftpMode ? "SFTP Connection" : "SSH Client"

    title: (clientId === "" ? "Add " : "Edit ") + kind
    hasUnsavedEntries: formState.isChanged
    actions: AppButton {
        text: "Save"
        iconName: "save"
        kind: AppButton.Filled
        busy: formState.isSaving
        enabled: !formState.isTesting
        onClicked: root.save()
    }

    SshClientFormState {
        id: formState

        sftpMode: root.sftpMode
        onSaved: clientId => root.finished(clientId)
        onProblemsShown: {
            identity.expanded = connection.expanded = true;
            scroll.revealFirstProblem();
        }
        Component.onCompleted: SshClientFormActions.edit(formState, root.clientId)
    }

    // A dialog above the page has the focus, and keys of its own.
    Shortcut {
        sequence: "Ctrl+T"
        autoRepeat: false
        enabled: root.activeFocus
        onActivated: root.test()
    }
    Shortcut {
        sequence: "Ctrl+S"
        autoRepeat: false
        enabled: root.activeFocus
        onActivated: root.save()
    }

    AppScrollView {
        id: scroll

        anchors.fill: parent
        focus: true

        FocusScope {
            width: parent.width
            implicitHeight: sections.height + 2 * Theme.spaceXl
            focus: true
            // Fields of one line leave the key to the page.
            Keys.onPressed: event => {
                if (event.key !== Qt.Key_Return && event.key !== Qt.Key_Enter)
                    return;
                event.accepted = true;
                if (!event.isAutoRepeat)
                    root.save();
            }

            Column {
                id: sections

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(650, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceL

                SectionCard {
                    id: identity

                    width: parent.width
                    title: "Session Identity"
                    iconName: "terminal"

                    AppTextField {
                        width: parent.width
                        focus: true
                        label: "Session Name"
                        placeholderText: "e.g. Production Server"
                        text: formState.name
                        errorText: formState.nameError
                        onEdited: formState.name = text
                    }
                }
                SectionCard {
                    id: connection

                    width: parent.width
                    title: root.sftpMode ? "SFTP Connection" : "SSH Connection"
                    iconName: "dns"

                    Column {
                        width: parent.width
                        spacing: Theme.spaceM

                        SshLoginBlock {
                            width: parent.width
                            login: formState.route.server
                            offersSavingKey: true
                        }
                        JumpHostBlock {
                            width: parent.width
                            form: formState.route
                            description: ""
                            offersSavingKey: true
                        }
                        ProxyBlock {
                            width: parent.width
                            form: formState.route
                            description: ""
                        }
                        AppButton {
                            width: parent.width
                            text: formState.isTesting ? "Testing..." : "Test Network Route"
                            iconName: "route"
                            busy: formState.isTesting
                            enabled: !formState.isSaving
                            onClicked: root.test()
                        }
                    }
                }
            }
        }
    }
}
