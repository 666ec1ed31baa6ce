import QtQuick
import Korvel.Ssh
import Korvel.Ui

// The page on which one saved SSH key is made or changed.
AppPage {
    id: root

    property string keyId

    hasUnsavedEntries: form.isChanged
    title: keyId === "" ? "Add SSH Key" : "Edit SSH Key"
    actions: AppButton {
        text: "Save"
        iconName: "save"
        kind: AppButton.Filled
        onClicked: form.save()
    }

    SshKeyFormState {
        id: form

        onSaved: root.finished(undefined)
        Component.onCompleted: edit(root.keyId)
    }

    AppScrollView {
        anchors.fill: parent
        focus: true

        FocusScope {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl
            focus: true

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(650, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceL

                AppCard {
                    width: parent.width

                    Column {
                        width: parent.width
                        spacing: Theme.spaceS

                        SectionHeader {
                            width: parent.width
                            implicitHeight: 36
                            title: "Key Identity"
                        }
                        AppTextField {
                            width: parent.width
                            focus: true
                            label: "Key Name"
                            placeholderText: "e.g. Production GCP Server"
                            text: form.name
                            errorText: form.errors.name ?? ""
                            onEdited: form.name = text
                        }
                    }
                }

                AppCard {
                    width: parent.width

                    Column {
                        width: parent.width
                        spacing: Theme.spaceM

                        SectionHeader {
                            width: parent.width
                            implicitHeight: 36
                            title: "Private Key"
                            trailing: AppButton {
                                text: "Load File"
                                iconName: "folder_open"
                                Accessible.description: "Private Key"
                                onClicked: form.loadKeyFile("privateKey")
                            }
                        }
                        AppTextArea {
                            width: parent.width
                            boxHeight: 160
                            mono: true
                            placeholderText: "-----BEGIN OPENSSH PRIVATE KEY-----\n..."
                            text: form.privateKey
                            errorText: form.errors.privateKey ?? ""
                            onEdited: form.privateKey = text
                        }
                        AppTextField {
                            width: parent.width
                            label: "Private Key Passphrase (optional)"
                            placeholderText: "Leave empty if key is not password-protected"
                            secret: true
                            text: form.passphrase
                            onEdited: form.passphrase = text
                        }
                    }
                }

                AppCard {
                    width: parent.width

                    Column {
                        width: parent.width
                        spacing: Theme.spaceM

                        SectionHeader {
                            width: parent.width
                            implicitHeight: 36
                            title: "Public Key (Optional)"
                            trailing: AppButton {
                                text: "Load File"
                                iconName: "folder_open"
                                Accessible.description: "Public Key (Optional)"
                                onClicked: form.loadKeyFile("publicKey")
                            }
                        }
                        AppTextArea {
                            width: parent.width
                            mono: true
                            placeholderText: form.hidesPublicKey
                                             ? "Not shown: it cannot be compared with the private key"
                                             : "ssh-rsa AAAAB3NzaC1yc2E..."
                            text: form.publicKey
                            onEdited: form.publicKey = text
                        }
                    }
                }
            }
        }
    }
}
