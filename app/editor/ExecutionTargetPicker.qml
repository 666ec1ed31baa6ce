import QtQuick
import QtQuick.Templates as T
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
    onClicked: choices.open()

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

    // Only the entries in sight are made: some servers have thousands of databases.
    T.Popup {
        id: choices

        property var names: []

        // The database of a row; the first row is the server.
        function databaseAt(index: int): string { return index > 0 ? names[index - 1] : ""; }
        function labelAt(index: int): string {
            return index > 0 ? root.editor.databaseLabel(names[index - 1]) : "Server/DDL (No Database)";
        }
        function choose(index: int) {
            const database = databaseAt(index);
            close();
            root.selected(database);
        }

        y: root.height + Theme.spaceXs
        width: 260
        height: Math.min(list.contentHeight + topPadding + bottomPadding, 400)
        margins: Theme.spaceS
        padding: Theme.spaceXs
        focus: true
        modal: true // a click beside it only closes it
        dim: false
        onAboutToShow: {
            names = root.databases;
            list.currentIndex = root.serverLevel ? 0 : names.indexOf(root.selectedDatabase) + 1;
            list.positionViewAtIndex(list.currentIndex, ListView.Contain);
            pointer.rest();
        }

        FocusReturn { target: choices }

        background: PopupGround { }

        contentItem: AppListView {
            id: list

            model: choices.names.length + 1
            focus: true
            clip: true
            onActivated: index => choices.choose(index)

            PointerMoves { id: pointer }

            delegate: Pressable {
                id: entry

                required property int index
                readonly property bool isChosen: choices.databaseAt(index) === root.selectedDatabase
                readonly property bool isPointedAt: hovered && pointer.isPointing

                width: ListView.view.width
                implicitHeight: Theme.controlHeight + (index === 0 ? 9 : 0)
                bottomPadding: index === 0 ? 9 : 0
                leftPadding: Theme.spaceM
                rightPadding: Theme.spaceM
                focusPolicy: Qt.NoFocus
                onClicked: choices.choose(index)
                onIsPointedAtChanged: if (isPointedAt) list.currentIndex = index
                Accessible.role: Accessible.ListItem
                Accessible.name: label.text

                contentItem: Item {
                    AppIcon {
                        id: icon

                        anchors.verticalCenter: parent.verticalCenter
                        name: entry.isChosen ? "check" : entry.index === 0 ? "dns" : "storage"
                        size: 18
                    }
                    HintedText {
                        id: label

                        anchors { left: icon.right; leftMargin: Theme.spaceM; right: parent.right }
                        anchors.verticalCenter: parent.verticalCenter
                        text: choices.labelAt(entry.index)
                    }
                }
                background: Item {
                    Rectangle {
                        width: parent.width
                        height: Theme.controlHeight
                        radius: Theme.radiusChip
                        color: entry.down ? AppPalette.pressTint
                            : entry.ListView.isCurrentItem ? AppPalette.hoverTint : "transparent"
                    }
                    Rectangle {
                        visible: entry.index === 0
                        y: Theme.controlHeight + 4
                        width: parent.width
                        height: 1
                        color: AppPalette.border
                    }
                }
            }
        }
    }
}
