import QtQuick
import Korvel.Shell
import Korvel.Ui

// The second question before saved data are deleted.
ConfirmDialog {
    title: "Confirm Data Deletion"
    iconName: "warning"
    titleColor: AppPalette.dangerInk
    text: "Are you absolutely sure you want to delete the selected data? This cannot be undone."
        + (ClearAppData.isCloudLinked ? "\n\n" + Tr.text("clear_data_confirm_cloud") : "")
    actions: [
        {text: "Cancel", value: false, role: "dismiss"},
        {text: "Delete Permanently", value: true, role: "destructive"}
    ]
}
