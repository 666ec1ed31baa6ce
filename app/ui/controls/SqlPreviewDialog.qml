import QtQuick
import Korvel.Ui

// The frame of every form that builds a statement: where it will run, the sections of the form, the
// statement itself, which may be edited, and the button that runs it.
AppPage {
    id: root

    property string subtitle
    property string confirmText
    // What the form has built. A new one replaces the preview; Undo brings a hand edit back.
    property string statement
    property bool showsPreview: true
    property bool canConfirm: true
    // True while the confirmed action runs.
    property bool busy: false
    property bool cancelling: false
    property bool hasChanges: false
    property string cancelText: "Cancel"
    // What the user should know before the next press, and while a run waits.
    property string note
    property string waitingNote
    // A quiet line above the buttons: what a failure would do.
    property string hint
    default property alias sections: column.data
    // Below the form, and not disabled while the action runs.
    property alias details: detailsColumn.data
    // What is in sight of them, in steps: for long lists that make only what can be seen.
    readonly property real sightTop: Math.round((scroll.contentItem.contentY - form.y - column.y) / 150) * 150
    readonly property real sightHeight: scroll.height

    signal confirmed(string text)
    // Escape, the back arrow and "Cancel" while something runs.
    signal cancelWanted()

    // Forms that check their fields first replace this.
    function confirm() {
        if (canConfirm && !busy)
            confirmed(previewText());
    }
    function previewText(): string { return preview.text(); }

    // By Return or its button. A short run is over before the second press of a double one comes.
    function pressConfirm() {
        if (!DoublePresses.isSecond(root))
            confirm();
    }

    // For a rest that is left to do: it is no edit of the user's.
    function showStatement(text: string) {
        shownStatement = text;
        if (preview.text() !== text)
            preview.replaceText(text);
    }

    // The button, which may do more than Escape.
    function pressCancel() { requestClose(); }

    function requestClose() {
        if (busy)
            cancelWanted();
        else
            leave();
    }

    // Only what stands there by the form's own doing may go without a question.
    property string shownStatement
    property bool isEdited: false

    hasUnsavedEntries: hasChanges || isEdited
    onStatementChanged: showStatement(statement)
    // The form cannot hold the focus while it is disabled; and were it on "Cancel", a second press of
    // Return would end what the first has begun.
    onBusyChanged: {
        if (busy)
            bar.forceActiveFocus();
        else
            scroll.forceActiveFocus();
        if (detailsColumn.visible)
            scroll.reveal(detailsColumn);
    }
    Component.onCompleted: {
        showStatement(statement);
        SnackBar.stayAbove(bar);
    }

    SqlDocument {
        id: preview

        onEdited: root.isEdited = text() !== root.shownStatement
    }

    AppScrollView {
        id: scroll

        anchors.fill: parent
        anchors.bottomMargin: bar.height
        focus: true

        FocusScope {
            width: parent.width
            implicitHeight: form.height + 2 * Theme.spaceXl
            focus: true
            // Fields of one line leave the key to the page; the preview keeps it for line breaks.
            Keys.onPressed: event => {
                if (event.key !== Qt.Key_Return && event.key !== Qt.Key_Enter)
                    return;
                if (editor.activeFocus && !(event.modifiers & Qt.ControlModifier))
                    return;
                event.accepted = true;
                if (!event.isAutoRepeat)
                    root.pressConfirm();
            }

            Column {
                id: form

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(700, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceL

                FormNote {
                    width: parent.width
                    text: root.subtitle
                }

                Column {
                    id: column

                    width: parent.width
                    spacing: Theme.spaceM
                    enabled: !root.busy
                }

                Column {
                    id: detailsColumn

                    width: parent.width
                    visible: children.length > 0
                    spacing: Theme.spaceM
                }

                FormNote {
                    visible: root.note !== ""
                    width: parent.width
                    text: root.note
                    iconName: "warning"
                    tone: AppPalette.amber
                }

                Column {
                    visible: root.showsPreview
                    width: parent.width
                    spacing: Theme.spaceS

                    AppText {
                        text: "SQL Preview"
                        weight: Font.Bold
                        Accessible.role: Accessible.Heading
                    }
                    Rectangle {
                        width: parent.width
                        height: 200
                        radius: Theme.radiusControl
                        color: AppPalette.raisedSurface
                        border.color: editor.activeFocus ? AppPalette.accent : AppPalette.border

                        SqlTextEditor {
                            id: editor

                            anchors.fill: parent
                            anchors.margins: 1
                            document: preview
                            readOnly: root.busy
                            heading: "SQL EDITOR" // also while the statement runs
                        }
                    }
                }
            }
        }
    }

    Rectangle {
        id: bar

        anchors.bottom: parent.bottom
        width: parent.width
        height: buttons.height + 2 * Theme.spaceM
            + (waiting.visible ? waiting.height + Theme.spaceS : 0)
            + (hintText.visible ? hintText.height + Theme.spaceS : 0)
        color: AppPalette.background

        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        FormNote {
            id: waiting

            visible: root.busy && root.waitingNote !== ""
            anchors.horizontalCenter: parent.horizontalCenter
            y: Theme.spaceM
            width: form.width
            text: root.waitingNote
            iconName: "warning"
            tone: AppPalette.amber
        }
        AppText {
            id: hintText

            visible: root.hint !== "" && !waiting.visible
            anchors.horizontalCenter: parent.horizontalCenter
            y: Theme.spaceM
            width: form.width
            horizontalAlignment: Text.AlignHCenter
            text: root.hint
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
        Row {
            id: buttons

            anchors.horizontalCenter: parent.horizontalCenter
            anchors.bottom: parent.bottom
            anchors.bottomMargin: Theme.spaceM
            width: form.width
            spacing: Theme.spaceM

            AppButton {
                width: (parent.width - parent.spacing) / 2
                text: root.cancelText
                enabled: !root.cancelling
                onClicked: root.pressCancel()
            }
            AppButton {
                width: (parent.width - parent.spacing) / 2
                text: root.confirmText
                kind: AppButton.Filled
                busy: root.busy
                enabled: root.canConfirm && !root.busy
                onClicked: root.pressConfirm()
            }
        }
    }
}
