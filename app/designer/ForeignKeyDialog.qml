import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// The column of another table that a column refers to.
ConfirmDialog {
    id: root

    required property DatabaseSession session
    required property string database
    required property string schema
    property var first // {table, column, action}

    function choose(value: var) {
        answer(value === "apply"
            ? {table: choices.table, column: choices.column, action: action.currentValue} : undefined);
    }

    title: "Configure Foreign Key"
    actions: [
        {text: "Cancel", role: "dismiss"},
        {text: "Apply", value: "apply", role: "main", enabled: choices.column !== ""}
    ]

    ForeignKeyChoices {
        id: choices

        session: root.session
        database: root.database
        schema: root.schema
        table: root.first.table
        column: root.first.column
    }

    Column {
        width: parent.width
        spacing: Theme.spaceL

        AppText {
            width: parent.width
            text: "Select the table and column that this column will reference:"
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
        AppSpinner {
            visible: choices.loading && choices.tables.length === 0
            anchors.horizontalCenter: parent.horizontalCenter
        }
        FormNote {
            visible: text !== ""
            width: parent.width
            text: choices.errorText
            iconName: "warning"
            tone: AppPalette.amber
        }
        AppComboBox {
            width: parent.width
            focus: true
            label: "Referenced Table"
            model: choices.tables
            currentValue: choices.table
            onChosen: table => choices.table = table
        }
        AppComboBox {
            width: parent.width
            enabled: choices.columns.length > 0
            label: "Referenced Column"
            model: choices.columns
            currentValue: choices.column
            onChosen: column => choices.column = column
        }
        AppComboBox {
            id: action

            width: parent.width
            label: "ON DELETE Action"
            model: choices.actions
            currentValue: root.first.action
            onChosen: value => currentValue = value
        }
    }
}
