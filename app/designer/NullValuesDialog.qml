import QtQuick
import Korvel.Ui

// Asks before a column with NULLs in it becomes NOT NULL.
ConfirmDialog {
    property int count

    title: "Null Values Detected"
    iconName: "warning"
    titleColor: AppPalette.orange
    text: "This column contains " + count + " NULL value(s). You cannot set it to NOT NULL unless you "
        + "update or remove the NULL values first.\n\nDo you want to proceed anyway? (The database will "
        + "likely reject the change and show an error)."
    actions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Proceed Anyway", value: true, role: "main"}
    ]
}
