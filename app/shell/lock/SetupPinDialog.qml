import QtQuick
import Korvel.Shell
import Korvel.Ui

// Asks for a new PIN, twice, and switches the app lock on.
PinDialog {
    function submit() {
        SecurityProvider.savePin(first.text, second.text);
    }

    title: Tr.text("setup_pin_title")
    text: Tr.text("setup_pin_desc")
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: Tr.text("save_pin"), value: true, role: "main", busy: busy}
    ]

    PinField {
        id: first

        focus: true
        label: Tr.text("new_pin")
        onAccepted: second.forceActiveFocus(Qt.TabFocusReason)
        // Else the dialog would save with nothing in the second field.
        Keys.onPressed: event => event.accepted = [Qt.Key_Return, Qt.Key_Enter].includes(event.key)
    }
    PinField { id: second; label: Tr.text("confirm_pin") }
}
