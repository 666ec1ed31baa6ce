import QtQuick
import Korvel.Editor
import Korvel.Ui

// What can be done with the active tab, and where it runs.
Column {
    id: root

    required property QueryEditorState editor
    property var databases: []
    property bool hasServerLevel: true
    property string databaseName // the only one of a session without a server level
    property string engineName
    property string hostName

    readonly property QueryTab tab: editor.currentTab
    readonly property bool busy: editor.results.running
    readonly property string chosen: tab ? tab.database : ""
    readonly property bool serverLevel: hasServerLevel && chosen === ""

    component Separator: Rectangle {
        anchors.verticalCenter: parent.verticalCenter
        width: 1
        height: 22
        color: AppPalette.border
    }
    component Action: AppButton {
        implicitHeight: 34
    }

    Flickable {
        width: parent.width
        height: row.height + 2 * Theme.spaceS
        contentWidth: row.width + 2 * Theme.spaceM
        flickableDirection: Flickable.HorizontalFlick
        boundsBehavior: Flickable.StopAtBounds
        clip: true

        Row {
            id: row

            x: Theme.spaceM
            y: Theme.spaceS
            spacing: Theme.spaceS

            ExecutionTargetPicker {
                databases: root.databases
                hasServerLevel: root.hasServerLevel
                selectedDatabase: root.hasServerLevel ? root.chosen : root.databaseName
                onSelected: database => root.editor.setActiveTabDatabase(database)
            }
            Separator { }
            Action {
                text: root.busy ? "Executing..." : "Execute"
                iconName: "play_arrow"
                kind: AppButton.Filled
                busy: root.busy
                onClicked: root.editor.runActiveTab()
            }
            Action {
                text: "Clear"
                iconName: "clear"
                enabled: !root.busy
                onClicked: root.editor.clearActiveEditor()
            }
            Separator { }
            AppSwitchRow {
                anchors.verticalCenter: parent.verticalCenter
                width: 150
                title: "Auto Commit"
                checked: root.tab ? root.tab.autoCommit : true
                onToggleRequested: checked => root.editor.setAutoCommit(checked)
            }
            Action {
                visible: !root.tab?.autoCommit || root.editor.transactionOpen
                enabled: root.editor.transactionOpen && !root.busy
                text: "Commit"
                iconName: "check_circle"
                onClicked: root.editor.commitTransaction()
            }
            Action {
                visible: !root.tab?.autoCommit || root.editor.transactionOpen
                enabled: root.editor.transactionOpen && !root.busy
                text: "Rollback"
                iconName: "history_toggle_off"
                onClicked: root.editor.rollbackTransaction()
            }
            Separator { }
            Action {
                text: "Explain"
                iconName: "explore"
                enabled: !root.busy
                onClicked: root.editor.explainActiveTab()
            }
            Action {
                text: "History"
                iconName: "history"
                onClicked: root.editor.showHistory()
            }
        }
    }

    Rectangle {
        id: strip

        readonly property color tone: root.serverLevel ? "#FFC107" : AppPalette.accent
        readonly property string target: {
            if (!root.hasServerLevel)
                return root.databaseName;
            if (!root.serverLevel)
                return root.chosen;
            const standing = root.editor.sessionDatabase;
            return standing === "" ? "Server/DDL" : "Server/DDL · " + standing;
        }

        width: parent.width
        height: 26
        color: AppPalette.faded(tone, 0.08)

        Row {
            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            spacing: Theme.spaceS

            Rectangle {
                anchors.verticalCenter: parent.verticalCenter
                width: 7
                height: 7
                radius: 3.5
                color: strip.tone
            }
            Row {
                AppText {
                    text: "Executing on: "
                    size: Theme.fontCaption
                    secondary: true
                }
                AppText {
                    text: strip.target
                    size: Theme.fontCaption
                    weight: Font.Bold
                }
                AppText {
                    text: [root.engineName, root.hostName].filter(part => part !== "")
                        .map(part => " · " + part).join("")
                    size: Theme.fontCaption
                    secondary: true
                }
            }
        }
    }
}
