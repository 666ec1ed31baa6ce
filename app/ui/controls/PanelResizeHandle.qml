import QtQuick
import Korvel.Ui

// The bar between two panels that lie one above the other: dragged it moves their border, a double
// click or Return gives back the usual heights.
Rectangle {
    id: root

    property string toolTip

    // By how much the border moved since the last step, positive downwards.
    signal dragged(real distance)
    signal resetWanted()

    implicitHeight: 10
    activeFocusOnTab: true
    color: AppPalette.faded(AppPalette.accent, drag.active ? 0.18 : 0)
    Accessible.role: Accessible.Separator
    Accessible.name: toolTip

    Keys.onUpPressed: dragged(-24)
    Keys.onDownPressed: dragged(24)
    Keys.onReturnPressed: resetWanted()

    Behavior on color { ColorAnimation { duration: 120 } }

    component Line: Rectangle {
        width: root.width
        height: 1
        color: drag.active ? AppPalette.faded(AppPalette.accent, 0.5) : AppPalette.border
    }
    Line { }
    Line { anchors.bottom: parent.bottom }

    Rectangle {
        anchors.centerIn: parent
        width: drag.active ? 64 : 48
        height: 2
        radius: 1
        color: drag.active || root.activeFocus ? AppPalette.accent
                                               : AppPalette.faded(AppPalette.secondaryText, 0.45)
        Behavior on width { NumberAnimation { duration: 120 } }
    }

    HoverHandler { cursorShape: Qt.SizeVerCursor }
    TapHandler { onDoubleTapped: root.resetWanted() }
    DragHandler {
        id: drag

        property real reported: 0

        target: null
        xAxis.enabled: false
        cursorShape: Qt.SizeVerCursor
        onActiveChanged: reported = 0
        onTranslationChanged: {
            const distance = translation.y - reported;
            if (!active || distance === 0)
                return;
            reported = translation.y;
            root.dragged(distance);
        }
    }
}
