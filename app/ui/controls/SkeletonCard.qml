import QtQuick
import Korvel.Ui

// The empty card that the placeholders of loading lists are drawn on.
Rectangle {
    implicitWidth: 380
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.border
    Accessible.ignored: true
}
