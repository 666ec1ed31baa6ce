import QtQuick
import Korvel.Ui

// One flag of a column: grey text while it is off, its own colour while it is on.
Pressable {
    id: root

    property string text
    property color accent
    property bool selected: false
    property string toolTip

    signal toggled(bool on)

    readonly property color fill: AppPalette.faded(accent, enabled ? 0.85 : 0.3)

    implicitHeight: 26
    leftPadding: Theme.spaceS
    rightPadding: Theme.spaceS
    onClicked: toggled(!selected)
    Accessible.role: Accessible.CheckBox
    Accessible.name: text
    Accessible.description: toolTip
    Accessible.checkable: true
    Accessible.checked: selected

    contentItem: AppText {
        verticalAlignment: Text.AlignVCenter
        text: root.text
        size: Theme.fontCaption
        weight: Font.Bold
        color: !root.selected ? AppPalette.secondaryText
            : root.enabled ? AppPalette.textOn(Qt.tint(AppPalette.surface, root.fill))
            : AppPalette.primaryText
        opacity: root.enabled ? 1 : root.selected ? 0.7 : 0.4
        Accessible.ignored: true
    }
    background: Rectangle {
        radius: Theme.radiusChip
        color: root.selected ? Qt.tint(root.fill, root.stateTint) : root.stateTint
        border.color: root.selected ? root.fill : AppPalette.border
        opacity: root.enabled || root.selected ? 1 : 0.4

        FocusRing { control: root }
    }

    // A disabled control hears no mouse, and its tip is what tells why. Not directly in the control,
    // which would then take the presses that are meant for its mouse area.
    Item {
        anchors.fill: parent

        HoverHandler { id: hover }
    }
    HoverTip {
        text: root.toolTip
        wanted: (hover.hovered || root.visualFocus) && !root.down
    }
}
