import QtQuick
import Korvel.Account
import Korvel.Ui

// The part of a dialog that lets the user prove who they are.
Column {
    id: root

    required property IdentityCheck check

    spacing: Theme.spaceL

    AppSpinner {
        anchors.horizontalCenter: parent.horizontalCenter
        visible: root.check.busy && root.check.way === IdentityCheck.Unknown
        size: 24
    }
    RetryNote {
        width: parent.width
        visible: !root.check.busy && root.check.way === IdentityCheck.Unknown && text !== ""
        text: root.check.errorText
        onRetryWanted: root.check.checkMfaStatus()
    }
    Loader {
        width: parent.width
        focus: true
        active: root.check.way !== IdentityCheck.Unknown
        sourceComponent: Column {
            readonly property bool isMailed: root.check.way === IdentityCheck.MailedCode

            spacing: Theme.spaceL

            AppText {
                width: parent.width
                text: parent.isMailed ? Tr.text("identity_mailed_desc", {email: root.check.email})
                    : Tr.text("verify_mfa_desc")
                wrapMode: Text.Wrap
            }
            OneTimeCode {
                width: parent.width
                form: root.check
                mailed: parent.isMailed
                onCompleted: code => root.check.verifyOtp(code)
                onResendWanted: root.check.sendOtp()
                Component.onCompleted: takeFocus()
            }
            AppText {
                width: parent.width
                visible: parent.isMailed
                text: Tr.text("identity_check_spam")
                size: Theme.fontSmall
                font.italic: true
                secondary: true
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                visible: !parent.isMailed
                kind: AppButton.Plain
                iconName: "help"
                text: Tr.text("mfa_lost_help")
                onClicked: DialogService.show(Qt.resolvedUrl("LostAuthenticatorDialog.qml"))
            }
        }
    }
}
