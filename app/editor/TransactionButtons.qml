import QtQuick
import Korvel.Editor
import Korvel.Ui

// End the session's open transaction, whichever tab has begun it.
Row {
    id: root

    required property QueryEditorState editor
    property bool iconOnly: false

    component Action: AppButton {
        implicitHeight: root.height
        dense: true
        iconOnly: root.iconOnly
    }

    height: 32
    spacing: Theme.spaceS

    Action {
        text: "Commit"
        iconName: "check_circle"
        tone: AppPalette.green
        onClicked: root.editor.commitTransaction()
    }
    Action {
        text: "Rollback"
        iconName: "history_toggle_off"
        tone: AppPalette.orange
        onClicked: root.editor.rollbackTransaction()
    }
}
