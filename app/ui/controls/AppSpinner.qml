import QtQuick
import Korvel.Ui

// Turns while something is under way.
Item {
    id: root

    property int size: 20
    property color color: AppPalette.accent

    implicitWidth: size
    implicitHeight: size
    onColorChanged: arc.requestPaint()

    Canvas {
        id: arc

        anchors.fill: parent
        onPaint: {
            const context = getContext("2d");
            context.reset();
            context.lineWidth = 2;
            context.lineCap = "round";
            context.strokeStyle = root.color;
            context.arc(width / 2, height / 2, Math.min(width, height) / 2 - 2, 0, Math.PI * 1.5);
            context.stroke();
        }

        RotationAnimator on rotation {
            running: root.visible
            loops: Animation.Infinite
            from: 0
            to: 360
            duration: 900
        }
    }
}
