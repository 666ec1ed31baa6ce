import QtQuick
import Korvel.Storage
import Korvel.Ui

// Leads to the transfers; a dot tells that some are under way or wait, a number how many failed since
// the user last looked.
AppIconButton {
    id: root

    iconName: "swap_vert"
    readonly property int failures: TransferQueue.newFailures

    toolTip: "Transfers Queue"
    Accessible.description: failures > 0 ? failures + " failed" : ""

    Rectangle {
        parent: root
        z: 1 // above the icon
        x: root.width - 14
        y: 8
        visible: TransferQueue.hasPending && root.failures === 0
        width: 8
        height: 8
        radius: 4
        color: "#F44336"
    }
    Rectangle {
        parent: root
        z: 1
        x: root.width - width
        y: 2
        visible: root.failures > 0
        width: Math.max(height, number.implicitWidth + 2 * Theme.spaceXs)
        height: 16
        radius: height / 2
        color: AppPalette.danger

        AppText {
            id: number

            anchors.centerIn: parent
            text: root.failures > 99 ? "99+" : root.failures
            size: Theme.fontCaption
            weight: Font.Bold
            color: AppPalette.textOn(AppPalette.danger)
            Accessible.ignored: true
        }
    }
}
