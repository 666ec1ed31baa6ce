import QtQuick
import Korvel.Shell
import Korvel.Ui

// One group of settings: a heading above a card with the rows.
Column {
    id: root

    property string title
    default property alias rows: column.data

    width: parent.width
    spacing: Theme.spaceM

    AppText {
        width: parent.width
        text: root.title
        size: Theme.fontTitle
        weight: Font.Bold
        Accessible.role: Accessible.Heading
    }

    Rectangle {
        width: parent.width
        height: column.height + 2 * Theme.spaceM
        radius: 16
        color: AppPalette.surface
        border.color: AppPalette.border

        Column {
            id: column

            x: Theme.spaceL
            y: Theme.spaceM
            width: parent.width - 2 * Theme.spaceL
        }
    }
}
