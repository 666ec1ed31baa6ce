import QtQuick
import Korvel.Shell
import Korvel.Ui

// One row of the side menu.
Pressable {
    id: root

    required property int section
    readonly property bool selected: section === HomeSections.current
    readonly property var row: HomeSections.all[section]

    width: parent.width
    implicitHeight: Theme.controlHeight
    // The menu is one stop for Tab, at what is selected.
    isTabStop: selected
    focus: selected
    onClicked: HomeSections.selectSection(section)

    Accessible.role: Accessible.PageTab
    Accessible.name: label.text
    Accessible.selected: selected

    contentItem: Item {
        AppIcon {
            id: icon

            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            name: root.row.iconName
            color: root.selected ? AppPalette.accentInk : AppPalette.secondaryText
        }
        AppText {
            id: label

            anchors.left: icon.right
            anchors.leftMargin: Theme.spaceM
            anchors.right: parent.right
            anchors.rightMargin: Theme.spaceS
            anchors.verticalCenter: parent.verticalCenter
            text: Tr.text(root.row.menuKey)
            weight: root.selected ? Font.Bold : Font.Normal
            color: root.selected ? AppPalette.accentInk : AppPalette.primaryText
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: root.selected ? AppPalette.faded(AppPalette.accent, 0.08) : root.stateTint

        FocusRing { control: root }
    }
}
