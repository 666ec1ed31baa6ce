import QtQuick
import Korvel.Storage
import Korvel.Ui

// The page of one storage tab: a folder of the store, and what can be done in it.
FocusScope {
    id: root

    required property string tabId

    readonly property FileBrowserState browser: FileBrowsers.browserOf(tabId)
    readonly property FileBrowserActions actions: FileBrowsers.actionsOf(tabId)
    readonly property bool isWide: width > 600
    readonly property bool hasList: !browser.isLoading && browser.errorText === ""

    property AppMenu entryMenu
    property var menuEntry // the folder may be read anew while the menu is open

    function menuFor(row: int): AppMenu {
        if (!entryMenu)
            entryMenu = entryMenuComponent.createObject(root);
        menuEntry = browser.keptEntry(row);
        return entryMenu;
    }

    focus: true
    Keys.onPressed: event => {
        const control = event.modifiers & Qt.ControlModifier;
        if (!event.isAutoRepeat && (event.key === Qt.Key_F5 || control && event.key === Qt.Key_R))
            browser.loadFolder();
        else if (event.key === Qt.Key_Backspace || event.modifiers & Qt.AltModifier && event.key === Qt.Key_Up)
            browser.goToParent();
        else if (control && event.key === Qt.Key_F)
            browser.isSearchMode = true;
        else if (control && event.key === Qt.Key_A && hasList)
            browser.selectAll();
        else if (event.key === Qt.Key_Delete && browser.selectedCount > 0)
            actions.deleteSelected();
        else if (event.key === Qt.Key_Escape && browser.isSelectionMode)
            browser.isSelectionMode = false;
        else if (event.key === Qt.Key_Escape && browser.isSearchMode)
            browser.isSearchMode = false;
        else
            return;
        event.accepted = true;
    }

    BrowserBar {
        id: bar

        width: parent.width
        browser: root.browser
        actions: root.actions
        onKeyboardFreed: view.forceActiveFocus(Qt.OtherFocusReason)
    }
    BrowserPath {
        id: path

        anchors.top: bar.bottom
        width: parent.width
        browser: root.browser
    }
    FormNote {
        id: gap

        anchors.top: path.bottom
        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        visible: root.hasList && root.browser.gap !== "" && root.browser.entryCount > 0
        height: visible ? implicitHeight : 0
        iconName: "warning"
        tone: AppPalette.amber
        text: "The server does not list all that is in this folder: " + root.browser.gap
    }
    FileColumns {
        id: columns

        anchors.top: gap.bottom
        width: parent.width
        visible: root.isWide && !root.browser.isGridView && root.hasList && root.browser.entryCount > 0
        height: visible ? 32 : 0
        indent: root.browser.isSelectionMode
    }

    FileView {
        id: view

        anchors.top: columns.bottom
        anchors.bottom: parent.bottom
        width: parent.width
        visible: root.hasList && root.browser.visibleCount > 0
        focus: true
        browser: root.browser
        isWide: root.isWide
        bottomRoom: 88 // the round button hides no row for ever
        onActivated: row => root.actions.open(row)
        onDeleteRequested: row => root.actions.deleteEntry(row)
        onMenuRequested: (row, item) => root.menuFor(row).openBelow(item)
        onContextMenuRequested: row => root.menuFor(row).popup(root)
    }

    AppSpinner {
        id: spinner

        anchors.centerIn: view
        visible: root.browser.isLoading
        size: 32
        onVisibleChanged: cancel.isWanted = false
    }
    AppButton {
        id: cancel

        property bool isWanted: false

        anchors.top: spinner.bottom
        anchors.topMargin: Theme.spaceL
        anchors.horizontalCenter: spinner.horizontalCenter
        visible: spinner.visible && isWanted
        text: Tr.text("cancel")
        onClicked: {
            view.forceActiveFocus(Qt.OtherFocusReason);
            root.browser.cancel();
        }

        // Most waits are over before anybody could read it.
        Timer {
            interval: 1000
            running: spinner.visible
            onTriggered: cancel.isWanted = true
        }
    }
    BrowserNote {
        anchors.centerIn: view
        visible: !root.browser.isLoading && root.browser.errorText !== ""
        iconName: "error_outline"
        iconColor: AppPalette.dangerInk
        title: "Error loading storage content"
        text: root.browser.errorText
        actionText: "Try Again"
        onActionTriggered: {
            view.forceActiveFocus(Qt.OtherFocusReason);
            root.browser.loadFolder();
        }
    }
    BrowserNote {
        anchors.centerIn: view
        visible: root.hasList && root.browser.entryCount === 0
        iconName: root.browser.gap === "" ? "folder_open" : "visibility_off"
        title: root.browser.gap === "" ? "This folder is empty" : "The server does not show what is in this folder"
        text: root.browser.gap
    }
    BrowserNote {
        anchors.centerIn: view
        visible: root.hasList && root.browser.entryCount > 0 && root.browser.visibleCount === 0
        iconName: "search_off"
        title: "No results found for \"" + root.browser.searchQuery + "\""
        text: "Check the spelling or try another term"
    }

    FilePageBar {
        anchors.bottom: parent.bottom
        anchors.bottomMargin: Theme.spaceL
        anchors.horizontalCenter: parent.horizontalCenter
        visible: view.visible && root.browser.isPaginated
        browser: root.browser
    }
    UploadMenu {
        anchors.fill: parent
        visible: root.hasList && !root.browser.isSelectionMode
        actions: root.actions
        onKeyboardFreed: {
            if (view.visible)
                view.forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    Component {
        id: entryMenuComponent

        AppMenu {
            AppMenuItem {
                text: "Download"
                iconName: "download"
                onTriggered: root.actions.downloadKept(root.menuEntry)
            }
            AppMenuItem {
                text: "Delete"
                iconName: "delete"
                danger: true
                onTriggered: root.actions.deleteKept(root.menuEntry)
            }
        }
    }
}
