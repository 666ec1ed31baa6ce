import QtQuick
import Korvel.Ui

// What rows and tiles have in common: the entry, and what the mouse does with it.
Item {
    id: root

    required property int index
    required property string name
    required property bool isDirectory
    required property string iconName
    required property color iconColor
    required property string sizeText
    required property string timeText
    required property bool isSelected

    property bool selects: false
    property bool isCurrent: false
    property bool isWide: true
    readonly property alias hovered: hover.hovered
    readonly property color inkColor: isDirectory ? AppPalette.accentInk
        : iconColor.a === 0 ? AppPalette.secondaryText
        : AppPalette.isDark ? iconColor : AppPalette.iconInk(iconColor)

    signal pressed()
    signal activated()
    signal selectionToggled()
    signal menuRequested(Item button)
    signal contextMenuRequested()

    Accessible.role: Accessible.ListItem
    Accessible.name: name
    Accessible.description: isDirectory ? "Folder" : sizeText
    Accessible.selected: isSelected
    Accessible.onPressAction: activated()

    HoverHandler { id: hover }
    MouseArea {
        anchors.fill: parent
        acceptedButtons: Qt.LeftButton | Qt.RightButton
        onPressed: root.pressed()
        onClicked: mouse => {
            if (mouse.button === Qt.LeftButton)
                root.activated();
            else if (root.isWide && !root.selects)
                root.contextMenuRequested();
        }
        // The second half of a double click would open whatever lies here in the folder that the first
        // has opened.
        onDoubleClicked: { }
        onPressAndHold: mouse => {
            if (mouse.button === Qt.LeftButton && !root.selects)
                root.selectionToggled();
        }
    }
}
