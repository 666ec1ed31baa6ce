import QtQuick
import QtQuick.Controls.Material

Item {
    Button {
        anchors.centerIn: parent
        text: "Button"
    }
}
