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

    function activateCurrent() {
        beginAtFirst();
        if (currentRow >= 0)
            activated(currentRow);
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

    // For both views, behind their own keys.
    Keys.onPressed: event => {
        if (currentRow < 0)
            return;
        const isMenuKey = event.key === Qt.Key_Menu
            || event.key === Qt.Key_F10 && event.modifiers & Qt.ShiftModifier;
        if (event.key === Qt.Key_Space)
            browser.toggleSelected(currentRow);
        else if (event.key === Qt.Key_Delete && browser.selectedCount === 0)
            deleteRequested(currentRow);
        else if (isMenuKey && view.currentItem)
            menuRequested(currentRow, view.currentItem);
        else
            return;
        event.accepted = true;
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
            Keys.onReturnPressed: root.activateCurrent()
            Keys.onEnterPressed: root.activateCurrent()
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
            Keys.onReturnPressed: root.activateCurrent()
            Keys.onEnterPressed: root.activateCurrent()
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
