import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Ends the sessions of all others on a database.
ConfirmDialog {
    id: root

    required property DatabaseSession session
    property string database

    function choose(value: var) {
        if (change.running) {
            if (value !== true)
                change.cancel();
        } else if (value === true) {
            failure.text = "";
            rest.forceActiveFocus(Qt.OtherFocusReason);
            change.disconnectSessions(database);
        } else {
            answer(undefined);
        }
    }

    title: "Disconnect Sessions"
    iconName: "link_off"
    titleColor: AppPalette.dangerInk
    busy: change.running
    actions: [
        {text: "Cancel", role: "dismiss", enabled: !change.cancelling},
        {
            text: change.running ? "Disconnecting..." : "Disconnect",
            value: true,
            role: "destructive",
            busy: change.running
        }
    ]
    onCancelWanted: change.cancel()

    SchemaChange {
        id: change

        session: root.session
        onSucceeded: root.answer(change.result)
        onFailed: errorText => failure.text = errorText
    }

    Column {
        id: rest

        width: parent.width
        spacing: Theme.spaceM

        DetailChip {
            iconName: "storage"
            label: "Database"
            value: root.database
        }
        AppText {
            id: failure

            visible: text !== ""
            width: parent.width
            color: AppPalette.dangerInk
            size: Theme.fontSmall
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
