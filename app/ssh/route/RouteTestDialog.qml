import QtQuick
import Korvel.Ssh
import Korvel.Ui

// Shows the way to an SSH server while it is tested, hop by hop. Closing it ends the test.
ConfirmDialog {
    id: root

    required property RouteTest test

    title: test.title
    iconName: test.hasFailed ? "error" : test.isRunning ? "route" : "check_circle"
    titleColor: test.hasFailed ? AppPalette.dangerInk : AppPalette.primaryText
    actions: [{text: test.isRunning ? "Cancel" : "OK", role: "dismiss"}]

    Column {
        width: parent.width
        spacing: Theme.spaceS

        Repeater {
            model: root.test.rows.length

            TestStepRow {
                required property int index
                readonly property var row: root.test.rows[index]

                width: parent.width
                status: row.status
                title: row.title
                text: row.text
                hasNext: index + 1 < root.test.rows.length
            }
        }
        AppText {
            visible: text !== ""
            width: parent.width
            topPadding: Theme.spaceS
            text: root.test.text
            color: root.test.hasFailed ? AppPalette.dangerInk : AppPalette.primaryText
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
