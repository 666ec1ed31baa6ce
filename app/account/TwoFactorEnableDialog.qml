import QtQuick
import Korvel.Account
import Korvel.Ui

// Connects an authenticator app: it takes the key from the picture or by hand, and its first code
// proves that it has it.
ConfirmDialog {
    id: root

    required property list<string> factors
    required property string secret
    required property string picture

    function choose(value: var) {
        if (value !== true)
            answer(false);
        else if (entry.code.length === 6)
            check.verify(entry.code);
        else
            check.complain();
    }

    title: Tr.text("enable_2fa_dialog_title")
    maximumWidth: 440
    busy: check.busy
    actions: [
        {text: Tr.text("cancel"), role: "dismiss", enabled: !check.busy},
        {text: Tr.text("verify_code"), value: true, role: "main", busy: check.busy}
    ]

    Column {
        width: parent.width
        spacing: Theme.spaceS // all of it fits into the smallest window

        CodeCheck {
            id: check

            factors: root.factors
            onDone: root.answer(true)
        }
        AppText { width: parent.width; text: Tr.text("mfa_step1"); wrapMode: Text.Wrap }
        Rectangle {
            anchors.horizontalCenter: parent.horizontalCenter
            width: 188
            height: 188
            radius: Theme.radiusControl
            color: "white"

            Image {
                anchors.centerIn: parent
                width: 180
                height: 180
                sourceSize: Qt.size(360, 360)
                fillMode: Image.PreserveAspectFit
                smooth: false
                source: root.picture
                Accessible.role: Accessible.Graphic
                Accessible.name: Tr.text("mfa_step1")
            }
        }
        AppText { width: parent.width; text: Tr.text("mfa_setup_key_manual"); wrapMode: Text.Wrap }
        AppTextField {
            width: parent.width
            readOnly: true
            mono: true
            text: check.groupSetupKey(root.secret)
            spokenName: Tr.text("mfa_setup_key_manual")
            trailing: AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                iconName: "content_copy"
                toolTip: Tr.text("copy_code")
                onClicked: check.copySetupKey(root.secret)
            }
        }
        AppText { width: parent.width; text: Tr.text("mfa_step2"); wrapMode: Text.Wrap }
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
