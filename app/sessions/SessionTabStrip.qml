import QtQuick
import Korvel.Sessions
import Korvel.Ui

// The open sessions as tabs, between the way back and the button for one more.
Rectangle {
    id: root

    signal leaveWanted()

    implicitHeight: 44
    color: AppPalette.surface

    AppIconButton {
        id: back

        x: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        iconName: "arrow_back"
        toolTip: Tr.text("back_to_my_connections")
        onClicked: root.leaveWanted()
    }

    OverflowTabRow {
        id: tabs

        objectName: "sessionTabs"
        anchors { left: back.right; leftMargin: Theme.spaceXs; right: parent.right; rightMargin: Theme.spaceXs }
        height: parent.height
        model: WorkspaceSessionsNotifier
        currentIndex: WorkspaceSessionsNotifier.activeSessionIndex
        reservedWidth: 44
        onActivated: index => WorkspaceSessionsNotifier.activeSessionIndex = index
        // The list counts the new place before the tab is taken out.
        onMoved: (from, to) => WorkspaceSessionsNotifier.moveSession(from, to > from ? to + 1 : to)
        onCloseWanted: SessionClosing.closeSession(currentTab.tabId)

        trailing: AppIconButton {
            objectName: "newSession"
            iconName: "add"
            toolTip: "Open new connection"
            onClicked: SessionOpeners.openNewSession()
        }

        delegate: Rectangle {
            id: tab

            required property int index
            required property string tabId
            required property string name
            required property string type
            readonly property bool current: index === WorkspaceSessionsNotifier.activeSessionIndex

            implicitWidth: row.width + 2 * Theme.spaceM
            implicitHeight: 34
            radius: Theme.radiusControl
            color: current ? AppPalette.faded(AppPalette.accent, 0.12)
                : hover.hovered ? AppPalette.hoverTint : "transparent"
            border.width: current ? 1 : 0
            border.color: AppPalette.faded(AppPalette.accent, 0.4)
            Accessible.role: Accessible.PageTab
            Accessible.name: name

            HoverHandler { id: hover }

            Row {
                id: row

                anchors.centerIn: parent
                spacing: 6

                EngineBadge {
                    anchors.verticalCenter: parent.verticalCenter
                    typeKey: tab.type
                    iconSize: 14
                }
                HintedText {
                    anchors.verticalCenter: parent.verticalCenter
                    width: Math.min(Math.ceil(implicitWidth), 140)
                    text: tab.name || "Connection"
                    size: Theme.fontSmall
                    weight: tab.current ? Font.DemiBold : Font.Normal
                    secondary: !tab.current
                }
                AppIconButton {
                    anchors.verticalCenter: parent.verticalCenter
                    visible: WorkspaceSessionsNotifier.count > 1
                    implicitWidth: 20
                    implicitHeight: 20
                    iconSize: 14
                    focusPolicy: Qt.NoFocus
                    iconName: "close"
                    toolTip: "Close"
                    onClicked: if (tabs.mayClose()) SessionClosing.closeSession(tab.tabId)
                }
            }
        }
    }

    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
