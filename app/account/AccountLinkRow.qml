import QtQuick
import Korvel.Ui

// A row that leads somewhere.
Pressable {
    id: root

    property string text
    property color color: AppPalette.primaryText

    width: parent?.width ?? 0
    implicitHeight: 40
    Accessible.name: text

    contentItem: Item {
        AppText {
            anchors.left: parent.left
            anchors.leftMargin: Theme.spaceS
            anchors.right: arrow.left
            anchors.verticalCenter: parent.verticalCenter
            text: root.text
            color: root.color
            weight: Font.Medium
            Accessible.ignored: true
        }
        AppIcon {
            id: arrow

            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            name: "chevron_right"
            color: root.color === AppPalette.primaryText ? AppPalette.accentInk : root.color
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: root.stateTint

        FocusRing { control: root }
    }
}
