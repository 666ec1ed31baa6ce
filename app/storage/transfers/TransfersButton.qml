import QtQuick
import Korvel.Storage
import Korvel.Ui

// Leads to the transfers; a dot tells that some are under way or wait.
AppIconButton {
    id: root

    iconName: "swap_vert"
    toolTip: "Transfers Queue"

    Rectangle {
        parent: root
        x: root.width - 14
        y: 8
        visible: TransferQueue.hasPending
        width: 8
        height: 8
        radius: 4
        color: "#F44336"
    }
}
