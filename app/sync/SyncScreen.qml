import QtQuick
import Korvel.Account
import Korvel.Sync
import Korvel.Ui

// The page of cloud sync: how it stands, what it carries, and the way to the encryption.
FocusScope {
    id: root

    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: !AuthSessionController.hasBackend
        iconName: "sync"
        title: Tr.text("sync_none_title")
        description: Tr.text("sync_none_desc")
    }

    AppScrollView {
        anchors.fill: parent
        visible: AuthSessionController.hasBackend

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(800, parent.width) - 2 * Theme.spaceXl
                spacing: Theme.spaceL

                SyncStatusCard { width: parent.width }

                AppText {
                    width: parent.width
                    visible: targets.visible
                    topPadding: Theme.spaceM
                    text: Tr.text("sync_targets")
                    size: Theme.fontTitle
                    weight: Font.Bold
                    Accessible.role: Accessible.Heading
                }
                SyncTargets {
                    id: targets

                    width: parent.width
                    visible: CloudSync.status.isOn
                }

                AppText {
                    width: parent.width
                    visible: encryption.visible
                    topPadding: Theme.spaceM
                    text: Tr.text("e2e_screen_title")
                    size: Theme.fontTitle
                    weight: Font.Bold
                    Accessible.role: Accessible.Heading
                }
                Rectangle {
                    id: encryption

                    width: parent.width
                    height: row.height
                    visible: AuthSessionController.isSignedIn
                    radius: 16
                    color: AppPalette.surface
                    border.color: AppPalette.border

                    VaultActionRow {
                        id: row

                        width: parent.width
                        iconName: "shield"
                        label: Tr.text("e2e_manage_section")
                        description: Tr.text("e2e_settings_tile_subtitle")
                        onClicked: PageStack.show(Qt.resolvedUrl("E2eEncryptionScreen.qml"))
                    }
                }
            }
        }
    }
}
