pragma Singleton
import QtQuick

// The one animation behind all ShimmerBlocks. It stands still while none of them is visible, since
// a running one keeps the window drawing.
QtObject {
    id: root

    property real progress: 0
    property int watchers: 0

    // What all blocks are filled with. By its file's name: singletons of one module that import one
    // another go round in circles.
    readonly property Gradient band: Qt.createComponent("ShimmerBand.qml").createObject(root, {clock: root})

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
