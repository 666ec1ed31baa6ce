import QtQuick
import Korvel.ImportExport
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Runs a SQL script in a database or a schema.
SqlPreviewDialog {
    id: root

    required property DatabaseSession session
    property string database
    property string schema
    property string table
    property SchemaExplorerState explorer

    readonly property TransferJob job: TransferJobs.jobOf(session)

    title: schema === "" ? "Import Database" : "Import Schema"
    confirmText: busy ? "Importing..." : "Import"
    cancelText: busy || job.logSize === 0 ? "Cancel" : "Close"
    showsPreview: false
    busy: job.running
    cancelling: job.cancelling
    waitingNote: job.waitingNote
    hint: busy ? "" : "Statements that fail are listed, the others stay done."

    function confirm() {
        if (busy)
            return;
        if (file.cleanPath === "")
            SnackBar.show("Please select a file to import");
        else
            job.importScript(file.path, database, schema);
    }
    // A slip of the hand stops nothing: only the button does.
    function requestClose() {
        if (busy)
            SnackBar.show(Tr.text("import_process_running"));
        else
            finished(undefined);
    }
    function pressCancel() {
        if (busy)
            job.cancel();
        else
            requestClose();
    }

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
    details: TransferProgress {
        width: parent.width
        job: root.job
    }
}
