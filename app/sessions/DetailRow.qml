import QtQuick
import Korvel.Ui

// A labelled value of a connection.
Row {
    id: root

    property string label
    property string value
    property real labelWidth: 120
    // Shows the value in place of the plain text.
    property alias valueItem: own.sourceComponent

    spacing: Theme.spaceM

    AppText {
        width: root.labelWidth
        text: root.label
        size: Theme.fontSmall
        secondary: true
    }
    Loader {
        id: own

        active: sourceComponent !== null
        visible: active
    }
    AppText {
        visible: !own.active
        width: root.width - root.labelWidth - root.spacing
        text: root.value
        size: Theme.fontSmall
        weight: Font.DemiBold
        wrapMode: Text.WrapAnywhere
    }
}
