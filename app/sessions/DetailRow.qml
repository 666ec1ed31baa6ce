import QtQuick
import Korvel.Ui

// A labelled value of a connection.
Row {
    id: root

    property string label
    property string value
    property real labelWidth: 120

    spacing: Theme.spaceM

    AppText {
        width: root.labelWidth
        text: root.label
        size: Theme.fontSmall
        secondary: true
    }
    AppText {
        width: root.width - root.labelWidth - root.spacing
        text: root.value
        size: Theme.fontSmall
        weight: Font.DemiBold
        wrapMode: Text.WrapAnywhere
    }
}
