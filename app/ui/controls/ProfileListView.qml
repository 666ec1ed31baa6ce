import QtQuick
import Korvel.Ui

// A page that lists saved profiles in folders: its header, and the cards of the profiles.
FocusScope {
    id: root

    property var page // the page's ProfileListPageState
    property string title
    property list<Item> headerButtons // stand before "Create Folder"
    property bool busy: false
    property bool isSynced: false // a refresh also brings what other devices have
    property real cardHeight: 160
    property Component card // finds its entry in `parent.profile`
    property Component skeleton
    property Component emptyState
    // The words of the page: countWord, emptyFolder, createHint, moveTitle, newFolderHint,
    // deleteCount, deleteInstruction.
    property var texts

    property string refreshTip: Tr.text("refresh")
    readonly property bool isBusy: busy || page.isRefreshing

    function renameFolder(folder: var) {
        DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"),
                           {folders: page.folders, folderId: folder.id, folderName: folder.name});
    }

    function deleteFolder(folder: var) {
        DialogService.show(Qt.resolvedUrl("DeleteFolderDialog.qml"), {
            folders: page.folders,
            folderId: folder.id,
            folderName: folder.name,
            profileIds: page.lines.profilesIn(folder.id),
            countEnding: texts.deleteCount,
            instruction: texts.deleteInstruction
        });
    }

    function moveProfile(profile: var) {
        DialogService.show(Qt.resolvedUrl("MoveToFolderDialog.qml"), {
            title: texts.moveTitle,
            folders: page.folders,
            profileId: profile.id,
            folderId: profile.folderId
        }, answer => {
            if (answer === "create")
                DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"), {
                    folders: page.folders,
                    profileId: profile.id,
                    hint: texts.newFolderHint
                });
        });
    }

    function deleteProfile(profile: var, title: string, question: string) {
        DialogService.show(Qt.resolvedUrl("DeleteProfileDialog.qml"),
                           {owner: page, profileId: profile.id, title: title, text: question});
    }

    Shortcut {
        sequence: "F5"
        enabled: root.visible
        onActivated: root.page.refresh()
    }

    SectionHeader {
        id: header

        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        title: root.title
        trailing: [
            RefreshActionButton {
                objectName: "refreshProfiles"
                visible: root.isBusy || root.isSynced
                busy: root.isBusy
                toolTip: root.refreshTip
                onClicked: root.page.refresh()
            },
            Row { children: root.headerButtons },
            AppIconButton {
                objectName: "createFolder"
                iconName: "create_new_folder"
                iconSize: 22
                color: AppPalette.accentInk
                toolTip: "Create Folder"
                onClicked: DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"),
                                              {folders: root.page.folders, hint: root.texts.createHint})
            }
        ]
    }

    CardListView {
        id: list

        anchors.fill: parent
        anchors.topMargin: header.height + Theme.spaceL
        lines: root.page.lines
        card: root.card
        cardHeight: root.cardHeight
        countWord: root.texts.countWord
        emptyFolderText: root.texts.emptyFolder
        onFolderToggled: folder => root.page.folders.toggle(folder.id)
        onFolderRenameRequested: folder => root.renameFolder(folder)
        onFolderDeleteRequested: folder => root.deleteFolder(folder)
    }

    Loader {
        x: Theme.spaceXl
        y: list.y
        width: parent.width - 2 * Theme.spaceXl
        active: list.count === 0
        sourceComponent: root.isBusy ? skeletons : root.emptyState
    }
    Component {
        id: skeletons

        CardSkeletons {
            skeleton: root.skeleton
            cardHeight: root.cardHeight
        }
    }
}
