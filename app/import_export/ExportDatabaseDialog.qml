import QtQuick
import Korvel.ImportExport
import Korvel.Sessions
import Korvel.Ui

// Writes a database or one schema as a SQL script.
TransferPage {
    id: root

    property bool withObjects: true
    property bool withRows: true

    title: schema === "" ? "Export Database" : "Export Schema"
    confirmText: busy ? "Exporting..." : "Export"
    runningText: Tr.text("export_process_running")
    hint: busy || withObjects || withRows ? "" : "With both boxes off the file holds no objects and no rows."

    function start() {
        if (file.cleanPath === "")
            SnackBar.show("Please choose an output path");
        else
            job.exportDatabase(file.path, file.chosenPath, database, schema, withObjects, withRows);
    }

    DialogSection {
        width: parent.width
        title: "Output"

        FilePathField {
            id: file

            width: parent.width
            focus: true
            mode: FilePathField.Save
            label: "Save to file"
            dialogTitle: "Select export destination"
            extensions: ["sql"]
            defaultName: (root.schema || root.database || "export") + ".sql"
        }
    }
    DialogSection {
        width: parent.width
        title: "Contents"

        AppCheckBox {
            text: "Include schema (DDL)"
            checked: root.withObjects
            onToggleRequested: checked => root.withObjects = checked
        }
        AppCheckBox {
            text: "Include data (DML)"
            checked: root.withRows
            onToggleRequested: checked => root.withRows = checked
        }
    }
}
