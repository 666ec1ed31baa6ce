import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// Shapes the first look into a table or view: how many rows, and of which columns.
SqlPreviewDialog {
    id: root

    required property DatabaseSession session
    required property SchemaExplorerState explorer
    property string database
    property string schema
    property string table
    property bool distinct: false
    property bool onlyId: false

    title: "SELECT *"
    confirmText: "Run Query"
    statement: source.select(limit.text, distinct, onlyId ? "id" : "")
    // The page goes first: the run shows its result in the workspace beneath it.
    onConfirmed: text => {
        const explorer = root.explorer;
        const database = root.database;
        finished(undefined);
        explorer.runInEditor(text, database);
    }

    TableStatements {
        id: source

        session: root.session
        database: root.database
        schema: root.schema
        table: root.table
    }

    DialogSection {
        width: parent.width
        title: "Query Options"

        AppTextField {
            id: limit

            width: parent.width
            focus: true
            label: "Row limit"
            text: "100"
            Component.onCompleted: selectAll() // to be replaced by typing
            inputMethodHints: Qt.ImhDigitsOnly
            validator: RegularExpressionValidator { regularExpression: /[0-9]{0,18}/ }
        }
        AppCheckBox {
            text: "DISTINCT"
            checked: root.distinct
            onToggleRequested: checked => root.distinct = checked
        }
        AppText {
            text: "Columns"
            secondary: true
        }
        Row {
            spacing: Theme.spaceS

            ColumnChip {
                text: "*"
                chosen: !root.onlyId
                onClicked: root.onlyId = false
            }
            ColumnChip {
                visible: source.loaded && source.hasColumn("id")
                text: "id"
                chosen: root.onlyId
                onClicked: root.onlyId = !root.onlyId
            }
        }
    }

    component ColumnChip: Pressable {
        id: chip

        property string text
        property bool chosen

        implicitHeight: 32
        leftPadding: Theme.spaceM
        rightPadding: Theme.spaceM
        Accessible.name: text === "*" ? "All columns" : text
        Accessible.role: Accessible.RadioButton
        Accessible.checkable: true
        Accessible.checked: chosen

        contentItem: AppText {
            text: chip.text
            verticalAlignment: Text.AlignVCenter
            color: chip.chosen ? AppPalette.accentInk : AppPalette.primaryText
            weight: chip.chosen ? Font.DemiBold : Font.Normal
        }
        background: Rectangle {
            radius: Theme.radiusChip
            color: Qt.tint(chip.chosen ? AppPalette.selectedTint : AppPalette.raisedSurface, chip.stateTint)
            border.color: chip.chosen ? AppPalette.accent : AppPalette.border

            FocusRing { control: chip }
        }
    }
}
