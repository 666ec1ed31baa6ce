import QtQuick
import Korvel.Store
import Korvel.Ui

// Replaces the master password of a user who still knows it, or has opened the vault by the recovery
// code.
AppPage {
    id: root

    property string recoveryCode

    title: Tr.text("e2e_change_key_title")

    VaultForm {
        id: form

        onDone: root.finished(true)
    }

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * 28

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: 28
                width: Math.min(720, parent.width) - 2 * 28
                spacing: Theme.spaceXl

                AppText {
                    width: parent.width
                    text: Tr.text(root.recoveryCode !== "" ? "vault_change_by_code"
                        : VaultActions.isSyncing ? "e2e_change_key_desc" : "vault_change_desc")
                    secondary: true
                    wrapMode: Text.Wrap
                }
                ChangeEncryptionKeyForm {
                    width: parent.width
                    form: form
                    recoveryCode: root.recoveryCode
                }
            }
        }
    }
}
