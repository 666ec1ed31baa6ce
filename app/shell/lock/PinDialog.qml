import QtQuick
import Korvel.Shell
import Korvel.Ui

// A dialog with PIN fields that changes the app lock. It stays open with the reason when that fails.
ConfirmDialog {
    id: root

    property string errorText
    default property alias fields: fieldColumn.data

    function submit() { }
    function choose(value: var) {
        if (value !== true) {
            answer(undefined);
        } else if (!busy) {
            busy = true;
            submit();
        }
    }

    Connections {
        target: SecurityProvider

        function onSettled(errorKey: string, reason: string) {
            root.busy = false;
            if (errorKey === "")
                root.answer(true);
            else
                root.errorText = Tr.text(errorKey, {reason: reason});
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceS

        Column {
            id: fieldColumn

            width: parent.width
            spacing: Theme.spaceS
        }
        AppText {
            width: parent.width
            visible: text !== ""
            text: root.errorText
            color: AppPalette.dangerInk
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
