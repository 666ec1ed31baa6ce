import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Makes a new row of a table from a field for each column, and shows it in the editor.
SchemaChangePage {
    id: root

    required property SchemaExplorerState explorer
    property string schema
    property string table

    title: "Insert Row"
    confirmText: "Insert"
    statement: form.statement
    successText: "Row inserted successfully"
    hasChanges: form.touched
    canConfirm: form.ready
    function runChange(text: string) { change.insertRow(text, database); }
    // The page goes first: the run shows its result in the workspace beneath it.
    onFinished: result => {
        if (result)
            Qt.callLater(explorer.goOnInEditor, form.firstRowsStatement(), database);
    }

    InsertRowForm {
        id: form

        session: root.session
        database: root.database
        schema: root.schema
        table: root.table
    }

    DialogSection {
        width: parent.width
        title: "Row Fields"

        AppSpinner {
            visible: form.loading
            anchors.horizontalCenter: parent.horizontalCenter
        }
        FormNote {
            visible: text !== ""
            width: parent.width
            text: form.errorText
            iconName: "warning"
            tone: AppPalette.amber
        }
        Repeater {
            model: form
            delegate: InsertRowField {
                required property int index

                width: parent.width
                focus: index === form.firstIncluded()
                presets: form.presets(index)
                onIncludedWanted: wanted => form.setIncluded(index, wanted)
                onTyped: text => form.setValue(index, text)
                onRawWanted: wanted => form.setRaw(index, wanted)
                onPresetWanted: preset => form.applyPreset(index, preset)
            }
        }
    }
}
