import QtQuick
import Korvel.Store
import Korvel.Ui

// Asks before everything is erased that a lost password has closed.
ConfirmDialog {
    id: root

    // What is saved here is open, and stays.
    property bool keepsData: false

    title: Tr.text("vault_start_fresh_title")
    iconName: "warning"
    titleColor: AppPalette.dangerInk
    text: Tr.text(VaultActions.isSignedIn ? "vault_start_fresh_intro" : "vault_start_fresh_intro_local")
    maximumWidth: 480
    actions: [
        {text: Tr.text("vault_start_fresh_cancel"), role: "dismiss"},
        {text: Tr.text("vault_start_fresh_confirm"), value: true, role: "destructive"}
    ]

    Column {
        width: parent.width
        spacing: Theme.spaceS

        Repeater {
            model: root.keepsData ? ["vault_start_fresh_point_cloud", "vault_start_fresh_point_devices"]
                : VaultActions.isSignedIn
                ? ["vault_start_fresh_point_cloud", "vault_start_fresh_point_local", "vault_start_fresh_point_devices"]
                : ["vault_start_fresh_point_local"]

            Row {
                required property string modelData

                width: parent.width
                spacing: Theme.spaceS

                Rectangle {
                    y: 7
                    width: 5
                    height: 5
                    radius: 2.5
                    color: AppPalette.secondaryText
                }
                AppText {
                    width: parent.width - 5 - parent.spacing
                    text: Tr.text(parent.modelData)
                    secondary: true
                    wrapMode: Text.Wrap
                }
            }
        }
        AppText {
            width: parent.width
            text: Tr.text("vault_start_fresh_footer")
            font.italic: true
            wrapMode: Text.Wrap
        }
    }
}
