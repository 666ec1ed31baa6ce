import QtQuick
import Korvel.Ui

// Shows which control the keyboard speaks to. It lies inside the control, where no scrolling view
// cuts it off.
Rectangle {
    id: root

    property Item control
    // On a filled control a line of the page's ground keeps the ring apart from the filling.
    property bool apart: false

    anchors.fill: parent
    visible: control.visualFocus
    color: "transparent"
    radius: Theme.radiusControl
    border.width: 2
    border.color: AppPalette.accent

    Rectangle {
        visible: root.apart
        anchors.fill: parent
        anchors.margins: 2
        color: "transparent"
        radius: root.radius - 2
        border.width: 2
        border.color: AppPalette.background
    }
}
