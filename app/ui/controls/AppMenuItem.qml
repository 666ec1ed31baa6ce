import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// One entry of an AppMenu.
T.MenuItem {
    id: root

    property string iconName
    property bool danger: false

    readonly property color inkColor: danger ? AppPalette.dangerInk : AppPalette.primaryText

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: visible ? Theme.controlHeight : 0
    leftPadding: Theme.spaceM
    rightPadding: Theme.spaceL
    opacity: enabled ? 1 : 0.45
    hoverEnabled: (menu as AppMenu)?.isPointedAt ?? true
    activeFocusOnTab: visible // else the arrows stop at what nobody sees
    Accessible.name: text
    // Before the page hears of it: a dialog that it opens must find the focus where it was.
    onTriggered: {
        if (menu)
            menu.dismiss();
    }

    contentItem: Item {
        implicitWidth: label.implicitWidth + (root.iconName !== "" ? 18 + Theme.spaceM : 0)

        AppIcon {
            anchors.verticalCenter: parent.verticalCenter
            visible: root.iconName !== ""
            name: root.iconName
            size: 18
            color: root.danger ? AppPalette.dangerInk : AppPalette.secondaryText
        }
        AppText {
            id: label

            anchors.fill: parent
            anchors.leftMargin: root.iconName !== "" ? 18 + Theme.spaceM : 0
            verticalAlignment: Text.AlignVCenter
            text: root.text
            Accessible.ignored: true
            color: root.inkColor
        }
    }
    background: Rectangle {
        radius: Theme.radiusChip
        color: root.down ? AppPalette.pressTint : root.highlighted || root.hovered ? AppPalette.hoverTint
            : "transparent"
        border.width: root.visualFocus ? 2 : 0
        border.color: AppPalette.accent
    }
}
