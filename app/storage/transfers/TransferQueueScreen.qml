import QtQuick
import Korvel.Storage
import Korvel.Ui

// All transfers of the program: those under way or waiting, and those that have ended.
AppPage {
    id: root

    readonly property bool showsNewFailures: visible && tabs.current === 1 && TransferQueue.newFailures > 0

    title: "Transfers Queue"
    onShowsNewFailuresChanged: Qt.callLater(() => {
        if (root.showsNewFailures)
            TransferQueue.noteFailuresSeen();
    })
    Component.onCompleted: {
        if (TransferQueue.newFailures > 0)
            tabs.current = 1;
    }
    actions: [
        AppIconButton {
            visible: TransferQueue.count > 0
            iconName: "playlist_add_check"
            toolTip: "Clear Completed"
            onClicked: TransferQueue.clearCompleted()
        },
        AppIconButton {
            visible: TransferQueue.count > 0
            iconName: "clear_all"
            toolTip: "Clear All"
            color: AppPalette.dangerInk // beside a button that looks much the same
            onClicked: TransferNotices.clearAll()
        }
    ]

    TransferLines {
        id: waiting

        queue: TransferQueue
    }
    TransferLines {
        id: ended

        ended: true
        queue: TransferQueue
    }

    ChoiceTabs {
        id: tabs

        x: Theme.spaceXl
        y: Theme.spaceM
        labels: ["Active / Queue (" + waiting.count + ")", "Completed (" + ended.count + ")"]
    }

    Rectangle {
        id: warning

        anchors.top: tabs.bottom
        anchors.topMargin: Theme.spaceM
        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        visible: tabs.current === 0 && waiting.count > 0
        height: visible ? 40 : 0
        radius: Theme.radiusControl
        color: AppPalette.faded(AppPalette.orange, 0.12)
        border.color: AppPalette.faded(AppPalette.orange, 0.4)

        AppIcon {
            id: sign

            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            name: "warning"
            size: 18
            color: AppPalette.orange
        }
        AppText {
            anchors.left: sign.right
            anchors.leftMargin: Theme.spaceS
            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            text: "Do not close the app or active transfers will be cancelled."
            size: Theme.fontSmall
        }
    }

    AppListView {
        id: list

        anchors.top: warning.bottom
        anchors.topMargin: warning.visible ? Theme.spaceM : 0
        anchors.bottom: parent.bottom
        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        focus: true
        bottomMargin: Theme.spaceXl
        spacing: Theme.spaceS
        model: tabs.current === 0 ? waiting : ended
        delegate: TransferCard { width: list.width - Theme.spaceM }
    }

    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: list.count === 0
        iconName: tabs.current === 0 ? "swap_vert" : "task_alt"
        title: tabs.current === 0 ? "No Active Transfers" : "No Completed Transfers"
        description: tabs.current === 0
            ? "Transfers that are active or waiting in queue will appear here."
            : "Transfers that finish, fail, or are cancelled will be listed here."
    }
}
