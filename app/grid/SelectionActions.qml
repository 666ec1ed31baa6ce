import QtQuick
import Korvel.Grid
import Korvel.Ui

// What can be done with the selected rows.
Row {
    id: root

    required property ResultModel model
    required property RowEdits edits
    property bool iconsOnly: false

    signal deleteWanted()

    spacing: Theme.spaceXs

    component Action: AppButton {
        implicitHeight: 26
        dense: true
        iconOnly: root.iconsOnly
    }

    // A button that is disabled hears no mouse, so its frame tells why it is.
    component RowAction: Item {
        property alias text: button.text
        property alias iconName: button.iconName
        property alias kind: button.kind

        signal clicked()

        implicitWidth: button.implicitWidth
        implicitHeight: button.implicitHeight

        Action {
            id: button

            enabled: root.edits.readOnlyReason === "" && !root.edits.writing
            onClicked: parent.clicked()
        }
        HoverHandler { id: hover }
        HoverTip {
            text: root.edits.readOnlyReason
            wanted: hover.hovered
        }
    }

    RowAction {
        iconName: "content_copy"
        text: "Duplicate"
        onClicked: root.edits.duplicateSelected()
    }
    RowAction {
        iconName: "delete"
        text: "Delete"
        kind: AppButton.Danger
        onClicked: root.deleteWanted()
    }
    Action {
        iconName: "clear"
        text: "Deselect"
        onClicked: root.model.clearSelection()
    }
}
