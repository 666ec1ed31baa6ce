import QtQuick
import Korvel.Shell
import Korvel.Ui

// Asks for the PIN and switches the app lock off.
PinDialog {
    id: root

    function submit() {
        SecurityProvider.confirmDisable(pin.text);
    }

    title: Tr.text("disable_pin_title")
    text: Tr.text("disable_pin_desc")
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: Tr.text("disable_app_lock"), value: true, role: "destructive", busy: busy}
    ]

    PinField {
        id: pin

        focus: true
        label: Tr.text("current_pin")
        onAccepted: root.choose(true)
    }
}
