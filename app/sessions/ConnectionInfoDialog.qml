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
    badge: session.engineName.toLowerCase()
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
            // A file has no host, no port and no log-in.
            model: !WorkspaceParts.databasesOf(root.session).hasServerLevel ? ["Type", "Database"]
                : ["Type", "Host", "Port", "Database", "Username", "SSL"]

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
        Row {
            spacing: Theme.spaceM

            AppText {
                width: 90
                text: "Status"
                size: Theme.fontSmall
                secondary: true
            }
            ConnectionStateLabel {
                anchors.verticalCenter: parent.verticalCenter
                status: root.session.status
            }
        }
    }
}
