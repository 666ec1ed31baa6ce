import QtQuick
import QtQuick.Layouts
import Korvel.Ssh
import Korvel.Ui

// The fields of one SSH log-in. The texts are those of the SSH server; a jump host has its own.
ColumnLayout {
    id: root

    required property SshLoginForm login

    property string hostLabel: "SSH Host"
    property string hostHint
    property string portLabel: "SSH Port"
    property string usernameLabel: "SSH Username"
    property string usernameHint
    property string methodLabel: "SSH Auth Method"
    property string passwordLabel: "SSH Password"
    property string keySourceLabel: "Private Key Source"
    property string savedKeyLabel: "Saved Private Key"
    property string keyFileLabel: "Private Key"
    property string keyFileHint: "Select your SSH private key file"
    property string keyFileTitle: "Select SSH Private Key"
    property string passphraseLabel: "Private Key Passphrase (optional)"
    // Whether the form can save a key file under a name.
    property bool offersSavingKey: false
    property string savingKeyLabel: "Save private key to system"
    property string keyNameLabel: "Key Name"

    readonly property bool usesPassword: login.authMethod === "password"
    readonly property bool usesSavedKey: login.privateKeySource === "saved"

    spacing: Theme.spaceM

    RowLayout {
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.alignment: Qt.AlignTop
            label: root.hostLabel
            placeholderText: root.hostHint
            text: root.login.host
            errorText: root.login.errors.host ?? ""
            onEdited: root.login.host = text
        }
        AppTextField {
            Layout.preferredWidth: 184
            Layout.alignment: Qt.AlignTop
            label: root.portLabel
            placeholderText: "22"
            inputMethodHints: Qt.ImhDigitsOnly
            text: root.login.port
            errorText: root.login.errors.port ?? ""
            onEdited: root.login.port = text
        }
    }

    RowLayout {
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            label: root.usernameLabel
            placeholderText: root.usernameHint
            text: root.login.username
            errorText: root.login.errors.username ?? ""
            onEdited: root.login.username = text
        }
        AppComboBox {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            label: root.methodLabel
            model: [
                {text: "Password", value: "password"},
                {text: "Private Key", value: "privateKey"}
            ]
            currentValue: root.usesPassword ? "password" : "privateKey"
            onChosen: value => root.login.authMethod = value
        }
    }

    AppTextField {
        Layout.fillWidth: true
        visible: root.usesPassword
        label: root.passwordLabel
        secret: true
        text: root.login.password
        errorText: root.login.errors.password ?? ""
        onEdited: root.login.password = text
    }

    RowLayout {
        visible: !root.usesPassword
        spacing: Theme.spaceXl

        AppComboBox {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            label: root.keySourceLabel
            model: [
                {text: "Saved Keys", value: "saved", iconName: "vpn_key"},
                {text: "File Path", value: "file", iconName: "insert_drive_file"}
            ]
            currentValue: root.usesSavedKey ? "saved" : "file"
            onChosen: value => root.login.privateKeySource = value
        }
        AppComboBox {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            visible: root.usesSavedKey
            label: root.savedKeyLabel
            placeholderText: "Select a saved key..."
            supportingText: "Manage saved keys in the SSH Keys page on the side menu."
            model: [{text: "Select a saved key...", value: ""}].concat(SavedSshKeys.choices)
            currentValue: root.login.privateKeyId
            errorText: root.login.errors.privateKeyId ?? ""
            onChosen: value => root.login.privateKeyId = value
        }
        // A key file may have any extension: "id_ed25519" has none.
        FilePathField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            visible: !root.usesSavedKey
            label: root.keyFileLabel
            placeholderText: root.keyFileHint
            dialogTitle: root.keyFileTitle
            usualFolder: "~/.ssh"
            path: root.login.privateKeyPath
            errorText: root.login.errors.privateKeyPath ?? ""
            onPicked: path => root.login.privateKeyPath = path
        }
    }

    RowLayout {
        visible: root.offersSavingKey && !root.usesPassword && !root.usesSavedKey
            && root.login.privateKeyPath.trim() !== ""
        spacing: Theme.spaceXl

        Column {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop

            AppCheckBox {
                text: root.savingKeyLabel
                checked: root.login.savesKey
                onToggleRequested: checked => root.login.savesKey = checked
                Accessible.description: explanation.text
            }
            AppText {
                id: explanation

                width: parent.width
                text: "Makes it visible in the SSH Keys menu for reuse."
                size: Theme.fontSmall
                secondary: true
                wrapMode: Text.Wrap
            }
        }
        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            opacity: root.login.savesKey ? 1 : 0
            enabled: root.login.savesKey
            label: root.keyNameLabel
            text: root.login.keyName
            onEdited: root.login.keyName = text
        }
    }

    AppTextField {
        Layout.fillWidth: true
        visible: !root.usesPassword
        label: root.passphraseLabel
        secret: true
        text: root.login.passphrase
        onEdited: root.login.passphrase = text
    }
}
