import QtQuick
import Korvel.Editor
import Korvel.Grid
import Korvel.Ui

// Writes the rows of a result to a CSV, JSON or SQL file.
ConfirmDialog {
    id: root

    required property QueryEditorState editor
    required property ResultModel rows
    required property bool moreExist

    property string format: "csv"
    property string delimiter: ","
    property bool headers: true

    function choose(action: var) {
        if (action === "export")
            writer.start(path.path, path.chosenPath, format, delimiter, headers);
        else if (writer.running)
            writer.cancel();
        else
            answer(action);
    }

    function takeFormat(value: string) {
        format = value;
        path.path = writer.withFormat(path.path, value);
    }

    title: "Export Results"
    maximumWidth: 528
    closePolicy: writer.running ? ConfirmDialog.NoAutoClose : ConfirmDialog.CloseOnEscape
    actions: [{text: "Cancel", role: "dismiss"},
              {text: writer.running ? "Exporting..." : "Export", value: "export", role: "main",
               busy: writer.running}]

    Component.onCompleted: {
        path.path = writer.freshPath(format);
        count.text = writer.countText(moreExist);
        edits.text = writer.editsText();
    }

    ResultExport {
        id: writer

        editor: root.editor
        rows: root.rows
        onFinished: (count, path) => {
            root.answer(true);
            const rows = count + (count === 1 ? " row" : " rows");
            SnackBar.showWithAction("Exported " + rows + " successfully.", "Path: " + path, "Open Folder",
                                    () => ExternalLinks.openFolderOf(path));
        }
        onFailed: message => SnackBar.show(message, SnackBar.Danger)
        onCancelled: root.answer(undefined)
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppText {
            text: "Export Format"
            weight: Font.DemiBold
        }
        Row {
            spacing: Theme.spaceS

            Repeater {
                model: [{value: "csv", text: "CSV", icon: "table_chart"},
                        {value: "json", text: "JSON", icon: "code"},
                        {value: "sql", text: "SQL INSERT", icon: "storage"}]

                AppButton {
                    required property var modelData
                    readonly property bool chosen: root.format === modelData.value

                    text: modelData.text
                    iconName: modelData.icon
                    enabled: !writer.running
                    tone: chosen ? AppPalette.accent : "transparent"
                    Accessible.role: Accessible.RadioButton
                    Accessible.checkable: true
                    Accessible.checked: chosen
                    onClicked: root.takeFormat(modelData.value)
                }
            }
        }
        AppText {
            text: "Save Destination"
            weight: Font.DemiBold
        }
        FilePathField {
            id: path

            width: parent.width
            enabled: !writer.running
            mode: FilePathField.Save
            extensions: [root.format]
            label: "Save Path"
            dialogTitle: "Select Save Destination"
            placeholderText: "Select where to save the file"
        }
        AppText {
            text: "Export Options"
            weight: Font.DemiBold
        }
        Row {
            spacing: Theme.spaceL

            AppCheckBox {
                enabled: !writer.running
                text: "Include Headers"
                checked: root.headers
                onToggleRequested: checked => root.headers = checked
            }
            AppText {
                visible: root.format === "csv"
                anchors.verticalCenter: parent.verticalCenter
                text: "Delimiter:"
                secondary: true
            }
            AppComboBox {
                visible: root.format === "csv"
                implicitWidth: 90
                enabled: !writer.running
                spokenName: "Delimiter"
                model: [{text: ",", value: ","}, {text: ";", value: ";"}, {text: "Tab", value: "\t"},
                        {text: "|", value: "|"}]
                currentValue: root.delimiter
                onChosen: value => root.delimiter = value
            }
        }
        AppText {
            id: count

            secondary: true
        }
        AppText {
            id: edits

            visible: text !== ""
            width: parent.width
            wrapMode: Text.Wrap
            color: AppPalette.primaryText
        }
    }
}
