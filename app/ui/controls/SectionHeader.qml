import QtQuick
import Korvel.Ui

// The first row of a list page: its title and the buttons that belong to the list.
Item {
    id: root

    property string title
    property alias trailing: ends.children

    implicitWidth: label.implicitWidth + ends.width + Theme.spaceM
    implicitHeight: 48

    AppText {
        id: label

        anchors.left: parent.left
        anchors.right: ends.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        text: root.title
        size: Theme.fontTitle
        weight: Font.Bold
        Accessible.role: Accessible.Heading
    }
    Row {
        id: ends

        anchors.right: parent.right
        anchors.verticalCenter: parent.verticalCenter
    }
}
