import QtQuick
import Korvel.Ui

// One device on which the user is signed in, and the button that ends its login.
Item {
    id: root

    required property var device // see describeDevices()

    signal endWanted()

    implicitHeight: 64
    Accessible.role: Accessible.Grouping
    Accessible.name: device.name

    Rectangle {
        id: badge

        anchors.verticalCenter: parent.verticalCenter
        width: 40
        height: 40
        radius: 20
        color: root.device.isCurrent ? AppPalette.faded(AppPalette.accent, 0.1) : AppPalette.raisedSurface

        AppIcon {
            anchors.centerIn: parent
            name: root.device.iconName
            size: 24
            color: root.device.isCurrent ? AppPalette.accentInk : AppPalette.secondaryText
        }
    }
    Column {
        anchors.left: badge.right
        anchors.leftMargin: Theme.spaceM
        anchors.right: end.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        spacing: 2

        Row {
            width: parent.width
            spacing: Theme.spaceS

            AppText {
                width: Math.min(implicitWidth, parent.width - (current.visible ? current.width + parent.spacing : 0))
                text: root.device.name
                weight: Font.Bold
            }
            Rectangle {
                id: current

                visible: root.device.isCurrent
                width: currentText.width + Theme.spaceM
                height: currentText.height + 2
                radius: height / 2
                color: AppPalette.faded(AppPalette.accent, 0.15)

                AppText {
                    id: currentText

                    anchors.centerIn: parent
                    text: "Current"
                    size: Theme.fontCaption
                    weight: Font.Bold
                }
            }
        }
        AppText {
            width: parent.width
            text: root.device.lastActive
            size: Theme.fontSmall
            secondary: true
        }
    }
    AppIconButton {
        id: end

        anchors.right: parent.right
        anchors.verticalCenter: parent.verticalCenter
        iconName: root.device.isCurrent ? "logout" : "delete"
        color: AppPalette.dangerInk
        toolTip: root.device.isCurrent ? "Sign Out of App" : "Sign Out Device"
        Accessible.description: root.device.name
        onClicked: root.endWanted()
    }
    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
