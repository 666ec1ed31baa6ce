pragma Singleton
import QtQuick

// The one animation behind all ShimmerBlocks. It stands still while none of them is visible, since
// a running one keeps the window drawing.
QtObject {
    id: root

    property real progress: 0
    property int watchers: 0

    readonly property NumberAnimation sweep: NumberAnimation {
        target: root
        property: "progress"
        from: 0
        to: 1
        duration: 1500
        loops: Animation.Infinite
        running: root.watchers > 0
    }
}
