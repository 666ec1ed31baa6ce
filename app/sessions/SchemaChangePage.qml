import QtQuick
import Korvel.Sessions
import Korvel.Ui

// A form whose statement changes a database of an open session. It ends with its success text and
// what became of databases; after a failure everything typed is still there.
SqlPreviewDialog {
    id: root

    required property DatabaseSession session
    property string database // where the statement runs; empty: where the service session stands
    property string successText
    property string password // what is sent has it in the place of its placeholder

    property alias change: change

    busy: change.running
    cancelling: change.cancelling
    note: change.note
    waitingNote: change.waitingNote
    // Forms of another kind of change replace this.
    function runChange(text: string) { change.run(text, database); }

    onConfirmed: text => runChange(text)
    onCancelWanted: change.cancel()

    SchemaChange {
        id: change

        session: root.session
        password: root.password
        onSucceeded: root.finished(Object.assign({text: root.successText}, change.result))
        onRestLeft: text => root.showStatement(text)
        onFailed: (errorText, isOpen) => DialogService.show(Qt.resolvedUrl("ExecutionFailedDialog.qml"),
            {errorText: errorText}, () => {
                if (isOpen)
                    root.finished(undefined);
            })
    }
}
