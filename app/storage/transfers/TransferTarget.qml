import QtQuick
import Korvel.Storage
import Korvel.Ui

// The destination of a transfer as a link: it opens a file that has arrived, and copies any other
// path.
Pressable {
    id: root

    property string path
    property string text // as it can be shown
    property bool opensFile: false
    property real maximumWidth

    implicitHeight: label.implicitHeight
    width: Math.min(maximumWidth, implicitContentWidth)
    onClicked: TransferTargets.open(path, opensFile)
    Accessible.role: Accessible.Link
    Accessible.name: text

    contentItem: Item {
        implicitWidth: label.implicitWidth + (root.opensFile ? openIcon.width + Theme.spaceXs : 0)

        AppText {
            id: label

            width: Math.min(implicitWidth, parent.width - (root.opensFile ? openIcon.width + Theme.spaceXs : 0))
            text: root.text
            size: Theme.fontSmall
            secondary: true
            elide: Text.ElideMiddle
            font.underline: root.hovered || root.visualFocus
            Accessible.ignored: true
        }
        AppIcon {
            id: openIcon

            anchors.left: label.right
            anchors.leftMargin: Theme.spaceXs
            anchors.verticalCenter: label.verticalCenter
            visible: root.opensFile
            name: "open_in_new"
            size: 14
        }
    }
}
