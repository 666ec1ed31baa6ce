import QtQuick
import Korvel.Ui

// The names of the columns above a wide list. Their widths stand 5 : 2 : 3, as in each row.
Item {
    id: root

    property bool indent: false

    component Heading: AppText {
        anchors.verticalCenter: parent.verticalCenter
        size: Theme.fontCaption
        weight: Font.Bold
        secondary: true
    }

    Row {
        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl - 40
        height: parent.height

        Heading {
            width: parent.width * 0.5
            leftPadding: root.indent ? 32 : 0
            text: "Name"
        }
        Heading { width: parent.width * 0.2; text: "Size" }
        Heading { width: parent.width * 0.3; text: "Last Modified" }
    }
    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
