import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A row of tabs and the control that opens the next one, which always stays in sight: when the
// tabs need more room, they scroll beside it. Tabs are dragged to another place; the arrow keys go
// from tab to tab and move the tab with Control and Shift, and Delete closes it.
Item {
    id: root

    property alias model: tabs.model
    property alias delegate: tabs.delegate
    property int currentIndex: -1
    property Item trailing
    property real reservedWidth: trailing ? trailing.implicitWidth : 0

    readonly property int count: tabs.count
    readonly property Item currentTab: count > 0 ? tabs.itemAt(currentIndex) : null
    readonly property bool overflowing: row.width + reservedWidth + gap > width
    readonly property int gap: 4
    readonly property bool atEnd: view.contentX >= view.contentWidth - view.width

    // A tab was clicked or reached by a key; the page makes it the current one.
    signal activated(int index)
    // `to` is the index that the tab has in the end.
    signal moved(int from, int to)
    // Never of the last tab.
    signal closeWanted(int index)

    // Asked by the cross of a tab: the second click of a double one would close the neighbour that
    // has come beneath the mouse.
    function mayClose(): bool {
        return !DoublePresses.isSecond(root);
    }

    function show(tab: Item) {
        if (!tab)
            return;
        if (tab.x < view.contentX)
            scrollTo(tab.x);
        else if (tab.x + tab.width > view.contentX + view.width)
            scrollTo(tab.x + tab.width - view.width);
    }

    function scrollTo(position: real) {
        view.contentX = Math.max(0, Math.min(position, view.contentWidth - view.width));
    }

    function showCurrent() {
        if (!drag.active)
            show(tabs.itemAt(currentIndex));
    }

    // Unlike Qt.callLater() it goes with the row.
    Timer { id: soon; interval: 0; onTriggered: root.showCurrent() }

    implicitWidth: row.width + reservedWidth + gap
    implicitHeight: Math.max(row.height, trailing ? trailing.implicitHeight : 0)
    activeFocusOnTab: true
    Accessible.role: Accessible.PageTabList
    Accessible.name: "Tabs"
    // The tabs never have the keyboard: the row tells which one its keys have reached.
    Accessible.description: currentTab?.Accessible.name ?? ""
    onCurrentIndexChanged: soon.restart()
    onWidthChanged: soon.restart()
    onCountChanged: soon.restart()
    onTrailingChanged: {
        if (!trailing)
            return;
        trailing.parent = end;
        trailing.anchors.verticalCenter = end.verticalCenter;
    }

    Keys.onPressed: event => {
        if (event.key === Qt.Key_Delete && activeFocus && count > 1) {
            event.accepted = true;
            if (!event.isAutoRepeat)
                closeWanted(currentIndex);
            return;
        }
        const steps = {[Qt.Key_Left]: -1, [Qt.Key_Right]: 1, [Qt.Key_Home]: -count, [Qt.Key_End]: count};
        const step = steps[event.key];
        if (step === undefined || count === 0)
            return;
        event.accepted = true;
        const next = Math.max(0, Math.min(count - 1, currentIndex + step));
        if (next === currentIndex)
            return;
        const moving = Qt.ControlModifier | Qt.ShiftModifier;
        if ((event.modifiers & moving) === moving)
            moved(currentIndex, next);
        else
            activated(next);
        // The page of the next tab takes the focus; the keys are for the row until it is left.
        forceActiveFocus(Qt.TabFocusReason);
    }

    Item {
        id: frame

        width: root.overflowing
            ? Math.max(0, root.width - root.reservedWidth - root.gap) : row.width
        height: parent.height

        Flickable {
            id: view

            anchors.fill: parent
            contentWidth: row.width
            contentHeight: height
            interactive: false
            clip: root.overflowing

            // Beneath the tabs, whose own buttons come first.
            MouseArea {
                width: row.width
                height: view.height
                onPressed: mouse => {
                    const index = drag.indexAt(mouse.x);
                    if (index >= 0)
                        root.activated(index);
                }
            }

            Row {
                id: row

                height: childrenRect.height
                anchors.verticalCenter: parent.verticalCenter
                spacing: root.gap
                // A new tab has its place only now.
                onWidthChanged: soon.restart()

                Repeater { id: tabs }
            }

            Rectangle {
                visible: root.activeFocus && root.currentTab !== null
                x: root.currentTab?.x ?? 0
                width: root.currentTab?.width ?? 0
                height: row.height
                anchors.verticalCenter: parent.verticalCenter
                radius: Theme.radiusControl
                color: "transparent"
                border.width: 2
                border.color: AppPalette.accent
            }

            T.ScrollBar.horizontal: AppScrollBar { thickness: 3; padding: 0 }
        }

        WheelHandler {
            acceptedDevices: PointerDevice.Mouse | PointerDevice.TouchPad
            enabled: root.overflowing
            onWheel: event => root.scrollTo(view.contentX - (event.angleDelta.x || event.angleDelta.y) / 2)
        }

        DragHandler {
            id: drag

            property int from: -1
            property int to: -1
            property real grip: 0

            function indexAt(position: real): int {
                for (let i = 0; i < tabs.count; ++i) {
                    const tab = tabs.itemAt(i);
                    if (position >= tab.x && position < tab.x + tab.width)
                        return i;
                }
                return -1;
            }

            function start() {
                const position = frame.mapToItem(row, centroid.pressPosition).x;
                from = indexAt(position);
                to = from;
                if (from < 0)
                    return;
                grip = position - tabs.itemAt(from).x;
                tabs.itemAt(from).z = 1;
                // A quick drag may come as a single move, which has begun it.
                follow();
            }

            // Lays the tabs out as a drop would leave them, with the dragged one at the mouse.
            function follow() {
                if (from < 0)
                    return;
                const tab = tabs.itemAt(from);
                const position = frame.mapToItem(row, centroid.position).x - grip;
                tab.x = Math.max(0, Math.min(row.width - tab.width, position));
                const others = [];
                for (let i = 0; i < tabs.count; ++i) {
                    if (i !== from)
                        others.push(tabs.itemAt(i));
                }
                let best = Infinity;
                let left = 0;
                for (let place = 0; place <= others.length; ++place) {
                    if (Math.abs(left - tab.x) < best) {
                        best = Math.abs(left - tab.x);
                        to = place;
                    }
                    left += (others[place]?.width ?? 0) + row.spacing;
                }
                left = 0;
                others.forEach((other, place) => {
                    if (place === to)
                        left += tab.width + row.spacing;
                    other.x = left;
                    left += other.width + row.spacing;
                });
            }

            function finish() {
                if (from < 0)
                    return;
                tabs.itemAt(from).z = 0;
                const [source, destination] = [from, to];
                from = -1;
                if (source !== destination)
                    root.moved(source, destination);
                row.forceLayout();
            }

            target: null
            grabPermissions: PointerHandler.CanTakeOverFromAnything
            onActiveChanged: active ? start() : finish()
            onCentroidChanged: {
                if (active)
                    follow();
            }
        }

        // Goes on scrolling while a tab is held at an end of the row.
        Timer {
            readonly property real pull: {
                const x = drag.centroid.position.x;
                return x < 32 ? -10 : x > frame.width - 32 ? 10 : 0;
            }

            interval: 16
            repeat: true
            running: drag.active && drag.from >= 0 && root.overflowing && pull !== 0
            onTriggered: {
                root.scrollTo(view.contentX + pull);
                drag.follow();
            }
        }
    }

    Item {
        id: end

        x: frame.width + (root.count > 0 && !root.overflowing ? root.gap : 0)
        width: root.reservedWidth
        height: parent.height
    }
}
