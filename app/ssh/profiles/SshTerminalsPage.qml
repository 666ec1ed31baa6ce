import QtQuick
import Korvel.Ssh
import Korvel.Store
import Korvel.Ui

// The saved SSH clients, in their folders. A card opens its terminal.
ProfileListView {
    id: root

    property AppMenu menu

    function showMenu(profile: var, button: Item) {
        if (!menu)
            menu = profileMenu.createObject(root);
        menu.profile = profile;
        menu.openBelow(button);
    }

    function edit(clientId: string) {
        PageStack.show(Qt.resolvedUrl("SshClientFormPage.qml"), {clientId: clientId});
    }

    title: "Your Terminals"
    page: SshTerminalsPageState
    busy: ProfileSections.busy[1]
    isSynced: ProfileSections.isSynced
    cardHeight: 136
    texts: ({
        countWord: " terminal",
        emptyFolder: "This folder is empty. Move SSH terminals here to group them.",
        createHint: "e.g. Staging Terminals",
        moveTitle: "Move SSH Client to Folder",
        newFolderHint: "e.g. Remote SSH",
        deleteCount: " SSH client profiles.",
        deleteInstruction: "Choose how you want to proceed with the SSH client profiles inside this folder:"
    })

    card: SshClientCard {
        id: card

        profile: parent.profile
        onClicked: SshTerminalsPageState.openTerminal(profile.id)
        onMenuRequested: button => root.showMenu(profile, button)
    }
    skeleton: SshClientCardSkeleton { }
    emptyState: EmptyStatePanel {
        iconName: "terminal"
        title: "No Terminals Yet"
        description: "Configure your SSH server profiles to open remote terminals, execute shell commands, and manage backend systems."
        actionLabel: "Add Terminal"
        onActionTriggered: root.edit("")
    }

    Component {
        id: profileMenu

        AppMenu {
            id: menu

            property var profile

            AppMenuItem {
                text: "Connect"
                iconName: "play_arrow"
                onTriggered: SshTerminalsPageState.openTerminal(menu.profile.id)
            }
            AppMenuItem {
                text: "Edit Profile"
                iconName: "edit"
                onTriggered: root.edit(menu.profile.id)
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
                onTriggered: root.deleteProfile(menu.profile, "Delete SSH Client",
                    "Are you sure you want to delete the SSH client profile \"" + menu.profile.name
                        + "\"?" + menu.profile.warning)
            }
        }
    }
}
