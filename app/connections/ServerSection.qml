import QtQuick
import QtQuick.Layouts
import Korvel.Connections
import Korvel.Ui

// Where the server is and who logs in.
ColumnLayout {
    id: root

    required property ConnectionFormState form

    spacing: Theme.spaceM

    RowLayout {
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.alignment: Qt.AlignTop
            label: "Host"
            placeholderText: "localhost / db.example.com / 10.0.0.5"
            text: root.form.host
            errorText: root.form.errors.host ?? ""
            onEdited: root.form.host = text
        }
        AppTextField {
            Layout.preferredWidth: 184
            Layout.alignment: Qt.AlignTop
            label: "Port"
            inputMethodHints: Qt.ImhDigitsOnly
            text: root.form.port
            errorText: root.form.errors.port ?? ""
            onEdited: root.form.port = text
        }
    }

    // The Tab key leads past the check box to whom the user is, and only then to it: a password that is
    // typed in the usual order stays hidden.
    GridLayout {
        columns: 2
        columnSpacing: Theme.spaceXl
        rowSpacing: root.spacing

        AppTextField {
            id: database

            Layout.columnSpan: root.form.offersAllDatabases ? 1 : 2
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            visible: !root.form.allDatabases
            label: root.form.databaseLabel
            text: root.form.database
            errorText: root.form.errors.database ?? ""
            onEdited: root.form.database = text
        }
        AppTextField {
            Layout.row: 1
            Layout.column: 0
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Username"
            text: root.form.username
            onEdited: root.form.username = text
        }
        AppTextField {
            Layout.row: 1
            Layout.column: 1
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Password"
            secret: true
            text: root.form.password
            onEdited: root.form.password = text
        }
        AppCheckBox {
            Layout.row: 0
            Layout.column: root.form.allDatabases ? 0 : 1
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            Layout.topMargin: database.visible ? database.labelRoom : 0
            visible: root.form.offersAllDatabases
            text: "Show All Databases / Schemas"
            checked: root.form.allDatabases
            onToggleRequested: checked => root.form.allDatabases = checked
        }
    }

    FormNote {
        Layout.fillWidth: true
        visible: text !== ""
        text: root.form.engineNote
    }
}
