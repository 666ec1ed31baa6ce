import QtQuick
import Korvel.Ui

// The coloured side of the introduction: the sign of the page and a few words around it.
Item {
    id: root

    required property var page

    readonly property var places: [[-0.6, -0.65], [0.7, -0.45], [-0.5, 0.65]]

    clip: true

    // Turned, since gradients run upright only: from the top left corner to the bottom right one.
    Rectangle {
        anchors.centerIn: parent
        width: root.width + root.height
        height: width
        rotation: -45
        gradient: Gradient {
            GradientStop {
                position: 0.2
                color: AppPalette.faded(root.page.colors[0], 0.85)

                Behavior on color { ColorAnimation { duration: 500; easing.type: Easing.InOutQuad } }
            }
            GradientStop {
                position: 0.8
                color: AppPalette.faded(root.page.colors[1], 0.95)

                Behavior on color { ColorAnimation { duration: 500; easing.type: Easing.InOutQuad } }
            }
        }
    }
    Repeater {
        model: 4

        Rectangle {
            required property int index

            anchors.centerIn: parent
            width: 220 + 130 * index
            height: width
            radius: width / 2
            color: "transparent"
            border.width: 2
            border.color: Qt.rgba(1, 1, 1, 0.08)
        }
    }

    Rectangle {
        id: sign

        anchors.horizontalCenter: parent.horizontalCenter
        y: (root.height - height) / 2
        width: 140
        height: 140
        radius: 70
        color: Qt.rgba(1, 1, 1, 0.15)
        border.width: 2
        border.color: Qt.rgba(1, 1, 1, 0.35)

        AppIcon {
            anchors.centerIn: parent
            name: root.page.iconName
            size: 64
            color: "white"
        }
        SequentialAnimation {
            running: root.visible
            loops: Animation.Infinite

            NumberAnimation { target: floating; property: "y"; from: 0; to: 7; duration: 4000; easing.type: Easing.InOutQuad }
            NumberAnimation { target: floating; property: "y"; from: 7; to: 0; duration: 4000; easing.type: Easing.InOutQuad }
        }
        transform: Translate { id: floating }
    }

    Repeater {
        model: root.page.chips

        Rectangle {
            id: chip

            required property string modelData
            required property int index

            width: label.width + 2 * Theme.spaceL
            height: 34
            x: Math.max(Theme.spaceM, Math.min(root.width - width - Theme.spaceM, root.width * (1 + root.places[index][0]) / 2 - width / 2))
            y: root.height * (1 + root.places[index][1]) / 2 - height / 2
            radius: 17
            color: Qt.rgba(0, 0, 0, 0.4)
            border.color: Qt.rgba(1, 1, 1, 0.25)

            AppText {
                id: label

                anchors.centerIn: parent
                text: chip.modelData
                size: 12
                weight: Font.DemiBold
                color: "white"
                font.letterSpacing: 0.5
            }
            NumberAnimation on opacity { from: 0; to: 1; duration: 300 + 100 * chip.index }
        }
    }
}
