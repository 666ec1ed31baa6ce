import QtQuick
import Korvel.Ui

// The content of a page that lists saved profiles: its header, the folders with their profiles, and
// the profiles outside of them.
FocusScope {
    id: root

    property string title
    property var profiles: [] // entries with at least id, name and folderId
    property var folders // the page's ProfileFolders
    property bool busy: false
    property real cardHeight: 160
    property Component card // finds its entry in `parent.profile`
    property Component skeleton
    property Component emptyState
    // The words of the page: countWord, emptyFolder, createHint, moveTitle, newFolderHint,
    // deleteCount, deleteInstruction.
    property var texts

    readonly property var allFolders: folders.all
    readonly property bool isEmpty: profiles.length === 0 && allFolders.length === 0

    signal refreshRequested()

    function profilesIn(folderId: string): var {
        return profiles.filter(profile => profile.folderId === folderId);
    }

    function createFolder() {
        DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"),
                           {folders: folders, hint: texts.createHint});
    }

    function renameFolder(folder: var) {
        DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"),
                           {folders: folders, folderId: folder.id, folderName: folder.name});
    }

    function deleteFolder(folder: var) {
        DialogService.show(Qt.resolvedUrl("DeleteFolderDialog.qml"), {
            folders: folders,
            folderId: folder.id,
            folderName: folder.name,
            profileCount: profilesIn(folder.id).length,
            countEnding: texts.deleteCount,
            instruction: texts.deleteInstruction
        });
    }

    function moveProfile(profile: var) {
        DialogService.show(Qt.resolvedUrl("MoveToFolderDialog.qml"), {
            title: texts.moveTitle,
            folders: folders,
            profileId: profile.id,
            folderId: profile.folderId
        }, answer => {
            if (answer === "create")
                DialogService.show(Qt.resolvedUrl("FolderNameDialog.qml"), {
                    folders: folders,
                    profileId: profile.id,
                    hint: texts.newFolderHint
                });
        });
    }

    Shortcut {
        sequence: "F5"
        enabled: root.visible
        onActivated: root.refreshRequested()
    }

    AppScrollView {
        anchors.fill: parent
        focus: true

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl + 52 // the add button covers nothing

            Column {
                id: column

                x: Theme.spaceXl
                width: parent.width - 2 * Theme.spaceXl
                spacing: Theme.spaceL

                SectionHeader {
                    width: parent.width
                    title: root.title
                    trailing: [
                        RefreshActionButton {
                            visible: root.busy
                            busy: root.busy
                        },
                        AppIconButton {
                            iconName: "create_new_folder"
                            iconSize: 22
                            color: AppPalette.accent
                            toolTip: "Create Folder"
                            onClicked: root.createFolder()
                        }
                    ]
                }

                Repeater {
                    model: root.allFolders.length

                    FolderSection {
                        id: section

                        required property int index
                        readonly property var folder: root.allFolders[index] ?? {}
                        readonly property var inside: root.profilesIn(folder.id ?? "")

                        width: column.width
                        name: folder.name ?? ""
                        countText: inside.length + root.texts.countWord + (inside.length === 1 ? "" : "s")
                        expanded: folder.isExpanded ?? false
                        onToggled: root.folders.toggle(folder.id)
                        onRenameRequested: root.renameFolder(folder)
                        onDeleteRequested: root.deleteFolder(folder)

                        Loader {
                            width: parent.width
                            active: section.expanded
                            sourceComponent: section.inside.length > 0 ? cards : nothing
                        }

                        Component {
                            id: cards

                            ProfileCards {
                                spacing: Theme.spaceM
                                profiles: section.inside
                                card: root.card
                                cardHeight: root.cardHeight
                            }
                        }
                        Component {
                            id: nothing

                            AppText {
                                horizontalAlignment: Text.AlignHCenter
                                verticalAlignment: Text.AlignVCenter
                                height: implicitHeight + 2 * Theme.spaceL
                                text: root.texts.emptyFolder
                                size: Theme.fontSmall
                                secondary: true
                                wrapMode: Text.Wrap
                            }
                        }
                    }
                }

                AppText {
                    visible: root.allFolders.length > 0 && loose.profiles.length > 0
                    text: "Uncategorized"
                    weight: Font.Bold
                    Accessible.role: Accessible.Heading
                }
                ProfileCards {
                    id: loose

                    visible: profiles.length > 0
                    width: parent.width
                    profiles: root.profilesIn("")
                    card: root.card
                    cardHeight: root.cardHeight
                }
                Loader {
                    active: root.isEmpty
                    visible: active
                    width: parent.width
                    sourceComponent: root.busy ? skeletons : root.emptyState
                }
                Component {
                    id: skeletons

                    ProfileCards {
                        profiles: [{}, {}, {}, {}, {}, {}]
                        card: root.skeleton
                        cardHeight: root.cardHeight
                    }
                }
            }
        }
    }
}
