import QtQuick
import Korvel.Storage
import Korvel.Ui

// One entry of a folder as a tile.
FileEntry {
    id: root

    Rectangle {
        anchors.fill: parent
        radius: Theme.radiusCard
        color: root.isSelected ? AppPalette.raisedSurface
            : Qt.tint(AppPalette.surface, root.hovered ? AppPalette.hoverTint : "transparent")
        border.width: root.isSelected ? 1.5 : root.isCurrent ? 2 : 1
        border.color: root.isSelected || root.isCurrent ? AppPalette.accent : AppPalette.border
    }
    AppCheckBox {
        x: Theme.spaceS
        y: Theme.spaceXs
        visible: root.selects
        focusPolicy: Qt.NoFocus
        text: ""
        checked: root.isSelected
        onToggleRequested: root.selectionToggled()
        Accessible.name: root.name
    }
    AppIconButton {
        id: more

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceXs
        y: Theme.spaceXs
        visible: !root.selects
        implicitWidth: 28
        implicitHeight: 28
        focusPolicy: Qt.NoFocus
        iconName: "more_vert"
        iconSize: 18
        toolTip: Tr.text("more_actions")
        onClicked: root.menuRequested(more)
    }
    Column {
        anchors.centerIn: parent
        anchors.verticalCenterOffset: Theme.spaceS
        width: parent.width - 2 * Theme.spaceM
        spacing: Theme.spaceXs

        AppIcon {
            anchors.horizontalCenter: parent.horizontalCenter
            name: root.iconName
            size: 40
            color: root.inkColor
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: root.name
            size: Theme.fontSmall
            weight: Font.DemiBold
            wrapMode: Text.Wrap
            maximumLineCount: 2
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: root.sizeText
            size: Theme.fontCaption
            secondary: true
        }
    }
}
