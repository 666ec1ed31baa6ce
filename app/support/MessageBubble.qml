import QtQuick
import Korvel.Support
import Korvel.Ui

// One message of a thread: the user's own at the right, the staff's at the left.
Item {
    id: root

    property var message: ({}) // see describeMessage()

    readonly property bool isStaff: message.isStaff ?? false
    readonly property color ground: isStaff ? AppPalette.raisedSurface : AppPalette.faded(AppPalette.accent, 0.15)
    readonly property real most: Math.min(320, width) - 2 * Theme.spaceM

    implicitHeight: bubble.height + Theme.spaceM
    Accessible.role: Accessible.Grouping
    Accessible.name: sender.text

    Rectangle {
        id: bubble

        anchors.right: root.isStaff ? undefined : parent.right
        width: column.width + 2 * Theme.spaceM
        height: column.height + 2 * Theme.spaceM
        radius: 12
        color: root.ground
        border.color: root.isStaff ? AppPalette.border : AppPalette.faded(AppPalette.accent, 0.3)

        Column {
            id: column

            x: Theme.spaceM
            y: Theme.spaceM
            width: Math.min(root.most, Math.max(sender.implicitWidth, text.visible ? text.implicitWidth : 0,
                                                preview.visible ? preview.implicitWidth : 0))
            spacing: Theme.spaceXs

            AppText {
                id: sender

                text: root.isStaff ? "KORVEL Support" : "You"
                size: Theme.fontCaption
                weight: Font.Bold

                Rectangle {
                    anchors.top: parent.bottom
                    width: parent.width
                    height: 2
                    color: root.isStaff ? "#E040FB" : AppPalette.accent
                }
            }
            Item { width: 1; height: 2 }
            AttachmentPreview {
                id: preview

                attachment: root.message.attachment ?? ({})
                maximumWidth: Math.min(220, root.most)
            }
            AppText {
                id: text

                width: parent.width
                visible: text !== ""
                text: root.message.text ?? ""
                wrapMode: Text.Wrap
            }
            AppText {
                anchors.right: parent.right
                visible: text !== ""
                text: root.message.time ?? ""
                size: Theme.fontCaption
                secondary: true
            }
        }
    }
}
