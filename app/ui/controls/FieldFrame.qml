import QtQuick
import Korvel.Ui

// What all fields share: the label above the box, and below it the error or an explanation.
FocusScope {
    id: root

    property string label
    property string supportingText
    property string errorText
    // For screen readers, where something beside the field says what it is for.
    property string spokenName: label
    // The input inside the box; its focus colours the box.
    property Item input
    property real boxHeight: Theme.controlHeight
    // Without a box of its own, for a text that lies on a card and is only read.
    property bool flat: false
    property alias boxHovered: hover.hovered
    readonly property alias labelRoom: box.y
    default property alias content: box.data

    // Taken over a moment later: a layout forgets a height that changes while it lays out.
    property real messageRoom: 0

    function makeRoom() {
        messageRoom = message.text !== "" ? message.height + Theme.spaceXs : 0;
    }

    // A button in the box keeps the keyboard after a click. Whoever comes back later means the input.
    onActiveFocusChanged: {
        if (!activeFocus && input)
            input.focus = true;
    }

    implicitWidth: 220
    implicitHeight: box.y + boxHeight + messageRoom
    Component.onCompleted: makeRoom()

    AppText {
        id: caption

        visible: text !== ""
        width: parent.width
        text: root.label
        size: Theme.fontSmall
        weight: Font.Medium
        color: root.errorText !== "" ? AppPalette.dangerInk : AppPalette.secondaryText
        opacity: root.enabled ? 1 : 0.45
        Accessible.ignored: true
    }

    Rectangle {
        id: box

        readonly property bool focused: root.input !== null && root.input.activeFocus

        y: root.label !== "" ? caption.height + Theme.spaceXs : 0
        width: parent.width
        height: root.boxHeight
        radius: Theme.radiusControl
        color: root.flat ? "transparent" : hover.hovered && root.enabled
            ? Qt.tint(AppPalette.raisedSurface, AppPalette.hoverTint) : AppPalette.raisedSurface
        border.width: focused ? 2 : root.flat ? 0 : 1
        border.color: root.errorText !== "" ? AppPalette.danger
            : focused ? AppPalette.accent : AppPalette.border
        opacity: root.enabled ? 1 : 0.45

        HoverHandler { id: hover }
    }

    AppText {
        id: message

        visible: text !== ""
        x: root.flat ? Theme.spaceM : 0 // below the letters, where there is no box
        y: box.y + box.height + Theme.spaceXs
        width: parent.width - x
        onHeightChanged: Qt.callLater(root.makeRoom)
        onTextChanged: Qt.callLater(root.makeRoom)
        text: root.errorText || root.supportingText
        size: Theme.fontCaption
        wrapMode: Text.Wrap
        color: root.errorText !== "" ? AppPalette.dangerInk : AppPalette.secondaryText
    }
}
