import QtQuick
import Korvel.Ui

// Draws the message of SnackBar at the lower edge of the window, which it fills: whoever loads it gives
// it that size.
Item {
    Rectangle {
        id: root

        readonly property color ink: SnackBar.kind === SnackBar.Plain
            ? AppPalette.primaryText : AppPalette.textOn(color)

        anchors.horizontalCenter: parent.horizontalCenter
        anchors.bottom: parent.bottom
        anchors.bottomMargin: footerTop < parent.height ? parent.height - footerTop + Theme.spaceM
            : Theme.spaceXl
        visible: SnackBar.visible
        width: message.x + textWidth + Theme.spaceL + (action.visible ? action.width : 0)
        height: message.height + (detail.visible ? detail.height : 0) + 2 * Theme.spaceM
        radius: Theme.radiusCard
        color: SnackBar.kind === SnackBar.Success ? AppPalette.green
            : SnackBar.kind === SnackBar.Danger ? AppPalette.danger : AppPalette.raisedSurface
        border.width: SnackBar.kind === SnackBar.Plain ? 1 : 0
        border.color: AppPalette.border

        // As long as the texts, where the window has the room. It does not depend on the width of the
        // bar, which depends on it.
        readonly property real textWidth: Math.min(
            Math.ceil(Math.max(message.implicitWidth, detail.visible ? detail.implicitWidth : 0)),
            parent.width - 2 * Theme.spaceXl - message.x - Theme.spaceL
                - (action.visible ? action.width : 0))

        // Of the highest one in sight. A dialog has buttons of its own, and those beneath it rest.
        property int coverChanges: 0
        readonly property bool isPageCovered: visible && coverChanges >= 0 && DialogService.isDimmed()
        readonly property real footerTop: SnackBar.footers.reduce((top, footer) => {
            if (isPageCovered || !footer?.visible) // or it is just going
                return top;
            footer.y; // mapping an item's place does not tell when that changes
            return Math.min(top, footer.mapToItem(parent, 0, 0).y);
        }, parent.height)

        readonly property bool isHeld: hover.hovered || action.activeFocus
        property Item focusBefore // where Tab has come from to the button

        function followFocus() {
            if (!action.activeFocus)
                focusBefore = Window.activeFocusItem;
        }

        onIsHeldChanged: SnackBar.setHeld(isHeld)
        Component.onCompleted: followFocus()
        // Also when it first has a window, which may rest until the button gets the keyboard.
        Window.onActiveFocusItemChanged: followFocus()
        Accessible.role: Accessible.AlertMessage
        Accessible.name: SnackBar.text
        Accessible.description: SnackBar.detail

        HoverHandler { id: hover }
        Connections {
            target: DialogService
            function onCoverChanged() { ++root.coverChanges; }
        }

        AppIcon {
            x: Theme.spaceL
            anchors.verticalCenter: parent.verticalCenter
            name: SnackBar.kind === SnackBar.Success ? "check_circle"
                : SnackBar.kind === SnackBar.Danger ? "error" : "info"
            color: root.ink
        }
        AppText {
            id: message

            x: Theme.spaceL + 20 + Theme.spaceS
            y: Theme.spaceM
            width: root.textWidth
            text: SnackBar.text
            size: Theme.fontSmall
            weight: Font.DemiBold
            color: root.ink
            wrapMode: Text.Wrap
            maximumLineCount: 4
        }
        AppText {
            id: detail

            x: message.x
            y: message.y + message.height
            width: message.width
            visible: text !== ""
            text: SnackBar.detail
            size: Theme.fontCaption
            color: root.ink
            opacity: 0.8
            elide: Text.ElideMiddle
        }
        Pressable {
            id: action

            anchors { right: parent.right; rightMargin: Theme.spaceS; verticalCenter: parent.verticalCenter }
            visible: SnackBar.actionText !== ""
            padding: Theme.spaceS
            focusPolicy: Qt.TabFocus // a click leaves the keyboard where it was
            Accessible.name: SnackBar.actionText
            onVisibleChanged: {
                if (!visible && activeFocus)
                    root.focusBefore?.forceActiveFocus(Qt.BacktabFocusReason);
            }
            onClicked: SnackBar.act()

            contentItem: AppText {
                text: SnackBar.actionText
                size: Theme.fontSmall
                weight: Font.Bold
                color: root.ink
                Accessible.ignored: true
            }
            background: Rectangle {
                radius: Theme.radiusControl
                color: action.stateTint
                border.color: root.ink
            }
        }
    }
}
