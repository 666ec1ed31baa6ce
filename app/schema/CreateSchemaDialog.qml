import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Creates a schema in one database.
SchemaChangePage {
    id: root

    readonly property string name: field.text.trim()
    readonly property string problem: FormStatements.nameProblem(session, name)

    title: "Create Schema"
    subtitle: "Database: " + database
    confirmText: "Create"
    statement: FormStatements.createSchema(session, name || "new_schema")
    successText: isEdited ? "Executed successfully" : "Schema \"" + name + "\" created successfully"
    hasChanges: field.text !== ""
    // A statement written by hand names its schema itself.
    canConfirm: isEdited || problem === ""

    function confirm() {
        if (name === "" && !isEdited) {
            field.errorText = "Schema name is required";
            field.forceActiveFocus(Qt.TabFocusReason);
        } else if (canConfirm && !busy) {
            confirmed(previewText());
        }
    }

    DialogSection {
        width: parent.width
        title: "Properties"

        AppTextField {
            id: field

            width: parent.width
            focus: true
            label: "Schema Name"
            errorText: root.problem
            onEdited: errorText = Qt.binding(() => root.problem)
        }
    }
}
