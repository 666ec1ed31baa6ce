import QtQuick
import Korvel.Designer
import Korvel.Ui

// Adds a copy of a column under a new name, with its values or without.
TableDesignerPage {
    id: root

    task: TableDesignerState.DuplicateColumn
    title: "Duplicate Column"
    confirmText: "Duplicate"
    successText: isEdited ? "Executed successfully" : "Column \"" + (designer.script
        ? designer.writtenName(0) : "") + "\" created successfully"

    DialogSection {
        width: parent.width
        title: "New Column"

        Repeater {
            model: root.designer
            delegate: AppTextField {
                required property int index
                required property string name

                width: parent.width
                focus: true
                label: "New column name"
                typingLimit: 30
                text: name
                onEdited: root.designer.setName(index, text)
                Component.onCompleted: selectAll() // to be replaced by typing
            }
        }
        Row {
            spacing: Theme.spaceS

            AppIcon {
                anchors.verticalCenter: parent.verticalCenter
                name: "content_copy"
                size: 18
            }
            Column {
                AppText { text: "Copy type from source" }
                AppText {
                    text: root.designer.sourceType
                    font.family: Theme.monoFont
                    size: Theme.fontSmall
                    secondary: true
                }
            }
        }
        AppCheckBox {
            text: "Copy data from source column"
            checked: root.designer.copiesRows
            onToggleRequested: checked => root.designer.copiesRows = checked
        }
    }
}
