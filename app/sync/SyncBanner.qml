import QtQuick
import Korvel.Account
import Korvel.Store
import Korvel.Sync
import Korvel.Ui

// What the user should know about the sync, above the sections of the home screen: the first thing
// that fits, or nothing.
Rectangle {
    id: root

    // Above a page of profiles, or above the sync page, which says all of it itself.
    required property bool isAmongProfiles
    required property bool isOnSyncPage

    readonly property var status: CloudSync.status
    readonly property bool isSyncing: status.isSyncing
    readonly property string kind: {
        if (isOnSyncPage || !AuthSessionController.isSignedIn || !StoreStatus.isOpen)
            return "";
        if (status.missingCount > 0)
            return "missing";
        if (status.hasOtherPassword)
            return "password";
        if (!status.isOn)
            return isSetupWanted && !patience.running ? "setup" : "";
        const isHeldUp = status.isOffline || status.hasFailed || status.problems.length > 0;
        return status.hasWaiting && isHeldUp && !isSyncing ? "waiting" : "";
    }

    readonly property bool isSetupWanted: AuthSessionController.isSignedIn && !status.isOn
        && isAmongProfiles && !status.isSetupDismissed

    signal setupWanted()

    // A vault that opened by itself takes a moment to give its password to the sync.
    Timer {
        id: patience

        interval: 3000
        running: true
    }

    Timer { id: arrival; interval: 1500 }
    onKindChanged: arrival.restart()

    onIsSetupWantedChanged: {
        if (!isSetupWanted)
            return;
        patience.restart();
        CloudSync.checkCloudData();
    }

    visible: kind !== ""
    height: visible ? Math.max(48, text.height + 2 * Theme.spaceM) : 0
    color: AppPalette.faded(AppPalette.amber, 0.12)
    Accessible.role: Accessible.AlertMessage
    Accessible.name: text.text

    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.faded(AppPalette.amber, 0.5)
    }
    AppIcon {
        id: icon

        x: Theme.spaceXl
        anchors.verticalCenter: parent.verticalCenter
        name: root.kind === "waiting" ? (root.status.isOffline ? "cloud_off" : "cloud") : "warning"
        color: AppPalette.orange
    }
    AppText {
        id: text

        anchors.left: icon.right
        anchors.leftMargin: Theme.spaceM
        anchors.right: buttons.left
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        size: Theme.fontSmall
        wrapMode: Text.Wrap
        text: {
            switch (root.kind) {
            case "missing": return Tr.text("sync_missing", {count: root.status.missingCount});
            case "password": return Tr.text(root.status.isHalfEmptied ? "sync_half_emptied" : "sync_new_password");
            case "setup": return root.status.hasCloudData
                ? "Enter your sync password to sync this device with your account."
                : "Set up your sync password to enable E2E encrypted cloud sync.";
            case "waiting": return root.status.isOffline ? "Offline — changes are waiting to sync."
                : root.status.hasFailed ? "Upload failed — local changes are not in the cloud yet."
                : "You have unsynced data.";
            default: return "";
            }
        }
    }
    Row {
        id: buttons

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter

        AppButton {
            visible: root.kind === "missing"
            kind: AppButton.Plain
            text: Tr.text("sync_remove_here")
            onClicked: CloudSync.removeMissing()
        }
        AppButton {
            visible: root.kind === "missing"
            kind: AppButton.Plain
            text: Tr.text("sync_upload_again")
            onClicked: CloudSync.uploadMissing()
        }
        AppButton {
            visible: root.kind === "password"
            kind: AppButton.Plain
            text: Tr.text(root.status.isHalfEmptied ? "sync_finish_emptying" : "enter_sync_password")
            onClicked: VaultActions.openVaultSetupFromSettings()
        }
        AppButton {
            visible: root.kind === "setup"
            kind: AppButton.Plain
            text: "Setup Now"
            onClicked: root.setupWanted()
        }
        AppIconButton {
            visible: root.kind === "setup"
            iconName: "close"
            toolTip: Tr.text("close")
            onClicked: CloudSync.dismissSetup()
        }
        AppButton {
            visible: root.kind === "waiting"
            kind: AppButton.Plain
            iconName: "sync"
            text: Tr.text("sync_now")
            onClicked: CloudSync.startSync()
        }
    }
    // The banner moves all below it down. A press that was meant for what stood in its place must
    // neither delete nor upload anything.
    MouseArea {
        anchors.fill: parent
        enabled: arrival.running && root.kind === "missing"
        preventStealing: true
    }
}
