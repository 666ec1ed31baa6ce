import QtQuick
import Korvel.Ui

// What the account service did not do, with the button to try again.
Column {
    id: root

    property alias text: note.text
    property alias busy: retry.busy
    property alias buttonText: retry.text // for pages that speak English only

    signal retryWanted()

    visible: text !== ""
    spacing: Theme.spaceM

    FormNote {
        id: note

        width: parent.width
        iconName: "error"
        tone: AppPalette.danger
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text
    }
    AppButton {
        id: retry

        iconName: "refresh"
        text: Tr.text("store_retry")
        onClicked: root.retryWanted()
    }
}
