import QtQuick
import Korvel.Ui

// Stands in for a title bar that the system hides while its window buttons stay: it moves the
// window, and a double click fills the screen with it.
Rectangle {
    id: root

    readonly property var shownWindow: Window.window

    implicitHeight: 32
    color: AppPalette.surface
    Accessible.role: Accessible.TitleBar

    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    DragHandler {
        target: null
        grabPermissions: PointerHandler.CanTakeOverFromAnything
        onActiveChanged: {
            if (active)
                root.shownWindow.startSystemMove();
        }
    }
    MouseArea {
        anchors.fill: parent
        onDoubleClicked: {
            if (root.shownWindow.visibility === Window.Maximized)
                root.shownWindow.showNormal();
            else
                root.shownWindow.showMaximized();
        }
    }
}
