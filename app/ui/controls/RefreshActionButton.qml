import QtQuick
import Korvel.Ui

// Reads a list again; turns and cannot be pressed while that runs.
AppIconButton {
    iconName: "refresh"
    iconSize: 22
    color: AppPalette.accentInk
    toolTip: Tr.text("refresh")
}
