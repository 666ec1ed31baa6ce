import QtQuick
import Korvel.ImportExport
import Korvel.Ui

// Writes the rows of one table to a CSV file or as INSERTs.
TransferPage {
    id: root

    property string format: "csv"
    property string delimiter: ","
    property bool headers: true

    function start() {
        if (file.cleanPath === "")
            SnackBar.show("Please choose an output path");
        else
            job.exportRows(file.path, file.chosenPath, database, schema, table, format, delimiter,
                           headers);
    }

    title: "Export Data"
    confirmText: busy ? "Exporting..." : "Export"
    runningText: Tr.text("export_process_running")

    DialogSection {
        width: parent.width
        title: "Destination"

        FilePathField {
            id: file

            width: parent.width
            focus: true
            mode: FilePathField.Save
            label: "Output file"
            dialogTitle: "Save export file"
            extensions: root.format === "sql" ? ["sql", "csv"] : ["csv", "sql"]
            defaultName: root.table + "." + root.format
            onChosenPathChanged: {
                const ending = chosenPath.slice(chosenPath.lastIndexOf(".") + 1).toLowerCase();
                if (ending === "csv" || ending === "sql")
                    root.format = ending;
            }
        }
    }
    DialogSection {
        width: parent.width
        title: "Format"

        AppComboBox {
            width: parent.width
            label: "Format"
            model: [{text: "CSV", value: "csv"}, {text: "SQL INSERT", value: "sql"}]
            currentValue: root.format
            onChosen: value => {
                root.format = value;
                file.takeExtension(value);
            }
        }
        AppCheckBox {
            visible: root.format === "csv"
            text: "Include column headers"
            checked: root.headers
            onToggleRequested: checked => root.headers = checked
        }
        AppComboBox {
            visible: root.format === "csv"
            width: parent.width
            label: "Delimiter"
            model: [{text: "Comma", value: ","}, {text: "Semicolon", value: ";"},
                    {text: "Tab", value: "\t"}]
            currentValue: root.delimiter
            onChosen: value => root.delimiter = value
        }
    }
}
