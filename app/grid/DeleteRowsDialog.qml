import QtQuick
import Korvel.Ui

// Asks before selected rows are deleted from their table.
ConfirmDialog {
    required property int count

    title: "Delete Rows?"
    text: "Are you sure you want to delete " + count
        + " selected row(s)? This will execute DELETE statements on the database."
    actions: [{text: "Cancel", role: "dismiss"}, {text: "Delete", value: true, role: "destructive"}]
}
