import QtQuick
import Korvel.Ui

SqlPreviewDialog {
    id: root

    title: "Create Schema"
    subtitle: "shop · public"
    confirmText: "Create"
    statement: "CREATE SCHEMA \"Sales\" AUTHORIZATION owner;"
    note: "1 of 2 statements is done. The rest is below."
    waitingNote: "This tab has changes that are not committed. The server may be waiting for them."

    DialogSection {
        width: parent.width
        title: "Schema Details"

        AppTextField {
            width: parent.width
            focus: true
            label: "Schema Name"
            text: "Sales"
        }
        AppTextField {
            width: parent.width
            label: "Owner"
            text: "owner"
        }
    }
}
