import QtQuick
import Korvel.Ui

// The sign of the program, in the drawing for the ground that it lies on.
Image {
    property int size: 48

    width: size
    height: size
    sourceSize: Qt.size(size, size)
    source: Qt.resolvedUrl(AppPalette.isDark ? "images/logo_white.svg" : "images/logo_color.svg")
    Accessible.role: Accessible.Graphic
    Accessible.name: "KORVEL"
}
