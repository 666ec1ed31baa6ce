import QtQuick
import Korvel.Ui

// Explains a procedure as numbered steps, with the button that begins it.
Rectangle {
    id: root

    property string iconName
    property string title
    property string description
    property list<string> steps
    property bool danger: false
    default property alias action: slot.data

    readonly property color highlight: danger ? AppPalette.danger : AppPalette.accent
    readonly property color ink: danger ? AppPalette.dangerInk : AppPalette.accentInk

    implicitHeight: column.height + 2 * Theme.spaceXl
    radius: 16
    color: AppPalette.surface
    border.color: danger ? AppPalette.faded(AppPalette.danger, 0.25) : AppPalette.border

    Column {
        id: column

        anchors.centerIn: parent
        width: parent.width - 2 * Theme.spaceXl
        spacing: Theme.spaceM

        Rectangle {
            width: 44
            height: 44
            radius: Theme.radiusCard
            color: AppPalette.faded(root.highlight, 0.1)

            AppIcon { anchors.centerIn: parent; name: root.iconName; size: 24; color: root.highlight }
        }
        AppText {
            width: parent.width
            text: root.title
            color: root.danger ? AppPalette.dangerInk : AppPalette.primaryText
            size: Theme.fontHeading
            weight: Font.Bold
            wrapMode: Text.Wrap
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            text: root.description
            secondary: true
            wrapMode: Text.Wrap
            lineHeight: 1.4
        }
        Repeater {
            model: root.steps

            Item {
                id: step

                required property int index
                required property string modelData

                width: column.width
                height: Math.max(24, line.y + line.height)

                Rectangle {
                    width: 24
                    height: 24
                    radius: 12
                    color: AppPalette.faded(root.highlight, 0.12)

                    AppText {
                        anchors.centerIn: parent
                        text: step.index + 1
                        color: root.ink
                        size: Theme.fontSmall
                        weight: Font.Bold
                    }
                }
                AppText {
                    id: line

                    x: 24 + Theme.spaceM
                    y: 2
                    width: parent.width - x
                    text: step.modelData
                    wrapMode: Text.Wrap
                }
            }
        }
        ContentSlot {
            id: slot

            width: parent.width
            height: implicitHeight
        }
    }
}
