import QtQuick
import Korvel.Ui

// Stands over the page while a diagram is written.
ConfirmDialog {
    id: root

    title: "Exporting ERD Diagram..."
    maximumWidth: 360
    busy: true
    actions: [{text: "Cancel", role: "dismiss"}]
    onCancelWanted: answer(undefined)

    AppSpinner {
        anchors.horizontalCenter: parent.horizontalCenter
        size: 32
    }
}
