import QtQuick
import Korvel.Ui

// Controls that open something over the page.
AppPage {
    id: root

    title: "Popups"

    Column {
        x: Theme.spaceXl
        y: Theme.spaceXl
        width: 300
        spacing: Theme.spaceL

        AppComboBox {
            id: box

            width: parent.width
            label: "Database Type"
            currentValue: 1
            model: [
                {text: "PostgreSQL", value: 1, iconName: "storage"},
                {text: "MySQL", value: 2, iconName: "storage"},
                {text: "Oracle (later)", value: 3, iconName: "storage", enabled: false},
                {text: "Amazon Aurora PostgreSQL with a long name", value: 4, iconName: "storage"}
            ]
        }
    }

    AppButton {
        id: opener

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceXl
        y: Theme.spaceXl
        text: "Menu"
        iconName: "more_vert"
    }

    AppMenu {
        id: menu

        AppMenuItem { text: "Open R&D"; iconName: "open_in_new" }
        AppMenuItem { text: "Move to Folder"; iconName: "drive_file_move" }
        AppMenuItem { text: "Not now"; enabled: false }
        AppMenuSeparator { }
        AppMenuItem { text: "Delete"; iconName: "delete"; danger: true }
    }

    Component.onCompleted: Qt.callLater(() => {
        menu.openBelow(opener);
        box.open();
    })
}
