import QtQuick
import Korvel.Ui

// Gives what it fills a tool tip, which is made when it is first wanted.
Loader {
    id: root

    property string text
    property bool wanted: false

    anchors.fill: parent
    active: wanted && text !== ""
    sourceComponent: Item {
        AppToolTip {
            visible: true
            text: root.text
        }
    }
}
