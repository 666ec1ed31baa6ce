import QtQuick
import Korvel.Ui

// Says who can help when the authenticator is gone.
ConfirmDialog {
    title: Tr.text("two_factor_auth")
    text: Tr.text("mfa_lost_help_text")
    iconName: "help"
    closesOnClickBeside: true
    actions: [{text: Tr.text("ok"), value: true, role: "main"}]
}
