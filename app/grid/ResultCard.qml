import QtQuick
import Korvel.Grid
import Korvel.Ui

// Tells how a run ended that has no rows to show.
Rectangle {
    id: root

    property color tone
    property string iconName
    property string title
    property string database
    property string facts
    property alias text: body.text

    color: AppPalette.faded(tone, 0.06)
    border.color: AppPalette.faded(tone, 0.5)

    Column {
        id: head

        x: Theme.spaceL
        y: Theme.spaceM
        width: parent.width - 2 * x
        spacing: Theme.spaceXs

        Row {
            spacing: Theme.spaceS

            AppIcon {
                name: root.iconName
                color: root.tone
            }
            AppText {
                text: root.title
                weight: Font.Bold
            }
        }
        AppText {
            width: parent.width
            text: root.database !== "" ? "Executed on: " + root.database
                : "Executed on: Server/DDL (no database selected)"
            size: Theme.fontSmall
            secondary: true
        }
        AppText {
            visible: text !== ""
            width: parent.width
            text: root.facts
            size: Theme.fontSmall
        }
    }

    AppTextArea {
        id: body

        anchors { left: parent.left; right: parent.right; top: head.bottom; margins: Theme.spaceL; topMargin: Theme.spaceM }
        boxHeight: Math.max(60, root.height - head.height - 2 * Theme.spaceL - Theme.spaceM)
        mono: true
        readOnly: true
        Accessible.name: root.title
    }
}
