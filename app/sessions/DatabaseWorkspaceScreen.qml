import QtQuick
import QtQuick.Layouts
import Korvel.Sessions
import Korvel.Ui

// One open database: the schema beside the editor and its results.
FocusScope {
    id: root

    required property string tabId
    required property DatabaseSession session

    focus: true

    readonly property QueryResultsNotifier results: WorkspaceParts.resultsOf(session)
    readonly property DatabaseNames databases: WorkspaceParts.databasesOf(session)
    readonly property bool working: session.status === DatabaseSession.Connected
        || session.status === DatabaseSession.Disconnected
        // A run that connects by itself leaves the text on the screen.
        || session.status === DatabaseSession.Connecting && results.running
    readonly property bool running: results.runningLong

    property bool everWorked: false
    onWorkingChanged: {
        // The button that connected the session anew is gone, and the keyboard with it.
        if (working && everWorked && activeFocus)
            goOnInText();
        everWorked = everWorked || working;
    }

    property bool showSchema: true
    property bool showEditor: true
    property bool showResults: true
    property real resultsShare: 0.35

    // A run that ends behind another session must not take the focus from there.
    property bool textWaits: false
    onVisibleChanged: if (textWaits) goOnInText()

    function goOnInText() {
        textWaits = !visible;
        if (visible && workArea.item)
            workArea.item.goOn();
    }

    // Rows and buttons have nothing to do while a statement runs, but what is typed goes on.
    function isTyping(): bool {
        return DialogService.isCovered() || workArea.activeFocus && !workArea.item.isInRows;
    }

    function cycleLayout() {
        if (showEditor && showResults) {
            showEditor = false;
        } else if (showResults) {
            showEditor = true;
            showResults = false;
        } else {
            showResults = true;
        }
    }

    readonly property bool connected: session.status === DatabaseSession.Connected

    function showTour() {
        const steps = [
            {
                target: "sessionTabs",
                title: "Active Sessions",
                description: "Quickly switch between active database connections or SSH terminal sessions using this tab bar."
            },
            {
                target: "newSession",
                title: "Add New Session",
                description: "Click this \"+\" button to open a new database or terminal session without closing your current workspace."
            },
            {
                target: "queryTabs",
                title: "Query Tabs",
                description: "Manage multiple query sessions independently. Open or close tabs to edit different SQL scripts simultaneously."
            },
            {
                target: "databaseTarget",
                title: "Database Context",
                description: "Select the target database context for running your queries. Choose \"Server/DDL\" for server-level operations."
            },
            {
                target: "executeQuery",
                title: "Execute SQL Query",
                description: "Click this \"Execute\" button to run the active SQL script in your editor tab."
            },
            {
                target: "schemaToggle",
                title: "Schema Explorer",
                description: "Show or hide the sidebar to browse through tables, columns, views, and relationships in your database."
            },
            {
                target: "layoutToggle",
                title: "Switch Layout Mode",
                description: "Toggle the workspace layout between Editor Standalone, Results Standalone, or Split Screen view."
            }
        ];
        // A file has no other database to choose.
        GuidedTours.showOnce("workspace_tutorial_shown", root,
            steps.filter(step => step.target !== "databaseTarget" || databases.hasServerLevel));
    }
    onConnectedChanged: if (connected) showTour()

    // The session may be connected already: its tab was opened before.
    Component.onCompleted: {
        everWorked = working;
        if (connected)
            showTour();
        if (session.status === DatabaseSession.Disconnected)
            session.reconnect();
    }

    ConnectionInfoDialog {
        id: info

        session: root.session
        onCloseWanted: SessionClosing.closeConnection(root.tabId)
        onReconnectWanted: SessionClosing.reconnect(root.session)
    }

    ColumnLayout {
        anchors.fill: parent
        spacing: 0

        Item {
            Layout.fillWidth: true
            implicitHeight: 48

            AppIconButton {
                id: schemaButton

                objectName: "schemaToggle"
                x: Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                visible: root.working
                enabled: !root.running
                iconName: root.showSchema ? "menu_open" : "menu"
                toolTip: root.showSchema ? "Hide schema" : "Show schema"
                onClicked: root.showSchema = !root.showSchema
            }
            Pressable {
                x: schemaButton.visible ? schemaButton.x + schemaButton.width : Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(Math.ceil(Math.max(name.implicitWidth, target.implicitWidth)) + 2 * padding,
                                actions.x - x - Theme.spaceL)
                padding: Theme.spaceS
                verticalPadding: Theme.spaceXs
                enabled: !root.running
                focusPolicy: Qt.NoFocus // the button with the same end is in reach of the Tab key
                Accessible.name: name.text
                Accessible.description: target.text
                onClicked: info.open()

                contentItem: Column {
                    spacing: 2

                    HintedText {
                        id: name

                        width: parent.width
                        text: root.session.name || "Connection"
                        weight: Font.Bold
                    }
                    HintedText {
                        id: target

                        width: parent.width
                        text: root.session.settingsWait ? "Reconnect to use the changed settings"
                            : [root.session.hostLine, root.session.engineLine].join(" · ")
                        size: Theme.fontCaption
                        secondary: true
                    }
                }
                background: Rectangle {
                    radius: Theme.radiusControl
                    color: parent.stateTint
                }
            }
            Row {
                id: actions

                anchors { right: parent.right; rightMargin: Theme.spaceS; verticalCenter: parent.verticalCenter }
                spacing: Theme.spaceXs

                ConnectionStateLabel {
                    anchors.verticalCenter: parent.verticalCenter
                    rightPadding: Theme.spaceS
                    status: root.session.status
                }
                AppIconButton {
                    visible: !root.running && root.session.status !== DatabaseSession.Connecting
                        && (root.session.status !== DatabaseSession.Connected || root.session.settingsWait)
                    iconName: "refresh"
                    color: AppPalette.accentInk
                    toolTip: "Reconnect"
                    onClicked: SessionClosing.reconnect(root.session)
                }
                AppIconButton {
                    visible: PageRegistry.file("connection.form") != ""
                    enabled: !root.running
                    iconName: "edit"
                    toolTip: "Edit Connection"
                    onClicked: SessionOpeners.editConnection(root.session.profileId)
                }
                AppIconButton {
                    enabled: !root.running
                    iconName: "info_outline"
                    toolTip: "Connection Info"
                    onClicked: info.open()
                }
                AppIconButton {
                    objectName: "layoutToggle"
                    enabled: root.working && !root.running
                    iconName: root.showEditor && root.showResults ? "splitscreen"
                        : root.showResults ? "table_chart" : "code"
                    toolTip: root.showEditor && root.showResults ? "Switch to Results Standalone"
                        : root.showResults ? "Switch to Editor Standalone" : "Switch to Split View"
                    onClicked: root.cycleLayout()
                }
            }
            Rectangle {
                anchors.bottom: parent.bottom
                width: parent.width
                height: 1
                color: AppPalette.border
            }
        }

        Item {
            Layout.fillWidth: true
            Layout.fillHeight: true

            Column {
                anchors.centerIn: parent
                visible: root.session.status === DatabaseSession.Connecting && !root.working
                spacing: Theme.spaceL

                AppSpinner {
                    anchors.horizontalCenter: parent.horizontalCenter
                    size: 36
                }
                AppText {
                    text: "Connecting & loading database schema..."
                    secondary: true
                    weight: Font.Medium
                }
            }

            Loader {
                anchors.fill: parent
                active: root.session.status === DatabaseSession.Error
                focus: active // else keys go on into the text that it hides
                sourceComponent: ConnectionFailurePage {
                    session: root.session
                    onBackWanted: SessionClosing.closeSession(root.tabId)
                }
            }

            // Stays alive while the session connects anew: the text must not leave the screen.
            Loader {
                id: workArea

                anchors.fill: parent
                visible: root.working
                active: root.everWorked
                focus: true
                sourceComponent: WorkspacePanes {
                    session: root.session
                    databases: root.databases
                    showSchema: root.showSchema
                    showEditor: root.showEditor
                    showResults: root.showResults
                    resultsShare: root.resultsShare
                    onResultsShareWanted: share => root.resultsShare = share
                    // A result that is hidden would look like a run that did nothing.
                    onRan: root.showEditor = root.showResults = true
                }
            }
        }
    }

    RunningQueryOverlay {
        anchors.fill: parent
        results: root.results
        onShownChanged: if (shown && !root.isTyping()) forceActiveFocus(Qt.OtherFocusReason)
        onCancelWanted: workArea.item.cancel()
        onFinished: root.goOnInText()
        Keys.onPressed: event => workArea.item?.typeInText(event)
    }
}
