import QtQuick
import Korvel.Ssh
import Korvel.Ui

// One saved SSH client.
AppCard {
    id: root

    property var profile: ({})

    signal menuRequested(Item button)

    interactive: true
    Accessible.name: profile.name ?? ""
    Accessible.description: profile.address ?? ""

    Item {
        anchors.fill: parent

        EngineBadge {
            id: badge

            typeKey: "ssh"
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

            HintedText {
                width: parent.width - more.width + Theme.spaceS
                text: root.profile.name ?? ""
                weight: Font.Bold
            }
            HintedText {
                width: parent.width
                text: root.profile.address ?? ""
                size: Theme.fontSmall
                font.family: Theme.monoFont
                secondary: true
            }
            Flow {
                // On a narrow card all three chips need the room below the badge too.
                readonly property real indent: root.profile.hasTunnel && root.profile.hasStorage
                    && parent.width < 210 ? badge.width + Theme.spaceM : 0

                x: -indent
                width: parent.width + indent
                topPadding: Theme.spaceS
                spacing: 6

                ToneChip {
                    text: root.profile.usesKey ? "Key Auth" : "Password Auth"
                    iconName: root.profile.usesKey ? "vpn_key" : "password"
                }
                ToneChip {
                    visible: root.profile.hasTunnel ?? false
                    text: "DB Tunnel"
                    iconName: "storage"
                    tone: AppPalette.amber
                }
                ToneChip {
                    visible: root.profile.hasStorage ?? false
                    text: "SFTP Storage"
                    iconName: "cloud"
                    tone: AppPalette.blue
                }
            }
        }
    }
}
