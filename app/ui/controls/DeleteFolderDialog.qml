import QtQuick
import Korvel.Ui

// Deletes a folder, after asking what becomes of the profiles inside. It stays open when that
// fails.
ConfirmDialog {
    id: root

    property var folders // the page's ProfileFolders
    property string folderId
    property string folderName
    property var profileIds: [] // in the folder when the question came up: nothing else goes
    property string countEnding
    property string instruction

    readonly property int profileCount: profileIds.length
    readonly property var emptyActions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Delete", value: "folder", role: "destructive"}
    ]
    readonly property var allActions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Delete Folder Only (Keep Profiles)", value: "folder", role: "plain"},
        {text: "Delete Folder & All Profiles", value: "all", role: "destructive"}
    ]

    function choose(value: var) {
        if (value === "folder")
            failure.text = folders.remove(folderId);
        else if (value === "all")
            failure.text = folders.removeWithProfiles(folderId, profileIds);
        if (value === undefined || failure.text === "")
            answer(undefined);
    }

    title: "Delete Folder"
    closesOnClickBeside: true
    maximumWidth: profileCount > 0 ? 640 : 440
    actions: profileCount > 0 ? allActions : emptyActions

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Row {
            width: parent.width
            spacing: Theme.spaceM

            AppIcon {
                id: warning

                visible: root.profileCount > 0
                name: "warning"
                size: 24
                color: AppPalette.dangerInk
            }
            AppText {
                width: parent.width - (warning.visible ? warning.width + parent.spacing : 0)
                text: root.profileCount > 0
                    ? "The folder \"" + root.folderName + "\" contains " + root.profileCount + root.countEnding
                    : "Are you sure you want to delete the empty folder \"" + root.folderName + "\"?"
                weight: root.profileCount > 0 ? Font.Bold : Font.Normal
                wrapMode: Text.Wrap
            }
        }
        AppText {
            visible: root.profileCount > 0
            width: parent.width
            text: root.instruction
            secondary: true
            wrapMode: Text.Wrap
        }
        AppText {
            id: failure

            visible: text !== ""
            width: parent.width
            color: AppPalette.dangerInk
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
