import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Copies a table under a new name in its schema.
SchemaChangePage {
    id: root

    property string schema
    property string table
    property bool copyRowData: true
    property bool copyIndexes: true

    readonly property string problem: FormStatements.nameProblem(session, field.text)

    title: "Duplicate Table"
    confirmText: "Duplicate"
    // The sources come later than the form.
    statement: source.loaded ? source.duplicate(field.text, copyRowData, copyIndexes)
        : source.errorText === "" ? "-- Loading columns..." : ""
    successText: isEdited ? "Executed successfully"
        : "Duplicated to \"" + field.text + "\" successfully"
    hasChanges: field.text !== table + "_copy" || !copyRowData || !copyIndexes
    canConfirm: isEdited || source.loaded && source.copyProblem === "" && problem === ""
        && field.text.trim() !== ""

    TableStatements {
        id: source

        session: root.session
        database: root.database
        schema: root.schema
        table: root.table
    }

    DialogSection {
        width: parent.width
        title: "New Table"

        AppTextField {
            id: field

            width: parent.width
            focus: true
            label: "New table name"
            text: root.table + "_copy"
            Component.onCompleted: selectAll() // to be replaced by typing
            errorText: root.problem
        }
        AppCheckBox {
            text: "Copy row data"
            checked: root.copyRowData
            onToggleRequested: checked => root.copyRowData = checked
        }
        AppCheckBox {
            text: "Copy indexes & constraints"
            checked: root.copyIndexes
            onToggleRequested: checked => root.copyIndexes = checked
        }
        FormNote {
            visible: text !== ""
            width: parent.width
            text: source.loaded && root.copyIndexes ? source.missingInCopy() : ""
            iconName: "info_outline"
        }
        FormNote {
            visible: text !== ""
            width: parent.width
            text: source.errorText || source.copyProblem
            iconName: "warning"
            tone: AppPalette.amber
        }
    }
}
