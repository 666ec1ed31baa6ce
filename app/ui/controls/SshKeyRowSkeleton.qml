import QtQuick
import Korvel.Ui

// Stands for an SSH key while the list loads.
SkeletonCard {
    implicitHeight: 72
    radius: 12

    ShimmerBlock {
        x: 16
        anchors.verticalCenter: parent.verticalCenter
        width: 24
        height: 24
    }
    Column {
        x: 52
        anchors.verticalCenter: parent.verticalCenter
        spacing: 6

        ShimmerBlock { width: 120; height: 14 }
        ShimmerBlock { width: 80; height: 10 }
    }
    ShimmerBlock {
        anchors.right: parent.right
        anchors.rightMargin: 16
        anchors.verticalCenter: parent.verticalCenter
        width: 50
        height: 16
        radius: 8
    }
}
