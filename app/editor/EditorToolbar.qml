import QtQuick
import Korvel.Editor
import Korvel.Ui

// What can be done with the active tab, and where it runs. In a narrow window the buttons lose
// their labels: first those of the lesser actions, then the others.
Column {
    id: root

    required property QueryEditorState editor
    property bool busy: false
    property var databases: []
    property bool hasServerLevel: true
    property string databaseName // the only one of a session without a server level
    property string engineName
    property string hostName

    readonly property QueryTab tab: editor.currentTab
    readonly property string chosen: tab ? tab.database : ""
    readonly property bool serverLevel: hasServerLevel && chosen === ""
    readonly property bool manual: !tab?.autoCommit || editor.transactionOpen
    // Only what is marked runs, so each place that tells of the run says so.
    readonly property bool marked: tab?.document.hasMarkedPart ?? false
    readonly property string executeLabel: marked ? "Execute Selection" : "Execute"
    readonly property string explainLabel: marked ? "Explain Selection" : "Explain"

    readonly property real room: width - 2 * Theme.spaceM
    // Measured by their texts: the buttons' own widths follow from the answer.
    readonly property real greaterWidth: widthOf([picker.target, executeLabel, "Auto Commit"]
        .concat(manual ? ["Commit", "Rollback"] : [])) + (hasServerLevel ? 16 + 6 : 0)
    readonly property real linesWidth: 3 * (1 + Theme.spaceS)
    readonly property bool narrow:
        greaterWidth + widthOf(["Clear", explainLabel, "History"]) + linesWidth > room
    readonly property bool tight: greaterWidth + 3 * (32 + Theme.spaceS) > room

    // Of buttons with these labels, each with its icon and the gap behind it.
    function widthOf(labels: var): real {
        return labels.reduce((sum, label) => sum + Math.min(120, metrics.advanceWidth(label))
            + 16 + 6 + 2 * Theme.spaceM + Theme.spaceS, 0);
    }

    FontMetrics {
        id: metrics

        font.family: Theme.uiFont
        font.pixelSize: Theme.fontSmall
        font.weight: Font.DemiBold
    }

    component Separator: Rectangle {
        anchors.verticalCenter: parent.verticalCenter
        visible: !root.narrow
        width: 1
        height: 22
        color: AppPalette.border
    }
    component Action: AppButton {
        dense: true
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
            spacing: root.tight ? Theme.spaceXs : Theme.spaceS

            ExecutionTargetPicker {
                id: picker

                objectName: "databaseTarget"
                editor: root.editor
                tight: root.tight
                databases: root.databases
                hasServerLevel: root.hasServerLevel
                selectedDatabase: root.hasServerLevel ? root.chosen : root.databaseName
                onSelected: database => root.editor.setActiveTabDatabase(database)
            }
            Action {
                objectName: "executeQuery"
                text: root.busy ? "Executing..." : root.executeLabel
                iconName: root.tight ? "" : "play_arrow"
                kind: AppButton.Filled
                busy: root.busy
                ignoresSecondClick: true
                onClicked: root.editor.runActiveTab()
            }
            Action {
                text: "Clear"
                iconName: "clear"
                iconOnly: root.narrow
                enabled: !root.busy
                onClicked: root.editor.clearActiveEditor()
            }
            Separator { }
            AppSwitchRow {
                anchors.verticalCenter: parent.verticalCenter
                dense: true
                title: "Auto Commit"
                checked: root.tab ? root.tab.autoCommit : true
                onToggleRequested: checked => root.editor.setAutoCommit(checked)
            }
            TransactionButtons {
                visible: root.manual
                enabled: root.editor.transactionOpen && !root.busy
                editor: root.editor
                spacing: row.spacing
                iconOnly: root.tight
            }
            Separator { }
            Action {
                text: root.explainLabel
                iconName: "explore"
                iconOnly: root.narrow
                enabled: !root.busy
                onClicked: root.editor.explainActiveTab()
            }
            Action {
                text: "History"
                iconName: "history"
                iconOnly: root.narrow
                onClicked: root.editor.showHistory()
            }
        }
    }

    Rectangle {
        id: strip

        readonly property color tone: root.serverLevel ? AppPalette.amber : AppPalette.accent
        readonly property string target: {
            if (!root.hasServerLevel)
                return root.databaseName;
            if (!root.serverLevel)
                return root.editor.databaseLabel(root.chosen);
            const standing = root.editor.databaseLabel(root.editor.sessionDatabase);
            return standing === "" ? "Server/DDL" : "Server/DDL · " + standing;
        }

        width: parent.width
        height: 26
        color: AppPalette.faded(tone, 0.08)

        Rectangle {
            id: dot

            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            width: 7
            height: 7
            radius: 3.5
            color: strip.tone
        }
        Row {
            id: line

            anchors { left: dot.right; leftMargin: Theme.spaceS }
            anchors { right: mark.visible ? mark.left : parent.right; rightMargin: Theme.spaceM }
            anchors.verticalCenter: parent.verticalCenter

            AppText {
                text: root.marked ? "Executing selection on: " : "Executing on: "
                size: Theme.fontCaption
                secondary: true
            }
            HintedText {
                width: Math.min(Math.ceil(implicitWidth), line.width - x)
                text: strip.target
                size: Theme.fontCaption
                weight: Font.Bold
            }
            HintedText {
                width: line.width - x
                text: [root.engineName, root.hostName].filter(part => part !== "")
                    .map(part => " · " + part).join("")
                size: Theme.fontCaption
                secondary: true
            }
        }
        // All tabs share the session's transaction, whatever their own switch says.
        Row {
            id: mark

            anchors { right: parent.right; rightMargin: Theme.spaceM; verticalCenter: parent.verticalCenter }
            visible: root.editor.transactionOpen || root.editor.results.endingFailure !== ""
            spacing: Theme.spaceXs

            AppIcon {
                anchors.verticalCenter: parent.verticalCenter
                visible: root.editor.transactionOpen
                name: "pending_actions"
                size: 14
                color: AppPalette.amber
            }
            AppText {
                visible: root.editor.transactionOpen
                text: "Transaction open"
                size: Theme.fontCaption
                weight: Font.Bold
            }
            HintedText {
                visible: text !== ""
                width: Math.min(Math.ceil(implicitWidth), strip.width / 2)
                text: root.editor.results.endingFailure
                size: Theme.fontCaption
                weight: Font.Bold
                color: AppPalette.dangerInk
            }
        }
    }
}
