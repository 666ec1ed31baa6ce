import QtQuick
import Korvel.Ui

// Asks before a saved profile is deleted, and stays open when that fails.
ConfirmDialog {
    id: root

    property var owner // its remove(id) answers why it failed
    property string profileId

    function choose(value: var) {
        if (value === true)
            failure.text = owner.remove(profileId);
        if (value !== true || failure.text === "")
            answer(undefined);
    }

    actions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Delete", value: true, role: "destructive"}
    ]

    Column {
        width: parent.width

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
