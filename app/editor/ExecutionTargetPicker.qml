import QtQuick
import Korvel.Editor
import Korvel.Ui

// Chooses in which database of the connection a tab runs: one of them, or wherever the session
// stands. A session with a single database only shows its name.
Pressable {
    id: root

    required property QueryEditorState editor
    property var databases: []
    property string selectedDatabase
    property bool hasServerLevel: true
    // Without the icon, whose colour the frame has too.
    property bool tight: false

    readonly property bool serverLevel: hasServerLevel && selectedDatabase === ""
    readonly property color tone: serverLevel ? AppPalette.amber : AppPalette.accent
    readonly property string target: serverLevel ? "Server/DDL" : editor.databaseLabel(selectedDatabase)

    signal selected(string database)

    implicitHeight: 32
    implicitWidth: row.implicitWidth + 2 * (tight ? Theme.spaceS : Theme.spaceM)
    enabled: hasServerLevel
    Accessible.name: target
    onClicked: menu.popup(root, 0, height + Theme.spaceXs)

    contentItem: Item {
        Row {
            id: row

            anchors.centerIn: parent
            spacing: 6

            AppIcon {
                anchors.verticalCenter: parent.verticalCenter
                visible: !root.tight
                name: root.serverLevel ? "dns" : "storage"
                size: 16
                color: root.tone
            }
            HintedText {
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(Math.ceil(implicitWidth), 120)
                text: root.target
                size: Theme.fontSmall
                weight: Font.DemiBold
            }
            AppIcon {
                anchors.verticalCenter: parent.verticalCenter
                visible: root.hasServerLevel
                name: "arrow_drop_down"
                size: 16
                color: root.tone
            }
        }
    }

    background: Rectangle {
        radius: Theme.radiusControl
        color: Qt.tint(AppPalette.faded(root.tone, 0.12), root.stateTint)
        border.color: AppPalette.faded(root.tone, 0.3)

        FocusRing { control: root }
    }

    AppMenu {
        id: menu

        AppMenuItem {
            iconName: root.serverLevel ? "check" : "dns"
            text: "Server/DDL (No Database)"
            onTriggered: root.selected("")
        }
        AppMenuSeparator { }
        Instantiator {
            model: root.databases
            delegate: AppMenuItem {
                required property string modelData

                iconName: modelData === root.selectedDatabase ? "check" : "storage"
                text: root.editor.databaseLabel(modelData)
                onTriggered: root.selected(modelData)
            }
            onObjectAdded: (index, item) => menu.insertItem(index + 2, item)
            onObjectRemoved: (index, item) => menu.removeItem(item)
        }
    }
}
