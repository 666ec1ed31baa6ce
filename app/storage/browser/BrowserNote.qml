import QtQuick
import Korvel.Ui

// Stands in the place of a list: why there is none.
Column {
    id: root

    property string iconName
    property color iconColor: AppPalette.secondaryText
    property string title
    property string text
    property string actionText

    signal actionTriggered()

    width: Math.min(560, (parent?.width ?? 560) - 2 * Theme.spaceXl)
    spacing: Theme.spaceM

    AppIcon {
        anchors.horizontalCenter: parent.horizontalCenter
        name: root.iconName
        size: 48
        color: root.iconColor
    }
    AppText {
        width: parent.width
        horizontalAlignment: Text.AlignHCenter
        text: root.title
        size: Theme.fontTitle
        weight: Font.Bold
        wrapMode: Text.Wrap
    }
    AppText {
        visible: text !== ""
        width: parent.width
        horizontalAlignment: Text.AlignHCenter
        text: root.text
        secondary: true
        wrapMode: Text.Wrap
        maximumLineCount: 12
    }
    AppButton {
        anchors.horizontalCenter: parent.horizontalCenter
        visible: root.actionText !== ""
        text: root.actionText
        iconName: "refresh"
        onClicked: root.actionTriggered()
    }
}
