import QtQuick
import Korvel.Ui

// One saved database connection.
AppCard {
    id: root

    property var profile: ({})

    signal menuRequested(Item button)

    readonly property bool isActive: profile.isActive ?? false

    interactive: true
    selected: isActive
    Accessible.name: profile.name ?? ""
    Accessible.description: [profile.type, profile.hostLine, profile.databaseLine]
        .filter(Boolean).join(", ")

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
            Accessible.description: root.profile.name ?? ""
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

                HintedText {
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
                        color: AppPalette.accentInk
                    }
                }
            }
            HintedText {
                width: parent.width
                text: root.profile.hostLine ?? ""
                size: Theme.fontSmall
                secondary: true
            }
            HintedText {
                visible: text !== ""
                width: parent.width
                text: root.profile.databaseLine ?? ""
                size: Theme.fontSmall
                secondary: true
            }
        }

        EngineChip {
            anchors.left: badge.right
            anchors.leftMargin: Theme.spaceM
            anchors.bottom: parent.bottom
            width: Math.min(implicitWidth, parent.width - x)
            type: root.profile.type ?? ""
        }
    }
}
