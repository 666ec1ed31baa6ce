import QtQuick
import Korvel.Ui

// A label for names of any length: when it is cut off, the mouse brings up the whole of it.
AppText {
    id: root

    HoverHandler { id: hover }
    HoverTip {
        text: root.text
        wanted: hover.hovered && root.truncated
    }
}
