import QtQuick
import Korvel.Ui

// A place where something is being loaded: a bright band runs through it.
Rectangle {
    id: root

    // Where the band begins, is brightest and ends, in widths of the block.
    readonly property real middle: 2 * ShimmerClock.progress
    readonly property real start: inside(middle - 0.5)
    readonly property real peak: inside(middle)
    readonly property real end: inside(middle + 0.5)
    readonly property color ground: AppPalette.raisedSurface
    readonly property color band: Qt.tint(ground, AppPalette.faded(AppPalette.border, 0.4))

    property bool counted: false

    function inside(position: real): real {
        return Math.max(0, Math.min(1, position));
    }

    function colorAt(position: real): color {
        const strength = Math.max(0, 1 - Math.abs(position - middle) * 2);
        return Qt.tint(ground, AppPalette.faded(band, strength));
    }

    function count(watching: bool) {
        if (watching === counted)
            return;
        counted = watching;
        ShimmerClock.watchers += watching ? 1 : -1;
    }

    implicitWidth: 80
    implicitHeight: 12
    radius: 6
    Accessible.ignored: true
    Component.onCompleted: count(visible)
    Component.onDestruction: count(false)
    onVisibleChanged: count(visible)

    gradient: Gradient {
        orientation: Gradient.Horizontal
        GradientStop { position: 0; color: root.colorAt(0) }
        GradientStop { position: root.start; color: root.colorAt(root.start) }
        GradientStop { position: root.peak; color: root.colorAt(root.peak) }
        GradientStop { position: root.end; color: root.colorAt(root.end) }
        GradientStop { position: 1; color: root.colorAt(1) }
    }
}
