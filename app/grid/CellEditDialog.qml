import QtQuick
import Korvel.Grid
import Korvel.Ui

// Shows one value, which the grid cuts short, and changes it where its row can be written.
ConfirmDialog {
    id: root

    required property RowEdits edits
    required property ResultModel rows
    // The grid may have other rows by the time it is written.
    required property gridCell cell
    property string typed // on the cell, in place of its value

    property cellContent value
    property string reason // why the cell cannot be written
    property string rowName
    readonly property bool typable: reason === "" && value.isTypable
    property bool toNull
    property bool touched: false
    // Where a line break would come by mistake, and nobody would see it.
    readonly property bool isOneLine: !value.text.includes("\n")

    function beginTyping() {
        if (!opened || !typable)
            return;
        field.selectAll();
        if (typed !== "")
            field.replaceSelection(typed);
    }

    function save() {
        // What is shown of a value that cannot be typed is not all of it.
        if (touched && (toNull || typable))
            field.errorText = toNull ? edits.setCellNull(cell) : edits.setCell(cell, document.text());
        if (field.errorText === "")
            answer(true);
    }

    function choose(action: var) {
        if (action === "save") {
            save();
        } else if (action === "copy") {
            rows.copyValue(cell);
            SnackBar.show("Copied");
        } else {
            answer(action);
        }
    }

    title: (reason === "" ? "Edit " : "") + cell.columnName
    maximumWidth: 568
    hasUnsavedEntries: touched
    actions: reason !== "" ? [{text: "Copy", value: "copy"}, {text: "Close", role: "dismiss"}]
        : [{text: "Copy", value: "copy"}, {text: "Cancel", role: "dismiss"},
           {text: "Save", value: "save", role: "main"}]

    Component.onCompleted: {
        value = edits.content(cell);
        reason = edits.lockReason(cell);
        rowName = edits.rowName(cell);
        document.replaceText(value.text);
        document.attach(field.textDocument, 18);
        touched = false; // the text of before is no change
        toNull = value.isNull;
    }
    Component.onDestruction: document.detach()
    onOpened: beginTyping()
    onTypableChanged: beginTyping()

    // The key may be read only now.
    Connections {
        target: root.edits
        enabled: root.reason !== ""
        function onChanged() {
            root.reason = root.edits.lockReason(root.cell);
            root.rowName = root.edits.rowName(root.cell);
        }
    }

    SqlDocument {
        id: document

        onEdited: {
            root.touched = true;
            root.toNull = false;
            field.errorText = "";
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceS

        // The field would take the key for a new line.
        Shortcut {
            enabled: root.reason === ""
            sequences: ["Ctrl+Return", "Ctrl+Enter"]
            autoRepeat: false
            onActivated: root.save()
        }
        HintedText {
            width: parent.width
            text: root.rowName
            size: Theme.fontSmall
            secondary: true
        }
        AppText {
            visible: text !== ""
            width: parent.width
            text: root.reason
            secondary: true
            wrapMode: Text.Wrap
        }
        AppTextArea {
            id: field

            width: parent.width
            boxHeight: width < 500 ? 200 : 240
            focus: true
            mono: true
            readOnly: !root.typable
            exactText: document
            acceptsByReturn: root.isOneLine
            takesLines: root.value.takesLines
            onAccepted: root.save()
            Keys.onPressed: event => { // typing goes on while the key is read
                if (root.typed === "" || root.typable || root.edits.readOnlyReason !== "" || event.text < " ")
                    return;
                root.typed += event.text;
                event.accepted = true;
            }
            opacity: root.toNull ? 0.5 : 1
            placeholderText: root.typable ? "Enter new value" : root.value.isNull ? "NULL" : ""
            spokenName: root.title
            supportingText: [root.reason !== "" ? "" : !root.value.isTypable ? "Read-only"
                : !root.isOneLine ? "Ctrl+Return saves" : root.value.takesLines
                    ? "Return saves, Shift+Return breaks the line" : "Return saves", root.value.extent]
                .filter(part => part !== "").join(" · ")
        }
        AppCheckBox {
            visible: root.reason === ""
            text: "Set to NULL"
            checked: root.toNull
            onToggleRequested: checked => {
                root.toNull = checked;
                root.touched = true;
            }
            Keys.onReturnPressed: root.save()
            Keys.onEnterPressed: root.save()
        }
    }
}
