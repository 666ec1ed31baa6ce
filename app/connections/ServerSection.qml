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

    RowLayout {
        spacing: Theme.spaceXl

        AppTextField {
            id: database

            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            visible: !root.form.allDatabases
            label: root.form.databaseLabel
            text: root.form.database
            errorText: root.form.errors.database ?? ""
            onEdited: root.form.database = text
        }
        AppCheckBox {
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

    RowLayout {
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Username"
            text: root.form.username
            onEdited: root.form.username = text
        }
        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Password"
            secret: true
            text: root.form.password
            onEdited: root.form.password = text
        }
    }

    FormNote {
        Layout.fillWidth: true
        visible: text !== ""
        text: root.form.engineNote
    }
}
