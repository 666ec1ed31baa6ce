import QtQuick
import QtQuick.Templates as T
import Korvel.Shell
import Korvel.Store
import Korvel.Ui

// Covers the whole window once the vault was closed while it was in use. What runs below goes on,
// out of reach, until the master password is typed.
Item {
    T.Popup {
        id: root

        // Something below waits for an answer, perhaps to let the window close.
        property bool hasQuestion: false

        parent: T.Overlay.overlay
        visible: StartupGateState.isCovered
        width: parent?.width ?? 0
        height: parent?.height ?? 0
        z: 2000000 // above all dialogs, whenever they open
        modal: true
        focus: true
        closePolicy: T.Popup.NoAutoClose
        onAboutToShow: hasQuestion = false

        T.Overlay.modal: Item { }

        background: Rectangle { color: AppPalette.background }

        FocusReturn { target: root }
        Connections {
            target: DialogService
            function onOpened() { root.hasQuestion = true; }
        }

        contentItem: FocusScope {
            id: page

            focus: true
            // Else the shortcuts of what lies below would hear the keys first.
            Keys.onShortcutOverride: event => event.accepted = true
            Accessible.role: Accessible.Dialog
            Accessible.name: Tr.text("vault_unlock_title")

            LockShield {
                cover: page
                raised: root.opened
            }
            Loader {
                anchors.fill: parent
                focus: true
                active: root.visible
                sourceComponent: VaultUnlockScreen {
                    hasBack: false
                    isCover: true
                    notice: Tr.text("sync_msg_remote_out")
                        + (root.hasQuestion ? "\n" + Tr.text("vault_cover_question") : "")
                }
            }
            // Lies below the window's own, which screen readers cannot hear now.
            SnackBarView { }
        }
    }
}
