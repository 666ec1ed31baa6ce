import QtQuick
import Korvel.Ui

// One point of a list of good things, with a check mark in front.
Rectangle {
    id: root

    property string text
    property color tint: AppPalette.accent
    property bool compact: false
    property int fontSize: compact ? Theme.fontSmall : Theme.fontBody

    readonly property int sideSpace: compact ? 10 : 12
    readonly property int endSpace: compact ? 8 : 10

    implicitWidth: 320
    implicitHeight: Math.max(mark.height, label.implicitHeight) + 2 * endSpace
    radius: compact ? 10 : 12
    color: AppPalette.surface
    border.color: AppPalette.border

    Rectangle {
        id: mark

        x: root.sideSpace
        y: root.endSpace
        width: root.compact ? 24 : 28
        height: width
        radius: root.compact ? 6 : 8
        color: AppPalette.faded(root.tint, 0.15)

        AppIcon {
            anchors.centerIn: parent
            name: "check"
            size: root.compact ? 15 : 18
            color: AppPalette.isDark ? root.tint : AppPalette.iconInk(root.tint)
        }
    }
    AppText {
        id: label

        anchors.left: mark.right
        anchors.leftMargin: root.sideSpace
        anchors.right: parent.right
        anchors.rightMargin: root.sideSpace
        y: root.endSpace + Math.max(0, (mark.height - firstLine.height) / 2)
        text: root.text
        size: root.fontSize
        weight: Font.Medium
        wrapMode: Text.Wrap
        lineHeight: 1.4
    }
    FontMetrics { id: firstLine; font: label.font }
}
