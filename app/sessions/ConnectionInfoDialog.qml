import QtQuick
import Korvel.Sessions
import Korvel.Ui

// The settings that the session is connected with.
ConfirmDialog {
    id: root

    required property DatabaseSession session

    signal closeWanted()
    signal reconnectWanted()

    title: session.name || "Connection"
    maximumWidth: 400
    actions: {
        const list = [{text: "Close Connection", value: "close", role: "destructive"},
                      {text: "OK", role: "dismiss"}];
        if (session.status !== DatabaseSession.Connected)
            list.unshift({text: "Reconnect", value: "reconnect"});
        return list;
    }
    onAnswered: value => {
        if (value === "close")
            closeWanted();
        else if (value === "reconnect")
            reconnectWanted();
    }

    Column {
        width: parent.width
        spacing: Theme.spaceS

        Repeater {
            model: ["Type", "Host", "Port", "Database", "Username", "SSL"]

            DetailRow {
                required property string modelData

                width: parent.width
                labelWidth: 90
                label: modelData
                value: root.session.details[modelData.toLowerCase()]
            }
        }
        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        ConnectionStateLabel { status: root.session.status }
    }
}
