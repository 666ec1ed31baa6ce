import QtQuick
import Korvel.Ui

// One of a few choices that stand side by side.
Pressable {
    id: root

    property string text
    property bool selected: false

    implicitHeight: Theme.controlHeight
    leftPadding: Theme.spaceL
    rightPadding: Theme.spaceL
    Accessible.role: Accessible.RadioButton
    Accessible.name: text
    Accessible.checkable: true
    Accessible.checked: selected

    contentItem: AppText {
        text: root.text
        weight: root.selected ? Font.DemiBold : Font.Normal
        color: root.selected ? AppPalette.accentInk : AppPalette.primaryText
        verticalAlignment: Text.AlignVCenter
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: root.selected ? AppPalette.faded(AppPalette.accent, 0.12) : root.stateTint
        border.color: root.selected ? AppPalette.accent : AppPalette.border

        FocusRing { control: root; radius: parent.radius }
    }
}
