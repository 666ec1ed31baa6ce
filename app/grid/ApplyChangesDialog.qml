import QtQuick
import Korvel.Grid
import Korvel.Ui

// Asks before edited rows are written, and waits until they are or the server has ended the try.
ConfirmDialog {
    id: root

    required property RowEdits edits
    property int count
    property string future
    property string place
    property string statements
    property bool tried: false
    property bool leaving: false // as soon as the server has let go

    function leave() {
        if (!edits.writing)
            return answer(false);
        leaving = true;
        edits.cancelWriting();
    }

    function choose(action: var) {
        if (action === "apply") {
            tried = true;
            edits.apply();
        } else {
            leave();
        }
    }

    title: "Apply Changes"
    text: "Are you sure you want to apply " + count + (count === 1 ? " change" : " changes")
        + " to the database? " + future + "\n\nThis happens in " + place + "."
    maximumWidth: 560
    closePolicy: edits.writing ? ConfirmDialog.NoAutoClose : ConfirmDialog.CloseOnEscape
    actions: [{text: "Cancel", role: "dismiss", enabled: !leaving},
              {text: "Apply", value: "apply", role: "main", busy: edits.writing}]

    Component.onCompleted: {
        count = edits.count;
        future = edits.staysOpen() ? "The changes stay open until you commit or roll back."
            : "This action will modify the data permanently.";
        place = edits.editedPlace();
        statements = edits.statements();
    }

    Connections {
        target: root.edits
        function onApplied() { root.answer(true); }
        function onChanged() {
            if (root.leaving && !root.edits.writing)
                root.answer(false);
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Shortcut {
            enabled: root.edits.writing
            sequence: "Escape"
            onActivated: root.leave()
        }
        AppText {
            visible: text !== ""
            width: parent.width
            text: root.tried && !root.edits.writing ? root.edits.errorText : ""
            color: AppPalette.dangerInk
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
        AppTextArea {
            width: parent.width
            boxHeight: 140
            mono: true
            readOnly: true
            spokenName: "Statements"
            text: root.statements
        }
    }
}
