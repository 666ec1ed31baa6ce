import QtQuick
import Korvel.Account
import Korvel.Ui

// Asks for the code of the authenticator before it is switched off.
ConfirmDialog {
    id: root

    required property list<string> factors

    function choose(value: var) {
        if (value !== true)
            answer(false);
        else if (entry.code.length === 6)
            check.verify(entry.code);
        else
            check.complain();
    }

    title: Tr.text("verify_mfa_title")
    text: Tr.text("verify_mfa_desc")
    busy: check.busy
    actions: [
        {text: Tr.text("cancel"), role: "dismiss", enabled: !check.busy},
        {text: Tr.text("verify_code"), value: true, role: "main", busy: check.busy}
    ]

    Column {
        width: parent.width

        CodeCheck {
            id: check

            factors: root.factors
            onDone: root.answer(true)
        }
        OneTimeCode {
            id: entry

            width: parent.width
            form: check
            mailed: false
            onCompleted: code => check.verify(code)
            Component.onCompleted: takeFocus()
        }
    }
}
