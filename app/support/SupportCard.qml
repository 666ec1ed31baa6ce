import QtQuick
import Korvel.Support
import Korvel.Ui

// One ticket or one item of the roadmap, as a row of its list.
Item {
    id: root

    required property int index
    readonly property var entry: SupportCenterState.entries[index] ?? ({})
    readonly property bool isSelected: entry.id === SupportCenterState.selectedId
    readonly property bool hasKeyboard: ListView.isCurrentItem && (ListView.view?.activeFocus ?? false)

    signal pressed()

    implicitHeight: 72
    Accessible.role: Accessible.ListItem
    Accessible.name: entry.title ?? ""
    Accessible.description: [entry.label, entry.priorityText, entry.statusText].filter(Boolean).join(", ")
    Accessible.selected: isSelected
    Accessible.onPressAction: pressed()

    Rectangle {
        anchors.fill: parent
        radius: Theme.radiusCard
        color: Qt.tint(root.isSelected ? AppPalette.raisedSurface : AppPalette.surface,
                       area.containsMouse ? AppPalette.hoverTint : "transparent")
        border.width: root.isSelected || root.hasKeyboard ? 2 : 1
        border.color: root.isSelected || root.hasKeyboard ? AppPalette.accent : AppPalette.border
    }
    MouseArea {
        id: area

        anchors.fill: parent
        hoverEnabled: true
        onClicked: root.pressed()
    }
    AppText {
        x: Theme.spaceM
        y: Theme.spaceM
        width: parent.width - 2 * x
        text: root.entry.title ?? ""
        weight: Font.Bold
        Accessible.ignored: true
    }
    AppIcon {
        id: icon

        x: Theme.spaceM
        anchors.verticalCenter: badges.verticalCenter
        name: root.entry.iconName ?? ""
        size: 16
        color: Tones.color(root.entry.tone ?? "")
    }
    AppText {
        anchors.left: icon.right
        anchors.leftMargin: 6
        anchors.right: badges.left
        anchors.rightMargin: Theme.spaceS
        anchors.verticalCenter: badges.verticalCenter
        text: root.entry.label ?? ""
        size: Theme.fontSmall
        secondary: true
        Accessible.ignored: true
    }
    Row {
        id: badges

        anchors.right: parent.right
        anchors.bottom: parent.bottom
        anchors.margins: Theme.spaceM
        spacing: 6

        ToneBadge {
            visible: text !== ""
            text: root.entry.priorityText ?? ""
            tone: root.entry.priorityTone ?? ""
            strength: 0.1
        }
        ToneBadge {
            text: root.entry.statusText ?? ""
            tone: root.entry.statusTone ?? ""
        }
    }
}
