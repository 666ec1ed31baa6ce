import QtQuick
import Korvel.Grid
import Korvel.Ui

// The name of a column; pressing it sorts by the column.
Pressable {
    id: root

    property string text
    property bool sorted: false
    property bool ascending: true
    property bool last: false
    property bool isNumber: false
    property bool current: false // for the keyboard, which the heads have together

    focusPolicy: Qt.NoFocus
    Accessible.role: Accessible.ColumnHeader
    Accessible.name: text

    contentItem: Item {
        HintedText {
            anchors.fill: parent
            anchors.leftMargin: Theme.spaceM + (root.isNumber ? 20 : 0)
            anchors.rightMargin: Theme.spaceM + (root.isNumber ? 0 : 20)
            horizontalAlignment: root.isNumber ? Text.AlignRight : Text.AlignLeft
            verticalAlignment: Text.AlignVCenter
            text: root.text
            size: Theme.fontSmall
            weight: Font.Bold
        }
        AppIcon {
            x: root.isNumber ? Theme.spaceM : parent.width - width - Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            name: !root.sorted ? "unfold_more" : root.ascending ? "arrow_upward" : "arrow_downward"
            size: 16
            color: root.sorted ? AppPalette.accentInk : AppPalette.secondaryText
        }
    }
    background: Rectangle {
        color: root.stateTint

        Rectangle {
            visible: !root.last
            anchors.right: parent.right
            width: 1
            height: parent.height
            color: AppPalette.border
        }
        FocusRing {
            control: root
            visible: root.current
        }
    }
}
