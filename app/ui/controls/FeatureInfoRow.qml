import QtQuick
import Korvel.Ui

// Explains one feature in a list of features.
Rectangle {
    id: root

    property string iconName
    property string title
    property string description

    implicitWidth: 360
    implicitHeight: Math.max(22, texts.height) + 2 * Theme.spaceL
    radius: 14
    color: AppPalette.surface
    border.color: AppPalette.border

    AppIcon {
        x: Theme.spaceL
        y: Theme.spaceL
        name: root.iconName
        size: 22
        color: AppPalette.accentInk
    }
    Column {
        id: texts

        anchors.left: parent.left
        anchors.leftMargin: Theme.spaceL + 22 + Theme.spaceM
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        y: Theme.spaceL
        spacing: 6

        AppText {
            width: parent.width
            text: root.title
            weight: Font.DemiBold
            wrapMode: Text.Wrap
        }
        AppText {
            width: parent.width
            text: root.description
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
            lineHeight: 1.45
        }
    }
}
