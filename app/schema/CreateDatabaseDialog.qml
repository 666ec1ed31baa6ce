import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Creates a database on the server of a session.
SchemaChangePage {
    id: root

    readonly property string name: field.text.trim()
    readonly property string problem: FormStatements.nameProblem(session, name)

    title: "Create Database"
    subtitle: "Server: " + FormStatements.engine(session)
    confirmText: "Create"
    statement: FormStatements.createDatabase(session, name || "new_database", owner.text)
    successText: isEdited ? "Executed successfully"
        : "Database \"" + name + "\" created successfully"
    hasChanges: field.text !== "" || owner.text !== ""
    canConfirm: isEdited || problem === ""

    function confirm() {
        if (name === "" && !isEdited) {
            field.errorText = "Database name is required";
            field.forceActiveFocus(Qt.TabFocusReason);
        } else if (canConfirm && !busy) {
            confirmed(previewText());
        }
    }
    // Wherever the service session stands: a database that was just dropped must not be in the way.
    function runChange(text: string) { change.run(text, ""); }

    DialogSection {
        width: parent.width
        title: "Properties"

        AppTextField {
            id: field

            width: parent.width
            focus: true
            label: "Database name"
            errorText: root.problem
            onEdited: errorText = Qt.binding(() => root.problem)
        }
        AppTextField {
            id: owner

            visible: FormStatements.takesOwner(root.session)
            width: parent.width
            label: "Owner (optional)"
            placeholderText: FormStatements.usualOwner(root.session)
        }
    }
}
