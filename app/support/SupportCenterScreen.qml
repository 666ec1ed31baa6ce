import QtQuick
import Korvel.Account
import Korvel.Support
import Korvel.Ui

// The roadmap for everybody and the tickets of the signed-in user, with one of them beside the list.
FocusScope {
    id: root

    readonly property bool isOn: AuthSessionController.hasBackend
    readonly property int detail: SupportCenterState.detail
    readonly property bool isPanelOpen: detail !== SupportCenterState.None
    readonly property bool isWide: width >= 1024
    // Both halves of a narrow page would be too small to read.
    readonly property bool isDetailAlone: isPanelOpen && width < 640
    readonly property real listWidth: isPanelOpen
        ? isWide ? 400 : Math.max(280, Math.min(400, 0.38 * width))
        : isWide ? 480 : width

    function moveFocus() {
        if (!activeFocus)
            return;
        if (!isPanelOpen)
            list.forceActiveFocus(Qt.TabFocusReason);
        else if (isDetailAlone || detail === SupportCenterState.NewTicketForm)
            panel.forceActiveFocus(Qt.TabFocusReason);
    }
    onDetailChanged: Qt.callLater(moveFocus) // once both halves are as they will be
    Component.onCompleted: SupportCenterState.refreshAll()
    Keys.onEscapePressed: event => {
        event.accepted = isPanelOpen;
        SupportCenterState.closeDetailPanel();
    }

    Shortcut {
        sequence: "F5"
        enabled: root.visible && root.isOn
        onActivated: SupportCenterState.refreshAll()
    }

    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: !root.isOn
        iconName: "support_agent"
        title: Tr.text("support_none_title")
        description: Tr.text("support_none_desc")
    }

    SupportListPanel {
        id: list

        width: root.listWidth
        height: parent.height
        visible: root.isOn && !root.isDetailAlone
        focus: true
    }
    Rectangle {
        x: list.width
        width: 1
        height: parent.height
        visible: list.visible && list.width < root.width
        color: AppPalette.border
    }

    Loader {
        id: panel

        x: root.isDetailAlone ? 0 : list.width + 1
        width: parent.width - x
        height: parent.height
        visible: root.isOn
        sourceComponent: {
            switch (root.detail) {
            case SupportCenterState.Ticket: return ticket;
            case SupportCenterState.RoadmapItem: return roadmapItem;
            case SupportCenterState.NewTicketForm: return newTicket;
            case SupportCenterState.TicketSubmitted: return submitted;
            default: return root.isWide ? placeholder : null;
            }
        }
    }

    Component { id: ticket; TicketDetailView { focus: true } }
    Component { id: roadmapItem; RoadmapDetails { focus: true } }
    Component { id: newTicket; NewTicketForm { focus: true } }
    Component { id: submitted; TicketSubmittedPanel { focus: true } }
    Component {
        id: placeholder

        Item {
            Column {
                anchors.centerIn: parent
                spacing: Theme.spaceM

                AppIcon {
                    anchors.horizontalCenter: parent.horizontalCenter
                    name: "touch_app"
                    size: 40
                }
                AppText {
                    text: "Select an item to view details"
                    secondary: true
                }
            }
        }
    }
}
