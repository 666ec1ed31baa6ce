import QtQuick
import Korvel.Ssh
import Korvel.Store
import Korvel.Ui

// The SSH servers whose host keys the user trusts, each with its menu.
FocusScope {
    id: root

    function showDetails(host: var) {
        DialogService.show(Qt.resolvedUrl("TrustedHostDetails.qml"), {host: host});
    }

    readonly property int unreadableCount: TrustedHosts.unreadableCount

    Shortcut {
        sequence: "F5"
        enabled: root.visible
        onActivated: TrustedHosts.refresh()
    }

    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: StoreStatus.isOpen && list.count === 0
        iconName: "shield"
        title: "No Trusted Hosts Yet"
        description: "When you establish secure SSH connections and explicitly trust the server fingerprint, they will be listed here."
    }

    CardListView {
        id: list

        anchors.fill: parent
        lines: TrustedHosts.lines
        cardHeight: 72
        widestCard: 520 // a host and its fingerprint are long
        card: AppCard {
            id: card

            readonly property var host: parent.profile

            padding: 14
            interactive: true
            Accessible.name: host.address ?? ""
            onClicked: root.showDetails(host)

            Item {
                anchors.fill: parent

                AppIcon {
                    id: shield

                    anchors.verticalCenter: parent.verticalCenter
                    name: "shield"
                    size: 24
                    color: AppPalette.accentInk
                }
                Column {
                    anchors.left: shield.right
                    anchors.leftMargin: Theme.spaceM
                    anchors.right: more.left
                    anchors.verticalCenter: parent.verticalCenter
                    spacing: 2

                    HintedText {
                        width: parent.width
                        text: card.host.address ?? ""
                        weight: Font.Bold
                    }
                    AppText {
                        width: parent.width
                        text: card.host.summary ?? ""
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
                    Accessible.description: card.host.address ?? ""
                    onClicked: menu.openBelow(more)
                }
            }

            AppMenu {
                id: menu

                AppMenuItem {
                    text: Tr.text("details")
                    iconName: "info"
                    onTriggered: root.showDetails(card.host)
                }
                AppMenuItem {
                    text: Tr.text("delete")
                    iconName: "delete"
                    danger: true
                    onTriggered: TrustedHosts.confirmRemoval(card.host.id, card.host.address)
                }
            }
        }
    }
}
