import QtQuick
import Korvel.Grid
import Korvel.Ui

// Shows the whole of one value, which the grid cuts short.
ConfirmDialog {
    id: root

    property string value

    maximumWidth: 640
    actions: [{text: "Close", role: "dismiss"}]

    AppTextArea {
        width: parent.width
        boxHeight: 280
        focus: true
        mono: true
        readOnly: true
        text: root.value
    }
}
