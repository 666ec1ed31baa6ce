import QtQuick
import Korvel.Ui

// Asks for the name of a folder: of a new one, of a new one for a profile, or the new name of an
// old one. It stays open while the name cannot be stored.
ConfirmDialog {
    id: root

    property var folders // the page's ProfileFolders
    property string folderId // to be renamed
    property string folderName
    property string profileId // to be moved into the new folder
    property string hint

    function store(name: string): string {
        if (folderId !== "")
            return folders.rename(folderId, name);
        return profileId !== "" ? folders.addWith(name, profileId) : folders.add(name);
    }

    function choose(value: var) {
        const name = field.text.trim();
        if (value === true && name !== "" && name !== folderName)
            field.errorText = store(name);
        if (value !== true || field.errorText === "")
            answer(undefined);
    }

    closesOnClickBeside: field.text === folderName
    title: folderId !== "" ? "Rename Folder" : profileId !== "" ? "Create Folder & Move" : "Create Folder"
    actions: [
        {text: "Cancel", role: "dismiss"},
        {
            text: folderId !== "" ? "Save" : profileId !== "" ? "Create & Move" : "Create",
            value: true,
            role: "main"
        }
    ]

    AppTextField {
        id: field

        width: parent.width
        focus: true
        label: root.profileId !== "" ? "New Folder Name" : "Folder Name"
        placeholderText: root.hint
        text: root.folderName
        onEdited: errorText = ""
    }
}
