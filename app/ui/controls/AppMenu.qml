import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A menu of AppMenuItems. `popup()` opens it at the mouse, `openBelow(button)` under a button.
T.Menu {
    id: root

    function openBelow(item: Item) {
        popup(item, item.width - width, item.height + Theme.spaceXs);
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
    onAboutToShow: pointer.rest()

    property FocusReturn focusReturn: FocusReturn { target: root }

    contentItem: ListView {
        implicitHeight: contentHeight
        model: root.contentModel
        interactive: contentHeight > height
        clip: interactive
        currentIndex: root.currentIndex
        boundsBehavior: Flickable.StopAtBounds
        Keys.onPressed: event => {
            pointer.rest();
            event.accepted = false;
        }

        PointerMoves { id: pointer }

        T.ScrollBar.vertical: AppScrollBar { }
    }
    background: PopupGround { }
}
