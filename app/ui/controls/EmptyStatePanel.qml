import QtQuick
import Korvel.Ui

// Stands in the place of a list without entries and says what would be there.
Item {
    id: root

    property string iconName
    property string title
    property string description
    property string actionLabel

    signal actionTriggered()

    implicitWidth: 480
    implicitHeight: card.height

    Rectangle {
        id: card

        anchors.centerIn: parent
        width: Math.min(parent.width, 480)
        height: column.height + 2 * Theme.spaceXxl
        radius: 24
        border.color: AppPalette.border
        gradient: Gradient {
            GradientStop { position: 0; color: AppPalette.surface }
            GradientStop {
                position: 1
                color: Qt.tint(AppPalette.surface, AppPalette.faded(AppPalette.raisedSurface, 0.6))
            }
        }

        Column {
            id: column

            anchors.centerIn: parent
            width: parent.width - 2 * Theme.spaceXxl
            spacing: Theme.spaceM

            Rectangle {
                anchors.horizontalCenter: parent.horizontalCenter
                width: 96
                height: 96
                radius: 48
                color: AppPalette.faded(AppPalette.accent, 0.1)
                border.color: AppPalette.faded(AppPalette.accent, 0.2)

                AppIcon {
                    anchors.centerIn: parent
                    name: root.iconName
                    size: 48
                    color: AppPalette.accentInk
                }
            }
            Item { width: 1; height: Theme.spaceXs }
            AppText {
                width: parent.width
                text: root.title
                size: Theme.fontDisplay
                weight: Font.Bold
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
                Accessible.role: Accessible.Heading
            }
            AppText {
                width: parent.width
                text: root.description
                secondary: true
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
                lineHeight: 1.5
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                visible: text !== ""
                text: root.actionLabel
                iconName: "add"
                kind: AppButton.Filled
                onClicked: root.actionTriggered()
            }
        }
    }
}
