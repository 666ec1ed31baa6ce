import QtQuick
import QtQuick.Layouts
import Korvel.Connections
import Korvel.Ui

// The page on which a database connection is made or changed. It ends with the id of the saved
// connection.
AppPage {
    id: root

    property string profileId // empty: a new connection
    // The page beneath opens a new connection itself.
    property bool returnSavedProfile: false

    function test() {
        ConnectionFormActions.startConnectionTest(formState);
    }

    function save() {
        ConnectionFormActions.saveConnectionForm(formState, returnSavedProfile);
    }

    title: "Connection Setup"
    hasUnsavedEntries: formState.isChanged
    actions: [
        AppButton {
            text: formState.isTesting ? "Testing Connection..." : "Test Connection"
            iconName: "bolt"
            busy: formState.isTesting
            enabled: !formState.isSaving
            onClicked: root.test()
        },
        AppButton {
            text: "Save"
            iconName: "save"
            kind: AppButton.Filled
            busy: formState.isSaving
            enabled: !formState.isTesting
            onClicked: root.save()
        }
    ]

    ConnectionFormState {
        id: formState

        onSaved: profileId => root.finished(profileId)
        onProblemsShown: scroll.revealFirstProblem()
        Component.onCompleted: ConnectionFormActions.edit(formState, root.profileId)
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
                    width: parent.width
                    title: "Connection Identity"
                    iconName: "storage"
                    expanded: formState.identityExpanded
                    onExpandedChanged: formState.identityExpanded = expanded

                    RowLayout {
                        width: parent.width
                        spacing: Theme.spaceXl

                        AppComboBox {
                            Layout.fillWidth: true
                            Layout.preferredWidth: 1
                            Layout.alignment: Qt.AlignTop
                            focus: true
                            label: "Database Type"
                            model: ConnectionFormActions.engines(formState.engine)
                            currentValue: formState.engine
                            onChosen: value => formState.engine = value
                        }
                        AppTextField {
                            Layout.fillWidth: true
                            Layout.preferredWidth: 1
                            Layout.alignment: Qt.AlignTop
                            label: "Connection Name"
                            typingLimit: 30
                            text: formState.name
                            errorText: formState.errors.name ?? ""
                            onEdited: formState.name = text
                        }
                    }
                }

                SectionCard {
                    width: parent.width
                    title: formState.isSqlite ? "SQLite Setup" : "Network & Credentials"
                    iconName: formState.isSqlite ? "insert_drive_file" : "dns"
                    expanded: formState.serverExpanded
                    onExpandedChanged: formState.serverExpanded = expanded

                    Column {
                        width: parent.width

                        ServerSection {
                            visible: !formState.isSqlite
                            width: parent.width
                            form: formState
                        }
                        SqliteSection {
                            visible: formState.isSqlite
                            width: parent.width
                            form: formState
                        }
                    }
                }

                SslSection {
                    visible: !formState.isSqlite
                    width: parent.width
                    form: formState
                }

                TunnelSection {
                    visible: !formState.isSqlite
                    width: parent.width
                    form: formState
                }
            }
        }
    }
}
