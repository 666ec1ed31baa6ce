import QtQuick
import Korvel.Ui

// Names an engine in the tint of its badge.
Rectangle {
    id: root

    property string type

    implicitWidth: label.implicitWidth + 2 * Theme.spaceS
    implicitHeight: label.implicitHeight + 2 * 3
    radius: Theme.radiusChip
    color: AppPalette.faded(badge.color, 0.15)

    EngineBadgePicture {
        id: badge

        visible: false // only its colour is wanted
        typeKey: root.type
    }
    AppText {
        id: label

        x: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        width: parent.width - 2 * Theme.spaceS
        text: root.type
        size: Theme.fontCaption
        weight: Font.Bold
        // The bare colour is hard to read on some grounds.
        color: Qt.tint(badge.color, AppPalette.faded(AppPalette.primaryText, 0.55))
    }
}
