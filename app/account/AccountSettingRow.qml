import QtQuick
import Korvel.Ui

// What is set and, at its end, the button that changes it or the word for "that is so".
Item {
    id: root

    property string iconName
    property string title
    property string value
    property string actionText
    property bool destructive: false

    signal clicked()

    width: parent?.width ?? 0
    implicitHeight: Math.max(texts.height, 36)

    Rectangle {
        id: frame

        anchors.verticalCenter: parent.verticalCenter
        width: 36
        height: 36
        radius: Theme.radiusControl
        color: AppPalette.raisedSurface

        AppIcon { anchors.centerIn: parent; name: root.iconName; size: 18 }
    }
    Column {
        id: texts

        anchors.left: frame.right
        anchors.leftMargin: Theme.spaceM
        anchors.right: end.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter

        AppText { width: parent.width; text: root.title; weight: Font.Bold; wrapMode: Text.Wrap }
        AppText {
            width: parent.width
            text: root.value
            size: 12
            secondary: true
            wrapMode: Text.WrapAtWordBoundaryOrAnywhere
            maximumLineCount: 2
        }
    }
    Item {
        id: end

        anchors.right: parent.right
        anchors.verticalCenter: parent.verticalCenter
        width: button.visible ? button.width : badge.width
        height: 36

        AppButton {
            id: button

            visible: root.actionText !== ""
            text: root.actionText
            tone: root.destructive ? AppPalette.danger : AppPalette.accent
            Accessible.description: root.title
            onClicked: root.clicked()
        }
        Rectangle {
            id: badge

            anchors.verticalCenter: parent.verticalCenter
            visible: !button.visible
            width: badgeText.width + 2 * Theme.spaceS
            height: badgeText.height + Theme.spaceXs
            radius: height / 2
            color: AppPalette.faded(AppPalette.green, 0.15)
            border.color: AppPalette.faded(AppPalette.green, 0.4)

            AppText {
                id: badgeText

                anchors.centerIn: parent
                text: Tr.text("linked")
                size: Theme.fontCaption
                weight: Font.Bold
            }
        }
    }
}
