import QtQuick
import QtQuick.Templates as T
import Korvel.Support
import Korvel.Ui

// One picture over the whole window: the wheel and + and - change its size, dragging and the arrows
// move it.
T.Popup {
    id: root

    property string address
    property real zoom: 1

    signal answered(var value)

    function changeZoom(factor: real) {
        zoom = Math.max(1, Math.min(8, zoom * factor));
    }

    parent: T.Overlay.overlay
    width: parent ? parent.width : 0
    height: parent ? parent.height : 0
    modal: true
    focus: true
    closePolicy: T.Popup.CloseOnEscape
    onClosed: answered(undefined)

    T.Overlay.modal: Rectangle { color: Qt.rgba(0, 0, 0, 0.75) }

    FocusReturn { target: root }

    // The picture belongs to the one who was signed in.
    Connections {
        target: SupportCenterState
        function onUserChanged() { root.close(); }
    }

    contentItem: FocusScope {
        focus: true
        Accessible.role: Accessible.Dialog
        Accessible.name: "Attachment"
        Keys.onPressed: event => {
            const step = 60;
            switch (event.key) {
            case Qt.Key_Plus: root.changeZoom(1.25); break;
            case Qt.Key_Minus: root.changeZoom(0.8); break;
            case Qt.Key_Left: view.moveBy(-step, 0); break;
            case Qt.Key_Right: view.moveBy(step, 0); break;
            case Qt.Key_Up: view.moveBy(0, -step); break;
            case Qt.Key_Down: view.moveBy(0, step); break;
            default: return;
            }
            event.accepted = true;
        }

        Flickable {
            id: view

            function moveBy(x: real, y: real) {
                contentX = Math.max(0, Math.min(contentWidth - width, contentX + x));
                contentY = Math.max(0, Math.min(contentHeight - height, contentY + y));
            }

            anchors.fill: parent
            anchors.margins: Theme.spaceXl
            contentWidth: width * root.zoom
            contentHeight: height * root.zoom
            boundsBehavior: Flickable.StopAtBounds
            clip: true

            Image {
                width: view.contentWidth
                height: view.contentHeight
                asynchronous: true
                source: root.address
                sourceSize: Qt.size(2048, 2048)
                fillMode: Image.PreserveAspectFit
            }
        }
        WheelHandler {
            onWheel: event => root.changeZoom(event.angleDelta.y > 0 ? 1.25 : 0.8)
        }
        AppIconButton {
            anchors.right: parent.right
            anchors.top: parent.top
            anchors.margins: Theme.spaceL
            focus: true
            iconName: "close"
            iconSize: 28
            color: "white"
            toolTip: "Close"
            onClicked: root.close()
        }
    }
}
