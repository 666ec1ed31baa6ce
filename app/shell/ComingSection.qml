import QtQuick
import Korvel.Shell
import Korvel.Ui

// Stands in for a section that is still being built.
Item {
    property alias iconName: panel.iconName

    EmptyStatePanel {
        id: panel

        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        title: Tr.text("section_coming_title")
        description: Tr.text("section_coming_desc")
    }
}
