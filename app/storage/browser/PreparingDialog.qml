import QtQuick
import Korvel.Ui

// Stays while files are looked for. It ends by itself; "Cancel" ends the search.
ConfirmDialog {
    id: root

    actions: [{text: Tr.text("cancel"), role: "dismiss"}]
    maximumWidth: 360

    AppSpinner {
        anchors.horizontalCenter: parent.horizontalCenter
        size: 32
    }
}
