import QtQuick
import Korvel.Store
import Korvel.Ui

// Why the saved profiles are not available, what the user can do, and the button to try again.
FocusScope {
    id: root

    VaultForm { id: form }

    function takeFocus() {
        retry.forceActiveFocus(Qt.TabFocusReason);
    }

    AppScrollView {
        anchors.fill: parent

        Item {
            width: root.width
            implicitHeight: Math.max(root.height, column.height + 2 * Theme.spaceXl)

            Column {
                id: column

                anchors.centerIn: parent
                width: Math.min(parent.width - 2 * Theme.spaceXl, 520)
                spacing: Theme.spaceM

                AppIcon {
                    anchors.horizontalCenter: parent.horizontalCenter
                    name: "lock"
                    size: 48
                    color: AppPalette.secondaryText
                }
                AppText {
                    width: parent.width
                    text: Tr.text("store_problem_title")
                    size: Theme.fontDisplay
                    weight: Font.Bold
                    horizontalAlignment: Text.AlignHCenter
                    wrapMode: Text.Wrap
                    Accessible.role: Accessible.Heading
                }
                AppText {
                    id: explanation

                    width: parent.width
                    text: StoreStatus.problemKey === "" ? ""
                        : Tr.text(StoreStatus.problemKey, {path: StoreStatus.filePath})
                    horizontalAlignment: Text.AlignHCenter
                    // A path has no blanks to break at.
                    wrapMode: Text.Wrap
                }
                AppText {
                    width: parent.width
                    visible: StoreStatus.problemKey !== "store_problem_erase"
                    text: Tr.text("store_nothing_changed")
                    horizontalAlignment: Text.AlignHCenter
                    wrapMode: Text.Wrap
                }
                AppText {
                    width: parent.width
                    visible: text !== ""
                    text: StoreStatus.errorText
                    size: Theme.fontCaption
                    secondary: true
                    horizontalAlignment: Text.AlignHCenter
                    wrapMode: Text.Wrap
                }
                AppButton {
                    id: retry

                    anchors.horizontalCenter: parent.horizontalCenter
                    focus: true
                    text: Tr.text("store_retry")
                    iconName: "refresh"
                    kind: AppButton.Filled
                    Accessible.description: explanation.text
                    onClicked: StoreStatus.retry()
                }
                AppButton {
                    anchors.horizontalCenter: parent.horizontalCenter
                    visible: StoreStatus.canOpenDamaged
                    text: Tr.text("store_open_damaged")
                    onClicked: StoreStatus.openDamaged()
                }
                AppButton {
                    anchors.horizontalCenter: parent.horizontalCenter
                    visible: StoreStatus.canMakeVault
                    text: Tr.text("vault_set_up_button")
                    iconName: "vpn_key"
                    onClicked: VaultActions.openVaultSetupFromSettings()
                }
                AppButton {
                    anchors.horizontalCenter: parent.horizontalCenter
                    visible: StoreStatus.canStartFresh
                    kind: AppButton.Plain
                    busy: form.busy
                    text: Tr.text("vault_start_fresh_link")
                    onClicked: VaultActions.startFresh(form)
                }
            }
        }
    }
}
