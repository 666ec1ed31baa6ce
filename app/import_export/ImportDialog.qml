import QtQuick
import Korvel.ImportExport
import Korvel.Schema
import Korvel.Ui

// Runs a SQL script in a database or a schema, or fills one table from a file.
TransferPage {
    id: root

    property SchemaExplorerState explorer

    readonly property bool hasTable: table !== ""
    property string format: hasTable ? "csv" : "sql"
    property bool hasHeader: true
    property string conflict: "append"

    function start() {
        if (file.cleanPath === "")
            SnackBar.show("Please select a file to import");
        else if (format === "csv")
            job.importRows(file.path, database, schema, table, hasHeader, conflict);
        else
            job.importScript(file.path, database, schema, table);
    }
    // Of a file from the system's dialog; a typed path says nothing about its content.
    function takeFormat(path: string) {
        const ending = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
        if (hasTable && (ending === "csv" || ending === "sql"))
            format = ending;
    }

    title: hasTable ? "Import Data" : schema === "" ? "Import Database" : "Import Schema"
    confirmText: busy ? "Importing..." : "Import"
    runningText: Tr.text("import_process_running")
    hint: busy ? "" : !hasTable ? "Statements that fail are listed, the others stay done."
        : job?.canRollBack ? "If a row fails, nothing is imported."
        : format === "csv" && conflict === "replace"
        ? "If a row fails, those before it stay, and the old rows are gone."
        : "If a row fails, those before it stay."
    Component.onCompleted: {
        if (hasTable)
            job.lookAtTable(database, schema, table);
    }

    Connections {
        target: root.job
        function onEnded(succeeded: bool) {
            if (succeeded && root.hasTable && root.explorer)
                root.explorer.runInEditor(root.job.firstRows(root.schema, root.table), root.database);
        }
    }

    DialogSection {
        width: parent.width
        title: "Source File"

        FilePathField {
            id: file

            width: parent.width
            focus: true
            label: root.hasTable ? "Data file" : "SQL file"
            dialogTitle: "Select import file"
            extensions: root.hasTable ? ["csv", "sql"] : ["sql"]
            onChosenPathChanged: root.takeFormat(chosenPath)
        }
    }
    FormNote {
        visible: root.format === "sql" && !(root.job?.takesCopyData ?? true)
        width: parent.width
        text: "Tip: For PostgreSQL dump files, please make sure they are generated using the \"--inserts\" flag (e.g. pg_dump --inserts) to ensure compatibility with standard SQL execution."
    }
    DialogSection {
        visible: root.hasTable
        width: parent.width
        title: "Options"

        AppComboBox {
            width: parent.width
            label: "Format"
            model: [{text: "CSV", value: "csv"}, {text: "SQL", value: "sql"}]
            currentValue: root.format
            onChosen: value => root.format = value
        }
        AppCheckBox {
            visible: root.format === "csv"
            text: "First row is header"
            checked: root.hasHeader
            onToggleRequested: checked => root.hasHeader = checked
        }
        AppComboBox {
            visible: root.format === "csv"
            width: parent.width
            label: "On conflict"
            model: [{text: "Append rows (Fail on conflict)", value: "append"},
                    {text: "Append rows (Ignore duplicate rows)", value: "ignore"},
                    {text: "Append rows (Replace/Update duplicate rows)", value: "update"},
                    {text: "Replace table data (Clear & insert)", value: "replace"}]
            currentValue: root.conflict
            onChosen: value => root.conflict = value
        }
    }
}
