import QtQuick
import Korvel.Ui

// A short word on a tint of its colour.
Rectangle {
    id: root

    property alias text: label.text
    property alias iconName: icon.name
    property color tone: AppPalette.secondaryText

    implicitWidth: label.x + label.implicitWidth + Theme.spaceS
    implicitHeight: label.implicitHeight + 2 * 3
    radius: Theme.radiusChip
    color: AppPalette.faded(tone, 0.15)

    AppIcon {
        id: icon

        x: 6
        anchors.verticalCenter: parent.verticalCenter
        visible: name !== ""
        size: 12
        color: label.color
    }
    AppText {
        id: label

        x: icon.visible ? icon.x + icon.width + Theme.spaceXs : Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        width: parent.width - x - Theme.spaceS
        size: Theme.fontCaption
        weight: Font.Bold
        color: {
            const followed = AppPalette.isDark; // else it would not follow the theme
            return AppPalette.letterInk(root.tone);
        }
    }
}
