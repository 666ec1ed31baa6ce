import QtQuick
import Korvel.Ui

// Draws the message of SnackBar at the lower edge of the window.
Rectangle {
    id: root

    readonly property color ink: SnackBar.kind === SnackBar.Plain
        ? AppPalette.primaryText : AppPalette.textOn(color)

    anchors.horizontalCenter: parent?.horizontalCenter
    anchors.bottom: parent?.bottom
    anchors.bottomMargin: Theme.spaceXl
    visible: SnackBar.visible
    width: Math.min(message.implicitWidth + message.x + Theme.spaceXl, (parent?.width ?? 0) - 2 * Theme.spaceXl)
    height: message.height + 2 * Theme.spaceM
    radius: Theme.radiusCard
    color: SnackBar.kind === SnackBar.Success ? Theme.green
        : SnackBar.kind === SnackBar.Danger ? AppPalette.danger : AppPalette.raisedSurface
    border.width: SnackBar.kind === SnackBar.Plain ? 1 : 0
    border.color: AppPalette.border

    Accessible.role: Accessible.AlertMessage
    Accessible.name: SnackBar.text

    HoverHandler {
        onHoveredChanged: SnackBar.setHeld(hovered)
    }

    AppIcon {
        x: Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        name: SnackBar.kind === SnackBar.Success ? "check_circle"
            : SnackBar.kind === SnackBar.Danger ? "error" : "info"
        color: root.ink
    }
    AppText {
        id: message

        x: Theme.spaceL + 20 + Theme.spaceS
        width: parent.width - x - Theme.spaceL
        anchors.verticalCenter: parent.verticalCenter
        text: SnackBar.text
        size: Theme.fontSmall
        weight: Font.DemiBold
        color: root.ink
        wrapMode: Text.Wrap
        maximumLineCount: 4
    }
}
