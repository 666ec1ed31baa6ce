import QtQuick
import Korvel.Grid
import Korvel.Ui

// Searches the rows of a result.
AppTextField {
    id: root

    required property ResultModel model

    signal rowsWanted()

    function clear() {
        replaceText("");
        model.search = "";
    }

    boxHeight: 30
    implicitWidth: 220
    iconName: "search"
    placeholderText: "Search results..."
    text: model.search
    onEdited: model.search = text
    onAccepted: rowsWanted()
    Keys.onDownPressed: rowsWanted()
    Keys.onEscapePressed: {
        clear();
        rowsWanted();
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
