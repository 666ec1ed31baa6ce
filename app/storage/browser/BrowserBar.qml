import QtQuick
import Korvel.Storage
import Korvel.Ui

// The bar above a folder: the store's name, the search, or what is done with the selection.
Rectangle {
    id: root

    required property FileBrowserState browser
    required property FileBrowserActions actions

    signal keyboardFreed()

    // A field or button that is gone keeps the keyboard: unseen, the search would go on filtering.
    function freeKeyboard() {
        const item = Window.activeFocusItem;
        if (visible && item && !item.visible)
            keyboardFreed();
    }

    readonly property bool selects: browser.isSelectionMode && browser.selectedCount > 0
    readonly property bool searches: !selects && browser.isSearchMode

    onSelectsChanged: Qt.callLater(freeKeyboard)
    onSearchesChanged: Qt.callLater(freeKeyboard)

    implicitHeight: 56
    color: selects ? AppPalette.faded(AppPalette.accent, 0.1) : "transparent"

    component ViewButton: AppIconButton {
        iconName: root.browser.isGridView ? "view_list" : "grid_view"
        toolTip: root.browser.isGridView ? "List View" : "Grid View"
        onClicked: root.browser.isGridView = !root.browser.isGridView
    }
    component RefreshButton: AppIconButton {
        iconName: "refresh"
        toolTip: Tr.text("refresh")
        onClicked: root.browser.loadFolder()
    }

    AppIconButton {
        id: close

        x: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        visible: root.selects
        iconName: "close"
        toolTip: "Exit Selection Mode"
        onClicked: root.browser.isSelectionMode = false
    }
    AppText {
        anchors.left: close.right
        anchors.leftMargin: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        visible: root.selects
        text: root.browser.selectedCount + " selected"
        size: Theme.fontTitle
        weight: Font.Bold
    }

    Column {
        anchors.left: parent.left
        anchors.leftMargin: Theme.spaceXl
        anchors.right: buttons.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        visible: !root.selects && !root.searches

        AppText {
            width: parent.width
            text: root.browser.hostName
            size: Theme.fontTitle
            weight: Font.Bold
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            text: root.browser.protocol
            size: Theme.fontCaption
            secondary: true
        }
    }

    AppTextField {
        id: search

        anchors.left: parent.left
        anchors.leftMargin: Theme.spaceXl
        anchors.right: buttons.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        visible: root.searches
        placeholderText: "Search files and folders..."
        text: root.browser.searchQuery
        trailing: AppIconButton {
            implicitWidth: 28
            implicitHeight: 28
            iconName: "close"
            iconSize: 16
            toolTip: Tr.text("close")
            onClicked: root.browser.isSearchMode = false
        }
        onEdited: root.browser.searchQuery = text
        Keys.onDownPressed: {
            root.browser.finishSearch();
            if (root.browser.visibleCount > 0)
                root.keyboardFreed();
        }
        onVisibleChanged: {
            if (visible)
                forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    Row {
        id: buttons

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter

        AppIconButton {
            visible: root.selects
            iconName: "select_all"
            toolTip: "Select All"
            onClicked: root.browser.selectAll()
        }
        AppIconButton {
            visible: root.selects
            iconName: "download"
            toolTip: "Download Selected"
            onClicked: root.actions.downloadSelected()
        }
        AppIconButton {
            visible: root.selects
            iconName: "delete"
            color: AppPalette.dangerInk
            toolTip: "Delete Selected"
            onClicked: root.actions.deleteSelected()
        }
        AppIconButton {
            visible: !root.selects && !root.searches
            iconName: "search"
            toolTip: "Search"
            onClicked: root.browser.isSearchMode = true
        }
        AppIconButton {
            visible: !root.selects && !root.searches
            iconName: "checklist"
            color: root.browser.isSelectionMode ? AppPalette.accentInk : AppPalette.secondaryText
            toolTip: root.browser.isSelectionMode ? "Exit Selection Mode" : "Select Items"
            onClicked: root.browser.isSelectionMode = !root.browser.isSelectionMode
        }
        TransfersButton {
            visible: !root.selects
            onClicked: root.actions.openTransferQueue()
        }
        ViewButton { visible: !root.selects }
        RefreshButton { visible: !root.selects }
    }

    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
