import QtQuick
import Korvel.Ui

// Asks which profiles shall share the SSH server of a new connection.
ConfirmDialog {
    id: root

    // The route has parts that an SFTP profile takes from an SSH client only.
    property bool sftpNeedsClient: false

    property bool ssh: true
    property bool sftp: true

    function chooseSsh(wanted: bool) {
        ssh = wanted;
        sftp = sftp && (wanted || !sftpNeedsClient);
    }

    function chooseSftp(wanted: bool) {
        sftp = wanted;
        ssh = ssh || wanted && sftpNeedsClient;
    }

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
            onToggleRequested: checked => root.chooseSsh(checked)
        }
        AppCheckBox {
            text: "Create SFTP Storage Profile"
            checked: root.sftp
            onToggleRequested: checked => root.chooseSftp(checked)
        }
    }
}
