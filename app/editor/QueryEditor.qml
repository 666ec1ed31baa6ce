import QtQuick
import QtQuick.Layouts
import Korvel.Editor
import Korvel.Sessions
import Korvel.Ui

// The upper pane of a database workspace: tabs of SQL, the toolbar, and the text of the shown tab.
FocusScope {
    id: root

    required property DatabaseSession session
    property var databases: []
    // Whether keys reach the workspace: the text, its rows or the schema.
    property bool inUse: activeFocus

    focus: true

    // A SQLite session is one file: its tabs have nothing to choose.
    readonly property bool hasServerLevel: WorkspaceParts.databasesOf(session).hasServerLevel

    readonly property QueryEditorState editor: QueryEditors.editorOf(session)

    // A run or an explanation has ended, and its result is there.
    signal ran()

    Connections {
        target: root.editor
        function onRan() { root.ran(); }
        function onTextReplaced() { root.focusText(); }
    }

    // The text can always be written: what was sent is a copy.
    readonly property bool busy: editor.results.runningLong

    Connections {
        target: root.editor.results
        // What is typed behind the press of a button is meant for the text.
        function onRunningChanged() {
            if (root.editor.results.running && root.activeFocus)
                root.goOn();
        }
    }

    function focusText() {
        const page = pages.itemAt(editor.currentIndex);
        if (page?.item)
            page.item.focusText();
    }

    function typeText(text: string) {
        pages.itemAt(editor.currentIndex)?.item?.typeText(text);
    }

    // In the text, or in its search when the run began there.
    function goOn() {
        const page = pages.itemAt(editor.currentIndex);
        if (page)
            page.forceActiveFocus(Qt.OtherFocusReason);
    }

    function selectBeside(step: int) {
        editor.selectTab((editor.currentIndex + step + editor.count) % editor.count);
    }

    // One press, one run, however long the key stays down.
    Shortcut {
        enabled: root.visible && root.activeFocus
        sequences: ["Ctrl+Return", "Ctrl+Enter"]
        autoRepeat: false
        onActivated: root.editor.runActiveTab()
    }
    Shortcut {
        enabled: root.visible && root.inUse
        sequence: "Ctrl+T"
        autoRepeat: false
        onActivated: {
            root.editor.newTab();
            root.focusText();
        }
    }
    Shortcut {
        enabled: root.visible && root.inUse && !root.busy // the result would have no place
        sequence: "Ctrl+W"
        autoRepeat: false
        onActivated: root.editor.closeTab(root.editor.currentIndex)
    }
    Shortcut {
        enabled: root.visible && root.inUse
        sequence: "Ctrl+PgDown"
        onActivated: root.selectBeside(1)
    }
    Shortcut {
        enabled: root.visible && root.inUse
        sequence: "Ctrl+PgUp"
        onActivated: root.selectBeside(-1)
    }

    ColumnLayout {
        anchors.fill: parent
        spacing: 0

        OverflowTabRow {
            id: tabRow

            objectName: "queryTabs"
            Layout.fillWidth: true
            Layout.preferredHeight: 44
            Layout.leftMargin: Theme.spaceM
            model: root.editor
            currentIndex: root.editor.currentIndex
            reservedWidth: 40
            onActivated: index => root.editor.selectTab(index)
            onMoved: (from, to) => root.editor.moveTab(from, to)
            onCloseWanted: index => root.editor.closeTab(index)
            Keys.onMenuPressed: menu.openAt(currentIndex, currentTab)

            trailing: AppIconButton {
                implicitWidth: 32
                implicitHeight: 32
                iconName: "add"
                toolTip: "New query tab"
                onClicked: root.editor.newTab()
            }

            delegate: QueryTabChip {
                current: index === root.editor.currentIndex
                showsDatabase: root.hasServerLevel
                closable: root.editor.count > 1
                onCloseWanted: if (tabRow.mayClose()) root.editor.closeTab(index)
                onMenuWanted: menu.openAt(index, this)
            }
        }
        Rectangle {
            Layout.fillWidth: true
            implicitHeight: 1
            color: AppPalette.border
        }
        EditorToolbar {
            Layout.fillWidth: true
            editor: root.editor
            busy: root.busy
            databases: root.databases
            hasServerLevel: root.hasServerLevel
            databaseName: root.editor.databaseLabel(root.databases[0] ?? "")
            engineName: root.session.engineName
            hostName: root.hasServerLevel ? root.session.details.host : ""
        }

        Item {
            Layout.fillWidth: true
            Layout.fillHeight: true

            Repeater {
                id: pages

                model: root.editor

                // A text is filled into its view when the tab is first shown: a start with many
                // large ones would take its time.
                delegate: Loader {
                    id: page

                    required property int index
                    required property QueryTab tab
                    readonly property bool current: index === root.editor.currentIndex

                    anchors.fill: parent
                    visible: current
                    focus: current
                    active: false
                    onCurrentChanged: if (current) active = true
                    Component.onCompleted: if (current) active = true
                    sourceComponent: SqlTextEditor {
                        document: page.tab.document
                        showTopBorder: true
                        reachedByTab: true
                        focus: page.current
                    }
                }
            }
        }

        Item {
            Layout.fillWidth: true
            implicitHeight: 24

            AppText {
                readonly property SqlDocument shown: root.editor.currentTab?.document ?? null

                x: Theme.spaceM
                height: parent.height
                verticalAlignment: Text.AlignVCenter
                text: shown ? "Lines: %1   Chars: %2".arg(shown.lineCount).arg(shown.length) : ""
                size: Theme.fontCaption
                secondary: true
            }
        }
    }

    AppMenu {
        id: menu

        property int index: -1

        function openAt(tab: int, item: Item) {
            index = tab;
            popup(item, 0, item.height - 2);
        }

        AppMenuItem {
            text: "Rename"
            iconName: "edit"
            onTriggered: root.editor.renameTab(menu.index)
        }
        AppMenuSeparator { }
        AppMenuItem {
            text: "Close"
            iconName: "close"
            onTriggered: root.editor.closeTab(menu.index)
        }
        AppMenuItem {
            text: "Close All Except This"
            enabled: root.editor.count > 1
            onTriggered: root.editor.closeOtherTabs(menu.index)
        }
        AppMenuItem {
            text: "Close All"
            enabled: root.editor.count > 1
            onTriggered: root.editor.closeAllTabs()
        }
    }
}
