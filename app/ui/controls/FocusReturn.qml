import QtQuick
import Korvel.Ui

// Gives the focus back to where it was before a popup took it, and keeps the second click of a double
// one from what lies there.
Connections {
    id: root

    property Item before
    property int reason: Qt.OtherFocusReason

    function onAboutToShow() {
        before = target.parent ? DialogService.focusedItem(target.parent.Window.contentItem) : null;
        reason = before && before.focusReason !== undefined ? before.focusReason : Qt.OtherFocusReason;
    }

    // What a closing popup has opened itself, a dialog for instance, keeps the focus.
    function onAboutToHide() {
        DialogService.dropSecondClick(target.parent);
        const now = before ? before.Window.activeFocusItem : null;
        if (now && now !== before.Window.contentItem)
            before = null;
    }

    function onClosed() {
        if (before && before.visible)
            before.forceActiveFocus(reason);
        before = null;
    }
}
