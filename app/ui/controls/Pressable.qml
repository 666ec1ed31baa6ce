import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// The base of all that can be pressed, with the mouse, Return or Space. The template's own button
// hears neither Return nor a "&" in a name: it makes a shortcut of it.
T.Control {
    id: root

    readonly property bool down: area.pressed && area.containsMouse
    property bool busy: false
    property bool interactive: true
    // For what may write: the second click of a double one means the same.
    property bool ignoresSecondClick: false
    // Of a group that the arrows walk through, only one is.
    property bool isTabStop: true
    // A menu that a press has opened would lie beneath the tool tip.
    property bool wasJustPressed: false
    readonly property bool wantsTip: (hovered || visualFocus) && !wasJustPressed
    // What lies over the control's colour now.
    readonly property color stateTint: !enabled || busy || !interactive ? "transparent"
        : down ? AppPalette.pressTint : hovered ? AppPalette.hoverTint : "transparent"

    // As constants: a script that asks for a name in `Qt` makes a table of them all, which would take
    // 4 ms of the program's start.
    readonly property int strongFocus: Qt.StrongFocus
    readonly property int clickFocus: Qt.ClickFocus

    signal clicked()

    // What has gone keeps the focus: Tab goes on from there, but a key must not press it once more.
    function press() {
        if (visible && enabled && interactive && !busy)
            clicked();
    }

    implicitWidth: Math.max(implicitBackgroundWidth, implicitContentWidth + leftPadding + rightPadding)
    implicitHeight: Math.max(implicitBackgroundHeight, implicitContentHeight + topPadding + bottomPadding)
    focusPolicy: !interactive ? 0 : isTabStop ? strongFocus : clickFocus
    hoverEnabled: true
    onHoveredChanged: wasJustPressed = false

    Accessible.role: Accessible.Button
    Accessible.focusable: interactive
    Accessible.onPressAction: press()

    Keys.onPressed: event => {
        const pressing = interactive && [Qt.Key_Return, Qt.Key_Enter, Qt.Key_Space].includes(event.key);
        if (!pressing || event.modifiers & (Qt.ControlModifier | Qt.AltModifier | Qt.MetaModifier))
            return;
        event.accepted = true;
        // A key that stays down must not press what its first press has opened.
        if (!event.isAutoRepeat)
            press();
    }

    // Beneath the content, whose own buttons come first.
    MouseArea {
        id: area

        anchors.fill: parent
        z: -1
        enabled: root.interactive
        onPressed: {
            root.wasJustPressed = true;
            if (root.focusPolicy & Qt.ClickFocus)
                root.forceActiveFocus(Qt.MouseFocusReason);
        }
        onClicked: {
            if (!root.ignoresSecondClick || !DoublePresses.isSecond(root))
                root.press();
        }
    }
}
