import QtQuick
import Korvel.Grid
import Korvel.Ui

// The heads of those columns that are in sight. For the keyboard they are one: the arrows lead from
// head to head, and Return sorts.
Item {
    id: root

    required property ResultModel model
    required property columnPlaces places
    required property int firstColumn
    required property real scrolled

    property int at: 0

    signal columnWanted(int column)

    function moveTo(column: int) {
        at = Math.max(0, Math.min(places.count - 1, column));
        columnWanted(at);
    }

    clip: true
    activeFocusOnTab: true
    Accessible.role: Accessible.ColumnHeader
    Accessible.name: activeFocus ? model.columnName(at) : ""
    Accessible.focusable: true
    onActiveFocusChanged: if (activeFocus) moveTo(at)

    Keys.onPressed: event => {
        const places = {
            [Qt.Key_Left]: at - 1, [Qt.Key_Right]: at + 1,
            [Qt.Key_Home]: 0, [Qt.Key_End]: root.places.count - 1
        };
        const sorts = [Qt.Key_Return, Qt.Key_Enter, Qt.Key_Space].includes(event.key);
        if (sorts && !event.isAutoRepeat)
            model.sortByColumn(at);
        else if (places[event.key] !== undefined)
            moveTo(places[event.key]);
        event.accepted = sorts || places[event.key] !== undefined;
    }

    Connections {
        target: root.model
        function onColumnsReplaced() { root.at = 0; }
    }

    Repeater {
        model: root.places.slots
        delegate: ResultColumnHead {
            required property int index
            readonly property int column: root.places.columnIn(index, root.firstColumn)

            x: root.places.startOf(column) - root.scrolled
            width: root.places.widthOf(column)
            height: root.height
            visible: column < root.places.count
            text: {
                root.places; // of another result
                return root.model.columnName(column);
            }
            isNumber: {
                root.places;
                return root.model.isNumberColumn(column);
            }
            last: column === root.places.count - 1
            sorted: root.model.sortColumn === column
            ascending: root.model.sortAscending
            current: root.activeFocus && column === root.at
            onClicked: root.model.sortByColumn(column)
        }
    }
}
