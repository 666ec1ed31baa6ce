import QtQuick
import Korvel.Grid
import Korvel.Ui

// The rows of a result: searched, sorted, paged, selected and edited.
FocusScope {
    id: root

    required property ResultModel model
    required property RowEdits edits
    property real coveredHeight: 0 // of what lies over its end

    readonly property int leadWidth: 45 + 40
    readonly property int rowHeight: 30
    // What the columns need, and what is left over, which they share.
    readonly property var wanted: {
        root.model.columnNames;
        return root.model.columnNames.map((name, column) => root.model.columnWidth(column));
    }
    readonly property real wantedTotal: wanted.reduce((sum, width) => sum + width, 0)
    readonly property real extra: wanted.length > 0
        ? Math.max(0, Math.floor((table.width - wantedTotal) / wanted.length)) : 0

    function focusRows() { table.forceActiveFocus(Qt.OtherFocusReason); }
    // The last one ends where the table does.
    function widthOf(column: int): real {
        const width = (wanted[column] ?? 100) + extra;
        return column < wanted.length - 1 ? width
            : Math.max(width, table.width - wantedTotal - extra * (wanted.length - 1) + wanted[column]);
    }

    // A join may have a thousand of them: only those in sight get a head.
    readonly property var columnStarts: {
        let end = 0;
        return wanted.map((width, column) => {
            const start = end;
            end += widthOf(column);
            return start;
        });
    }

    function openCell(row: int, column: int) {
        edits.openCell(model.tableRow(row), column);
    }

    function openMenu(row: int, column: int, place: Item) {
        menu.cell = edits.cellAt(model.tableRow(row), column);
        menu.isEdited = edits.canRevert(menu.cell);
        menu.popup(place, 0, place.height);
    }

    function copySelection() {
        const row = model.tableRow(table.at.y);
        if (model.selectedCount > 0)
            model.copySelectedRows();
        else if (row >= 0)
            model.copyValue(edits.cellAt(row, table.at.x));
        else
            return; // the search shows nothing
        SnackBar.show("Copied");
    }

    onExtraChanged: table.forceLayout()

    onActiveFocusChanged: if (activeFocus) edits.prepare()

    HoverHandler {
        id: gridHover

        onHoveredChanged: if (hovered) root.edits.prepare()
    }
    Connections {
        target: root.model
        function onResultChanged() { // under the pointer, as after each run that is repeated
            if (gridHover.hovered || root.activeFocus)
                root.edits.prepare();
        }
    }

    Connections {
        target: root.edits
        function onCellReady(cell) {
            DialogService.show(Qt.resolvedUrl("CellEditDialog.qml"),
                               {edits: root.edits, rows: root.model, cell: cell});
        }
        function onRowWanted(tableRow) {
            const row = root.model.showRow(tableRow);
            if (row >= 0)
                table.moveTo(table.at.x, row);
        }
    }

    AppMenu {
        id: menu

        property gridCell cell // whatever rows come while the menu is open
        property bool isEdited

        function letCellGo() {
            if (!visible)
                cell = root.edits.cellAt(-1, -1);
        }

        onClosed: Qt.callLater(letCellGo) // a chosen entry still needs it

        AppMenuItem {
            text: "Copy"
            iconName: "content_copy"
            onTriggered: {
                root.model.copyValue(menu.cell);
                SnackBar.show("Copied");
            }
        }
        AppMenuItem {
            visible: menu.isEdited
            text: "Revert Cell"
            iconName: "undo"
            onTriggered: root.edits.revertCell(menu.cell)
        }
    }

    Column {
        anchors.centerIn: parent
        visible: !root.model.hasRows
        spacing: Theme.spaceS

        AppIcon {
            anchors.horizontalCenter: parent.horizontalCenter
            name: "info_outline"
            size: 32
            color: AppPalette.secondaryText
        }
        AppText {
            text: "No results"
            secondary: true
        }
    }

    Item {
        id: filled

        anchors.fill: parent
        visible: root.model.hasRows

        Rectangle {
            id: head

            width: parent.width
            height: 30
            color: AppPalette.surface

            AppCheckBox {
                x: 45 + (40 - width) / 2
                anchors.verticalCenter: parent.verticalCenter
                boxSize: 16
                checked: root.model.allSelected
                Accessible.name: "Select all"
                onToggleRequested: checked => root.model.setAllSelected(checked)
            }
            Item {
                x: root.leadWidth
                width: parent.width - x
                height: parent.height
                clip: true

                Item {
                    id: heads

                    // In steps, so that few of them are judged anew while the rows scroll.
                    readonly property real sightStart: Math.floor(table.contentX / 200) * 200

                    x: -table.contentX

                    Repeater {
                        model: root.model.columnNames
                        delegate: Loader {
                            id: place

                            required property int index
                            required property string modelData

                            x: root.columnStarts[index] ?? 0
                            width: root.widthOf(index)
                            height: head.height
                            active: x < heads.sightStart + table.width + 200 && x + width > heads.sightStart
                            sourceComponent: ResultColumnHead {
                                text: place.modelData
                                isNumber: {
                                    root.model.columnNames; // another result may have the same names
                                    return root.model.isNumberColumn(place.index);
                                }
                                last: place.index === root.model.columnNames.length - 1
                                sorted: root.model.sortColumn === place.index
                                ascending: root.model.sortAscending
                                onClicked: root.model.sortByColumn(place.index)
                                onVisualFocusChanged: {
                                    if (visualFocus)
                                        table.showPart(place.x, place.width);
                                }
                            }
                        }
                    }
                }
            }
            Rectangle {
                anchors.bottom: parent.bottom
                width: parent.width
                height: 1
                color: AppPalette.border
            }
        }

        // The rows' numbers and marks stay in sight while the values scroll sideways.
        ListView {
            id: lead

            anchors { top: head.bottom; bottom: parent.bottom }
            width: root.leadWidth
            clip: true
            interactive: false
            cacheBuffer: 0 // its rows are made later, when another result may have come
            model: root.model
            contentY: table.contentY
            // The view moves itself back to its end when it grows: were that another end than the
            // values have, each mark would stand beside another row's values.
            bottomMargin: table.bottomMargin
            delegate: Rectangle {
                id: leadRow

                required property int index
                required property int number
                required property bool selected
                required property int rowState
                required property string reason

                width: root.leadWidth
                height: root.rowHeight
                color: RowColors.ground(rowState, selected, index)
                Accessible.description: reason

                HoverHandler { id: leadHover }
                HoverTip {
                    text: leadRow.reason
                    wanted: leadHover.hovered
                }

                AppText {
                    width: 45
                    height: parent.height
                    horizontalAlignment: Text.AlignHCenter
                    verticalAlignment: Text.AlignVCenter
                    text: leadRow.number
                    size: Theme.fontCaption
                    secondary: true
                }
                AppCheckBox {
                    x: 45 + (40 - width) / 2
                    anchors.verticalCenter: parent.verticalCenter
                    focusPolicy: Qt.NoFocus
                    boxSize: 16
                    checked: leadRow.selected
                    Accessible.name: "Select row " + leadRow.number
                    onToggleRequested: checked => root.model.setRowSelected(leadRow.index, checked)
                }
            }
        }

        TableView {
            id: table

            property point at: Qt.point(0, 0)

            function moveTo(column: int, row: int) {
                at = Qt.point(Math.max(0, Math.min(columns - 1, column)),
                              Math.max(0, Math.min(rows - 1, row)));
                // The template crashes where it has no cells: nothing is found, or rows have just come.
                if (leftColumn < 0)
                    forceLayout();
                if (leftColumn >= 0)
                    positionViewAtCell(at, TableView.Contain);
            }

            // Scrolls sideways, as little as it takes.
            function showPart(start: real, size: real) {
                contentX = Math.min(start, Math.max(contentX, start + size - width));
            }

            anchors { left: lead.right; right: parent.right; top: head.bottom; bottom: parent.bottom }
            clip: true
            focus: true
            activeFocusOnTab: true
            boundsBehavior: Flickable.StopAtBounds
            // The last row can be scrolled clear of the paging bar.
            bottomMargin: 48 + root.coveredHeight
            model: root.model
            columnWidthProvider: column => root.widthOf(column)
            rowHeightProvider: () => root.rowHeight
            reuseItems: true
            Accessible.role: Accessible.Table
            Accessible.name: "Result rows"
            // The cells never have the keyboard: the table tells which one its keys have reached.
            Accessible.description: root.model.shownCount === 0 ? ""
                : (root.model.columnNames[at.x] ?? "") + ": "
                    + (root.model.data(root.model.index(at.y, at.x), ResultModel.Text) ?? "")

            Keys.onPressed: event => {
                const steps = {
                    [Qt.Key_Left]: [-1, 0], [Qt.Key_Right]: [1, 0], [Qt.Key_Up]: [0, -1],
                    [Qt.Key_Down]: [0, 1], [Qt.Key_PageUp]: [0, -10], [Qt.Key_PageDown]: [0, 10]
                };
                const step = steps[event.key] ?? [0, 0];
                const actions = {
                    [Qt.Key_Return]: () => root.openCell(at.y, at.x),
                    [Qt.Key_Enter]: () => root.openCell(at.y, at.x),
                    [Qt.Key_F2]: () => root.openCell(at.y, at.x),
                    [Qt.Key_Menu]: () => root.openMenu(at.y, at.x, itemAtCell(at) ?? root),
                    [Qt.Key_Space]: () => root.model.toggleRow(at.y)
                };
                const action = actions[event.key];
                if (event.matches(StandardKey.Copy)) {
                    root.copySelection();
                } else if (steps[event.key] || action) {
                    moveTo(at.x + step[0], at.y + step[1]); // also back into sight
                    if (action && !event.isAutoRepeat) // else the key has done its work, perhaps in a dialog
                        action();
                } else {
                    return;
                }
                event.accepted = true;
            }

            delegate: GridValueCell {
                current: table.at.x === column && table.at.y === row
                // The view only stops to draw what it keeps for later: screen readers would read on.
                TableView.onPooled: visible = false
                TableView.onReused: visible = true
                onOpened: {
                    table.forceActiveFocus();
                    table.at = Qt.point(column, row);
                    root.openCell(row, column);
                }
                onMenuWanted: {
                    table.forceActiveFocus();
                    table.at = Qt.point(column, row);
                    root.openMenu(row, column, this);
                }
            }

            // One for all cells: hundreds of them are made when the rows scroll.
            HoverHandler {
                id: pointer

                readonly property point cell: hovered ? table.cellAtPos(point.position, true) : Qt.point(-1, -1)
            }
            AppIcon {
                readonly property Item cell: pointer.cell.x >= 0 ? table.itemAtCell(pointer.cell) : null
                readonly property bool isNumber: cell !== null && cell.isNumber

                z: 2
                visible: cell !== null && root.edits.readOnlyReason === ""
                    && root.edits.lockReason(root.edits.cellAt(root.model.tableRow(pointer.cell.y), pointer.cell.x)) === ""
                x: cell === null ? 0 : isNumber ? cell.x + Theme.spaceXs : cell.x + cell.width - width - Theme.spaceXs
                y: cell === null ? 0 : cell.y + (cell.height - height) / 2
                name: "edit"
                size: 14
                color: AppPalette.accentInk
            }
            function goToTop() {
                contentY = 0;
                at = Qt.point(0, 0);
            }

            onModelChanged: goToTop() // of another tab
            Connections {
                target: root.model
                function onPageTurned() { table.goToTop(); }
            }
        }

        AppText {
            anchors.centerIn: table
            visible: root.model.shownCount === 0
            text: "No matches"
            secondary: true
        }

        AppScrollBar {
            id: rowsBar

            orientation: Qt.Vertical
            anchors { top: table.top; bottom: table.bottom; right: table.right }
            size: table.visibleArea.heightRatio
            onPositionChanged: if (pressed) table.contentY = position * table.contentHeight

            Binding on position {
                when: !rowsBar.pressed
                value: table.visibleArea.yPosition
                restoreMode: Binding.RestoreNone
            }
        }
        AppScrollBar {
            id: columnsBar

            orientation: Qt.Horizontal
            anchors { left: table.left; right: table.right; bottom: table.bottom }
            size: table.visibleArea.widthRatio
            onPositionChanged: if (pressed) table.contentX = position * table.contentWidth

            Binding on position {
                when: !columnsBar.pressed
                value: table.visibleArea.xPosition
                restoreMode: Binding.RestoreNone
            }
        }

        ResultPagingBar {
            anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: Theme.spaceS + root.coveredHeight }
            model: root.model
        }
    }
}
