import QtQuick
import QtQuick.Layouts
import Korvel.Connections
import Korvel.Ui

// Which file the database is, or will be.
ColumnLayout {
    id: root

    required property ConnectionFormState form

    spacing: Theme.spaceM

    Row {
        spacing: Theme.spaceS

        ChoiceChip {
            text: "Load Existing DB"
            selected: !root.form.createsFile
            onClicked: root.form.createsFile = false
        }
        ChoiceChip {
            text: "Create New DB"
            selected: root.form.createsFile
            onClicked: root.form.createsFile = true
        }
    }

    FilePathField {
        Layout.fillWidth: true
        visible: !root.form.createsFile
        label: "SQLite File Path"
        placeholderText: "Browse for SQLite database file"
        dialogTitle: "Select SQLite Database"
        supportingText: "Example: C:/data/local.db or /home/me/local.db"
        extensions: ["db", "sqlite", "sqlite3", "db3"]
        path: root.form.filePath
        errorText: root.form.errors.filePath ?? ""
        onPicked: path => root.form.filePath = path
    }

    RowLayout {
        visible: root.form.createsFile
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            label: "Database Folder"
            placeholderText: "Choose directory to save SQLite database"
            readOnly: true
            text: root.form.folder
            errorText: root.form.errors.folder ?? ""
            trailing: AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                iconName: "folder_open"
                toolTip: Tr.text("browse")
                onClicked: ConnectionFormActions.pickSqliteFolder(root.form)
            }
        }
        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            Layout.alignment: Qt.AlignTop
            label: "Database Name"
            placeholderText: "e.g. local.db"
            text: root.form.fileName
            errorText: root.form.errors.fileName ?? ""
            onEdited: root.form.fileName = text
        }
    }

    Rectangle {
        Layout.fillWidth: true
        visible: root.form.createsFile && root.form.filePath !== ""
        implicitHeight: target.height + 2 * Theme.spaceM
        radius: Theme.radiusControl
        color: AppPalette.raisedSurface
        border.color: AppPalette.border

        Column {
            id: target

            x: Theme.spaceM
            y: Theme.spaceM
            width: parent.width - 2 * Theme.spaceM
            spacing: Theme.spaceXs

            AppText {
                text: "Full Target Path:"
                size: Theme.fontSmall
                weight: Font.Bold
            }
            AppText {
                width: parent.width
                text: root.form.filePath
                size: Theme.fontSmall
                mono: true
                wrapMode: Text.WrapAnywhere
            }
        }
    }

    FormNote {
        Layout.fillWidth: true
        visible: ConnectionFormActions.canSync
        text: "Note: While your connection settings are synced across devices via End-to-End Encryption (E2EE), the actual SQLite database file (.db) remains local to this device. You will need to copy or ensure the file exists at this path on other devices to connect."
    }
}
