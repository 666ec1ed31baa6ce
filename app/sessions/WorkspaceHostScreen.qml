import QtQuick
import Korvel.Sessions
import Korvel.Ui

// The open profiles. Leaving it closes their sessions and routes.
AppPage {
    id: root

    readonly property DatabaseSession session: WorkspaceSessionsNotifier.activeDatabase

    function connectNewSession() {
        if (session && session.status === DatabaseSession.Disconnected)
            session.reconnect();
    }

    function requestClose() {
        WorkspaceSessionsNotifier.closeAll();
        finished(undefined);
    }

    title: session ? session.name : ""
    actions: AppIconButton {
        iconName: "add"
        toolTip: Tr.text("open_profile")
        onClicked: SessionOpeners.openNewSession()
    }
    onSessionChanged: connectNewSession()
    Component.onCompleted: connectNewSession()

    AppCard {
        anchors.centerIn: parent
        width: Math.min(parent.width - 2 * Theme.spaceXl, 520)
        visible: root.session !== null

        Column {
            width: parent.width
            spacing: Theme.spaceM

            AppText {
                width: parent.width
                text: root.session ? root.session.hostLine : ""
                size: Theme.fontTitle
                weight: Font.Bold
            }
            Row {
                spacing: Theme.spaceS

                AppSpinner {
                    anchors.verticalCenter: parent.verticalCenter
                    visible: root.session?.status === DatabaseSession.Connecting
                }
                AppText {
                    text: {
                        switch (root.session?.status) {
                        case DatabaseSession.Connecting:
                            return Tr.text("session_connecting");
                        case DatabaseSession.Connected:
                            return Tr.text("session_connected");
                        case DatabaseSession.Error:
                            return Tr.text("session_failed");
                        default:
                            return Tr.text("session_disconnected");
                        }
                    }
                }
            }
            AppText {
                width: parent.width
                visible: text !== ""
                text: root.session ? root.session.errorText || root.session.serverVersion : ""
                secondary: true
                wrapMode: Text.Wrap
                elide: Text.ElideNone
            }
            AppText {
                width: parent.width
                visible: root.session !== null && root.session.settingsWait
                text: Tr.text("session_settings_wait")
                secondary: true
                wrapMode: Text.Wrap
                elide: Text.ElideNone
            }
            AppButton {
                readonly property bool failed: root.session?.status === DatabaseSession.Error

                visible: failed || root.session?.status === DatabaseSession.Disconnected
                    || (root.session !== null && root.session.settingsWait)
                text: failed ? Tr.text("try_again") : Tr.text("reconnect")
                onClicked: root.session.reconnect()
            }
        }
    }
}
