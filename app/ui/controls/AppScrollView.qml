import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// Scrolls one child that is higher than the room for it, and keeps what has the focus in sight.
// The child takes `width: parent.width`.
T.ScrollView {
    id: root

    // The first parent that is a whole field, so that its label and its error come into sight too.
    function wholeField(item: Item): Item {
        for (let above = item; above && above !== contentItem.contentItem; above = above.parent) {
            if (above instanceof FieldFrame)
                return above;
        }
        return item;
    }

    function contains(item: Item): bool {
        for (let above = item; above; above = above.parent) {
            if (above === contentItem.contentItem)
                return true;
        }
        return false;
    }

    // The popup that an item lies in, or what fills the window.
    function layerOf(item: Item): Item {
        let above = item;
        while (above.parent && above.parent !== T.Overlay.overlay)
            above = above.parent;
        return above;
    }

    function show(item: Item) {
        if (!item || !contains(item))
            return;
        const view = contentItem;
        const whole = wholeField(item);
        const top = whole.mapToItem(view.contentItem, 0, 0).y - Theme.spaceL;
        const bottom = top + whole.height + 2 * Theme.spaceL;
        const lowest = Math.max(0, view.contentHeight - view.height);
        if (top < view.contentY || bottom - top > view.height)
            view.contentY = Math.max(0, Math.min(top, lowest));
        else if (bottom > view.contentY + view.height)
            view.contentY = Math.min(lowest, bottom - view.height);
    }

    function firstProblem(item: Item): Item {
        for (let i = 0; i < item.children.length; ++i) {
            const child = item.children[i];
            const found = !child.visible ? null
                : (child.errorText ?? "") !== "" ? child : firstProblem(child);
            if (found)
                return found;
        }
        return null;
    }

    // Goes to the first field of a form that says what is wrong with it.
    function revealFirstProblem() {
        const field = firstProblem(contentItem.contentItem);
        field?.forceActiveFocus(Qt.TabFocusReason);
        reveal(field);
    }

    // Brings an item into sight that may lie in a part which is just opening: its place is known only
    // when the next frames have been laid out.
    function reveal(item: Item) {
        if (!Window.window)
            return; // the page has just closed
        revealed = item;
        framesLeft = 3;
        Window.window.update();
    }

    // The arrows only where nothing inside has the focus, which may mean something else by them.
    function scrollBy(event: var) {
        const distances = new Map([[Qt.Key_PageUp, -0.9 * height], [Qt.Key_PageDown, 0.9 * height]]);
        if (Window.activeFocusItem === root)
            distances.set(Qt.Key_Up, -60).set(Qt.Key_Down, 60);
        if (!distances.has(event.key))
            return;
        const view = contentItem;
        const wanted = view.contentY + distances.get(event.key);
        const place = Math.max(0, Math.min(view.contentHeight - view.height, wanted));
        event.accepted = place !== view.contentY; // else a view around this one may scroll
        view.contentY = place;
    }

    property Item revealed
    property int framesLeft: 0

    readonly property Connections frameWatch: Connections {
        target: root.Window.window
        enabled: root.framesLeft > 0
        function onAfterAnimating() {
            root.show(root.revealed);
            if (--root.framesLeft > 0)
                root.Window.window.update();
        }
    }

    implicitWidth: contentWidth + leftPadding + rightPadding
    implicitHeight: contentHeight + topPadding + bottomPadding
    contentWidth: availableWidth
    clip: true
    focus: true // the template is a focus scope: a child that wants the focus gets it through here
    Keys.onPressed: event => scrollBy(event)

    // A call for later would come even when the view is gone by then.
    property Item focused
    readonly property Timer focusDelay: Timer {
        interval: 0
        onTriggered: root.reveal(root.focused)
    }

    // As a property: a child that is no item would part the view from its scroll bars.
    readonly property Connections focusWatch: Connections {
        target: root.Window.window
        function onActiveFocusItemChanged() {
            const item = root.Window.activeFocusItem;
            // A popup only borrows the focus: the view stays where the user has scrolled it.
            if (!item || item === root.focused || item === root.Window.contentItem
                    || root.layerOf(item) !== root.layerOf(root))
                return;
            root.focused = item;
            // A view that moves under a pressed mouse would take the click away.
            if (item.focusReason === Qt.MouseFocusReason)
                root.focusDelay.stop();
            else
                root.focusDelay.restart();
        }
    }

    T.ScrollBar.vertical: AppScrollBar {
        parent: root
        x: root.width - width
        height: root.height
    }
    T.ScrollBar.horizontal: AppScrollBar {
        parent: root
        y: root.height - height
        width: root.width
    }
}
