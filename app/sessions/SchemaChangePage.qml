import QtQuick
import Korvel.Sessions
import Korvel.Ui

// A form whose statement changes a database of an open session. It ends with its success text; after
// a failure everything typed is still there.
SqlPreviewDialog {
    id: root

    required property DatabaseSession session
    property string database // where the statement runs; empty: where the service session stands
    property string successText

    busy: change.running
    cancelling: change.cancelling
    note: change.note
    waitingNote: change.waitingNote
    onConfirmed: text => change.run(text, database)
    onCancelWanted: change.cancel()

    SchemaChange {
        id: change

        session: root.session
        onSucceeded: root.finished(root.successText)
        onRestLeft: text => root.showStatement(text)
        onFailed: (errorText, isOpen) => DialogService.show(Qt.resolvedUrl("ExecutionFailedDialog.qml"),
            {errorText: errorText}, () => {
                if (isOpen)
                    root.finished(undefined);
            })
    }
}
