import QtQuick
import Korvel.Grid
import Korvel.Ui

// One value in the grid. A click shows all of it.
Rectangle {
    id: root

    required property int row
    required property int column
    required property string cellText
    required property bool isNull
    required property bool isNumber
    required property bool selected
    required property bool current

    signal opened()

    function press() { opened(); }

    implicitHeight: 30
    color: selected ? AppPalette.faded(AppPalette.accent, 0.1)
        : row % 2 ? AppPalette.faded(AppPalette.secondaryText, 0.05) : "transparent"
    border.width: current && TableView.view.activeFocus ? 2 : 0
    border.color: AppPalette.accent
    Accessible.role: Accessible.Cell
    Accessible.name: cellText
    Accessible.onPressAction: press()

    Text {
        anchors.fill: parent
        anchors.leftMargin: Theme.spaceM
        anchors.rightMargin: Theme.spaceM
        verticalAlignment: Text.AlignVCenter
        horizontalAlignment: root.isNumber ? Text.AlignRight : Text.AlignLeft
        textFormat: Text.PlainText
        elide: Text.ElideRight
        text: root.cellText
        font.family: Theme.monoFont
        font.pixelSize: Theme.fontSmall
        font.italic: root.isNull
        color: root.isNull ? AppPalette.secondaryText : AppPalette.primaryText
    }
    TapHandler { onTapped: root.press() }
}
