import QtQuick
import Korvel.Account
import Korvel.Store
import Korvel.Ui

// Resets the master password: first the owner of the account proves to be here.
ConfirmDialog {
    id: root

    property bool isProven: false

    function choose(value: var) {
        if (value === "reset")
            VaultActions.resetMasterPassword(form, password.text, confirmation.text);
        else
            answer(undefined);
    }

    title: isProven ? "Set New Master Password" : "Reset Master Password"
    iconName: "vpn_key"
    busy: form.busy
    hasUnsavedEntries: !form.isWritten && password.text !== ""
    isSaving: form.busy
    isAside: PageStack.depth > pagesBelow
    actions: isProven ? [
        {text: Tr.text("back"), role: "dismiss", enabled: !form.busy},
        {text: "Reset & Sync", value: "reset", role: "main", busy: form.busy}
    ] : [{text: Tr.text("back"), role: "dismiss"}]

    // The page with the new recovery code lies above the dialog.
    property int pagesBelow: 1000
    Component.onCompleted: pagesBelow = PageStack.depth

    Connections {
        target: AuthSessionController
        function onChanged() {
            if (!AuthSessionController.isSignedIn && !form.busy)
                root.answer(undefined);
        }
    }

    Column {
        width: parent.width

        IdentityCheck {
            id: identity

            onDone: {
                root.isProven = true;
                password.forceActiveFocus(Qt.TabFocusReason);
            }
            Component.onCompleted: checkMfaStatus()
        }
        VaultForm {
            id: form

            onDone: root.answer(true)
        }

        IdentityStep {
            width: parent.width
            visible: !root.isProven
            check: identity
        }
        Column {
            width: parent.width
            visible: root.isProven
            spacing: Theme.spaceL

            AppText {
                width: parent.width
                text: "Your identity has been verified. Please set a new Master Password to re-encrypt and sync your connections securely using End-to-End Encryption (E2EE)."
                secondary: true
                wrapMode: Text.Wrap
            }
            AppTextField {
                id: password

                width: parent.width
                secret: true
                label: "New Master Password"
                errorText: form.passwordError === "" ? "" : Tr.text(form.passwordError)
                onEdited: form.forgetMendedErrors(password.text, confirmation.text)
                onAccepted: root.choose("reset")
            }
            AppTextField {
                id: confirmation

                width: parent.width
                secret: true
                label: "Confirm New Master Password"
                errorText: form.confirmationError === "" ? "" : Tr.text(form.confirmationError)
                onEdited: form.forgetMendedErrors(password.text, confirmation.text)
                onAccepted: root.choose("reset")
            }
        }
    }
}
