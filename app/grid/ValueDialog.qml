import QtQuick
import Korvel.Grid
import Korvel.Ui

// Shows one value, which the grid cuts short: all of it, or as much as can be laid out at once.
ConfirmDialog {
    id: root

    property textBeginning value

    signal copyWanted() // of the whole

    function choose(action: var) {
        if (action === "copy")
            copyWanted();
        else
            answer(action);
    }

    maximumWidth: 640
    actions: [{text: "Copy", value: "copy"}, {text: "Close", role: "dismiss"}]

    AppTextArea {
        width: parent.width
        boxHeight: 280
        focus: true
        mono: true
        readOnly: true
        spokenName: root.title
        text: root.value.text
        supportingText: root.value.extent
    }
}
