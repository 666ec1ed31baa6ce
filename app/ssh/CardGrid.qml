import QtQuick
import Korvel.Ui

// Cards of one height, as many in a row as have room; in a narrow window one below the other.
AppScrollView {
    id: root

    // By number: a list that is read again keeps the cards and their focus.
    property int count
    property real cardHeight: 72
    property real widestCard: 380
    property Component delegate

    // The view alone would keep the height of the first, narrow layout.
    contentHeight: page.implicitHeight

    Item {
        id: page

        width: parent.width
        implicitHeight: grid.height + 2 * Theme.spaceXl + 52 // the add button covers nothing

        Grid {
            id: grid

            readonly property bool isNarrow: (root.Window.width || 800) <= 600
            readonly property real cardWidth: (width - (columns - 1) * spacing) / columns

            x: Theme.spaceXl
            width: parent.width - 2 * Theme.spaceXl
            columns: isNarrow ? 1 : Math.max(1, Math.ceil((width + spacing) / (root.widestCard + spacing)))
            spacing: Theme.spaceL

            Repeater {
                model: root.count

                Loader {
                    required property int index

                    width: grid.cardWidth
                    height: root.cardHeight
                    sourceComponent: root.delegate
                }
            }
        }
    }
}
