import QtQuick
import Korvel.Sessions
import Korvel.Storage
import Korvel.Store
import Korvel.Ui

// The saved file stores, in their folders.
ProfileListView {
    id: root

    property AppMenu menu

    function showMenu(profile: var, button: Item) {
        if (!menu)
            menu = profileMenu.createObject(root);
        menu.profile = profile;
        menu.openBelow(button);
    }

    function edit(profile: var) {
        if (profile.isSftp)
            PageStack.show(PageRegistry.file("sshClient.form"), {clientId: profile.id, sftpMode: true});
        else
            PageStack.show(Qt.resolvedUrl("StorageHostFormPage.qml"), {profileId: profile.id});
    }

    title: "Your Storages"
    page: StorageListPageState
    busy: ProfileSections.busy[3]
    isSynced: ProfileSections.isSynced
    refreshTip: "Sync Now"
    texts: ({
        countWord: " profile",
        emptyFolder: "This folder is empty. Move storage profiles here to group them.",
        createHint: "e.g. Production S3",
        moveTitle: "Move Storage Profile to Folder",
        newFolderHint: "e.g. Backups",
        deleteCount: " storage profiles.",
        deleteInstruction: "Choose how you want to proceed with the storage profiles inside this folder:"
    })
    headerButtons: [
        TransfersButton {
            color: AppPalette.accentInk
            iconSize: 22
            onClicked: PageStack.show(Qt.resolvedUrl("TransferQueueScreen.qml"))
        }
    ]

    card: StorageCard {
        profile: parent.profile
        onClicked: SessionOpeners.openStorageSession(profile.id)
        onMenuRequested: button => root.showMenu(profile, button)
    }
    skeleton: ConnectionCardSkeleton { }
    emptyState: EmptyStatePanel {
        iconName: "cloud"
        title: "No Storages Yet"
        description: "Configure your cloud or remote storage profiles to browse directories, upload files, and manage data remotely."
        actionLabel: "Add Storage"
        onActionTriggered: PageStack.show(Qt.resolvedUrl("StorageTypePicker.qml"))
    }

    Component {
        id: profileMenu

        AppMenu {
            id: menu

            property var profile

            AppMenuItem {
                text: "Connect"
                iconName: "bolt"
                onTriggered: SessionOpeners.openStorageSession(menu.profile.id)
            }
            AppMenuItem {
                text: "Edit Config"
                iconName: "edit"
                onTriggered: root.edit(menu.profile)
            }
            AppMenuItem {
                text: "Move to Folder"
                iconName: "drive_file_move"
                onTriggered: root.moveProfile(menu.profile)
            }
            AppMenuItem {
                text: "Delete"
                iconName: "delete"
                danger: true
                onTriggered: root.deleteProfile(menu.profile, "Delete Connection",
                    "Are you sure you want to delete \"" + menu.profile.name + "\"? This cannot be undone.")
            }
        }
    }
}
