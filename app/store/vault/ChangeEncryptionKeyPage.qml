import QtQuick
import Korvel.Store
import Korvel.Ui

// Replaces the master password of a user who still knows it.
AppPage {
    id: root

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
                    text: Tr.text(VaultActions.isSyncing ? "e2e_change_key_desc" : "vault_change_desc")
                    secondary: true
                    wrapMode: Text.Wrap
                }
                ChangeEncryptionKeyForm {
                    width: parent.width
                    form: form
                }
            }
        }
    }
}
