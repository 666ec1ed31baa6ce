import QtQuick
import QtQuick.Layouts
import Korvel.Ui

// What list pages share: header, placeholders, empty panel, rows.
AppPage {
    title: "Lists"

    AppScrollView {
        anchors.fill: parent

        ColumnLayout {
            width: parent.width
            spacing: Theme.spaceL

            SectionHeader {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                title: "Your Databases"
                trailing: [
                    RefreshActionButton { },
                    AppIconButton { iconName: "create_new_folder"; toolTip: "New Folder"; color: AppPalette.accent }
                ]
            }
            RowLayout {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                spacing: Theme.spaceL

                ConnectionCardSkeleton { Layout.fillWidth: true; Layout.preferredWidth: 1 }
                SshClientCardSkeleton {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                }
                SshKeyRowSkeleton {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                }
            }
            RowLayout {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                spacing: Theme.spaceL

                CheckBulletRow {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    text: "Connections stay encrypted on this device, and nobody else can read them."
                }
                CheckBulletRow {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    text: "Works without an account"
                    compact: true
                }
                FeatureInfoRow {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    iconName: "vpn_key"
                    title: "Your key stays here"
                    description: "The key that opens your profiles never leaves this device in the clear, whatever you sync."
                }
            }
            EmptyStatePanel {
                Layout.fillWidth: true
                Layout.bottomMargin: Theme.spaceXl
                iconName: "storage"
                title: "No Connections Yet"
                description: "Configure your database profiles to run queries, inspect tables, and browse schemas in a beautiful workspace."
                actionLabel: "Add Connection"
            }
        }
    }
}
