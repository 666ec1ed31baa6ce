import QtQuick
import Korvel.Ui

// Every label of the program. Plain text only: names and messages of servers are never markup.
Text {
    id: root

    property int size: Theme.fontBody
    property bool secondary: false
    property int weight: Font.Normal
    property bool mono: false

    color: secondary ? AppPalette.secondaryText : AppPalette.primaryText
    elide: Text.ElideRight
    textFormat: Text.PlainText
    font.family: mono ? Theme.monoFont : Theme.uiFont
    font.pixelSize: size
    font.weight: weight

    // Else a screen reader passes over all that is neither a button nor a field.
    Accessible.role: Accessible.StaticText
    Accessible.name: text
}
