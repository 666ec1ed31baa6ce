import QtQuick
import Korvel.Ui

// A titled part of a form that builds a statement.
Rectangle {
    id: root

    property string title
    default property alias content: column.data

    implicitWidth: 480
    implicitHeight: column.y + column.height + Theme.spaceL
    radius: Theme.radiusCard
    color: AppPalette.surface
    border.color: AppPalette.border
    Accessible.role: Accessible.Grouping
    Accessible.name: title

    AppText {
        id: heading

        x: Theme.spaceL
        y: Theme.spaceL
        width: parent.width - 2 * Theme.spaceL
        text: root.title
        size: Theme.fontTitle
        weight: Font.Bold
        Accessible.role: Accessible.Heading
    }

    Column {
        id: column

        x: Theme.spaceL
        y: heading.y + heading.height + Theme.spaceM
        width: parent.width - 2 * Theme.spaceL
        spacing: Theme.spaceM
    }
}
