import QtQuick
import Korvel.Account
import Korvel.Store
import Korvel.Sync
import Korvel.Ui

// How it stands with the sync, and the next thing to do about it.
Rectangle {
    id: root

    readonly property var status: CloudSync.status
    readonly property bool isSignedIn: AuthSessionController.isSignedIn
    readonly property bool isSyncing: status.isSyncing
    readonly property bool lacksPassword: isSignedIn && !status.isOn

    onLacksPasswordChanged: {
        if (lacksPassword)
            CloudSync.checkCloudData();
    }

    implicitHeight: column.height + 2 * Theme.spaceXl
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.border

    Column {
        id: column

        anchors.centerIn: parent
        width: parent.width - 2 * Theme.spaceXl
        spacing: Theme.spaceM

        Row {
            spacing: Theme.spaceM

            AppIcon {
                name: root.isSignedIn ? "sync" : "cloud_off"
                size: 24
                color: AppPalette.accentInk
            }
            AppText {
                anchors.verticalCenter: parent.verticalCenter
                text: Tr.text("cloud_sync")
                size: Theme.fontHeading
                weight: Font.Bold
                Accessible.role: Accessible.Heading
            }
        }
        Item { width: 1; height: Theme.spaceXs }

        SyncRow {
            label: Tr.text("status")
            value: Tr.text(!root.isSignedIn ? "offline" : root.status.isOn ? "enabled" : "disabled")
            valueColor: !root.isSignedIn ? AppPalette.primaryText
                : root.status.isOn ? AppPalette.green : AppPalette.orange
        }
        SyncRow {
            visible: !root.isSignedIn
            label: Tr.text("cross_device_sync")
            value: Tr.text("requires_login")
        }
        SyncRow {
            visible: root.isSignedIn
            label: Tr.text("key_type")
            value: Tr.text(root.status.isOn ? "zero_knowledge_aes" : "none")
        }
        SyncRow {
            visible: root.isSignedIn
            label: Tr.text("last_sync")
            value: isNaN(root.status.lastSync) ? Tr.text("never")
                : Qt.formatDateTime(root.status.lastSync, "yyyy-MM-dd HH:mm:ss")
        }
        SyncRow {
            visible: root.isSignedIn && root.isSyncing
            label: Tr.text("progress")
            value: Tr.text("syncing_data")
        }
        SyncRow {
            readonly property bool hasFailed: root.status.hasFailed

            visible: root.isSignedIn && !root.isSyncing && root.status.isOn
                && (hasFailed || root.status.isOffline || root.status.isDone)
            label: Tr.text("result")
            value: root.status.isOffline ? Tr.text("offline") : hasFailed ? Tr.text("sync_failed")
                : root.status.problems.length > 0
                ? Tr.text("sync_partly", {count: root.status.problems.length}) : Tr.text("sync_completed")
            valueColor: hasFailed ? AppPalette.dangerInk
                : root.status.isOffline || root.status.problems.length > 0 ? AppPalette.orange : AppPalette.green
        }
        AppText {
            width: parent.width
            visible: text !== "" && root.status.hasFailed
            text: root.status.errorText
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }

        Repeater {
            model: root.isSignedIn ? root.status.problems : []

            Column {
                required property var modelData

                width: column.width

                AppText { width: parent.width; text: parent.modelData.name; wrapMode: Text.Wrap }
                AppText {
                    width: parent.width
                    text: parent.modelData.reason
                    size: Theme.fontSmall
                    secondary: true
                    wrapMode: Text.Wrap
                }
            }
        }
        AppButton {
            visible: root.isSignedIn && root.status.closedCount > 0
            text: Tr.text("sync_replace_button")
            kind: AppButton.Plain
            onClicked: SyncActions.replaceClosed()
        }

        FormNote {
            width: parent.width
            visible: root.status.hasOtherPassword
            tone: AppPalette.orange
            text: Tr.text(root.status.isHalfEmptied ? "sync_half_emptied" : "sync_new_password")
        }
        FormNote {
            width: parent.width
            visible: root.status.missingCount > 0
            tone: AppPalette.orange
            text: Tr.text("sync_missing", {count: root.status.missingCount})
        }
        Row {
            visible: root.status.missingCount > 0
            spacing: Theme.spaceM

            AppButton { text: Tr.text("sync_remove_here"); onClicked: CloudSync.removeMissing() }
            AppButton { text: Tr.text("sync_upload_again"); onClicked: CloudSync.uploadMissing() }
        }

        Item { width: 1; height: Theme.spaceXs }
        AppButton {
            width: parent.width
            visible: !root.isSignedIn
            iconName: "login"
            text: Tr.text("sign_in_config_sync")
            onClicked: PageStack.show("qrc:/qt/qml/Korvel/Account/SignInPage.qml")
        }
        AppButton {
            width: parent.width
            visible: root.lacksPassword || root.status.hasOtherPassword
            kind: AppButton.Filled
            iconName: "vpn_key"
            text: Tr.text(root.status.isHalfEmptied ? "sync_finish_emptying"
                : root.status.hasOtherPassword || root.status.hasCloudData ? "enter_sync_password"
                : "configure_sync_key")
            onClicked: VaultActions.openVaultSetupFromSettings()
        }
        AppButton {
            width: parent.width
            visible: root.isSignedIn && root.status.isOn && !root.status.hasOtherPassword
            kind: AppButton.Filled
            iconName: "sync"
            busy: root.isSyncing
            text: Tr.text("sync_now")
            onClicked: CloudSync.startSync()
        }
        AppButton {
            anchors.right: parent.right
            visible: root.isSignedIn && root.status.isOn
            kind: AppButton.Plain
            iconName: "delete_outline"
            text: Tr.text("disable_sync")
            onClicked: SyncActions.disableSync()
        }
    }
}
