import QtQuick
import Korvel.Ui

// A bordered area for things that belong together. An interactive one can be pressed as a whole.
Pressable {
    id: root

    property bool selected: false
    default property alias content: slot.data

    interactive: false
    padding: Theme.spaceL
    Accessible.role: interactive ? Accessible.Button : Accessible.Grouping

    contentItem: ContentSlot { id: slot }

    background: Rectangle {
        radius: Theme.radiusCard
        color: Qt.tint(AppPalette.surface, root.stateTint)
        border.width: root.selected ? 2 : 1
        border.color: root.selected ? AppPalette.accent : AppPalette.border

        FocusRing { control: root; radius: parent.radius }
    }
}
