import QtQuick
import Korvel.Storage
import Korvel.Ui

// One entry of a folder as a row.
FileEntry {
    id: root

    implicitHeight: isWide ? 40 : 48

    Rectangle {
        anchors.fill: parent
        color: root.isCurrent ? AppPalette.faded(AppPalette.accent, 0.1)
            : root.hovered ? AppPalette.hoverTint : "transparent"
    }
    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.faded(AppPalette.border, 0.6)
    }

    AppCheckBox {
        id: box

        x: Theme.spaceXl
        anchors.verticalCenter: parent.verticalCenter
        visible: root.selects
        focusPolicy: Qt.NoFocus
        text: ""
        checked: root.isSelected
        onToggleRequested: root.selectionToggled()
        Accessible.name: root.name
    }
    AppIcon {
        id: icon

        x: Theme.spaceXl + (root.selects ? 32 : 0)
        anchors.verticalCenter: parent.verticalCenter
        name: root.iconName
        color: root.inkColor
    }

    readonly property real columnWidth: width - 2 * Theme.spaceXl - 40

    Column {
        anchors.left: icon.right
        anchors.leftMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        width: (root.isWide ? Theme.spaceXl + root.columnWidth * 0.5 : more.x) - x - Theme.spaceM

        AppText {
            width: parent.width
            text: root.name
            weight: Font.DemiBold
        }
        AppText {
            visible: !root.isWide && !root.isDirectory
            text: root.sizeText
            size: Theme.fontCaption
            secondary: true
        }
    }
    AppText {
        x: Theme.spaceXl + root.columnWidth * 0.5
        anchors.verticalCenter: parent.verticalCenter
        visible: root.isWide
        text: root.isDirectory ? "--" : root.sizeText
        size: Theme.fontSmall
        secondary: true
    }
    AppText {
        x: Theme.spaceXl + root.columnWidth * 0.7
        anchors.verticalCenter: parent.verticalCenter
        visible: root.isWide
        text: root.timeText
        size: Theme.fontSmall
        secondary: true
    }
    AppIconButton {
        id: more

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        visible: !root.selects
        implicitHeight: 32
        focusPolicy: Qt.NoFocus
        iconName: "more_vert"
        iconSize: 18
        toolTip: Tr.text("more_actions")
        onClicked: root.menuRequested(more)
    }
}
