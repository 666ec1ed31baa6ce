import QtQuick
import Korvel.Ui

// Stands for an SSH client while the list loads.
SkeletonCard {
    implicitHeight: 120

    ShimmerBlock { x: 16; y: 16; width: 32; height: 32; radius: 8 }
    ShimmerBlock { x: 60; y: 16; width: 150; height: 16 }
    ShimmerBlock { x: 60; y: 38; width: 100; height: 12 }

    ShimmerBlock {
        anchors.left: parent.left
        anchors.bottom: parent.bottom
        anchors.margins: 16
        width: 80
        height: 12
    }
    ShimmerBlock {
        anchors.right: parent.right
        anchors.bottom: parent.bottom
        anchors.margins: 16
        width: 40
        height: 12
    }
}
