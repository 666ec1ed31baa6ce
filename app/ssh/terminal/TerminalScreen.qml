import QtQuick
import Korvel.Ssh
import Korvel.Ui

// The shell of one tab, below the reason why its connection is gone.
FocusScope {
    id: root

    required property TerminalSession session
    property string tabId

    readonly property bool failed: session.state === TerminalSession.Failed
    readonly property bool lost: session.state === TerminalSession.Lost

    focus: true

    Connections {
        target: root.session
        enabled: root.visible
        function onStateChanged() {
            if (root.session.state === TerminalSession.Connected)
                view.forceActiveFocus();
        }
    }

    TerminalView {
        id: view

        anchors { top: banner.bottom; bottom: parent.bottom; left: parent.left; right: parent.right }
        focus: true
        session: root.session
        onMenuRequested: place => menu.popup(view, place.x, place.y)
        Accessible.role: Accessible.Terminal
        Accessible.name: "Terminal"

        // The lines that can be seen, for screen readers.
        Repeater {
            model: view.visibleLines.length

            Item {
                required property int index

                x: Theme.spaceS
                y: Theme.spaceS + index * view.rowHeight
                width: view.width - 2 * Theme.spaceS
                height: view.rowHeight
                Accessible.role: Accessible.StaticText
                Accessible.name: view.visibleLines[index] ?? ""
            }
        }

        // What an input method composes stands at the cursor until it is sent.
        Rectangle {
            x: view.cursorRectangle.x
            y: view.cursorRectangle.y
            width: composed.width
            height: view.cursorRectangle.height
            visible: view.composedText !== ""
            color: AppPalette.accent

            Text {
                id: composed

                textFormat: Text.PlainText
                text: view.composedText
                font.family: Theme.monoFont
                font.pixelSize: Theme.fontBody
                color: AppPalette.onAccent
                Accessible.ignored: true
            }
        }
    }

    // Behind the terminal, where Tab goes once there is no shell that wants the key.
    Rectangle {
        id: banner

        readonly property string text:
            (root.lost ? "Connection lost: " : "") + root.session.errorText

        width: parent.width
        height: visible ? Math.max(48, message.implicitHeight + 2 * Theme.spaceS) : 0
        visible: root.failed || root.lost
        color: Qt.tint(AppPalette.background, AppPalette.faded(AppPalette.danger, 0.15))
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text

        AppIcon {
            id: icon

            x: Theme.spaceL
            anchors.verticalCenter: parent.verticalCenter
            name: "error"
            size: 20
            color: AppPalette.dangerInk
        }
        AppText {
            id: message

            anchors { left: icon.right; leftMargin: Theme.spaceM }
            anchors { right: retry.left; rightMargin: Theme.spaceM }
            anchors.verticalCenter: parent.verticalCenter
            text: banner.text
            color: AppPalette.dangerInk
            wrapMode: Text.Wrap
            maximumLineCount: 2
            elide: Text.ElideRight
            Accessible.ignored: true // it is the banner's name
        }
        // The button is tinted itself: on the banner's tint its letters would be hard to read.
        Rectangle {
            anchors.fill: retry
            radius: Theme.radiusControl
            color: AppPalette.surface
        }
        AppButton {
            id: retry

            anchors { right: parent.right; rightMargin: Theme.spaceM }
            anchors.verticalCenter: parent.verticalCenter
            dense: true
            kind: AppButton.Danger
            text: root.lost ? "Reconnect" : "Retry"
            onClicked: {
                view.forceActiveFocus();
                root.session.reconnect();
            }
        }
    }

    AppScrollBar {
        orientation: Qt.Vertical
        anchors { top: view.top; bottom: view.bottom; right: view.right }
        size: view.scrollSize
        position: view.scrollPosition
        onPositionChanged: if (pressed) view.scrollTo(position)
    }

    AppMenu {
        id: menu

        AppMenuItem {
            text: "Copy"
            iconName: "content_copy"
            enabled: view.hasSelection
            onTriggered: view.copy()
        }
        AppMenuItem {
            text: "Paste"
            iconName: "content_paste"
            onTriggered: view.paste()
        }
    }
}
