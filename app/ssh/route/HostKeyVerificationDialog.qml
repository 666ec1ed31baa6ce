import QtQuick
import Korvel.Ui

// Asks whether the key that a server shows may be trusted. A changed key may be an attack, so that
// nothing but a choice of its own replaces the stored one.
ConfirmDialog {
    id: root

    required property bool changed
    required property string host
    required property string address
    required property string keyType
    required property string fingerprint
    required property string fingerprintSha256
    required property string expectedFingerprint
    required property string expectedFingerprintSha256

    maximumWidth: 500
    iconName: changed ? "warning" : "vpn_key"
    title: changed ? "Security Warning" : "Verify Host Key"
    titleColor: changed ? AppPalette.dangerInk : AppPalette.primaryText
    actions: [
        {
            text: changed ? "Replace" : "Trust & Connect",
            value: "trustAndSave",
            role: changed ? "destructive" : "plain" // Return alone trusts nobody
        },
        {text: "Accept Once", value: "acceptOnce"},
        {text: "Cancel", value: "cancel", role: "dismiss"}
    ]

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppText {
            width: parent.width
            text: root.changed ? "The fingerprint for " + root.host + " has changed!"
                : "The authenticity of host " + root.address + " cannot be established."
            weight: Font.DemiBold
            wrapMode: Text.Wrap
        }
        AppText {
            width: parent.width
            text: root.changed
                ? "A security breach may be in progress, or the server host key was rotated by the administrator. Proceed with extreme caution."
                : "Connecting to this server for the first time. Please verify the host fingerprint matches the one provided by your administrator."
            secondary: true
            wrapMode: Text.Wrap
        }

        Grid {
            columns: 2
            columnSpacing: Theme.spaceM
            rowSpacing: Theme.spaceXs

            AppText { text: "Host:"; secondary: true }
            AppText { text: root.address }
            AppText { text: "Key Type:"; secondary: true }
            AppText { text: root.keyType.toUpperCase() }
        }

        Repeater {
            model: [
                {
                    label: root.changed ? "New Fingerprint (SHA256):" : "Host Fingerprint (SHA256):",
                    value: root.fingerprintSha256
                },
                {
                    label: root.changed ? "New Fingerprint (MD5):" : "Host Fingerprint (MD5):",
                    value: root.fingerprint
                },
                {label: "Expected Fingerprint (SHA256):", value: root.expectedFingerprintSha256},
                {label: "Expected Fingerprint (MD5):", value: root.expectedFingerprint}
            ].filter(row => row.value !== "")

            AppTextField {
                required property var modelData

                width: parent.width
                label: modelData.label
                text: modelData.value
                mono: true
                readOnly: true
            }
        }
    }
}
