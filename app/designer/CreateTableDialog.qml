import QtQuick
import Korvel.Designer
import Korvel.Ui

// Defines a new table, column by column.
TableDesignerPage {
    id: root

    task: TableDesignerState.CreateTable
    title: "Create Table"
    confirmText: "Create"
    successText: isEdited ? "Executed successfully"
        : "Table \"" + designer.writtenTableName + "\" created successfully"

    DialogSection {
        width: parent.width
        title: "Table"

        AppTextField {
            width: parent.width
            focus: true
            label: "Table name"
            placeholderText: "new_table"
            typingLimit: 30
            text: root.designer.tableName
            onEdited: root.designer.tableName = text
        }
    }
    ColumnCards {
        width: parent.width
        designer: root.designer
        session: root.session
        database: root.database
        schema: root.schema
        sightTop: root.sightTop - y
        sightBottom: sightTop + root.sightHeight
        flags: ["PK", "NN", "UQ", "AI", "UUID", "FK", "DEFAULT", "CHECK"]
        movable: true
    }
}
