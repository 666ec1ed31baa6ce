import QtQuick
import Korvel.Account
import Korvel.Store
import Korvel.Sync
import Korvel.Ui

// Where the user manages the key that seals what syncs.
AppPage {
    id: root

    readonly property real inset: width >= 720 ? 28 : 20
    readonly property bool isSignedIn: AuthSessionController.isSignedIn
    readonly property bool isActive: isSignedIn && CloudSync.status.isOn
        && !CloudSync.status.hasOtherPassword
    readonly property bool isSyncing: CloudSync.status.isSyncing

    title: Tr.text("e2e_screen_title")

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * root.inset

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: root.inset
                width: Math.min(720, parent.width) - 2 * root.inset
                spacing: Theme.spaceL

                VaultStatusCard {
                    width: parent.width
                    label: Tr.text(root.isActive ? "e2e_status_active" : root.isSignedIn ? "e2e_status_not_setup"
                        : "e2e_status_unavailable")
                    tint: root.isActive ? AppPalette.accent : "#FFAB40"
                    subtitle: root.isSyncing ? Tr.text("syncing_data") : ""
                }
                Rectangle {
                    width: parent.width
                    height: rows.height
                    radius: 14
                    color: AppPalette.surface
                    border.color: AppPalette.border

                    Column {
                        id: rows

                        width: parent.width

                        VaultActionRow {
                            width: parent.width
                            visible: !root.isSignedIn
                            enabled: false
                            hasArrow: false
                            iconName: "info"
                            label: Tr.text("e2e_requires_login_short")
                        }
                        VaultActionRow {
                            width: parent.width
                            visible: root.isActive
                            iconName: "vpn_key"
                            label: Tr.text("e2e_change_key_title")
                            onClicked: VaultActions.openPasswordChange()
                        }
                        VaultActionRow {
                            width: parent.width
                            visible: root.isActive
                            danger: true
                            dividerAbove: true
                            iconName: "lock"
                            label: Tr.text("e2e_reset_key_title")
                            onClicked: PageStack.show(Qt.resolvedUrl("ResetSyncKeyPage.qml"))
                        }
                        VaultActionRow {
                            width: parent.width
                            visible: root.isActive
                            enabled: !root.isSyncing
                            busy: root.isSyncing
                            dividerAbove: true
                            iconName: "sync"
                            label: Tr.text("sync_now")
                            onClicked: CloudSync.startSync()
                        }
                        VaultActionRow {
                            width: parent.width
                            visible: root.isSignedIn && !root.isActive
                            iconName: "vpn_key"
                            label: Tr.text("configure_sync_key")
                            onClicked: VaultActions.openVaultSetupFromSettings()
                        }
                        VaultActionRow {
                            width: parent.width
                            dividerAbove: true
                            iconName: "info_outline"
                            label: Tr.text("e2e_how_it_works")
                            onClicked: PageStack.show(Qt.resolvedUrl("E2eHowItWorksPage.qml"))
                        }
                    }
                }
            }
        }
    }
}
