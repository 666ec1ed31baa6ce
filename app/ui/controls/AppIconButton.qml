import QtQuick
import Korvel.Ui

// A button that is only an icon; its tool tip names it for eyes and screen readers.
Pressable {
    id: root

    property string iconName
    property string toolTip
    property color color: AppPalette.secondaryText
    property int iconSize: 20

    implicitWidth: Theme.controlHeight
    implicitHeight: Theme.controlHeight
    opacity: enabled ? 1 : 0.45
    Accessible.name: toolTip

    contentItem: Item {
        AppIcon {
            anchors.centerIn: parent
            visible: !root.busy
            name: root.iconName
            size: root.iconSize
            color: root.color
        }
        Loader {
            anchors.centerIn: parent
            active: root.busy
            sourceComponent: AppSpinner { size: root.iconSize }
        }
    }

    background: Rectangle {
        radius: Theme.radiusControl
        color: root.stateTint

        FocusRing { control: root }
    }

    HoverTip {
        text: root.toolTip
        wanted: root.wantsTip
    }
}
