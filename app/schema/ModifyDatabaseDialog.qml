import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Gives a database another name or owner, where the engine can.
SchemaChangePage {
    id: root

    property string name // of the database
    readonly property bool canChange: FormStatements.canRename(session)
    readonly property string newName: field.text.trim() || name
    readonly property string problem: FormStatements.nameProblem(session, newName)

    title: "Modify Database"
    subtitle: "Editing database \"" + name + "\""
    confirmText: "Save Changes"
    statement: FormStatements.modifyDatabase(session, name, field.text, owner.text)
    successText: isEdited ? "Executed successfully" : "Database updated successfully"
    hasChanges: newName !== name || owner.text.trim() !== ""
    canConfirm: isEdited || canChange && problem === ""

    function confirm() {
        if (!canConfirm || busy)
            return;
        if (isEdited || hasChanges)
            confirmed(previewText());
        else
            finished(undefined);
    }
    function runChange(text: string) {
        if (isEdited || newName === name)
            change.run(text, database);
        else
            change.alterDatabase(text, name, newName);
    }

    DialogSection {
        width: parent.width
        title: "Properties"

        AppTextField {
            id: field

            width: parent.width
            focus: true
            enabled: root.canChange
            label: "Rename to (optional)"
            placeholderText: root.name
            errorText: root.problem
        }
        AppText {
            visible: !root.canChange
            width: parent.width
            text: "Renaming is not supported on " + FormStatements.engine(root.session)
            size: Theme.fontSmall
            color: AppPalette.letterInk(AppPalette.amber)
            wrapMode: Text.Wrap
        }
        AppTextField {
            id: owner

            width: parent.width
            enabled: root.canChange
            label: "Owner (optional)"
            placeholderText: FormStatements.usualOwner(root.session)
        }
        AppText {
            visible: !root.canChange
            width: parent.width
            text: "Owner change not supported on this database type"
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
    }
}
