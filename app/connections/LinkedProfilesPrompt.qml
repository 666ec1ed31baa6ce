import QtQuick
import Korvel.Ui

// Asks which profiles shall share the SSH server of a new connection.
ConfirmDialog {
    id: root

    property bool ssh: true
    property bool sftp: true

    function choose(value: var) {
        answer(value === "save" ? {ssh: ssh, sftp: sftp} : undefined);
    }

    iconName: "link"
    title: "Create Linked Profiles?"
    text: "This connection uses an SSH Tunnel. Would you like to automatically create corresponding profiles for SSH Terminal and SFTP Storage?"
    actions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Save", value: "save", role: "main"}
    ]

    Column {
        width: parent.width

        AppCheckBox {
            text: "Create SSH Terminal Profile"
            checked: root.ssh
            onToggleRequested: checked => root.ssh = checked
        }
        AppCheckBox {
            text: "Create SFTP Storage Profile"
            checked: root.sftp
            onToggleRequested: checked => root.sftp = checked
        }
    }
}
