import QtQuick
import Korvel.Ui

// A place where something is being loaded: a bright band runs through it.
Rectangle {
    id: root

    property bool counted: false

    function count(watching: bool) {
        if (watching === counted)
            return;
        counted = watching;
        ShimmerClock.watchers += watching ? 1 : -1;
    }

    implicitWidth: 80
    implicitHeight: 12
    radius: 6
    gradient: ShimmerClock.band
    Accessible.ignored: true
    Component.onCompleted: count(visible)
    Component.onDestruction: count(false)
    onVisibleChanged: count(visible)
}
