import QtQuick
import Korvel.Ui

// One line of cards of equal size. A card finds its entry in `parent.profile`.
Row {
    id: root

    property var profiles: []
    property Component card
    property real cardHeight: 160
    property int columns: 1

    function cardAt(place: int): Item { return cards.itemAt(place)?.item ?? null; }

    spacing: Theme.spaceL

    Repeater {
        id: cards

        // By number: a list that is read again keeps the cards and their focus.
        model: root.profiles.length

        Loader {
            required property int index
            readonly property var profile: root.profiles[index] ?? {}

            width: (root.width - (root.columns - 1) * root.spacing) / root.columns
            height: root.cardHeight
            sourceComponent: root.card
        }
    }
}
