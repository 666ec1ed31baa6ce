import QtQuick
import Korvel.Sessions
import Korvel.Ssh
import Korvel.Ui

// All open sessions: a strip of tabs, and below it the page of the one that is shown. Every tab
// keeps its page while others are shown.
FocusScope {
    id: root

    signal finished(var result)

    function requestClose() { SessionClosing.leaveWorkspace(); }

    implicitWidth: 800
    implicitHeight: 600
    // It ends menus and dialogs. One press too many must not ask to close all sessions.
    Keys.onEscapePressed: { }

    Connections {
        target: SessionClosing
        function onWorkspaceLeft() { root.finished(undefined); }
    }
    Connections {
        target: SessionOpeners
        // The dialog gave the focus back to the button that opened it.
        function onSessionChosen() {
            const page = pages.itemAt(WorkspaceSessionsNotifier.activeSessionIndex);
            page.forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    Rectangle {
        anchors.fill: parent
        color: AppPalette.background
    }

    SessionTabStrip {
        id: strip

        width: parent.width
        onLeaveWanted: root.requestClose()
    }

    Repeater {
        id: pages

        model: WorkspaceSessionsNotifier

        delegate: Loader {
            id: page

            required property int index
            required property string tabId
            required property bool isSsh
            required property bool isStorage
            required property DatabaseSession database
            required property TerminalSession terminal

            readonly property bool current: index === WorkspaceSessionsNotifier.activeSessionIndex

            x: 0
            y: strip.height
            width: root.width
            height: root.height - strip.height
            visible: current
            focus: current
            Component.onCompleted: {
                const name = isSsh ? "workspace.ssh" : isStorage ? "workspace.storage" : "";
                const properties = isStorage ? {tabId: tabId}
                    : {tabId: tabId, session: isSsh ? terminal : database};
                setSource(name === "" ? Qt.resolvedUrl("DatabaseWorkspaceScreen.qml")
                                      : PageRegistry.file(name), properties);
            }
        }
    }
}
