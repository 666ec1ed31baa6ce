import QtQuick
import Korvel.Ui

// Reads a list again; turns and cannot be pressed while that runs.
AppIconButton {
    iconName: "refresh"
    iconSize: 22
    color: AppPalette.accent
    toolTip: Tr.text("refresh")
}
