import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Asks for the name of what is about to be taken away, and takes it away. It stays open when that
// fails, and can end the statement on the server.
ConfirmDialog {
    id: root

    required property DatabaseSession session
    property string database // where the statement runs; without one, what is dropped
    property string statement
    property string confirmText
    property string busyText
    property string confirmationName
    property var acceptedNames: []
    property var chips: []

    readonly property bool nameMatches: FormStatements.isOneOf(field.text, acceptedNames)
    // The link was lost: what became of the statement is open, and it must not run again.
    property bool mustClose: false

    function run() {
        if (!nameMatches || change.running || mustClose)
            return;
        failure.text = "";
        // On "Cancel" a second press of Return would end what the first has begun.
        rest.forceActiveFocus(Qt.OtherFocusReason);
        if (statement === "")
            change.dropDatabase(database);
        else
            change.run(statement, database);
    }

    function choose(value: var) {
        if (value === true)
            run();
        else if (change.running)
            change.cancel();
        else
            answer(undefined);
    }

    busy: change.running
    maximumWidth: 450
    actions: [
        {text: mustClose ? "Close" : "Cancel", role: "dismiss", enabled: !change.cancelling},
        {
            text: change.running ? busyText : confirmText,
            value: true,
            role: "destructive",
            enabled: nameMatches && !mustClose,
            busy: change.running
        }
    ]
    onCancelWanted: change.cancel()

    SchemaChange {
        id: change

        session: root.session
        onSucceeded: root.answer(change.result)
        onFailed: (errorText, isOpen) => {
            failure.text = errorText;
            root.mustClose = isOpen;
        }
        property bool wasCancelled: false
        onChanged: {
            wasCancelled = wasCancelled || cancelling;
            if (running || root.mustClose)
                return;
            // Else the next Return would begin it anew.
            if (wasCancelled) {
                wasCancelled = false;
                field.replaceText("");
                failure.text = "Cancelled. Nothing was changed.";
            }
            field.forceActiveFocus(Qt.OtherFocusReason);
        }
    }

    Column {
        id: rest

        width: parent.width
        spacing: Theme.spaceM

        Flow {
            width: parent.width
            spacing: Theme.spaceS

            Repeater {
                model: root.chips

                DetailChip {
                    required property var modelData

                    iconName: modelData.icon
                    label: modelData.label
                    value: modelData.value
                }
            }
        }
        Flow {
            width: parent.width
            topPadding: Theme.spaceS

            AppText { text: "To confirm, type " }
            Pressable {
                id: nameButton

                enabled: !change.running && !root.mustClose
                Accessible.name: "Copy \"" + root.confirmationName + "\""
                onClicked: {
                    field.replaceText(root.confirmationName);
                    field.copyAll();
                    field.forceActiveFocus(Qt.OtherFocusReason);
                    SnackBar.show("Copied: " + root.confirmationName);
                }

                contentItem: AppText {
                    text: "\"" + root.confirmationName + "\""
                    weight: Font.Bold
                    font.underline: true
                    elide: Text.ElideMiddle
                    width: Math.min(implicitWidth, root.availableWidth)
                }
                background: FocusRing { control: nameButton }
            }
            AppText { text: " below:" }
        }
        AppTextField {
            id: field

            width: parent.width
            focus: true
            enabled: !change.running && !root.mustClose
            placeholderText: root.confirmationName
            placeholderOpacity: 0.5 // else it looks typed already; the name can be read above
            // The dialog's own Return never presses what destroys; typing the name is the assent.
            onAccepted: root.run()
        }
        FormNote {
            visible: change.running && change.waitingNote !== ""
            width: parent.width
            text: change.waitingNote
            iconName: "warning"
            tone: AppPalette.amber
        }
        AppText {
            id: failure

            visible: text !== ""
            width: parent.width
            color: AppPalette.dangerInk
            size: Theme.fontSmall
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
