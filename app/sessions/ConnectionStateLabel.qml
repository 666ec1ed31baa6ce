import QtQuick
import Korvel.Sessions
import Korvel.Ui

// Where a connection stands, as a dot and a word.
Row {
    id: root

    property int status

    spacing: Theme.spaceS

    Rectangle {
        anchors.verticalCenter: parent.verticalCenter
        width: 8
        height: 8
        radius: 4
        color: {
            switch (root.status) {
            case DatabaseSession.Connected: return AppPalette.green;
            case DatabaseSession.Connecting: return AppPalette.orange;
            case DatabaseSession.Error: return AppPalette.danger;
            default: return AppPalette.secondaryText;
            }
        }
    }
    AppText {
        anchors.verticalCenter: parent.verticalCenter
        text: {
            switch (root.status) {
            case DatabaseSession.Connected: return "CONNECTED";
            case DatabaseSession.Connecting: return "CONNECTING";
            case DatabaseSession.Error: return "ERROR";
            default: return "DISCONNECTED";
            }
        }
        size: Theme.fontCaption
        weight: Font.DemiBold
        secondary: true
    }
}
