import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A thin bar without a track; it shows only where there is something to scroll.
T.ScrollBar {
    id: root

    property int thickness: 6

    implicitWidth: implicitContentWidth + leftPadding + rightPadding
    implicitHeight: implicitContentHeight + topPadding + bottomPadding
    padding: 3
    // A view that has never moved reports the size 0.
    visible: size > 0 && size < 1
    minimumSize: Math.min(1, 32 / Math.max(1, orientation === Qt.Vertical ? height : width))
    Accessible.ignored: true

    contentItem: Rectangle {
        implicitWidth: root.thickness
        implicitHeight: root.thickness
        radius: root.thickness / 2
        color: AppPalette.faded(AppPalette.secondaryText, root.hovered || root.pressed ? 0.55 : 0.32)
    }
}
