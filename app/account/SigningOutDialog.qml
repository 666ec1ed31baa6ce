import QtQuick
import Korvel.Ui

// Covers the window while everything is erased: nothing may be saved meanwhile.
ConfirmDialog {
    title: Tr.text("signing_out")
    busy: true

    AppSpinner {
        anchors.horizontalCenter: parent?.horizontalCenter
        size: 32
    }
}
