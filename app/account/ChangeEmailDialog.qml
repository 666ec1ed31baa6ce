import QtQuick
import Korvel.Account
import Korvel.Ui

// Moves the account to a new address: the owner proves to be here, then that the address is theirs.
ConfirmDialog {
    id: root

    enum Step { Identity, Address, Code }

    property int step: ChangeEmailDialog.Identity

    function choose(value: var) {
        if (value === "send")
            change.sendNewEmailOtp(address.text);
        else if (value === "verify")
            change.verifyNewEmailOtp(codeStep.item.code);
        else if (value === "back")
            step = ChangeEmailDialog.Address;
        else
            answer(undefined);
    }

    title: Tr.text("change_email_title")
    iconName: "mail"
    busy: step === ChangeEmailDialog.Code && change.busy
    actions: step === ChangeEmailDialog.Identity ? [{text: Tr.text("cancel"), role: "dismiss"}]
        : step === ChangeEmailDialog.Address ? [
            {text: Tr.text("cancel"), role: "dismiss"},
            {text: Tr.text("send_code"), value: "send", role: "main", busy: change.busy}
        ] : [
            {text: Tr.text("back"), value: "back", role: "dismiss", enabled: !change.busy},
            {text: Tr.text("verify_new_email"), value: "verify", role: "main", busy: change.busy}
        ]

    Connections {
        target: AuthSessionController
        function onChanged() {
            if (!AuthSessionController.isSignedIn)
                root.answer(undefined);
        }
    }

    Column {
        width: parent.width

        IdentityCheck {
            id: identity

            onDone: {
                root.step = ChangeEmailDialog.Address;
                address.forceActiveFocus(Qt.TabFocusReason);
            }
            Component.onCompleted: checkMfaStatus()
        }
        EmailChange {
            id: change

            onCodeSent: root.step = ChangeEmailDialog.Code
            onDone: root.answer(true)
        }

        IdentityStep {
            width: parent.width
            visible: root.step === ChangeEmailDialog.Identity
            check: identity
        }
        Column {
            width: parent.width
            visible: root.step === ChangeEmailDialog.Address
            spacing: Theme.spaceL

            AppText {
                width: parent.width
                text: Tr.text("change_email_new_desc")
                wrapMode: Text.Wrap
            }
            AppTextField {
                id: address

                width: parent.width
                label: Tr.text("new_email_label")
                placeholderText: "name@example.com"
                errorText: change.addressError
                inputMethodHints: Qt.ImhEmailCharactersOnly | Qt.ImhNoPredictiveText
                onAccepted: root.choose("send")
            }
            FormNote {
                width: parent.width
                visible: text !== ""
                text: change.errorText
                iconName: "error"
                tone: AppPalette.danger
                Accessible.role: Accessible.AlertMessage
                Accessible.name: text
            }
        }
        Loader {
            id: codeStep

            width: parent.width
            active: root.step === ChangeEmailDialog.Code
            visible: active
            sourceComponent: Column {
                readonly property alias code: entry.code

                spacing: Theme.spaceL

                AppText {
                    width: parent.width
                    text: Tr.text("change_email_otp_sent_new", {email: change.newEmail})
                    wrapMode: Text.Wrap
                }
                Rectangle {
                    width: parent.width
                    height: target.height + 2 * Theme.spaceM
                    radius: Theme.radiusControl
                    color: AppPalette.faded(AppPalette.accent, 0.1)

                    AppIcon {
                        x: Theme.spaceM
                        anchors.verticalCenter: parent.verticalCenter
                        name: "inbox"
                        color: AppPalette.accentInk
                    }
                    Column {
                        id: target

                        x: 20 + 2 * Theme.spaceM
                        anchors.verticalCenter: parent.verticalCenter
                        width: parent.width - x - Theme.spaceM

                        AppText {
                            width: parent.width
                            text: Tr.text("otp_sent_to_label")
                            size: Theme.fontSmall
                            secondary: true
                        }
                        AppText {
                            width: parent.width
                            text: change.newEmail
                            weight: Font.Bold
                            wrapMode: Text.WrapAnywhere
                        }
                    }
                }
                OneTimeCode {
                    id: entry

                    width: parent.width
                    form: change
                    onCompleted: code => change.verifyNewEmailOtp(code)
                    onResendWanted: change.resendNewEmailOtp()
                    Component.onCompleted: takeFocus()
                }
            }
        }
    }
}
