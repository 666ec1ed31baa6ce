import QtQuick
import Korvel.Ui

// The picture of a switch; the row around it is what is pressed.
Rectangle {
    id: root

    property bool checked: false
    property color stateTint: "transparent"

    implicitWidth: 36
    implicitHeight: 20
    radius: height / 2
    color: Qt.tint(checked ? AppPalette.accent : AppPalette.raisedSurface, stateTint)
    border.width: checked ? 0 : 1
    border.color: AppPalette.faded(AppPalette.secondaryText, 0.6)

    Rectangle {
        anchors.verticalCenter: parent.verticalCenter
        x: root.checked ? parent.width - width - 3 : 3
        width: 14
        height: 14
        radius: 7
        color: root.checked ? AppPalette.onAccent : AppPalette.secondaryText
    }
}
