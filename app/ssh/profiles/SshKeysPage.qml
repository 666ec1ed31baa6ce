import QtQuick
import Korvel.Ssh
import Korvel.Store
import Korvel.Ui

// The saved SSH keys, each with its menu.
FocusScope {
    id: root

    readonly property bool busy: ProfileSections.busy[2] || SavedSshKeys.isRefreshing

    function editKey(id: string) {
        PageStack.show(Qt.resolvedUrl("SshKeyForm.qml"), {keyId: id});
    }

    Shortcut {
        sequence: "F5"
        enabled: root.visible
        onActivated: SavedSshKeys.refresh()
    }

    SectionHeader {
        id: header

        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        title: "Your Keys"
        trailing: RefreshActionButton {
            busy: root.busy
            onClicked: SavedSshKeys.refresh()
        }
    }

    CardSkeletons {
        x: Theme.spaceXl
        y: list.y
        width: parent.width - 2 * Theme.spaceXl
        visible: root.busy && list.count === 0
        cardHeight: list.cardHeight
        skeleton: SshKeyRowSkeleton { }
    }

    CardListView {
        id: list

        anchors.fill: parent
        anchors.topMargin: header.height + Theme.spaceS
        lines: SavedSshKeys.lines
        cardHeight: 72
        card: AppCard {
            id: card

            readonly property var key: parent.profile

            padding: 14
            interactive: true
            Accessible.name: key.name ?? ""
            onClicked: root.editKey(key.id)

            Item {
                anchors.fill: parent

                EngineBadge {
                    id: badge

                    anchors.verticalCenter: parent.verticalCenter
                    typeKey: "key"
                    iconSize: 20
                    framed: true
                    frameSize: 44
                    cornerRadius: 8
                }
                Column {
                    anchors.left: badge.right
                    anchors.leftMargin: Theme.spaceM
                    anchors.right: more.left
                    anchors.verticalCenter: parent.verticalCenter
                    spacing: 2

                    HintedText {
                        width: parent.width
                        text: card.key.name ?? ""
                        weight: Font.Bold
                    }
                    AppText {
                        width: parent.width
                        text: "Type " + (card.key.keyType ?? "")
                        size: Theme.fontSmall
                        secondary: true
                    }
                }
                AppIconButton {
                    id: more

                    anchors.right: parent.right
                    anchors.rightMargin: -Theme.spaceS
                    anchors.verticalCenter: parent.verticalCenter
                    iconName: "more_vert"
                    toolTip: Tr.text("more_actions")
                    Accessible.description: card.key.name ?? ""
                    onClicked: menu.openBelow(more)
                }
            }

            AppMenu {
                id: menu

                AppMenuItem {
                    text: "Edit Key"
                    iconName: "edit"
                    onTriggered: root.editKey(card.key.id)
                }
                AppMenuItem {
                    text: "Delete"
                    iconName: "delete"
                    danger: true
                    onTriggered: SavedSshKeys.confirmDeleteSshKey(card.key.id, card.key.name)
                }
            }
        }
    }

    // Above the list, which would take the click.
    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: !root.busy && list.count === 0
        iconName: "vpn_key"
        title: "No Keys Yet"
        description: "Configure your private keys to authenticate database connections and remote terminals securely without passwords."
        actionLabel: "Add Key"
        onActionTriggered: root.editKey("")
    }
}
