import QtQuick
import Korvel.Support
import Korvel.Ui

// Says that a new ticket has arrived.
FocusScope {
    DetailHeader {
        id: header

        width: parent.width
        title: Tr.text("ticket_submitted_title")
        iconName: "check_circle"
    }
    Column {
        anchors.centerIn: parent
        width: Math.min(400, parent.width - 2 * Theme.spaceXl)
        spacing: Theme.spaceL

        Rectangle {
            anchors.horizontalCenter: parent.horizontalCenter
            width: 96
            height: 96
            radius: 48
            color: AppPalette.faded(AppPalette.accent, 0.12)

            AppIcon {
                anchors.centerIn: parent
                name: "check"
                size: 48
                color: AppPalette.accentInk
            }
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: Tr.text("ticket_submitted_title")
            size: 22
            weight: Font.Bold
            wrapMode: Text.Wrap
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: Tr.text("ticket_submitted_message")
            secondary: true
            wrapMode: Text.Wrap
            lineHeight: 1.4
        }
        ToneBadge {
            anchors.horizontalCenter: parent.horizontalCenter
            text: Tr.text("ticket_submitted_status")
            tone: "#FFC107"
            iconName: "hourglass_empty"
        }
    }
}
