import QtQuick
import Korvel.Ui

// The bright band that runs through places where something is being loaded.
Gradient {
    id: root

    required property QtObject clock

    // Where it begins, is brightest and ends, in widths of the place.
    readonly property real middle: 2 * clock.progress
    readonly property real start: inside(middle - 0.5)
    readonly property real peak: inside(middle)
    readonly property real end: inside(middle + 0.5)
    readonly property color ground: AppPalette.raisedSurface
    readonly property color bright: Qt.tint(ground, AppPalette.faded(AppPalette.border, 0.4))

    function inside(position: real): real {
        return Math.max(0, Math.min(1, position));
    }

    function colorAt(position: real): color {
        const strength = Math.max(0, 1 - Math.abs(position - middle) * 2);
        return Qt.tint(ground, AppPalette.faded(bright, strength));
    }

    orientation: Gradient.Horizontal
    GradientStop { position: 0; color: root.colorAt(0) }
    GradientStop { position: root.start; color: root.colorAt(root.start) }
    GradientStop { position: root.peak; color: root.colorAt(root.peak) }
    GradientStop { position: root.end; color: root.colorAt(root.end) }
    GradientStop { position: 1; color: root.colorAt(1) }
}
