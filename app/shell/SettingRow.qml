import QtQuick
import Korvel.Shell
import Korvel.Ui

// A row of a settings card: what is set, and at its end the control that sets it.
Item {
    id: root

    property string title
    property string description
    property color descriptionColor: AppPalette.secondaryText
    default property alias control: end.data
    // A press on the row does the same as its button.
    property bool interactive: false

    signal clicked()

    width: parent.width
    height: Math.max(texts.height, end.height) + 2 * Theme.spaceS

    MouseArea {
        anchors.fill: parent
        enabled: root.interactive
        onClicked: root.clicked()
    }

    Column {
        id: texts

        anchors.left: parent.left
        anchors.right: end.left
        anchors.rightMargin: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        spacing: 2

        AppText {
            width: parent.width
            text: root.title
            weight: Font.DemiBold
            wrapMode: Text.Wrap
        }
        AppText {
            visible: text !== ""
            width: parent.width
            text: root.description
            size: Theme.fontSmall
            color: root.descriptionColor
            wrapMode: Text.Wrap
        }
    }

    Row {
        id: end

        anchors.right: parent.right
        anchors.verticalCenter: parent.verticalCenter
        spacing: Theme.spaceS
    }
}
