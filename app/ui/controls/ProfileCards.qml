import QtQuick
import Korvel.Ui

// Cards of one height, as many in a row as have room. A card finds its entry in `parent.profile`.
Grid {
    id: root

    property var profiles: []
    property Component card
    property real cardHeight: 160

    readonly property real cardWidth: (width - (columns - 1) * spacing) / columns

    columns: Math.max(1, Math.ceil((width + spacing) / (380 + spacing)))
    spacing: Theme.spaceL

    Repeater {
        // By number: a list that is read again keeps the cards and their focus.
        model: root.profiles.length

        Loader {
            required property int index
            readonly property var profile: root.profiles[index] ?? {}

            width: root.cardWidth
            height: root.cardHeight
            sourceComponent: root.card
        }
    }
}
