import QtQuick
import Korvel.Grid
import Korvel.Ui

// One value in the grid. A click shows all of it and lets the user change it.
Rectangle {
    id: root

    required property int row
    required property int column
    required property string cellText
    required property bool isNull
    required property bool isNumber
    required property bool selected
    required property int rowState
    required property bool edited
    required property bool current

    signal opened()
    signal menuWanted()

    function press() { opened(); }

    implicitHeight: 30
    color: edited && rowState !== ResultModel.SavedRow ? AppPalette.faded(AppPalette.amber, 0.4)
        : RowColors.ground(rowState, selected, row)
    border.width: current && TableView.view.activeFocus ? 2 : 0
    border.color: AppPalette.accent
    Accessible.role: Accessible.Cell
    Accessible.name: cellText
    Accessible.description: edited ? "edited" : ""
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
        font.strikeout: root.rowState === ResultModel.DeletedRow
        color: root.isNull ? AppPalette.secondaryText : AppPalette.primaryText
    }
    TapHandler { onTapped: root.press() }
    TapHandler {
        acceptedButtons: Qt.RightButton
        onTapped: root.menuWanted()
    }
}
