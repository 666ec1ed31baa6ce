import QtQuick
import Korvel.Ui

// Names an engine in the tint of its badge.
ToneChip {
    id: root

    property string type

    text: type
    tone: badge.color

    EngineBadgePicture {
        id: badge

        visible: false // only its colour is wanted
        typeKey: root.type
    }
}
