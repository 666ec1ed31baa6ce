import QtQuick
import Korvel.Grid
import Korvel.Ui

// One value in the grid. A click shows all of it and lets the user change it.
Rectangle {
    id: root

    required property gridValue value
    required property color ground
    required property int rowState
    required property bool current

    signal opened()
    signal menuWanted()

    function press() { opened(); }

    color: value.isEdited && rowState !== ResultModel.SavedRow
        ? AppPalette.faded(AppPalette.amber, 0.4) : ground
    border.width: current ? 2 : 0
    border.color: AppPalette.accent
    Accessible.role: Accessible.Cell
    Accessible.name: value.text
    Accessible.description: value.isEdited ? "edited" : ""
    Accessible.onPressAction: press()

    Text {
        anchors.fill: parent
        anchors.leftMargin: Theme.spaceM
        anchors.rightMargin: Theme.spaceM
        verticalAlignment: Text.AlignVCenter
        horizontalAlignment: root.value.isNumber ? Text.AlignRight : Text.AlignLeft
        textFormat: Text.PlainText
        elide: Text.ElideRight
        text: root.value.text
        font.family: Theme.monoFont
        font.pixelSize: Theme.fontSmall
        font.italic: root.value.isNull
        font.strikeout: root.rowState === ResultModel.DeletedRow
        color: root.value.isNull ? AppPalette.secondaryText : AppPalette.primaryText
    }
    TapHandler { onTapped: root.press() }
    TapHandler {
        acceptedButtons: Qt.RightButton
        onTapped: root.menuWanted()
    }
}
