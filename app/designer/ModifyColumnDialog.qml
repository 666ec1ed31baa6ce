import QtQuick
import Korvel.Designer
import Korvel.Ui

// Changes one column of a table.
TableDesignerPage {
    id: root

    task: TableDesignerState.ModifyColumn
    title: "Modify Column"
    confirmText: "Save"
    successText: isEdited ? "Executed successfully" : "Column \"" + (designer.script
        ? designer.writtenName(0) : "") + "\" updated successfully"

    DialogSection {
        width: parent.width
        title: "Column"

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
                flags: ["PK", "NN", "UQ", "DEFAULT"]
            }
        }
        FormNote {
            visible: root.designer.columnReference !== ""
            width: parent.width
            text: "Foreign key — edit via table constraints"
            iconName: "link"
        }
    }
}
