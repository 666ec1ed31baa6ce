import QtQuick
import Korvel.Designer
import Korvel.Ui

// The flags of one column in a line that wraps.
Flow {
    id: root

    required property TableDesignerState designer
    required property int row
    required property int flagsOn
    required property int flagsEnabled
    property list<string> flags: names

    signal referenceWanted()
    signal turnedOn(string flag)

    // In the order of their bits.
    readonly property list<string> names: ["PK", "NN", "UQ", "AI", "UUID", "FK", "DEFAULT", "CHECK"]
    readonly property var colors: ({PK: AppPalette.amber, NN: AppPalette.orange, UQ: "#00BCD4", AI: AppPalette.green,
        UUID: "#AB47BC", FK: "#EF5350", DEFAULT: "#78909C", CHECK: AppPalette.blue})

    spacing: 6

    Repeater {
        model: root.flags
        delegate: FlagChip {
            required property string modelData
            readonly property int flag: root.names.indexOf(modelData)

            text: modelData
            accent: root.colors[modelData]
            selected: root.flagsOn & 1 << flag
            enabled: root.flagsEnabled & 1 << flag
            // Reads it anew with the flags.
            toolTip: root.flagsEnabled >= 0 && root.flagsOn >= 0
                ? root.designer.flagHint(root.row, flag) : ""
            onToggled: on => {
                if (on && modelData === "FK")
                    return root.referenceWanted();
                root.designer.setFlag(root.row, flag, on);
                if (on)
                    root.turnedOn(modelData);
            }
        }
    }
}
