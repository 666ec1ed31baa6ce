import QtQuick
import Korvel.Shell
import Korvel.Ui

// One preset, drawn in its own colours; the frame follows the colours in use.
Pressable {
    id: root

    required property var preset
    readonly property bool selected: preset.id === SettingsNotifier.activeThemeId

    implicitWidth: 320
    padding: Theme.spaceS
    leftPadding: Theme.spaceL
    rightPadding: Theme.spaceL
    onClicked: SettingsNotifier.setTheme(preset.id)

    Accessible.role: Accessible.RadioButton
    Accessible.name: preset.name
    Accessible.checkable: true
    Accessible.checked: selected

    contentItem: Column {
        spacing: Theme.spaceXs

        AppText {
            width: parent.width
            text: root.preset.name
            color: root.preset.primaryText
            weight: root.selected ? Font.Bold : Font.Normal
        }
        Row {
            spacing: Theme.spaceXs

            Repeater {
                model: [root.preset.background, root.preset.surface, root.preset.accent,
                    root.preset.primaryText]
                Rectangle {
                    required property color modelData

                    width: 18
                    height: 18
                    radius: 9
                    color: modelData
                    border.color: AppPalette.faded(AppPalette.border, 0.3)
                }
            }
        }
    }
    background: Rectangle {
        radius: 16
        color: Qt.tint(root.preset.surface, root.stateTint)
        border.width: root.selected ? 2 : 1
        border.color: root.selected ? AppPalette.accent : AppPalette.border

        FocusRing {
            control: root
            anchors.margins: 4
            radius: 12
        }
    }
}
