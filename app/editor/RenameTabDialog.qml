import QtQuick
import Korvel.Editor
import Korvel.Ui

// Asks for a tab's own name and answers it, trimmed.
ConfirmDialog {
    id: root

    property string currentTitle

    function choose(value: var) {
        if (value !== "save")
            answer(undefined);
        else if (field.text.trim() !== "")
            answer(field.text.trim());
    }

    title: "Rename Tab"
    maximumWidth: 360
    actions: [
        {text: "Cancel", value: "cancel", role: "dismiss"},
        {text: "Save", value: "save", role: "main"}
    ]
    onOpened: field.selectAll()

    AppTextField {
        id: field

        width: parent.width
        focus: true
        placeholderText: "Tab name"
        typingLimit: 60
        text: root.currentTitle
    }
}
