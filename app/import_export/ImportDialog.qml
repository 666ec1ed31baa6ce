import QtQuick
import Korvel.ImportExport
import Korvel.Schema
import Korvel.Ui

// Runs a SQL script in a database or a schema.
TransferPage {
    id: root

    property SchemaExplorerState explorer

    function start() {
        if (file.cleanPath === "")
            SnackBar.show("Please select a file to import");
        else
            job.importScript(file.path, database, schema);
    }

    title: schema === "" ? "Import Database" : "Import Schema"
    confirmText: busy ? "Importing..." : "Import"
    runningText: Tr.text("import_process_running")
    hint: busy ? "" : "Statements that fail are listed, the others stay done."

    DialogSection {
        width: parent.width
        title: "Source File"

        FilePathField {
            id: file

            width: parent.width
            focus: true
            label: "SQL file"
            dialogTitle: "Select import file"
            extensions: ["sql"]
        }
    }
    FormNote {
        visible: !root.job.takesCopyData
        width: parent.width
        text: "Tip: For PostgreSQL dump files, please make sure they are generated using the \"--inserts\" flag (e.g. pg_dump --inserts) to ensure compatibility with standard SQL execution."
    }
}
