import QtQuick
import Korvel.Storage
import Korvel.Ui

// The page on which an S3 or FTP store is made or changed. It ends with the id of the saved profile.
AppPage {
    id: root

    property string profileId // empty: a new one
    property string protocol // of a new one
    // The page beneath opens a new store itself.
    property bool returnSavedProfile: false

    function save() {
        StorageHostFormActions.save(formState, returnSavedProfile);
    }

    title: formState.isNew ? "New " + formState.protocol + " Connection" : "Edit Storage Connection"
    hasUnsavedEntries: formState.isChanged
    actions: [
        AppButton {
            text: "Save"
            iconName: "save"
            kind: AppButton.Filled
            enabled: !formState.isTesting
            onClicked: root.save()
        }
    ]

    StorageHostFormState {
        id: formState

        onSaved: profileId => root.finished(profileId)
        onProblemsShown: {
            for (let i = 0; i < cards.count; ++i)
                cards.itemAt(i).expanded = true;
            scroll.revealFirstProblem();
        }
        Component.onCompleted: {
            if (root.profileId !== "")
                StorageHostFormActions.edit(formState, root.profileId);
            else
                protocol = root.protocol;
        }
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

                Repeater {
                    id: cards

                    model: formState.sections.length

                    SectionCard {
                        id: card

                        required property int index
                        readonly property var section: formState.sections[index] ?? {fields: []}
                        readonly property bool isLast: index > 0 && index === cards.count - 1

                        width: sections.width
                        title: section.title ?? ""

                        Column {
                            width: parent.width
                            spacing: Theme.spaceM

                            Repeater {
                                model: card.section.fields.length

                                AppTextField {
                                    required property int index
                                    readonly property var field: card.section.fields[index] ?? {}

                                    width: card.width - 2 * Theme.spaceL
                                    focus: card.index === 0 && index === 0
                                    label: field.label ?? ""
                                    placeholderText: field.hint ?? ""
                                    secret: field.isSecret ?? false
                                    inputMethodHints: field.isNumber ? Qt.ImhDigitsOnly : Qt.ImhNone
                                    text: formState.values[field.name] ?? ""
                                    errorText: formState.errors[field.name] ?? ""
                                    onEdited: formState.setValue(field.name, text)
                                }
                            }
                            AppComboBox {
                                visible: card.isLast && formState.securityModes.length > 0
                                width: parent.width
                                label: "Security Mode"
                                model: formState.securityModes
                                currentValue: formState.ftpSecurity
                                onChosen: value => formState.ftpSecurity = value
                            }
                            AppButton {
                                visible: card.isLast
                                width: parent.width
                                text: formState.isTesting ? "Testing..." : formState.testText
                                iconName: formState.testIcon
                                busy: formState.isTesting
                                onClicked: StorageHostFormActions.testConnection(formState)
                            }
                            AppButton {
                                anchors.horizontalCenter: parent.horizontalCenter
                                visible: card.isLast && formState.isTesting
                                text: Tr.text("cancel")
                                onClicked: formState.cancelTest()
                            }
                        }
                    }
                }
            }
        }
    }
}
