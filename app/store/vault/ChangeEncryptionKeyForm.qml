import QtQuick
import Korvel.Store
import Korvel.Ui

// The current master password, unless the user came by the recovery code, and twice the new one.
Rectangle {
    id: root

    required property VaultForm form
    property string recoveryCode
    readonly property bool isTyped: replacement.text !== ""

    function submit() {
        VaultActions.changeMasterPassword(form, recoveryCode || current.text, replacement.text, confirmation.text);
    }

    Component.onCompleted: (recoveryCode ? replacement : current).forceActiveFocus(Qt.TabFocusReason)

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
            visible: root.recoveryCode === ""
            focus: root.recoveryCode === ""
            secret: true
            label: Tr.text("e2e_current_password")
            placeholderText: Tr.text("vault_or_recovery_code")
            onAccepted: root.submit()
        }
        AppTextField {
            id: replacement

            width: parent.width
            focus: root.recoveryCode !== ""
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
