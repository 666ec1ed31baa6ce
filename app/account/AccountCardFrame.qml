import QtQuick
import Korvel.Ui

// One card of the account page: a titled group of rows.
Rectangle {
    id: root

    property string iconName
    property string title
    default property alias rows: column.data

    implicitHeight: column.y + column.height + 20
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.border
    Accessible.role: Accessible.Grouping
    Accessible.name: title

    AppIcon {
        x: 20
        y: 20
        name: root.iconName
        color: AppPalette.accentInk
    }
    AppText {
        id: heading

        x: 20 + 20 + Theme.spaceM
        y: 20
        width: parent.width - x - 20
        text: root.title
        size: Theme.fontTitle
        weight: Font.Bold
        wrapMode: Text.Wrap
        Accessible.role: Accessible.Heading
    }
    Column {
        id: column

        x: 20
        y: heading.y + heading.height + Theme.spaceL
        width: parent.width - 40
        spacing: Theme.spaceM
    }
}
