import QtQuick
import Korvel.Ui

// A remark that explains what the fields around it cannot say.
Rectangle {
    id: root

    property string text
    property string iconName: "info"
    property color tone: AppPalette.accent

    implicitWidth: 320
    implicitHeight: label.implicitHeight + 2 * Theme.spaceM
    radius: Theme.radiusControl
    color: AppPalette.faded(tone, 0.08)
    border.color: AppPalette.faded(tone, 0.25)

    AppIcon {
        id: icon

        x: Theme.spaceM
        y: Theme.spaceM
        name: root.iconName
        size: 16
        color: root.tone
    }
    AppText {
        id: label

        anchors.left: icon.right
        anchors.leftMargin: Theme.spaceS
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceM
        y: Theme.spaceM
        text: root.text
        size: Theme.fontSmall
        wrapMode: Text.Wrap
    }
}
