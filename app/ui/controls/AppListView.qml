import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A list with a scroll bar. The arrows, Home, End and the page keys move `currentIndex`; Return
// and Space activate it.
ListView {
    id: root

    signal activated(int index)

    function moveBy(rows: int) {
        currentIndex = Math.min(count - 1, Math.max(0, currentIndex + rows));
    }

    readonly property int rowsInSight: currentItem && currentItem.height > 0
        ? Math.max(1, Math.floor(height / (currentItem.height + spacing))) : 1

    clip: true
    activeFocusOnTab: true
    keyNavigationEnabled: true
    boundsBehavior: Flickable.StopAtBounds
    highlightMoveDuration: 0
    highlightResizeDuration: 0
    cacheBuffer: 0 // rows made ahead are asked for when the list may no longer have them
    currentIndex: -1
    Accessible.role: Accessible.List

    Keys.onPressed: event => {
        if (count === 0)
            return;
        switch (event.key) {
        case Qt.Key_Home: currentIndex = 0; break;
        case Qt.Key_End: currentIndex = count - 1; break;
        case Qt.Key_PageUp: moveBy(-rowsInSight); break;
        case Qt.Key_PageDown: moveBy(rowsInSight); break;
        case Qt.Key_Return:
        case Qt.Key_Enter:
        case Qt.Key_Space:
            if (currentIndex < 0 || event.isAutoRepeat || event.modifiers & Qt.ControlModifier)
                return;
            activated(currentIndex);
            break;
        default: return;
        }
        event.accepted = true;
    }
    onActiveFocusChanged: {
        if (activeFocus && currentIndex < 0 && count > 0)
            currentIndex = 0;
    }

    T.ScrollBar.vertical: AppScrollBar { }
}
