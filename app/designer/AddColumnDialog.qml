import QtQuick
import Korvel.Designer
import Korvel.Ui

// Adds one column to a table.
TableDesignerPage {
    id: root

    task: TableDesignerState.AddColumn
    title: "Create Column"
    confirmText: "Add Column"
    successText: isEdited ? "Executed successfully" : "Column \"" + (designer.script
        ? designer.writtenName(0) : "") + "\" added successfully"

    DialogSection {
        width: parent.width
        title: "Column Definition"

        Repeater {
            model: root.designer
            delegate: ColumnFields {
                required property int index
                required property var model

                width: parent.width
                focus: true
                nameLabel: "Column name"
                typeLabel: "Data type"
                designer: root.designer
                session: root.session
                database: root.database
                schema: root.schema
                row: index
                values: model
                flags: ["NN", "UQ", "AI", "UUID", "FK", "DEFAULT", "CHECK"]
            }
        }
    }
}
