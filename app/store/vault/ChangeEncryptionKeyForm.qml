import QtQuick
import Korvel.Store
import Korvel.Ui

// The current master password and twice the new one.
Rectangle {
    id: root

    required property VaultForm form

    function submit() {
        VaultActions.changeMasterPassword(form, current.text, replacement.text, confirmation.text);
    }

    implicitHeight: column.height + 2 * Theme.spaceXl
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.faded(AppPalette.accent, 0.25)

    Column {
        id: column

        anchors.centerIn: parent
        width: parent.width - 2 * Theme.spaceXl
        spacing: Theme.spaceL

        AppTextField {
            id: current

            width: parent.width
            focus: true
            secret: true
            label: Tr.text("e2e_current_password")
            onAccepted: root.submit()
            Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
        }
        AppTextField {
            id: replacement

            width: parent.width
            secret: true
            label: Tr.text("e2e_new_password")
            errorText: root.form.passwordError === "" ? "" : Tr.text(root.form.passwordError)
            onEdited: root.form.forgetMendedErrors(replacement.text, confirmation.text)
            onAccepted: root.submit()
        }
        AppTextField {
            id: confirmation

            width: parent.width
            secret: true
            label: Tr.text("vault_confirm_password")
            errorText: root.form.confirmationError === "" ? "" : Tr.text(root.form.confirmationError)
            onEdited: root.form.forgetMendedErrors(replacement.text, confirmation.text)
            onAccepted: root.submit()
        }
        AppButton {
            width: parent.width
            kind: AppButton.Filled
            text: Tr.text(VaultActions.isSyncing ? "e2e_save_new_key" : "vault_change_save")
            busy: root.form.busy
            onClicked: root.submit()
        }
    }
}
