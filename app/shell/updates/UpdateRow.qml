import QtQuick
import Korvel.Shell
import Korvel.Ui

// What is known of newer versions, and the button that asks.
SettingRow {
    id: root

    readonly property bool isAvailable: UpdateService.outcome === UpdateService.Available

    title: Tr.text("app_update")
    description: {
        if (!UpdateService.isEnabled)
            return Tr.text("updates_off");
        if (UpdateService.isChecking)
            return Tr.text("checking_updates");
        const values = {version: UpdateService.latestVersion};
        switch (UpdateService.outcome) {
        case UpdateService.Failed: return Tr.text("failed_check_updates");
        case UpdateService.UpToDate: return Tr.text("app_up_to_date");
        case UpdateService.Skipped: return Tr.text("version_skipped", values);
        case UpdateService.Available: return Tr.text("new_version_available", values);
        default: return Tr.text("updates_not_checked");
        }
    }
    descriptionColor: isAvailable && !UpdateService.isChecking ? AppPalette.accentInk : AppPalette.secondaryText

    AppButton {
        visible: UpdateService.isEnabled
        busy: UpdateService.isChecking
        text: Tr.text(root.isAvailable ? "download" : "check")
        iconName: root.isAvailable ? "download" : ""
        kind: AppButton.Plain
        onClicked: root.isAvailable ? UpdateOffer.showUpdateDialog() : UpdateOffer.checkNow()
    }
}
