import QtQuick
import Korvel.Ui

// Why a statement of a form failed, in the server's words.
ConfirmDialog {
    id: root

    required property string errorText

    title: "Execution Failed"
    iconName: "error"
    titleColor: AppPalette.dangerInk
    actions: [{text: "OK", role: "dismiss"}]

    AppTextArea {
        width: parent.width
        boxHeight: Math.min(240, wholeHeight)
        spokenName: "Execution Failed"
        text: root.errorText
        readOnly: true
    }
}
