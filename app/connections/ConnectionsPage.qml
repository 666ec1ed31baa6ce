import QtQuick
import Korvel.Connections
import Korvel.Sessions
import Korvel.Store
import Korvel.Ui

// The saved database connections, in their folders.
ProfileListView {
    id: root

    property AppMenu menu

    function showMenu(profile: var, button: Item) {
        if (!menu)
            menu = profileMenu.createObject(root);
        menu.profile = profile;
        menu.openBelow(button);
    }

    function edit(profileId: string) {
        PageStack.show(PageRegistry.file("connection.form"), profileId === "" ? {} : {profileId: profileId});
    }

    title: "Your Databases"
    page: ConnectionsPageState
    busy: ProfileSections.busy[0]
    isSynced: ProfileSections.isSynced
    texts: ({
        countWord: " connection",
        emptyFolder: "This folder is empty. Move connections here to group them.",
        createHint: "e.g. Staging Databases",
        moveTitle: "Move Connection to Folder",
        newFolderHint: "e.g. Production",
        deleteCount: " database connection profiles.",
        deleteInstruction: "Choose how you want to proceed with the connection profiles inside this folder:"
    })

    card: ConnectionCard {
        id: card

        profile: parent.profile
        onClicked: SessionOpeners.openConnectionSession(profile.id)
        onMenuRequested: button => root.showMenu(profile, button)
    }
    skeleton: ConnectionCardSkeleton { }
    emptyState: EmptyStatePanel {
        iconName: "dns"
        title: "No Connections Yet"
        description: "Configure your database profiles to run queries, inspect tables, and browse schemas in a beautiful workspace."
        actionLabel: "Add Connection"
        onActionTriggered: root.edit("")
    }

    Component {
        id: profileMenu

        AppMenu {
            id: menu

            property var profile

            AppMenuItem {
                text: "Edit"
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
                onTriggered: root.deleteProfile(menu.profile, "Delete Connection",
                    "Are you sure you want to delete the connection \"" + menu.profile.name
                        + "\"? Its query tabs and their SQL go with it.")
            }
        }
    }
}
