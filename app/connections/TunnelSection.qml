import QtQuick
import QtQuick.Layouts
import Korvel.Connections
import Korvel.Ssh
import Korvel.Ui

// The way to the server: SSH tunnel, jump host and proxy.
SectionCard {
    id: root

    required property ConnectionFormState form

    readonly property RouteForm route: form.route
    // A linked client that does not open is still linked.
    readonly property var clients: {
        const listed = ConnectionFormActions.sshClients;
        const id = form.linkedSshClientId;
        const isListed = listed.some(client => client.value === id);
        return isListed || !ConnectionFormActions.hasUnreadableSshClients ? listed
            : listed.concat({text: "Profile that cannot be read", value: id, badge: "ssh"});
    }
    readonly property string linkedClient:
        clients.some(client => client.value === form.linkedSshClientId) ? form.linkedSshClientId : ""
    readonly property int sharedWith: linkedClient !== ""
        ? ConnectionFormActions.countSharedWith(form) : 0

    title: "SSH Tunnel"
    subtitle: route.useSSH && route.server.host !== "" ? "through " + route.server.host : ""
    iconName: "vpn_lock"
    expanded: form.routeExpanded
    onExpandedChanged: form.routeExpanded = expanded

    ColumnLayout {
        width: parent.width
        spacing: Theme.spaceM

        FocusScope {
            readonly property string errorText: root.form.errors.useSSH ?? ""

            Layout.fillWidth: true
            implicitHeight: tunnel.height + (errorText !== "" ? message.height : 0)

            AppSwitchRow {
                id: tunnel

                width: parent.width
                focus: true
                title: "Use SSH Tunnel"
                checked: root.route.useSSH
                onToggleRequested: checked => root.route.useSSH = checked
            }
            AppText {
                id: message

                visible: text !== ""
                y: tunnel.height
                width: parent.width
                text: parent.errorText
                size: Theme.fontCaption
                color: AppPalette.dangerInk
                wrapMode: Text.Wrap
            }
        }

        AppComboBox {
            Layout.fillWidth: true
            visible: root.route.useSSH
            label: "SSH Profile Link"
            placeholderText: "Link to SSH Terminal (Optional)"
            supportingText: root.sharedWith === 0 ? ""
                : "This route is shared with " + root.sharedWith
                    + (root.sharedWith === 1 ? " other profile." : " other profiles.")
                    + " \"Enter details manually\" changes it here only."
            model: root.clients
            currentValue: root.linkedClient
            onChosen: value => ConnectionFormActions.applySshClientProfile(root.form, value)
        }
        SshLoginBlock {
            Layout.fillWidth: true
            visible: root.route.useSSH
            login: root.route.server
            offersSavingKey: true
        }

        JumpHostBlock {
            Layout.fillWidth: true
            form: root.route
            offersSavingKey: true
        }
        ProxyBlock {
            Layout.fillWidth: true
            form: root.route
        }
    }
}
