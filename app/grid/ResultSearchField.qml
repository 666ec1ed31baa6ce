import QtQuick
import Korvel.Grid
import Korvel.Ui

// Searches the rows of a result.
AppTextField {
    id: root

    required property ResultModel model

    signal rowsWanted()

    // Thousands of rows take a while to search. Until then the next keys would open or delete one that
    // the search is about to hide.
    property bool isLeaving: false

    function leave() {
        isLeaving = model.busy;
        if (!isLeaving && model.shownCount > 0)
            rowsWanted();
    }

    function clear() {
        replaceText("");
        model.search = "";
    }

    boxHeight: 30
    implicitWidth: 220
    iconName: "search"
    placeholderText: "Search results..."
    text: model.search
    onEdited: {
        isLeaving = false;
        model.search = text;
    }
    onActiveFocusChanged: isLeaving = false
    onAccepted: leave()
    Keys.onDownPressed: leave()
    Keys.onEscapePressed: {
        clear();
        leave();
    }

    Connections {
        target: root.model
        function onViewChanged() {
            if (root.isLeaving)
                root.leave();
        }
    }

    trailing: AppIconButton {
        visible: root.text !== ""
        implicitWidth: 24
        implicitHeight: 24
        iconSize: 16
        iconName: "clear"
        toolTip: "Clear"
        onClicked: {
            root.clear();
            root.focusText();
        }
    }
}
