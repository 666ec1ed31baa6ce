import QtQuick
import Korvel.Shell
import Korvel.Ui

// The presets to choose from. Tab enters the tiles once, at the chosen one; the arrows move between
// them, Return and Space choose.
Flow {
    id: root

    property var presets

    readonly property int columns: Math.max(1, Math.floor((width + spacing) / (320 + spacing)))

    function moveFocus(steps: int) {
        for (let now = 0; now < tiles.count; ++now) {
            const next = tiles.itemAt(now + steps);
            if (tiles.itemAt(now).activeFocus && next) {
                next.forceActiveFocus(Qt.TabFocusReason);
                return;
            }
        }
    }

    spacing: Theme.spaceS
    Keys.onLeftPressed: moveFocus(-1)
    Keys.onRightPressed: moveFocus(1)
    Keys.onUpPressed: moveFocus(-columns)
    Keys.onDownPressed: moveFocus(columns)
    Accessible.role: Accessible.Grouping

    Repeater {
        id: tiles

        model: root.presets
        ThemeTile {
            required property var modelData
            required property int index

            width: (root.width - (root.columns - 1) * root.spacing) / root.columns
            preset: modelData
            isTabStop: selected || (index === 0
                && !root.presets.some(preset => preset.id === SettingsNotifier.activeThemeId))
        }
    }
}
