import QtQuick
import Korvel.Ui

// One saved file store.
AppCard {
    id: root

    property var profile: ({})

    signal menuRequested(Item button)

    interactive: true
    selected: profile.isActive ?? false
    Accessible.name: profile.name ?? ""
    Accessible.description: [profile.protocol, profile.address].filter(Boolean).join(", ")

    Item {
        anchors.fill: parent

        EngineBadge {
            id: badge

            typeKey: root.profile.protocol ?? ""
            framed: true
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
                secondary: true
            }
            HintedText {
                width: parent.width
                text: root.profile.detail ?? ""
                size: Theme.fontSmall
                secondary: true
            }
        }
        ToneChip {
            anchors.left: badge.right
            anchors.leftMargin: Theme.spaceM
            anchors.bottom: parent.bottom
            text: root.profile.label ?? ""
            tone: (root.profile.color?.a ?? 0) > 0 ? root.profile.color : AppPalette.accent
        }
    }
}
