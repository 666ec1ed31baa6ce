import QtQuick
import Korvel.Storage
import Korvel.Ui

// The first page of a new file store: which protocol it speaks. The form for it takes the place of
// this page.
AppPage {
    id: root

    // The page beneath wants the id of the new profile, and opens it itself.
    property bool returnSavedProfile: false

    readonly property url sftpForm: PageRegistry.file("sshClient.form")
    readonly property var protocols: [
        {name: "Amazon S3", text: "Connect directly to your AWS S3 buckets using access keys."},
        {name: "S3 Compatible", text: "Cloudflare R2, DigitalOcean Spaces, MinIO, Wasabi, or other custom S3 endpoints."},
        {name: "SFTP", text: "Secure File Transfer Protocol. Connect over SSH with password or private key."},
        {name: "FTP / FTPS", text: "File Transfer Protocol. Supports plain FTP, implicit, or explicit FTPS modes."}
    ].filter(protocol => protocol.name !== "SFTP" || sftpForm.toString() !== "")

    function openForm(protocol: string) {
        const isSftp = protocol === "SFTP";
        const form = isSftp ? sftpForm : Qt.resolvedUrl("StorageHostFormPage.qml");
        const properties = isSftp ? {sftpMode: true} : {protocol: protocol};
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
                        model: root.protocols

                        AppCard {
                            id: card

                            required property int index
                            required property var modelData

                            width: (cards.width - (cards.columns - 1) * cards.spacing) / cards.columns
                            height: 150
                            interactive: true
                            focus: index === 0
                            onClicked: root.openForm(modelData.name)
                            Accessible.name: modelData.name
                            Accessible.description: modelData.text

                            Column {
                                anchors.fill: parent
                                spacing: Theme.spaceM

                                Row {
                                    width: parent.width
                                    spacing: Theme.spaceM

                                    EngineBadge {
                                        id: badge

                                        typeKey: card.modelData.name.includes("S3") ? "s3" : card.modelData.name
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
                                    text: card.modelData.text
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
