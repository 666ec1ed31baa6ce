import QtQuick
import Korvel.Ui

// A name and, at the end of the line, what holds for it.
Item {
    id: root

    property string label
    property string value
    property color valueColor: AppPalette.primaryText

    width: parent?.width ?? 0
    implicitHeight: Math.max(name.height, text.height)

    AppText {
        id: name

        width: parent.width * 0.4
        text: root.label
        secondary: true
        wrapMode: Text.Wrap
    }
    AppText {
        id: text

        anchors.right: parent.right
        width: parent.width * 0.6
        horizontalAlignment: Text.AlignRight
        text: root.value
        color: AppPalette.letterInk(root.valueColor)
        weight: Font.Bold
        wrapMode: Text.Wrap
    }
}
