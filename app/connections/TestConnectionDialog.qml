import QtQuick
import Korvel.Connections
import Korvel.Ui

// Shows the steps of a connection test while they go on. Closing it ends the test.
ConfirmDialog {
    id: root

    required property ConnectionTest test

    title: test.title
    iconName: test.hasFailed ? "error" : test.isRunning ? "network_check" : "check_circle"
    titleColor: test.hasFailed ? AppPalette.dangerInk : AppPalette.primaryText
    actions: [{text: test.isRunning ? "Cancel" : "Close", role: "dismiss"}]

    Column {
        width: parent.width
        spacing: Theme.spaceS

        TestStepRow {
            visible: root.test.hasRoute
            width: parent.width
            status: root.test.routeStatus
            title: root.test.routeTitle
            text: root.test.routeText
            hasNext: true
        }
        TestStepRow {
            width: parent.width
            status: root.test.databaseStatus
            title: "Database Connection"
            text: root.test.databaseText
        }

        AppText {
            visible: details.visible
            topPadding: Theme.spaceS
            text: "Error Details"
            size: Theme.fontSmall
            weight: Font.Medium
            color: AppPalette.dangerInk
        }
        AppTextArea {
            id: details

            visible: root.test.errorText !== ""
            width: parent.width
            boxHeight: 120
            spokenName: "Error Details"
            text: root.test.errorText
            mono: true
            readOnly: true
        }
    }
}
