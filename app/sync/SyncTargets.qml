import QtQuick
import Korvel.Ui

// Which kinds of entries sync.
Rectangle {
    id: root

    implicitHeight: column.height + 2 * Theme.spaceM
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.border

    component Target: AppSwitchRow {
        required property string key

        width: column.width
        title: Tr.text(key)
        description: Tr.text(key + "_desc")
    }
    component Line: Rectangle {
        width: column.width
        height: 1
        color: AppPalette.border
    }

    Column {
        id: column

        x: Theme.spaceL
        y: Theme.spaceM
        width: parent.width - 2 * Theme.spaceL

        Target {
            key: "sync_connections"
            checked: SettingsNotifier.syncConnections
            onToggleRequested: checked => SettingsNotifier.setSyncConnections(checked)
        }
        Line { }
        Target {
            key: "sync_keys"
            checked: SettingsNotifier.syncKeys
            onToggleRequested: checked => SettingsNotifier.setSyncKeys(checked)
        }
        Line { }
        Target {
            key: "sync_ssh_clients"
            checked: SettingsNotifier.syncSshClients
            onToggleRequested: checked => SettingsNotifier.setSyncSshClients(checked)
        }
        Line { }
        Target {
            key: "sync_storage_hosts"
            checked: SettingsNotifier.syncStorageHosts
            onToggleRequested: checked => SettingsNotifier.setSyncStorageHosts(checked)
        }
        Line { }
        Target {
            key: "sync_saved_queries"
            checked: SettingsNotifier.syncSavedQueries
            onToggleRequested: checked => SettingsNotifier.setSyncSavedQueries(checked)
        }
    }
}
