import QtQuick
import Korvel.Ui

// One saved database connection.
AppCard {
    id: root

    property var profile: ({})

    signal menuRequested(Item button)

    readonly property bool isActive: profile.isActive ?? false
    readonly property color engineColor: profile.color ?? "gray"

    interactive: true
    selected: isActive
    Accessible.name: profile.name ?? ""
    Accessible.description: [profile.type, profile.hostLine, profile.databaseLine].join(", ")

    Item {
        anchors.fill: parent

        EngineBadge {
            id: badge

            typeKey: root.profile.type || "DB"
            iconSize: 24
            framed: true
            frameSize: 44
            cornerRadius: 12
        }

        AppIconButton {
            id: more

            anchors.right: parent.right
            anchors.top: parent.top
            anchors.margins: -Theme.spaceS
            iconName: "more_vert"
            toolTip: Tr.text("more_actions")
            onClicked: root.menuRequested(more)
        }

        Column {
            anchors.left: badge.right
            anchors.leftMargin: Theme.spaceM
            anchors.right: parent.right
            spacing: Theme.spaceXs

            Item {
                width: parent.width - more.width + Theme.spaceS
                height: name.height

                AppText {
                    id: name

                    width: Math.min(implicitWidth,
                                    parent.width - (mark.visible ? mark.width + Theme.spaceS : 0))
                    text: root.profile.name ?? ""
                    weight: Font.Bold
                }
                Row {
                    id: mark

                    anchors.left: name.right
                    anchors.leftMargin: Theme.spaceS
                    anchors.verticalCenter: name.verticalCenter
                    visible: root.isActive
                    spacing: Theme.spaceXs

                    Rectangle {
                        anchors.verticalCenter: parent.verticalCenter
                        width: 6
                        height: 6
                        radius: 3
                        color: AppPalette.accent
                    }
                    AppText {
                        text: "Active"
                        size: Theme.fontCaption
                        color: AppPalette.accent
                    }
                }
            }
            AppText {
                width: parent.width
                text: root.profile.hostLine ?? ""
                size: Theme.fontSmall
                secondary: true
            }
            AppText {
                visible: text !== ""
                width: parent.width
                text: root.profile.databaseLine ?? ""
                size: Theme.fontSmall
                secondary: true
            }
        }

        Rectangle {
            anchors.left: badge.right
            anchors.leftMargin: Theme.spaceM
            anchors.bottom: parent.bottom
            width: Math.min(type.implicitWidth + 2 * Theme.spaceS, parent.width - x)
            height: type.implicitHeight + 2 * 3
            radius: Theme.radiusChip
            color: AppPalette.faded(root.engineColor, 0.15)

            AppText {
                id: type

                x: Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                width: parent.width - 2 * Theme.spaceS
                text: root.profile.type ?? ""
                size: Theme.fontCaption
                weight: Font.Bold
                // The bare colour is hard to read on some grounds.
                color: Qt.tint(root.engineColor, AppPalette.faded(AppPalette.primaryText, 0.45))
            }
        }
    }
}
