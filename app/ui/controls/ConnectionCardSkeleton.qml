import QtQuick
import Korvel.Ui

// Stands for a connection while the list loads.
SkeletonCard {
    implicitHeight: 160

    ShimmerBlock { id: badge; x: 16; y: 16; width: 40; height: 40; radius: 10 }
    ShimmerBlock { id: name; x: 68; y: 16; width: 140; height: 16 }
    ShimmerBlock { x: 68; anchors.top: name.bottom; anchors.topMargin: 6; width: 80; height: 12 }

    ShimmerBlock {
        anchors.left: parent.left
        anchors.right: parent.right
        anchors.bottom: pill.top
        anchors.margins: 16
        anchors.bottomMargin: 8
        height: 12
    }
    ShimmerBlock {
        x: 16
        anchors.verticalCenter: pill.verticalCenter
        width: 60
        height: 16
    }
    ShimmerBlock {
        id: pill

        anchors.right: parent.right
        anchors.bottom: parent.bottom
        anchors.margins: 16
        width: 36
        height: 20
        radius: 12
    }
}
