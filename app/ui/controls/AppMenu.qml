import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A menu of AppMenuItems. `popup()` opens it at the mouse, `openBelow(button)` under a button. A click
// beside it only closes it.
T.Menu {
    id: root

    function openBelow(item: Item) {
        popup(item, item.width - width, item.height + Theme.spaceXs);
    }

    function markLast() {
        for (let i = count - 1; i >= 0; --i) {
            if (itemAt(i).activeFocusOnTab) {
                itemAt(i).forceActiveFocus(Qt.BacktabFocusReason);
                return;
            }
        }
    }

    // The template asks only the first entry, and only before it is laid out.
    readonly property real widestEntry: {
        let widest = 0;
        for (let i = 0; i < count; ++i)
            widest = Math.max(widest, itemAt(i)?.implicitWidth ?? 0);
        return widest;
    }

    readonly property alias isPointedAt: pointer.isPointing

    implicitWidth: Math.max(180, Math.min(400, widestEntry + leftPadding + rightPadding))
    implicitHeight: contentHeight + topPadding + bottomPadding
    margins: Theme.spaceXs
    padding: Theme.spaceXs
    overlap: 1
    modal: true
    dim: false
    onAboutToShow: pointer.rest()

    property FocusReturn focusReturn: FocusReturn { target: root }

    contentItem: ListView {
        implicitHeight: contentHeight
        focus: true // else it hears no key until an entry is marked
        keyNavigationEnabled: false // the template marks the entries
        model: root.contentModel
        interactive: contentHeight > height
        clip: interactive
        currentIndex: root.currentIndex
        boundsBehavior: Flickable.StopAtBounds
        Keys.onPressed: event => {
            pointer.rest();
            // The template goes up from a marked entry only.
            event.accepted = event.key === Qt.Key_Up && root.currentIndex < 0;
            if (event.accepted)
                root.markLast();
        }

        PointerMoves { id: pointer }

        T.ScrollBar.vertical: AppScrollBar { }
    }
    background: PopupGround { }
}
