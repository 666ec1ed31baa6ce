import QtQuick
import Korvel.Support
import Korvel.Ui

// The title of what the detail panel shows, and the way out of it.
Item {
    id: root

    property alias title: label.text
    property alias iconName: icon.name
    property alias iconColor: icon.color
    default property alias buttons: row.data

    implicitHeight: 56

    AppIcon {
        id: icon

        x: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        visible: name !== ""
        color: AppPalette.accentInk
    }
    AppText {
        id: label

        anchors.left: icon.visible ? icon.right : parent.left
        anchors.leftMargin: icon.visible ? Theme.spaceS : Theme.spaceL
        anchors.right: row.left
        anchors.rightMargin: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        size: Theme.fontTitle
        weight: Font.Bold
        Accessible.role: Accessible.Heading
    }
    Row {
        id: row

        anchors.right: close.left
        anchors.rightMargin: Theme.spaceXs
        anchors.verticalCenter: parent.verticalCenter
    }
    AppIconButton {
        id: close

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        iconName: "close"
        toolTip: "Close"
        onClicked: SupportCenterState.closeDetailPanel()
    }
    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
