import QtQuick
import Korvel.Store
import Korvel.Ui

// Shows a new recovery code, which the user has to save before the vault counts.
Column {
    id: root

    required property string code
    required property string title
    required property string description
    property bool busy: false

    property bool isSaved: false

    signal finished()

    spacing: Theme.spaceL

    AppText {
        width: parent.width
        text: root.title
        size: Theme.fontHeading
        weight: Font.Bold
        wrapMode: Text.Wrap
        Accessible.role: Accessible.Heading
    }
    AppText {
        width: parent.width
        text: root.description
        secondary: true
        wrapMode: Text.Wrap
        lineHeight: 1.4
    }
    Rectangle {
        width: parent.width
        height: 64
        radius: Theme.radiusControl
        color: AppPalette.raisedSurface
        border.color: code.activeFocus ? AppPalette.accent : AppPalette.border

        TextInput {
            id: code

            anchors.centerIn: parent
            text: root.code
            readOnly: true
            selectByMouse: true
            activeFocusOnTab: true
            color: AppPalette.primaryText
            selectionColor: AppPalette.accent
            selectedTextColor: AppPalette.onAccent
            font.family: Theme.monoFont
            font.pixelSize: 24
            font.weight: Font.Bold
            Accessible.role: Accessible.EditableText
            Accessible.readOnly: true
            Accessible.name: Tr.text("vault_recovery_code_label")
        }
    }
    Row {
        id: buttons

        width: parent.width
        spacing: Theme.spaceM

        AppButton {
            id: copy

            width: (buttons.width - buttons.spacing) / 2
            focus: true
            text: Tr.text("vault_recovery_copy")
            iconName: "content_copy"
            onClicked: VaultActions.copyRecoveryCode(root.code)
            Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
        }
        AppButton {
            width: copy.width
            text: Tr.text("vault_recovery_download_pdf")
            iconName: "download"
            onClicked: browser.browse("")

            FilePathBrowser {
                id: browser

                saving: true
                title: "Save Recovery Code"
                extensions: ["pdf"]
                defaultName: "korvel-vault-recovery.pdf"
                onPicked: path => VaultActions.saveRecoveryPdf(root.code, path)
            }
        }
    }
    Row {
        width: parent.width
        spacing: Theme.spaceS

        AppIcon { id: sign; name: "warning"; color: AppPalette.amber }
        AppText {
            width: parent.width - sign.width - parent.spacing
            text: Tr.text("vault_recovery_warning")
            wrapMode: Text.Wrap
        }
    }
    AppCheckBox {
        width: parent.width
        text: Tr.text("vault_step3_confirm")
        wrapMode: Text.Wrap
        checked: root.isSaved
        onToggleRequested: checked => root.isSaved = checked
    }
    AppButton {
        width: parent.width
        kind: AppButton.Filled
        text: Tr.text("vault_step3_finish")
        enabled: root.isSaved
        busy: root.busy
        onClicked: root.finished()
    }
}
