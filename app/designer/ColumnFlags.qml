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
    // By their place in `looks`.
    property list<int> flags: [0, 1, 2, 3, 4, 5, 6, 7]

    signal referenceWanted()

    readonly property var looks: [
        {text: "PK", color: Theme.amber},
        {text: "NN", color: Theme.orange},
        {text: "UQ", color: "#00BCD4"},
        {text: "AI", color: Theme.green},
        {text: "UUID", color: "#AB47BC"},
        {text: "FK", color: "#EF5350"},
        {text: "DEFAULT", color: "#78909C"},
        {text: "CHECK", color: Theme.blue}
    ]
    readonly property int foreignKey: 5

    spacing: 6

    Repeater {
        model: root.flags
        delegate: FlagChip {
            required property int modelData

            text: root.looks[modelData].text
            accent: root.looks[modelData].color
            selected: root.flagsOn & 1 << modelData
            enabled: root.flagsEnabled & 1 << modelData
            // Reads it anew with the flags.
            toolTip: root.flagsEnabled >= 0 && root.flagsOn >= 0
                ? root.designer.flagHint(root.row, modelData) : ""
            onToggled: on => {
                if (on && modelData === root.foreignKey)
                    root.referenceWanted();
                else
                    root.designer.setFlag(root.row, modelData, on);
            }
        }
    }
}
