import QtQuick
import Korvel.Store
import Korvel.Ui

// Asks for the master password, or for the recovery code, of a vault that does not open by itself.
AppPage {
    id: root

    property bool isRecovering: false
    // Above a program that runs on: no dialog could be seen there. The notice says how it came.
    property bool isCover: false
    property string notice

    function switchForm() {
        isRecovering = !isRecovering;
        (isRecovering ? code : password).forceActiveFocus(Qt.TabFocusReason);
    }
    function submit() {
        if (isRecovering)
            VaultActions.unlockWithRecoveryCode(form, code.text);
        else
            VaultActions.unlockWithMasterPassword(form, password.text);
    }

    VaultForm {
        id: form

        readonly property bool isWaiting: busy

        onDone: root.finished(true)
        // A refused password is typed anew, not behind itself.
        onIsWaitingChanged: {
            if (!isWaiting && wasRefused)
                password.selectAll();
        }
    }

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: Math.max(root.height, card.height + 2 * Theme.spaceXl)

            Rectangle {
                id: card

                anchors.centerIn: parent
                width: Math.min(480, parent.width - 2 * Theme.spaceXxl)
                height: column.height + 2 * Theme.spaceXxl
                radius: 16
                color: AppPalette.surface
                border.color: AppPalette.border

                Column {
                    id: column

                    anchors.centerIn: parent
                    width: parent.width - 2 * Theme.spaceXxl
                    spacing: Theme.spaceL

                    AppIcon {
                        anchors.horizontalCenter: parent.horizontalCenter
                        name: "lock"
                        size: 44
                        color: AppPalette.accentInk
                    }
                    AppText {
                        width: parent.width
                        horizontalAlignment: Text.AlignHCenter
                        text: Tr.text(root.isRecovering ? "vault_recovery_title" : "vault_unlock_title")
                        size: 22
                        weight: Font.Bold
                        wrapMode: Text.Wrap
                        Accessible.role: Accessible.Heading
                    }
                    AppText {
                        width: parent.width
                        horizontalAlignment: Text.AlignHCenter
                        text: Tr.text(root.isRecovering ? "vault_recovery_desc" : "vault_unlock_desc")
                        secondary: true
                        wrapMode: Text.Wrap
                        lineHeight: 1.4
                    }
                    FormNote {
                        width: parent.width
                        visible: text !== ""
                        text: root.notice
                        Accessible.role: Accessible.AlertMessage
                        Accessible.name: text
                    }
                    FormNote {
                        width: parent.width
                        visible: !form.busy && !root.isCover && VaultActions.isFreshStartBegun()
                        tone: AppPalette.orange
                        text: Tr.text("vault_fresh_start_begun")
                    }
                    AppTextField {
                        id: password

                        width: parent.width
                        visible: !root.isRecovering
                        focus: true
                        secret: true
                        label: Tr.text("vault_master_password")
                        onAccepted: root.submit()
                        Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
                    }
                    AppTextField {
                        id: code

                        width: parent.width
                        visible: root.isRecovering
                        mono: true
                        label: Tr.text("vault_recovery_code_label")
                        placeholderText: "XXXX-XXXX-XXXX-XXXX"
                        inputMethodHints: Qt.ImhPreferUppercase | Qt.ImhNoPredictiveText
                        onAccepted: root.submit()
                    }
                    FormNote {
                        width: parent.width
                        visible: form.wasRefused && !root.isRecovering && VaultActions.wasSynced()
                        text: Tr.text("vault_unlock_changed")
                    }
                    AppButton {
                        width: parent.width
                        kind: AppButton.Filled
                        text: Tr.text(root.isRecovering ? "vault_recovery_submit" : "vault_unlock_button")
                        busy: form.busy
                        onClicked: root.submit()
                    }
                    AppButton {
                        anchors.horizontalCenter: parent.horizontalCenter
                        kind: AppButton.Plain
                        text: Tr.text(root.isRecovering ? "vault_use_master_password" : "vault_use_recovery_code")
                        onClicked: root.switchForm()
                    }
                    AppButton {
                        anchors.horizontalCenter: parent.horizontalCenter
                        kind: AppButton.Plain
                        visible: !root.isCover
                        enabled: !form.busy
                        text: Tr.text("vault_start_fresh_link")
                        onClicked: {
                            // From the settings the data are open.
                            if (root.hasBack)
                                VaultActions.startOver(form);
                            else
                                VaultActions.startFresh(form);
                        }
                    }
                    KeyStoreNotice {
                        width: parent.width
                        // Where the machine has no key store, the password is the usual way.
                        visible: StoreStatus.problemKey !== "" && !StoreStatus.lacksKeyStore
                    }
                }
            }
        }
    }
}
