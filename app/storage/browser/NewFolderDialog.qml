import QtQuick
import Korvel.Ui

// Asks for the name of a folder on the server. Blanks in it count.
ConfirmDialog {
    id: root

    function choose(value: var) {
        answer(value === true ? field.text : undefined);
    }

    title: "Create Folder"
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: "Create", value: true, role: "main"}
    ]

    AppTextField {
        id: field

        width: parent.width
        focus: true
        placeholderText: "Folder Name"
    }
}
