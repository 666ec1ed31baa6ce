pragma Singleton
import QtQuick

// The measures and fonts of every page. Colours come from AppPalette.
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

    // As the files in fonts/ name themselves.
    readonly property string uiFont: "Korvel Inter"
    readonly property string monoFont: "Korvel JetBrains Mono"
    readonly property string iconFont: "Korvel Icons"
}
