import QtQuick
import Korvel.Store
import Korvel.Ui

// Fills the window while a new user's data are opened. A key store that lets the program wait must
// not keep the user out.
Item {
    AppSpinner {
        anchors.centerIn: parent
        size: 40
    }
    Column {
        anchors.horizontalCenter: parent.horizontalCenter
        y: parent.height / 2 + 40
        visible: StoreStatus.isSlow
        spacing: Theme.spaceL

        AppText {
            anchors.horizontalCenter: parent.horizontalCenter
            text: Tr.text("store_waiting")
            secondary: true
            Accessible.role: Accessible.AlertMessage
        }
        AppButton {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: StoreStatus.canMakeVault
            text: Tr.text("vault_set_up_button")
            onVisibleChanged: {
                if (visible)
                    forceActiveFocus(Qt.TabFocusReason);
            }
            onClicked: VaultActions.openVaultSetupFromSettings()
        }
    }
}
