import QtQuick
import Korvel.Ui

// A word on how the encryption stands, in its colour.
Rectangle {
    id: root

    property string label
    property color tint
    property string subtitle

    implicitHeight: Math.max(icon.height, texts.height) + 2 * Theme.spaceL
    radius: 14
    color: AppPalette.surface
    border.color: AppPalette.border

    AppIcon {
        id: icon

        x: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        name: "enhanced_encryption"
        size: 28
        color: AppPalette.accentInk
    }
    Column {
        id: texts

        anchors.left: icon.right
        anchors.leftMargin: Theme.spaceL
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        spacing: 6

        Rectangle {
            width: Math.min(parent.width, pill.implicitWidth + 2 * Theme.spaceM)
            height: pill.height + 2 * Theme.spaceXs
            radius: height / 2
            color: AppPalette.faded(root.tint, 0.12)
            border.color: AppPalette.faded(root.tint, 0.35)

            AppText {
                id: pill

                anchors.centerIn: parent
                text: root.label
                size: Theme.fontSmall
                weight: Font.DemiBold
            }
        }
        AppText {
            width: parent.width
            visible: text !== ""
            text: root.subtitle
            size: Theme.fontSmall
            secondary: true
        }
    }
}
