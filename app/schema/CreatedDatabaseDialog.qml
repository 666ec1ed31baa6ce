import QtQuick
import Korvel.Ui

// Offers the way into a database that the profile does not show yet.
ConfirmDialog {
    id: root

    property string database

    title: Tr.text("db_created_title")
    iconName: "storage"
    text: Tr.text("db_created_desc", {dbName: database}) + "\n\n" + Tr.text("db_created_saves")
    maximumWidth: 520
    closesOnClickBeside: true
    // It comes up while its user may be typing on: a blank must not change the connection.
    onOpened: buttonOf("dismiss").forceActiveFocus(Qt.TabFocusReason)
    actions: [
        {text: Tr.text("db_created_stay"), role: "dismiss"},
        {text: Tr.text("db_created_show_all"), value: "all"},
        {text: Tr.text("db_created_switch"), value: "switch", role: "main"}
    ]
}
