import QtQuick
import Korvel.Editor
import Korvel.Ui

// One tab of the query editor in its row.
Rectangle {
    id: root

    required property int index
    required property QueryTab tab
    property bool current: false
    property bool closable: true
    property bool showsDatabase: true

    signal closeWanted()
    signal menuWanted()

    implicitWidth: row.width + 2 * Theme.spaceM
    implicitHeight: 32
    radius: Theme.radiusControl
    color: current ? AppPalette.selectedTint : hover.hovered ? AppPalette.hoverTint : "transparent"
    border.width: current ? 1 : 0
    border.color: AppPalette.accent
    Accessible.role: Accessible.PageTab
    Accessible.name: tab.title

    HoverHandler { id: hover }
    TapHandler {
        acceptedButtons: Qt.RightButton
        onTapped: root.menuWanted()
    }

    Row {
        id: row

        anchors.centerIn: parent
        spacing: Theme.spaceS

        AppIcon {
            anchors.verticalCenter: parent.verticalCenter
            name: root.tab.hasOpenChanges ? "pending_actions" : "code"
            size: 16
            color: root.tab.hasOpenChanges ? AppPalette.amber
                : root.current ? AppPalette.accentInk : AppPalette.secondaryText
        }
        HintedText {
            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(Math.ceil(implicitWidth), 120)
            text: root.tab.title
            size: Theme.fontSmall
            weight: root.current ? Font.DemiBold : Font.Medium
            secondary: !root.current
        }
        Rectangle {
            anchors.verticalCenter: parent.verticalCenter
            visible: root.showsDatabase && root.tab.database !== ""
            width: badge.width + 2 * Theme.spaceXs
            height: 16
            radius: Theme.spaceXs
            color: AppPalette.raisedSurface

            HintedText {
                id: badge

                anchors.centerIn: parent
                width: Math.min(Math.ceil(implicitWidth), 80)
                text: root.tab.target
                size: Theme.fontCaption
                secondary: true
            }
        }
        AppIconButton {
            anchors.verticalCenter: parent.verticalCenter
            visible: root.closable
            implicitWidth: 20
            implicitHeight: 20
            iconSize: 14
            focusPolicy: Qt.NoFocus
            iconName: "close"
            toolTip: "Close"
            onClicked: root.closeWanted()
        }
    }
}
