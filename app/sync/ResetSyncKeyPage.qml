import QtQuick
import Korvel.Store
import Korvel.Sync
import Korvel.Ui

// For a user who no longer knows the master password: what a reset does, and its beginning.
AppPage {
    id: root

    readonly property real inset: width >= 720 ? 28 : 20

    title: Tr.text("e2e_reset_key_title")

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: card.height + 2 * root.inset

            VaultStepsCard {
                id: card

                anchors.horizontalCenter: parent.horizontalCenter
                y: root.inset
                width: Math.min(720, parent.width) - 2 * root.inset
                danger: true
                iconName: "lock"
                title: Tr.text("e2e_reset_key_title")
                description: Tr.text("e2e_reset_key_desc")
                steps: [1, 2, 3, 4, 5].map(step => Tr.text("e2e_reset_step_" + step))

                AppButton {
                    width: parent.width
                    implicitHeight: 44
                    iconName: "mail"
                    tone: AppPalette.danger
                    text: Tr.text("e2e_reset_start_btn")
                    onClicked: SyncActions.runSyncKeyReset()
                }
            }
        }
    }
}
