import QtQuick
import QtQuick.Layouts
import Korvel.Editor
import Korvel.Grid
import Korvel.Sessions
import Korvel.Ui

// The lower pane of a database workspace: what the last run of the shown editor tab came to.
FocusScope {
    id: root

    required property DatabaseSession session
    property bool editorShown: true

    readonly property QueryEditorState editor: QueryEditors.editorOf(session)
    readonly property QueryTab tab: editor.currentTab
    readonly property var result: tab.result

    readonly property ResultModel model: ResultModels.modelOf(tab)
    readonly property RowEdits edits: ResultModels.editsOf(editor, tab)
    // A file is known by its name, not by its path.
    readonly property string databaseName: WorkspaceParts.databasesOf(session).hasServerLevel
        ? result.target : result.target.replace(/.*[\/\\]/, "")

    readonly property int selected: model.selectedCount
    readonly property string countText: {
        if (result.isEmpty)
            return "0 rows";
        return result.count + (result.count === 1 ? " row" : " rows")
            + (result.moreRows ? ", more exist" : "") + (tab.undoneNote !== "" ? " · " + tab.undoneNote : "");
    }

    function focusResult() {
        if (view.item.grid)
            view.item.grid.focusRows();
        else
            view.item.focusText();
    }

    function executeAgain() {
        focusResult(); // not the button: the rows are what was asked for
        editor.refresh();
    }

    // The selected rows, or else the one that the keyboard stands on.
    function askToDelete(row = -1) {
        if (edits.readOnlyReason !== "")
            SnackBar.show(edits.readOnlyReason, SnackBar.Danger);
        if (edits.readOnlyReason !== "" || edits.writing)
            return;
        const isMarkedHere = selected === 0;
        if (isMarkedHere)
            model.setRowSelected(row, true);
        if (selected === 0)
            return;
        const rows = edits; // the shown tab may be another one by the time of the answer
        const shown = model;
        DialogService.show(Qt.resolvedUrl("DeleteRowsDialog.qml"),
            {edits: rows, count: selected, hiddenCount: model.selectedRowsHiddenBySearch()}, agreed => {
                if (agreed)
                    rows.deleteSelected();
                if (isMarkedHere) // else the next key would take this row along
                    shown.clearSelection();
            });
    }

    Shortcut {
        enabled: root.visible && root.activeFocus
        sequence: "F5"
        autoRepeat: false
        onActivated: root.executeAgain()
    }
    Shortcut {
        enabled: root.visible && root.activeFocus && root.model.hasRows
        sequence: "Ctrl+F"
        onActivated: view.item.focusSearch()
    }

    // The buttons for selected and edited rows go with their work, and the keyboard with them.
    readonly property bool isFocusLost: {
        const now = activeFocus ? Window.activeFocusItem : null;
        return now !== null && (now === view || !now.visible);
    }
    onIsFocusLostChanged: soon.start()

    Timer {
        id: soon

        interval: 0
        onTriggered: {
            if (root.isFocusLost)
                root.focusResult();
        }
    }

    // Scripts that have read a result keep all of its rows until their values are collected, and
    // nothing else asks for that while the window rests.
    Timer {
        id: collecting

        interval: 100 // the new rows are on the screen
        onTriggered: gc()
    }
    Connections {
        target: root.model
        function onResultChanged() { collecting.start(); }
    }

    Rectangle {
        anchors.fill: parent
        color: AppPalette.background
    }

    Loader {
        id: view

        anchors.fill: parent
        focus: true
        sourceComponent: root.result.failed ? errorCard
            : root.result.isEmpty || root.result.hasRows ? rowsView : successCard
    }

    EditedRowsBar {
        id: editedBar

        anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
        edits: root.edits
        onReverted: root.focusResult()
    }

    Component {
        id: rowsView

        Item {
            readonly property alias grid: grid

            function focusSearch() { search.forceActiveFocus(Qt.TabFocusReason); }

            AppText {
                id: title

                x: Theme.spaceM
                visible: !root.editorShown
                height: visible ? 40 : 0
                verticalAlignment: Text.AlignVCenter
                text: "Workspace Results"
                size: Theme.fontTitle
                weight: Font.Bold
                Accessible.role: Accessible.Heading
            }
            // What the toolbar of the editor offers, as long as that is hidden.
            Row {
                anchors { right: parent.right; rightMargin: Theme.spaceM; verticalCenter: title.verticalCenter }
                visible: title.visible && root.editor.transactionOpen
                spacing: Theme.spaceS

                AppText {
                    anchors.verticalCenter: parent.verticalCenter
                    text: "Transaction open"
                    size: Theme.fontCaption
                    weight: Font.Bold
                }
                TransactionButtons {
                    height: 26
                    enabled: !root.editor.results.runningLong
                    editor: root.editor
                    iconOnly: root.width < 600
                }
            }
            RowLayout {
                id: summary

                x: Theme.spaceM
                y: title.height
                width: Math.min(implicitWidth, (search.visible ? search.x : again.x) - x - Theme.spaceM)
                height: 40
                spacing: Theme.spaceS

                AppIcon {
                    name: "table_chart"
                    size: 18
                    color: AppPalette.accentInk
                }
                AppText {
                    text: root.editorShown ? "Results" : "Output"
                    weight: Font.Bold
                }
                HintedText {
                    Layout.fillWidth: true
                    visible: root.databaseName !== ""
                    text: "· " + root.databaseName
                    size: Theme.fontSmall
                    color: AppPalette.accentInk
                }
                // What is selected takes the place of the figures: a bar of its own would push the
                // rows away from under the mouse.
                AppText {
                    visible: root.selected > 0
                    text: root.selected + (root.selected === 1 ? " row selected" : " rows selected")
                    size: Theme.fontSmall
                    weight: Font.DemiBold
                }
                SelectionActions {
                    visible: root.selected > 0
                    iconsOnly: root.width < 900
                    model: root.model
                    edits: root.edits
                    onDeleteWanted: root.askToDelete()
                }
                Item {
                    visible: root.edits.readOnlyReason !== ""
                    implicitWidth: 18
                    implicitHeight: 18
                    Accessible.role: Accessible.StaticText
                    Accessible.name: root.edits.readOnlyReason

                    AppIcon {
                        name: "lock"
                        size: 16
                    }
                    HoverHandler { id: lockHover }
                    HoverTip {
                        text: root.edits.readOnlyReason
                        wanted: lockHover.hovered
                    }
                }
                AppText {
                    id: count

                    visible: root.selected === 0
                    text: root.countText
                    size: Theme.fontSmall
                    secondary: true
                }
                AppText {
                    id: time

                    visible: root.result.milliseconds > 0 && root.selected === 0
                    text: "· " + root.result.milliseconds + "ms"
                    size: Theme.fontSmall
                    secondary: true
                }
            }
            ResultSearchField {
                id: search

                // The database's name may be cut short for it, the figures never.
                readonly property real room: parent.width - count.implicitWidth - time.implicitWidth - changed.width - 321

                anchors { right: save.left; rightMargin: Theme.spaceXs; verticalCenter: summary.verticalCenter }
                width: Math.max(120, Math.min(220, room))
                visible: root.model.hasRows
                model: root.model
                onRowsWanted: grid.focusRows()
            }
            AppIconButton {
                id: save

                anchors { right: changed.left; verticalCenter: summary.verticalCenter }
                visible: root.model.hasRows
                iconName: "download"
                toolTip: "Export"
                onClicked: DialogService.show(Qt.resolvedUrl("ExportResultsDialog.qml"),
                    {editor: root.editor, rows: root.model, moreExist: root.result.moreRows})
            }
            Item {
                id: changed

                anchors { right: again.left; verticalCenter: summary.verticalCenter }
                visible: root.tab.changeNote !== ""
                width: visible ? 18 : 0
                height: 18
                Accessible.role: Accessible.StaticText
                Accessible.name: root.tab.changeNote

                AppIcon {
                    anchors.centerIn: parent
                    name: "schedule"
                    size: 16
                    color: AppPalette.amber
                }
                HoverHandler { id: changedHover }
                HoverTip {
                    text: root.tab.changeNote
                    wanted: changedHover.hovered
                }
            }
            AppIconButton {
                id: again

                anchors { right: parent.right; rightMargin: Theme.spaceS; verticalCenter: summary.verticalCenter }
                iconName: "refresh"
                toolTip: "Re-execute query"
                Accessible.description: root.tab.changeNote
                ignoresSecondClick: true
                onClicked: root.executeAgain()
            }
            Rectangle {
                id: line

                anchors.top: summary.bottom
                width: parent.width
                height: 1
                color: AppPalette.border
            }
            ResultGrid {
                id: grid

                anchors { top: line.bottom; bottom: parent.bottom; left: parent.left; right: parent.right }
                focus: true
                model: root.model
                edits: root.edits
                coveredHeight: editedBar.visible ? editedBar.height : 0
                onDeleteWanted: row => root.askToDelete(row)
            }
        }
    }

    Component {
        id: successCard

        ResultCard {
            tone: warning !== "" ? AppPalette.amber : AppPalette.green
            iconName: warning !== "" ? "warning" : "check_circle"
            title: "SQL Success"
            database: root.databaseName
            facts: [root.result.count >= 0 ? "Affected rows: " + root.result.count : "",
                    root.result.milliseconds > 0 ? root.result.milliseconds + "ms" : "",
                    root.editor.transactionOpen && root.tab.hasOpenChanges ? "Not committed yet."
                        : root.tab.undoneNote]
                .filter(fact => fact !== "").join(" · ")
            warning: root.result.warning
            text: root.result.sql
        }
    }

    Component {
        id: errorCard

        ResultCard {
            tone: AppPalette.danger
            iconName: "error"
            title: "SQL Error"
            wasSent: root.result.wasSent
            database: root.databaseName
            text: root.result.errorText
        }
    }
}
