import QtQuick
import Korvel.Account
import Korvel.Ui

// Explains what the encryption does, and what only the user can do.
AppPage {
    id: root

    readonly property real inset: width >= 720 ? 28 : 20

    title: Tr.text("e2e_how_it_works")

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * root.inset

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: root.inset
                width: Math.min(720, parent.width) - 2 * root.inset
                spacing: Theme.spaceM

                FeatureInfoRow {
                    width: parent.width
                    iconName: "shield"
                    title: Tr.text("zero_knowledge_encryption")
                    description: Tr.text("zero_knowledge_desc")
                }
                FeatureInfoRow {
                    width: parent.width
                    iconName: "devices"
                    title: Tr.text("e2e_cross_device_title")
                    description: Tr.text("e2e_cross_device_desc")
                }
                FeatureInfoRow {
                    width: parent.width
                    visible: AuthSessionController.isSignedIn
                    iconName: "vpn_key"
                    title: Tr.text("e2e_recovery_code_title")
                    description: Tr.text("e2e_recovery_code_desc")
                }
                FormNote {
                    width: parent.width
                    text: Tr.text("e2e_zero_knowledge_note")
                }
            }
        }
    }
}
