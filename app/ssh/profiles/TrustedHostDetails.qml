import QtQuick
import Korvel.Ui

// All that is stored about one trusted host key, to be compared and copied.
ConfirmDialog {
    id: root

    required property var host

    maximumWidth: 500
    title: Tr.text("ssh_known_hosts")
    actions: [{text: "Close", role: "dismiss"}]

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Repeater {
            model: [
                {label: Tr.text("host"), value: root.host.address},
                {label: "Key Type", value: root.host.keyType},
                {label: "Fingerprint (SHA256)", value: root.host.fingerprintSha256, mono: true},
                {label: "Fingerprint (MD5)", value: root.host.fingerprint, mono: true},
                {label: "Trusted At", value: root.host.createdAt}
            ].filter(row => row.value !== "")

            AppTextField {
                required property var modelData

                width: parent.width
                label: modelData.label
                text: modelData.value
                mono: modelData.mono ?? false
                readOnly: true
            }
        }
    }
}
