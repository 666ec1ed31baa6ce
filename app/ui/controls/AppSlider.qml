import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A value between two ends. `moved` comes while it is dragged and on each press of an arrow key.
FocusScope {
    id: root

    property string label
    // Shown above the handle while it is dragged.
    property string valueText
    property alias from: slider.from
    property alias to: slider.to
    property alias stepSize: slider.stepSize
    property alias value: slider.value

    signal moved(real value)

    implicitWidth: 200
    implicitHeight: Theme.controlHeight
    opacity: enabled ? 1 : 0.45

    T.Slider {
        id: slider

        anchors.fill: parent
        focus: true
        focusPolicy: Qt.StrongFocus
        hoverEnabled: true
        snapMode: stepSize > 0 ? T.Slider.SnapAlways : T.Slider.NoSnap
        leftPadding: 2
        rightPadding: 2
        wheelEnabled: false
        onMoved: root.moved(value)
        Accessible.name: root.label
        Accessible.description: root.valueText

        AppToolTip {
            parent: handle
            y: -height - Theme.spaceXs
            visible: slider.pressed && text !== ""
            delay: 0
            text: root.valueText
        }

        background: Rectangle {
            x: slider.leftPadding
            anchors.verticalCenter: parent.verticalCenter
            width: slider.availableWidth
            height: 4
            radius: 2
            color: AppPalette.border

            Rectangle {
                width: slider.visualPosition * parent.width
                height: parent.height
                radius: 2
                color: AppPalette.accent
            }
        }
        handle: Rectangle {
            id: handle

            x: slider.leftPadding + slider.visualPosition * (slider.availableWidth - width)
            anchors.verticalCenter: parent.verticalCenter
            width: 16
            height: 16
            radius: 8
            color: Qt.tint(AppPalette.accent,
                slider.pressed ? AppPalette.pressTint : slider.hovered ? AppPalette.hoverTint : "transparent")

            Rectangle {
                visible: slider.visualFocus
                anchors.fill: parent
                anchors.margins: -4
                radius: width / 2
                color: "transparent"
                border.width: 2
                border.color: AppPalette.accent
            }
        }
    }
}
