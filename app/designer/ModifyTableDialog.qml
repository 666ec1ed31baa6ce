import QtQuick
import Korvel.Designer
import Korvel.Schema
import Korvel.Ui

// Changes a table in one step: its name, its comment and its columns.
TableDesignerPage {
    id: root

    property SchemaExplorerState explorer

    task: TableDesignerState.ModifyTable
    title: "Modify Table"
    confirmText: "Save"
    successText: isEdited ? "Executed successfully" : "Table modified successfully"
    onFinished: result => {
        if (result && !isEdited && designer.writtenTableName !== table)
            explorer?.renameTable(database, schema, table, designer.writtenTableName);
    }

    DialogSection {
        width: parent.width
        title: "Table Properties"

        AppTextField {
            width: parent.width
            focus: true
            label: "Table name"
            typingLimit: 30
            text: root.designer.tableName
            onEdited: root.designer.tableName = text
        }
        AppTextArea {
            visible: root.designer.hasComments
            boxHeight: 60 // two lines
            width: parent.width
            label: "Comment / description"
            text: root.designer.comment
            onEdited: root.designer.comment = text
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
        flags: ["PK", "NN", "UQ", "AI", "UUID", "FK", "DEFAULT"]
        defaultLabel: "Default value expression"
        defaultHint: "e.g. 'sales', 12, NULL, or NOW()"
    }
}
