import QtQuick
import QtQuick.Layouts
import Korvel.Connections
import Korvel.Ui

// Whether the link to the database is encrypted, and how strictly the server is checked.
SectionCard {
    id: root

    required property ConnectionFormState form

    readonly property bool viaTunnel: form.route.useSSH
    readonly property bool usesSavedCert: form.caCertSource === "saved"

    title: viaTunnel ? "SSL / TLS (via Tunnel)" : "SSL / TLS"
    subtitle: form.useSSL ? form.sslMode : ""
    iconName: "lock"
    expanded: form.sslExpanded
    onExpandedChanged: form.sslExpanded = expanded

    ColumnLayout {
        width: parent.width
        spacing: Theme.spaceM

        AppText {
            Layout.fillWidth: true
            text: root.viaTunnel
                ? "Encrypt database traffic after it passes through the SSH tunnel."
                : "Encrypt the direct connection to your database server."
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
        FormNote {
            Layout.fillWidth: true
            visible: root.form.sslAutoEnabled && !root.viaTunnel
            iconName: "lock"
            text: "SSL auto-enabled — your host requires an encrypted connection."
        }
        AppSwitchRow {
            Layout.fillWidth: true
            title: "Enable SSL/TLS"
            checked: root.form.useSSL
            onToggleRequested: checked => root.form.useSSL = checked
        }

        RowLayout {
            visible: root.form.useSSL
            spacing: Theme.spaceXl

            AppComboBox {
                Layout.fillWidth: true
                Layout.preferredWidth: 1
                label: "SSL Mode"
                model: root.form.sslModes.map(mode => ({text: mode, value: mode}))
                currentValue: root.form.sslMode
                onChosen: value => root.form.sslMode = value
            }
            AppComboBox {
                Layout.fillWidth: true
                Layout.preferredWidth: 1
                label: "CA Certificate Source"
                model: [
                    {text: "File Path", value: "file", iconName: "insert_drive_file"},
                    {text: "Saved Certificate", value: "saved", iconName: "vpn_key"}
                ]
                currentValue: root.usesSavedCert ? "saved" : "file"
                onChosen: value => root.form.caCertSource = value
            }
        }

        AppComboBox {
            Layout.fillWidth: true
            visible: root.form.useSSL && root.usesSavedCert
            label: "Saved CA Certificate"
            placeholderText: "Select a saved certificate..."
            supportingText: "Manage saved certificates/keys in the SSH Keys page on the side menu."
            model: ConnectionFormActions.certificates
            currentValue: root.form.caCertId
            onChosen: value => root.form.caCertId = value
        }
        FilePathField {
            Layout.fillWidth: true
            visible: root.form.useSSL && !root.usesSavedCert
            label: root.form.caCertificateRequired ? "CA Certificate" : "CA Certificate (optional)"
            placeholderText: "Browse for .pem, .crt, or .cer file"
            dialogTitle: "Select CA Certificate"
            supportingText: root.form.caCertificateRequired
                ? "Required for this SSL mode to verify the server certificate."
                : "Optional — use for self-signed or custom CA certificates."
            extensions: ["pem", "crt", "cer"]
            path: root.form.caCertPath
            errorText: root.form.errors.caCertPath ?? ""
            onPicked: path => root.form.caCertPath = path
        }

        SaveToKeysRow {
            Layout.fillWidth: true
            visible: root.form.useSSL && !root.usesSavedCert && root.form.caCertPath.trim() !== ""
            text: "Save certificate to system"
            nameLabel: "Certificate Name"
            checked: root.form.savesCaCert
            name: root.form.caCertName
            onToggleRequested: checked => root.form.savesCaCert = checked
            onNamed: name => root.form.caCertName = name
        }
    }
}
