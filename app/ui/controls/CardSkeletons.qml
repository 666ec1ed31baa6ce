import QtQuick
import Korvel.Ui

// Six placeholders where the cards of a list will stand.
Grid {
    id: root

    property Component skeleton
    property real cardHeight: 160

    columns: Math.max(1, Math.ceil((width + spacing) / (380 + spacing)))
    spacing: Theme.spaceL

    Repeater {
        model: 6

        Loader {
            width: (root.width - (root.columns - 1) * root.spacing) / root.columns
            height: root.cardHeight
            sourceComponent: root.skeleton
        }
    }
}
