pragma Singleton
import QtQuick

// The measures and fonts of every page. Colours come from AppPalette, but for the signals that look
// the same in every theme. They are for icons, borders and tints: as letters they are hard to read.
QtObject {
    readonly property int spaceXs: 4
    readonly property int spaceS: 8
    readonly property int spaceM: 12
    readonly property int spaceL: 16
    readonly property int spaceXl: 24
    readonly property int spaceXxl: 32

    readonly property int fontCaption: 11
    readonly property int fontSmall: 13
    readonly property int fontBody: 14
    readonly property int fontTitle: 16
    readonly property int fontHeading: 18
    readonly property int fontDisplay: 20

    readonly property int radiusCard: 12
    readonly property int radiusControl: 8
    readonly property int radiusChip: 6
    readonly property int controlHeight: 36

    readonly property color green: "#4CAF50"
    readonly property color orange: "#FF9800"
    readonly property color amber: "#FFC107"
    readonly property color blue: "#2196F3"

    // As the files in fonts/ name themselves.
    readonly property string uiFont: "Korvel Inter"
    readonly property string monoFont: "Korvel JetBrains Mono"
    readonly property string iconFont: "Korvel Icons"
}
