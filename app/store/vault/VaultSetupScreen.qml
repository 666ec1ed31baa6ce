import QtQuick
import Korvel.Store
import Korvel.Ui

// The wizard that makes a vault: first the master password, then the recovery code. Where the account
// has a vault already, its password links this device to it.
AppPage {
    id: root

    // Profiles exist already and keep their key.
    property bool migrates: false

    // The account has a vault; with `follows` this device has one too, under another password.
    property bool links: false
    property bool follows: false
    property bool usesCode: false
    // The account's vault is given up for the new one.
    property alias replacesAccount: form.replacesAccount

    readonly property bool hasCode: form.recoveryCode !== ""
    readonly property string heading: Tr.text(usesCode ? "vault_recovery_title"
        : follows ? "vault_follow_title" : links ? "vault_link_cloud_title"
        : migrates ? "vault_migrate_title" : "vault_create_title")
    readonly property string description: Tr.text(usesCode ? "vault_recovery_desc"
        : follows ? "vault_follow_desc" : links ? "vault_link_cloud_desc"
        : migrates ? "vault_migrate_desc_local"
        : StoreStatus.problemKey !== "" ? "vault_create_desc_no_key_store" : "vault_create_desc")

    hasBack: !hasCode
    hasUnsavedEntries: !form.isWritten && (hasCode || (step.item?.isTyped ?? false))
    isSaving: form.busy

    VaultForm {
        id: form

        onDone: root.finished(true)
    }

    component StepChip: Row {
        id: chip

        property string label
        property bool active: false
        property bool done: false

        width: parent.width
        spacing: Theme.spaceS

        AppIcon {
            id: mark

            name: chip.done ? "check_circle" : chip.active ? "radio_button_checked" : "radio_button_unchecked"
            color: chip.active ? AppPalette.accentInk : AppPalette.secondaryText
        }
        AppText {
            anchors.verticalCenter: parent.verticalCenter
            width: chip.width - mark.width - chip.spacing
            text: chip.label
            wrapMode: Text.Wrap
            weight: chip.active ? Font.DemiBold : Font.Normal
            secondary: !chip.active
        }
    }

    Row {
        id: panels

        anchors.centerIn: parent
        width: Math.min(920, parent.width - 2 * Theme.spaceXxl)
        height: Math.min(640, parent.height - 2 * Theme.spaceXl)
        spacing: Theme.spaceXl

        Rectangle {
            id: about

            width: Math.round((panels.width - panels.spacing) * 2 / 5)
            height: parent.height
            radius: 16
            color: AppPalette.surface
            border.color: AppPalette.border

            AppScrollView {
                anchors.fill: parent
                anchors.margins: Theme.spaceXl
                anchors.bottomMargin: chips.height + 2 * Theme.spaceXl

                Column {
                    width: parent.width
                    spacing: Theme.spaceL

                    AppIcon { name: "enhanced_encryption"; size: 40; color: AppPalette.accentInk }
                    AppText {
                        width: parent.width
                        text: root.heading
                        size: 24
                        weight: Font.Bold
                        wrapMode: Text.Wrap
                        Accessible.role: Accessible.Heading
                    }
                    AppText {
                        width: parent.width
                        text: root.description
                        secondary: true
                        wrapMode: Text.Wrap
                        lineHeight: 1.5
                    }
                }
            }
            Column {
                id: chips

                x: Theme.spaceXl
                width: parent.width - 2 * x
                anchors.bottom: parent.bottom
                anchors.bottomMargin: Theme.spaceXl
                spacing: Theme.spaceM

                StepChip { visible: root.links; label: root.heading; active: true }
                StepChip {
                    visible: !root.links
                    label: "1. " + Tr.text("vault_master_password")
                    active: true
                    done: root.hasCode
                }
                StepChip { visible: !root.links; label: "2. " + Tr.text("vault_save_and_confirm"); active: root.hasCode }
            }
        }

        Rectangle {
            width: panels.width - panels.spacing - about.width
            height: parent.height
            radius: 16
            color: AppPalette.surface
            border.color: AppPalette.border

            AppScrollView {
                anchors.fill: parent
                anchors.margins: Theme.spaceXl

                Loader {
                    id: step

                    width: parent.width
                    focus: true
                    sourceComponent: root.links ? linkStep : root.hasCode ? codeStep : passwordStep
                }
            }
        }
    }

    Component {
        id: passwordStep

        Column {
            readonly property bool isTyped: password.text !== ""

            function submit() {
                VaultActions.createVault(form, password.text, confirmation.text);
                const wrong = [password, confirmation].find(field => field.errorText !== "");
                wrong?.forceActiveFocus(Qt.TabFocusReason);
            }

            spacing: Theme.spaceL

            Rectangle {
                width: parent.width
                height: note.height + 2 * Theme.spaceM
                radius: Theme.radiusControl
                color: AppPalette.faded(AppPalette.accent, 0.1)

                AppIcon {
                    x: Theme.spaceM
                    anchors.verticalCenter: parent.verticalCenter
                    name: "verified_user"
                    color: AppPalette.accentInk
                }
                AppText {
                    id: note

                    anchors.verticalCenter: parent.verticalCenter
                    x: 20 + 2 * Theme.spaceM
                    width: parent.width - x - Theme.spaceM
                    text: Tr.text("vault_zero_knowledge_note")
                    size: Theme.fontSmall
                    wrapMode: Text.Wrap
                }
            }
            AppTextField {
                id: password

                width: parent.width
                focus: true
                secret: true
                label: Tr.text("vault_master_password")
                errorText: form.passwordError === "" ? "" : Tr.text(form.passwordError)
                onEdited: form.forgetMendedErrors(password.text, confirmation.text)
                onAccepted: parent.submit()
                Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
            }
            AppTextField {
                id: confirmation

                width: parent.width
                secret: true
                label: Tr.text("vault_confirm_password")
                errorText: form.confirmationError === "" ? "" : Tr.text(form.confirmationError)
                onEdited: form.forgetMendedErrors(password.text, confirmation.text)
                onAccepted: parent.submit()
            }
            AppButton {
                width: parent.width
                kind: AppButton.Filled
                text: Tr.text("vault_step1_continue")
                busy: form.busy
                onClicked: parent.submit()
            }
            KeyStoreNotice { width: parent.width }
        }
    }

    Component {
        id: linkStep

        Column {
            function submit() {
                if (root.usesCode)
                    VaultActions.linkWithRecoveryCode(form, code.text);
                else
                    VaultActions.linkWithPassword(form, password.text);
            }

            spacing: Theme.spaceL

            AppIcon { name: "cloud_sync"; size: 36; color: AppPalette.accentInk }
            AppText {
                width: parent.width
                visible: !root.usesCode && !root.follows
                text: Tr.text("vault_link_cloud_hint")
                secondary: true
                wrapMode: Text.Wrap
                lineHeight: 1.4
            }
            AppTextField {
                id: password

                width: parent.width
                visible: !root.usesCode
                focus: true
                secret: true
                label: Tr.text("vault_master_password")
                onAccepted: parent.submit()
                Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
            }
            AppTextField {
                id: code

                width: parent.width
                visible: root.usesCode
                mono: true
                label: Tr.text("vault_recovery_code_label")
                placeholderText: "XXXX-XXXX-XXXX-XXXX"
                inputMethodHints: Qt.ImhPreferUppercase | Qt.ImhNoPredictiveText
                onAccepted: parent.submit()
            }
            AppButton {
                width: parent.width
                kind: AppButton.Filled
                text: Tr.text("vault_link_cloud_button")
                busy: form.busy
                onClicked: parent.submit()
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                kind: AppButton.Plain
                enabled: !form.busy
                text: Tr.text(root.usesCode ? "vault_use_master_password" : "vault_use_recovery_code")
                onClicked: {
                    root.usesCode = !root.usesCode;
                    (root.usesCode ? code : password).forceActiveFocus(Qt.TabFocusReason);
                }
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                kind: AppButton.Plain
                enabled: !form.busy
                text: Tr.text("vault_start_fresh_link")
                onClicked: VaultActions.startOver(form)
            }
        }
    }

    Component {
        id: codeStep

        RecoveryCodePanel {
            code: form.recoveryCode
            title: Tr.text("vault_step2_title")
            description: Tr.text("vault_step2_desc")
            busy: form.busy
            onFinished: VaultActions.completeSetup(form)
        }
    }
}
