import QtQuick
import QtQuick.Layouts
import Korvel.Ssh
import Korvel.Ui

// The switch for a jump host and, while it is on, its log-in.
ColumnLayout {
    id: root

    required property RouteForm form
    property alias offersSavingKey: login.offersSavingKey
    property string description: "Requires SSH Tunnel. Enabling bastion turns SSH Tunnel on."

    spacing: Theme.spaceM

    AppSwitchRow {
        Layout.fillWidth: true
        title: "Use SSH Jump Host (Bastion)"
        description: root.description
        checked: root.form.useJumpHost
        onToggleRequested: checked => root.form.useJumpHost = checked
    }

    SshLoginBlock {
        id: login

        Layout.fillWidth: true
        visible: root.form.useJumpHost
        login: root.form.jump
        hostLabel: "Jump Host"
        hostHint: "e.g. bastion.example.com"
        portLabel: "Jump Port"
        usernameLabel: "Jump Username"
        usernameHint: "e.g. ubuntu, root"
        methodLabel: "Jump Auth Method"
        passwordLabel: "Jump Password"
        keySourceLabel: "Jump Private Key Source"
        savedKeyLabel: "Jump Private Key"
        keyFileLabel: "Jump Private Key"
        keyFileHint: "Select your Jump Host SSH private key file"
        passphraseLabel: "Jump Private Key Passphrase (optional)"
        savingKeyLabel: "Save jump key to system"
        keyNameLabel: "Jump Key Name"
    }
}
