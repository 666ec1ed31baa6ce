import QtQuick
import QtQuick.Templates as T
import Korvel.Storage
import Korvel.Ui

// The entries of a folder as a list or as a grid. Both are walked with the arrow keys; Return does
// what a click does.
FocusScope {
    id: root

    required property FileBrowserState browser
    property bool isWide: true
    property real bottomRoom

    signal activated(int row)
    signal deleteRequested(int row)
    signal menuRequested(int row, Item button)
    signal contextMenuRequested(int row)

    readonly property Item view: browser.isGridView ? grid.item : list.item
    readonly property int currentRow: view?.currentIndex ?? -1

    function beginAtFirst() {
        if (view && view.currentIndex < 0 && view.count > 0)
            view.currentIndex = 0;
    }

    // By how many entries a key moves on.
    function stepOf(key: int): int {
        const rows = view.currentItem ? Math.floor(view.height / view.currentItem.height) : 0;
        const page = rows * (view.columns ?? 1);
        const steps = {[Qt.Key_Home]: -view.count, [Qt.Key_End]: view.count,
            [Qt.Key_PageUp]: -page, [Qt.Key_PageDown]: page};
        return steps[key] ?? 0;
    }

    Connections {
        target: root.browser
        function onShownAnew() {
            if (!root.view)
                return;
            root.view.currentIndex = Math.min(0, root.view.count - 1);
            root.view.positionViewAtBeginning();
        }
    }
    onViewChanged: beginAtFirst()

    // For both views, behind their own keys. A view that waits for another folder keeps the focus; and
    // a key that is held down would go on in the folder that it has opened.
    Keys.onPressed: event => {
        if (!visible)
            return;
        const step = stepOf(event.key);
        if (step !== 0) {
            view.currentIndex = Math.max(0, Math.min(view.count - 1, view.currentIndex + step));
            event.accepted = true;
            return;
        }
        const opens = event.key === Qt.Key_Return || event.key === Qt.Key_Enter;
        const isMenuKey = event.key === Qt.Key_Menu
            || event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier;
        const deletes = event.key === Qt.Key_Delete && browser.selectedCount === 0;
        if (!opens && !isMenuKey && !deletes && event.key !== Qt.Key_Space)
            return;
        event.accepted = true;
        beginAtFirst();
        if (event.isAutoRepeat || currentRow < 0)
            return;
        if (opens)
            activated(currentRow);
        else if (deletes)
            deleteRequested(currentRow);
        else if (!isMenuKey)
            browser.toggleSelected(currentRow);
        else if (view.currentItem)
            menuRequested(currentRow, view.currentItem);
    }

    Loader {
        id: list

        anchors.fill: parent
        focus: active
        active: !root.browser.isGridView
        sourceComponent: ListView {
            id: rows

            focus: true
            clip: true
            model: root.browser.entries
            cacheBuffer: 0 // rows made ahead are asked for when their folder is gone
            bottomMargin: root.bottomRoom
            boundsBehavior: Flickable.StopAtBounds
            highlightMoveDuration: 0
            activeFocusOnTab: true
            Accessible.role: Accessible.List
            Accessible.name: "Files"
            delegate: FileRow {
                width: rows.width
                isWide: root.isWide
                selects: root.browser.isSelectionMode
                isCurrent: ListView.isCurrentItem && rows.activeFocus
                onPressed: rows.currentIndex = index
                onActivated: root.activated(index)
                onSelectionToggled: root.browser.toggleSelected(index)
                onMenuRequested: button => root.menuRequested(index, button)
                onContextMenuRequested: root.contextMenuRequested(index)
            }
            T.ScrollBar.vertical: AppScrollBar { }
        }
    }
    Loader {
        id: grid

        anchors.fill: parent
        anchors.leftMargin: Theme.spaceXl
        anchors.rightMargin: Theme.spaceM
        focus: active
        active: root.browser.isGridView
        sourceComponent: GridView {
            id: tiles

            readonly property int columns: Math.max(1, Math.ceil(width / (180 + Theme.spaceM)))

            focus: true
            clip: true
            model: root.browser.entries
            cacheBuffer: 0
            topMargin: Theme.spaceM
            bottomMargin: root.bottomRoom
            boundsBehavior: Flickable.StopAtBounds
            cellWidth: Math.floor(width / columns)
            cellHeight: Math.round((cellWidth - Theme.spaceM) / 1.15) + Theme.spaceM
            activeFocusOnTab: true
            Accessible.role: Accessible.List
            Accessible.name: "Files"
            delegate: FileTile {
                width: tiles.cellWidth - Theme.spaceM
                height: tiles.cellHeight - Theme.spaceM
                selects: root.browser.isSelectionMode
                isCurrent: GridView.isCurrentItem && tiles.activeFocus
                onPressed: tiles.currentIndex = index
                onActivated: root.activated(index)
                onSelectionToggled: root.browser.toggleSelected(index)
                onMenuRequested: button => root.menuRequested(index, button)
                onContextMenuRequested: root.contextMenuRequested(index)
            }
            T.ScrollBar.vertical: AppScrollBar { }
        }
    }
}
