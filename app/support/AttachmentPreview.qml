import QtQuick
import Korvel.Support
import Korvel.Ui

// What a ticket or a message has taken along: see describeAttachment().
Loader {
    id: root

    property var attachment: ({})
    // Narrower than a preview would like to be.
    property real maximumWidth: 220

    readonly property string kind: attachment.kind ?? ""

    visible: kind !== ""
    sourceComponent: kind === "picture" ? picture : kind === "file" ? file : kind === "text" ? address : null

    Component {
        id: picture

        Pressable {
            id: frame

            readonly property bool isThere: image.status === Image.Ready
            readonly property bool isBroken: image.status === Image.Error
            readonly property real fitting: Math.min(1, root.maximumWidth / image.implicitWidth,
                                                     180 / image.implicitHeight)

            implicitWidth: isThere ? Math.max(40, image.implicitWidth * fitting) : isBroken ? 120 : 150
            implicitHeight: isThere ? Math.max(40, image.implicitHeight * fitting) : isBroken ? 80 : 120
            interactive: isThere
            Accessible.name: isBroken ? "Load Error" : root.attachment.name
            onClicked: DialogService.show(Qt.resolvedUrl("PictureViewer.qml"),
                                          {address: root.attachment.address})

            contentItem: Item {
                Image {
                    id: image

                    anchors.fill: parent
                    asynchronous: true
                    source: root.attachment.address
                    sourceSize: Qt.size(440, 360) // else a photo takes 100 MB
                    fillMode: Image.PreserveAspectCrop
                }
                AppSpinner {
                    anchors.centerIn: parent
                    visible: image.status === Image.Loading
                }
                Column {
                    anchors.centerIn: parent
                    visible: frame.isBroken

                    AppIcon {
                        anchors.horizontalCenter: parent.horizontalCenter
                        name: "broken_image"
                        color: AppPalette.dangerInk
                    }
                    AppText {
                        text: "Load Error"
                        size: Theme.fontSmall
                        Accessible.ignored: true
                    }
                }
                Rectangle {
                    anchors.fill: parent
                    color: "transparent"
                    border.color: AppPalette.border

                    FocusRing { control: frame; radius: 0 }
                }
            }
        }
    }
    Component {
        id: file

        AppCard {
            implicitWidth: Math.min(root.maximumWidth, 260)
            interactive: true
            padding: Theme.spaceM
            Accessible.name: root.attachment.name
            Accessible.description: "Click to open text file"
            onClicked: ExternalLinks.openExternalUrl(root.attachment.address)

            Item {
                width: parent.width
                implicitHeight: texts.height

                AppIcon {
                    id: icon

                    anchors.verticalCenter: parent.verticalCenter
                    name: "description"
                    size: 24
                    color: AppPalette.accentInk
                }
                Column {
                    id: texts

                    anchors.left: icon.right
                    anchors.leftMargin: Theme.spaceS
                    anchors.right: parent.right

                    AppText {
                        width: parent.width
                        text: root.attachment.name
                        size: Theme.fontSmall
                        weight: Font.Bold
                        Accessible.ignored: true
                    }
                    AppText {
                        width: parent.width
                        text: "Click to open text file"
                        size: Theme.fontCaption
                        secondary: true
                        Accessible.ignored: true
                    }
                }
            }
        }
    }
    Component {
        id: address

        AppText {
            width: root.maximumWidth
            text: root.attachment.address
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.WrapAnywhere
        }
    }
}
