import QtQuick
import Korvel.Grid
import Korvel.Ui

// Asks before selected rows are deleted from their table, as soon as that is known.
ConfirmDialog {
    required property RowEdits edits
    required property int count
    required property int hiddenCount // of them, by the search

    readonly property string place: edits.selectedPlace

    title: "Delete Rows?"
    text: "Are you sure you want to delete " + count
        + " selected row(s)? This will execute DELETE statements on the database."
        + (place !== "" ? "\n\n" + place + "." : edits.readOnlyReason !== "" ? "\n\n" + edits.readOnlyReason : "")
        + (hiddenCount === 0 ? "" : hiddenCount === 1 ? "\n\nThe search hides 1 of them."
            : "\n\nThe search hides " + hiddenCount + " of them.")
    actions: [{text: "Cancel", role: "dismiss"},
              {text: "Delete", value: true, role: "destructive", enabled: place !== ""}]
}
