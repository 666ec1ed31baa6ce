import QtQuick
import Korvel.Store
import Korvel.Ui

// Replaces the master password of a user who still knows it, or has opened the vault by the recovery
// code.
AppPage {
    id: root

    property string recoveryCode
    property bool isExpanded: recoveryCode !== ""

    title: Tr.text("e2e_change_key_title")
    hasUnsavedEntries: !change.isWritten && (fields.item?.isTyped ?? false)
    isSaving: change.busy

    VaultForm {
        id: change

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
                    visible: root.recoveryCode !== ""
                    text: Tr.text("vault_change_by_code")
                    secondary: true
                    wrapMode: Text.Wrap
                }
                VaultStepsCard {
                    width: parent.width
                    visible: root.recoveryCode === ""
                    iconName: "vpn_key"
                    title: Tr.text("e2e_change_key_title")
                    description: Tr.text(VaultActions.isSyncing ? "e2e_change_key_desc" : "vault_change_desc")
                    steps: (VaultActions.isSyncing ? [1, 2, 3] : [1, 2]).map(step => Tr.text("e2e_change_step_" + step))

                    AppButton {
                        width: parent.width
                        implicitHeight: visible ? 44 : 0
                        visible: !root.isExpanded
                        focus: true
                        iconName: "edit"
                        text: Tr.text("e2e_change_expand_btn")
                        onClicked: root.isExpanded = true
                    }
                }
                Loader {
                    id: fields

                    width: parent.width
                    active: root.isExpanded
                    visible: active
                    sourceComponent: ChangeEncryptionKeyForm {
                        form: change
                        recoveryCode: root.recoveryCode
                    }
                }
                AppButton {
                    anchors.right: parent.right
                    visible: root.isExpanded && root.recoveryCode === ""
                    kind: AppButton.Plain
                    enabled: !change.busy
                    text: Tr.text("cancel")
                    onClicked: root.isExpanded = false
                }
            }
        }
    }
}
