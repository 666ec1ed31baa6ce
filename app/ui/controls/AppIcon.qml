import QtQuick
import Korvel.Ui

// One sign of the icon font, by its name: "storage".
Text {
    property string name
    property int size: 20

    width: size
    height: size
    text: name
    color: AppPalette.secondaryText
    textFormat: Text.PlainText
    font.family: Theme.iconFont
    font.pixelSize: size
    lineHeight: size
    lineHeightMode: Text.FixedHeight
    horizontalAlignment: Text.AlignHCenter
    verticalAlignment: Text.AlignVCenter
    Accessible.ignored: true
}
