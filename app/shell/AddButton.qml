import QtQuick
import Korvel.Shell
import Korvel.Ui

// The floating button that makes a new entry in the list below it.
Pressable {
    id: root

    property string toolTip

    implicitWidth: 52
    implicitHeight: 52
    opacity: enabled ? 1 : 0.45
    Accessible.name: toolTip

    contentItem: Item {
        AppIcon {
            anchors.centerIn: parent
            name: "add"
            size: 24
            color: AppPalette.onAccent
        }
    }
    background: Rectangle {
        radius: 16
        color: Qt.tint(AppPalette.accent, root.stateTint)

        FocusRing { control: root; radius: 16; apart: true }
    }
}
