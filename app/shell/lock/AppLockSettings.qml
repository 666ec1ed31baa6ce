import QtQuick
import Korvel.Shell
import Korvel.Store
import Korvel.Ui

// The card that guards the program: the PIN, biometrics where the machine has them, and the master
// password.
SettingsCard {
    id: root

    title: Tr.text("app_lock_security")

    component Line: Rectangle {
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    AppSwitchRow {
        width: parent.width
        title: Tr.text("enable_pin_lock")
        description: Tr.text("pin_lock_desc")
        checked: SecurityProvider.appLockEnabled
        onToggleRequested: checked => {
            const file = checked ? "SetupPinDialog.qml" : "DisablePinDialog.qml";
            const done = Tr.text(checked ? "pin_enabled_success" : "pin_disabled_success");
            DialogService.show(Qt.resolvedUrl(file), {}, changed => {
                if (changed === true)
                    SnackBar.show(done, SnackBar.Success);
            });
        }
    }
    Loader {
        width: parent.width
        active: SecurityProvider.appLockEnabled && SecurityProvider.biometricsAvailable
        visible: active
        sourceComponent: Column {
            Line { }
            AppSwitchRow {
                width: parent.width
                title: Tr.text("biometric_auth")
                description: Tr.text("biometric_auth_desc")
                checked: SecurityProvider.biometricsEnabled
                onToggleRequested: checked => SecurityProvider.switchBiometrics(checked,
                    Tr.text(checked ? "biometric_verify_enable" : "biometric_verify_disable"))
            }
        }
    }
    Line { }
    SettingRow {
        title: Tr.text("vault_master_password")
        description: Tr.text("vault_master_password_desc")

        AppButton {
            text: Tr.text(VaultActions.hasVault ? "e2e_change_expand_btn" : "vault_set_up_button")
            // Over data whose key is lost, no vault can be made.
            enabled: StoreStatus.isOpen || StoreStatus.canMakeVault
            onClicked: {
                if (VaultActions.hasVault)
                    VaultActions.openPasswordChange();
                else
                    VaultActions.openVaultSetupFromSettings();
            }
        }
    }
}
