import QtQuick
import Korvel.Ui

// The small picture that stands for a kind of profile on cards, tabs and in lists.
Rectangle {
    id: root

    // An engine, "ssh", "key" or a storage protocol.
    property alias typeKey: picture.typeKey
    property real iconSize: 24
    property bool framed: false
    property real frameSize: 44
    property real cornerRadius: 12

    readonly property color ink: {
        const followed = AppPalette.isDark; // else it would not follow the theme
        return AppPalette.iconInk(picture.color);
    }

    implicitWidth: framed ? frameSize : iconSize
    implicitHeight: implicitWidth
    radius: cornerRadius
    color: framed ? AppPalette.faded(picture.color, 0.12) : "transparent"
    border.width: framed ? 1 : 0
    border.color: AppPalette.faded(picture.color, 0.25)

    EngineBadgePicture {
        id: picture

        anchors.centerIn: parent
        width: root.iconSize
        height: root.iconSize
        visible: hasPicture
        lightInk: AppPalette.isDark ? "transparent" : root.ink
    }
    AppIcon {
        anchors.centerIn: parent
        visible: !picture.hasPicture
        name: picture.iconName
        size: root.iconSize
        color: root.ink
    }
}
