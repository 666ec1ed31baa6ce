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
    readonly property columnPlaces wanted: model.columns
    readonly property columnPlaces places: wanted.inRoom(table.width)
    readonly property int firstColumn: places.columnAt(table.contentX)

    signal deleteWanted(int row)

    function focusRows() { table.forceActiveFocus(Qt.OtherFocusReason); }

    property string typed // for the cell that is about to open

    function openCell(row: int, column: int) {
        typed = "";
        edits.openCell(model.tableRow(row), column);
    }

    // What is typed on a value takes its place. Where that cannot be written, it is left to others.
    function typeIntoCell(row: int, column: int, text: string): bool {
        if (text <= " " || !edits.mayBeWritable(model.tableRow(row), column))
            return false;
        typed += text;
        if (typed === text)
            edits.openCell(model.tableRow(row), column);
        return true;
    }

    function openMenu(row: int, column: int) {
        menu.cell = edits.cellAt(model.tableRow(row), column);
        menu.isEdited = edits.canRevert(menu.cell);
        menu.popup(table.contentItem, places.startOf(column), (row + 1) * rowHeight);
    }

    function copySelection() {
        const row = model.tableRow(table.isAway ? -1 : table.at.y);
        if (model.selectedCount > 0)
            model.copySelectedRows();
        else if (row >= 0)
            model.copyValue(edits.cellAt(row, table.at.x));
        else
            return; // no value is marked
        SnackBar.show("Copied");
    }

    onActiveFocusChanged: if (activeFocus) edits.prepare()
    onEditsChanged: typed = ""

    HoverHandler {
        id: gridHover

        onHoveredChanged: if (hovered) root.edits.prepare()
    }
    Connections {
        target: root.model
        function onRowsLeaving() { root.edits.keepCursor(root.model.tableRow(table.isAway ? -1 : table.at.y)); }
    }

    Connections {
        target: root.edits
        function onRowsTaken() { // under the pointer, as after each run that is repeated
            root.typed = ""; // its cell is gone
            if (gridHover.hovered || root.activeFocus)
                root.edits.prepare();
        }
        function onCellReady(cell) {
            DialogService.show(Qt.resolvedUrl("CellEditDialog.qml"),
                               {edits: root.edits, rows: root.model, cell: cell, typed: root.typed});
            root.typed = "";
        }
        function onRowWanted(tableRow) {
            const row = root.model.showRow(tableRow);
            if (row >= 0)
                table.moveTo(table.at.x, row);
        }
        function onCursorMoved(tableRow) {
            if (tableRow >= 0 && !table.isSought)
                return;
            const row = root.model.rowOnPage(tableRow);
            table.isAway = row < 0;
            table.isSought = table.isAway;
            if (row >= 0)
                table.at.y = row;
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
                onToggleRequested: checked => {
                    root.model.setAllSelected(checked);
                    root.focusRows();
                }
            }
            ResultColumnHeads {
                x: root.leadWidth
                width: parent.width - x
                height: parent.height
                model: root.model
                places: root.places
                firstColumn: root.firstColumn
                scrolled: table.contentX
                onColumnWanted: column => table.showColumn(column)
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
                    onToggleRequested: checked => {
                        root.model.setRowSelected(leadRow.index, checked);
                        root.focusRows(); // which the keys are meant for now
                    }
                }
            }
        }

        ListView {
            id: table

            property point at: Qt.point(0, 0)
            // Newer rows lack the one at which it was. The next key only shows where it is now.
            property bool isAway: false
            // Until its row is found, or the user goes on from another one: nothing is typed into that.
            property bool isSought: false
            readonly property real rowsInSight: Math.floor((height - bottomMargin) / root.rowHeight)
            // No place beyond it has anything to show, whatever has changed: columns, rows or the panel.
            readonly property point end: Qt.point(
                Math.max(0, root.places.width - width),
                Math.max(0, count * root.rowHeight + bottomMargin - height))
            onEndChanged: stayInSight()

            function stayInSight() {
                contentX = Math.max(0, Math.min(contentX, end.x));
                contentY = Math.max(0, Math.min(contentY, end.y));
            }

            function moveTo(column: int, row: int) {
                standOn(Math.max(0, Math.min(root.places.count - 1, column)),
                        Math.max(0, Math.min(count - 1, row)));
                showColumn(at.x);
                const top = at.y * root.rowHeight;
                contentY = Math.min(top, Math.max(contentY, top + root.rowHeight + bottomMargin - height));
                stayInSight();
            }

            // Scrolls sideways, as little as it takes.
            function showColumn(column: int) {
                const start = root.places.startOf(column);
                contentX = Math.min(start, Math.max(contentX, start + root.places.widthOf(column) - width));
            }

            function standOn(column: int, row: int) {
                isAway = false;
                isSought = false;
                at = Qt.point(column, row);
            }
            function goToTop() {
                contentY = 0;
                standOn(at.x, 0);
            }
            function goToStart() {
                contentX = 0;
                at.x = 0;
            }

            anchors { left: lead.right; right: parent.right; top: head.bottom; bottom: parent.bottom }
            clip: true
            focus: true
            activeFocusOnTab: true
            keyNavigationEnabled: false
            currentIndex: -1
            boundsBehavior: Flickable.StopAtBounds
            flickableDirection: Flickable.AutoFlickIfNeeded
            contentWidth: root.places.width
            // The last row can be scrolled clear of the paging bar.
            bottomMargin: 48 + root.coveredHeight
            cacheBuffer: 0
            model: root.model
            reuseItems: true
            Accessible.role: Accessible.Table
            Accessible.name: "Result rows"
            // The cells never have the keyboard: the table tells which one its keys have reached.
            Accessible.description: count === 0 || isAway ? ""
                : root.model.columnName(at.x) + ": " + root.model.value(at.y, at.x).text

            Keys.onPressed: event => {
                const isFar = event.modifiers & Qt.ControlModifier;
                const steps = {
                    [Qt.Key_Left]: [-1, 0], [Qt.Key_Right]: [1, 0], [Qt.Key_Up]: [0, -1], [Qt.Key_Down]: [0, 1],
                    [Qt.Key_PageUp]: [0, -rowsInSight], [Qt.Key_PageDown]: [0, rowsInSight],
                    [Qt.Key_Home]: [-at.x, isFar ? -at.y : 0],
                    [Qt.Key_End]: [root.places.count, isFar ? count : 0]
                };
                const actions = {
                    [Qt.Key_Return]: () => root.openCell(at.y, at.x),
                    [Qt.Key_Enter]: () => root.openCell(at.y, at.x),
                    [Qt.Key_F2]: () => root.openCell(at.y, at.x),
                    [Qt.Key_Menu]: () => root.openMenu(at.y, at.x),
                    [Qt.Key_Space]: () => root.model.toggleRow(at.y),
                    [Qt.Key_Delete]: () => root.deleteWanted(at.y)
                };
                const step = steps[event.key] ?? [0, 0];
                const action = actions[event.key];
                const isText = event.text > " " && !action;
                if (event.matches(StandardKey.Copy)) {
                    root.copySelection();
                } else if (event.matches(StandardKey.SelectAll)) {
                    root.model.setAllSelected(true);
                } else if (root.typed !== "" && (steps[event.key] || action)) {
                    root.typed += event.key === Qt.Key_Space ? " " : ""; // its dialog takes the next keys
                } else if (isAway && (steps[event.key] || action) || isSought && isText) {
                    moveTo(at.x, at.y);
                    isSought = true;
                } else if (steps[event.key] || action && !isFar) {
                    moveTo(at.x + step[0], at.y + step[1]); // also back into sight
                    if (action && !event.isAutoRepeat) // else the key has done its work, perhaps in a dialog
                        action();
                } else if (event.modifiers & ~(Qt.ShiftModifier | Qt.KeypadModifier)) {
                    return;
                } else if (!root.typeIntoCell(at.y, at.x, event.text)) {
                    return;
                }
                event.accepted = true;
            }
            ComposedKeys { item: table }

            delegate: Item {
                id: line

                required property int index
                required property bool selected
                required property int rowState
                required property int version

                width: table.contentWidth
                height: root.rowHeight
                // The view only stops to draw what it keeps for later: screen readers would read on.
                ListView.onPooled: visible = false
                ListView.onReused: visible = true

                Repeater {
                    model: root.places.slots
                    delegate: GridValueCell {
                        required property int index
                        readonly property int column: root.places.columnIn(index, root.firstColumn)

                        x: root.places.startOf(column)
                        width: root.places.widthOf(column)
                        height: root.rowHeight
                        visible: column < root.places.count
                        value: {
                            line.version;
                            return root.model.value(line.index, column);
                        }
                        ground: RowColors.ground(line.rowState, line.selected, line.index)
                        rowState: line.rowState
                        current: table.activeFocus && !table.isAway && table.at.x === column
                            && table.at.y === line.index
                        onOpened: {
                            table.forceActiveFocus();
                            table.standOn(column, line.index);
                            root.openCell(line.index, column);
                        }
                        onMenuWanted: {
                            table.forceActiveFocus();
                            table.standOn(column, line.index);
                            root.openMenu(line.index, column);
                        }
                    }
                }
            }

            Connections {
                target: root.model
                function onPageTurned() { table.goToTop(); }
                function onColumnsReplaced() { table.goToStart(); }
            }
            onModelChanged: { // of another tab
                goToTop();
                goToStart();
            }
        }

        // One for all cells: hundreds of them are made when the rows scroll.
        Item {
            anchors.fill: table
            clip: true

            HoverHandler {
                id: pointer

                readonly property real atX: table.contentX + point.position.x
                readonly property int row: Math.floor((table.contentY + point.position.y) / root.rowHeight)
                readonly property int column: root.places.columnAt(atX)
                readonly property bool isOnCell: hovered && row < table.count && atX < root.places.width
            }
            AppIcon {
                readonly property real start: root.places.startOf(pointer.column) - table.contentX
                readonly property real end: start + root.places.widthOf(pointer.column)

                visible: pointer.isOnCell && root.edits.readOnlyReason === ""
                    && root.edits.isWritable(root.model.tableRow(pointer.row), pointer.column)
                x: root.model.value(pointer.row, pointer.column).isNumber
                    ? start + Theme.spaceXs : end - width - Theme.spaceXs
                y: pointer.row * root.rowHeight - table.contentY + (root.rowHeight - height) / 2
                name: "edit"
                size: 14
                color: AppPalette.accentInk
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
            size: table.height / (table.end.y + table.height)
            onPositionChanged: if (pressed) table.contentY = position * (table.end.y + table.height)

            Binding on position {
                when: !rowsBar.pressed
                value: table.contentY / (table.end.y + table.height)
                restoreMode: Binding.RestoreNone
            }
        }
        AppScrollBar {
            id: columnsBar

            orientation: Qt.Horizontal
            anchors { left: table.left; right: table.right; bottom: table.bottom; bottomMargin: root.coveredHeight }
            size: table.width / root.places.width
            onPositionChanged: if (pressed) table.contentX = position * root.places.width

            Binding on position {
                when: !columnsBar.pressed
                value: table.contentX / root.places.width
                restoreMode: Binding.RestoreNone
            }
        }

        ResultPagingBar {
            anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: Theme.spaceS + root.coveredHeight }
            model: root.model
        }
    }
}
