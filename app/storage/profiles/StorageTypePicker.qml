import QtQuick
import Korvel.Storage
import Korvel.Ui

// The first page of a new file store: of which kind it is. The form for it takes the place of this
// page.
AppPage {
    id: root

    // The page beneath wants the id of the new profile, and opens it itself.
    property bool returnSavedProfile: false

    readonly property url sftpForm: PageRegistry.file("sshClient.form")
    readonly property var kinds: StorageHostFormActions.kinds
        .filter(kind => !kind.isSftp || sftpForm.toString() !== "")

    function openForm(kind: var) {
        const form = kind.isSftp ? sftpForm : Qt.resolvedUrl("StorageHostFormPage.qml");
        const properties = kind.isSftp ? {sftpMode: true} : {protocol: kind.name};
        if (!returnSavedProfile) {
            PageStack.show(form, properties);
            return finished(undefined);
        }
        properties.returnSavedProfile = true;
        PageStack.show(form, properties, id => {
            if (id)
                finished(id);
        });
    }

    title: "Select Protocol"

    AppScrollView {
        anchors.fill: parent
        focus: true

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(1000, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceXl

                AppText {
                    width: parent.width
                    text: "What type of storage would you like to connect?"
                    size: Theme.fontTitle
                    wrapMode: Text.Wrap
                }
                Grid {
                    id: cards

                    width: parent.width
                    columns: Math.max(1, Math.ceil((width + spacing) / (240 + spacing)))
                    spacing: Theme.spaceL

                    Repeater {
                        model: root.kinds

                        AppCard {
                            id: card

                            required property int index
                            required property var modelData

                            width: (cards.width - (cards.columns - 1) * cards.spacing) / cards.columns
                            height: 150
                            interactive: true
                            focus: index === 0
                            onClicked: root.openForm(modelData)
                            Accessible.name: modelData.name
                            Accessible.description: modelData.description

                            Column {
                                anchors.fill: parent
                                spacing: Theme.spaceM

                                Row {
                                    width: parent.width
                                    spacing: Theme.spaceM

                                    EngineBadge {
                                        id: badge

                                        typeKey: card.modelData.badge
                                        framed: true
                                        frameSize: 36
                                        iconSize: 20
                                        cornerRadius: 10
                                    }
                                    AppText {
                                        anchors.verticalCenter: parent.verticalCenter
                                        width: parent.width - badge.width - parent.spacing
                                        text: card.modelData.name
                                        weight: Font.Bold
                                    }
                                }
                                AppText {
                                    width: parent.width
                                    text: card.modelData.description
                                    size: Theme.fontSmall
                                    secondary: true
                                    wrapMode: Text.Wrap
                                    maximumLineCount: 6
                                }
                            }
                        }
                    }
                }
            }
        }
    }
}
