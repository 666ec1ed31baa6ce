import QtQuick
import QtQuick.Layouts
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// The databases of a session and all that stands in them, with a search over what was loaded.
FocusScope {
    id: root

    required property DatabaseSession session
    readonly property SchemaExplorerState explorer: SchemaExplorers.explorerOf(session)

    focus: true

    function openMenu(row: int, place: Item) {
        const entries = explorer.menuEntries(row);
        if (entries.length === 0)
            return;
        explorer.select(row);
        menu.fill(entries);
        menu.openBelow(place);
    }

    // Without a hit the keyboard stays where the words can be changed.
    function goToHits() {
        if (list.count === 0)
            return;
        list.currentIndex = 0;
        list.forceActiveFocus(Qt.TabFocusReason);
    }

    function searchEverything() {
        explorer.readAll();
        field.focusText(); // the button goes with the first hit
    }

    Keys.onPressed: event => {
        if (event.key !== Qt.Key_F || event.modifiers !== Qt.ControlModifier)
            return;
        field.forceActiveFocus(Qt.ShortcutFocusReason);
        field.selectAll();
        event.accepted = true;
    }

    ColumnLayout {
        anchors.fill: parent
        spacing: 0

        RowLayout {
            Layout.fillWidth: true
            Layout.leftMargin: Theme.spaceL
            Layout.rightMargin: Theme.spaceS
            Layout.topMargin: Theme.spaceXs
            spacing: Theme.spaceS

            AppText {
                text: "Schema"
                weight: Font.DemiBold
            }
            HintedText {
                Layout.fillWidth: true
                horizontalAlignment: Text.AlignRight
                text: root.explorer.summary
                size: Theme.fontCaption
                secondary: true
            }
            AppIconButton {
                enabled: root.explorer.canRefresh
                busy: root.explorer.refreshing
                iconName: "refresh"
                toolTip: busy ? "Refreshing schema..." : "Refresh"
                onClicked: root.explorer.refreshAll()
            }
        }
        AppTextField {
            id: field

            Layout.fillWidth: true
            Layout.leftMargin: Theme.spaceM
            Layout.rightMargin: Theme.spaceM
            Layout.bottomMargin: Theme.spaceS
            iconName: "search"
            placeholderText: "Search tables or columns..."
            text: root.explorer.search
            onEdited: root.explorer.search = text
            onAccepted: {
                if (list.count === 0 && text.trim() !== "" && !root.explorer.searchesAll())
                    root.searchEverything();
                else
                    root.goToHits();
            }
            Keys.onDownPressed: root.goToHits()
            Keys.onEscapePressed: {
                replaceText("");
                root.explorer.search = "";
                list.forceActiveFocus(Qt.TabFocusReason);
            }
            trailing: AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                iconName: "info_outline"
                iconSize: 16
                toolTip: "Only searches loaded schema objects"
                onClicked: searchInformation.open()
            }
        }

        AppListView {
            id: list

            // What the view does to its index while the rows change is not the user's choice.
            property bool following: false

            function follow() {
                following = true;
                currentIndex = root.explorer.currentRow;
                following = false;
            }

            Layout.fillWidth: true
            Layout.fillHeight: true
            focus: true
            reuseItems: true
            model: root.explorer.rows
            Accessible.role: Accessible.Tree
            Accessible.name: "Schema tree"
            onCurrentIndexChanged: if (!following) root.explorer.select(currentIndex)
            onActivated: index => root.explorer.activate(index)
            Component.onCompleted: follow()

            Connections {
                target: root.explorer
                function onRowsChanged() { list.follow(); }
            }

            Keys.onPressed: event => {
                const control = event.modifiers === Qt.ControlModifier;
                const runs = control && (event.key === Qt.Key_Return || event.key === Qt.Key_Enter);
                if (event.isAutoRepeat && (runs || event.key === Qt.Key_F5))
                    return; // else a key that stays down would run one statement after the other
                if (runs)
                    root.explorer.selectAll(currentIndex);
                else if (event.key === Qt.Key_Menu
                        || event.key === Qt.Key_F10 && event.modifiers === Qt.ShiftModifier)
                    root.openMenu(currentIndex, currentItem);
                else if (event.key === Qt.Key_F5)
                    root.explorer.refresh(currentIndex);
                else if (event.key === Qt.Key_Right)
                    root.explorer.stepIn();
                else if (event.key === Qt.Key_Left)
                    root.explorer.stepOut();
                else if (event.text > " " && !(event.modifiers & ~(Qt.ShiftModifier | Qt.KeypadModifier)))
                    root.explorer.typeAhead(event.text);
                else
                    return;
                event.accepted = true;
            }

            delegate: SchemaRow {
                width: ListView.view.width
                onPressed: {
                    list.forceActiveFocus(Qt.MouseFocusReason);
                    root.explorer.activate(index);
                }
                onSelectAllWanted: root.explorer.selectAll(index)
                onMenuWanted: place => root.openMenu(index, place)
            }

        }
    }

    Loader {
        anchors { left: parent.left; right: parent.right; verticalCenter: parent.verticalCenter }
        active: list.count === 0 && root.explorer.search.trim() !== ""
        sourceComponent: Column {
            id: nothing

            property bool searchedAll: root.explorer.searchesAll()

            spacing: Theme.spaceM

            Connections {
                target: root.explorer
                function onRowsChanged() { nothing.searchedAll = root.explorer.searchesAll(); }
            }

            AppText {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                text: nothing.searchedAll ? "No matches" : "No matches in what is open"
                secondary: true
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                visible: !nothing.searchedAll
                text: "Search Everything"
                iconName: "search"
                busy: root.explorer.readingAll
                onClicked: root.searchEverything()
            }
        }
    }

    AppMenu {
        id: menu

        function fill(entries: var) {
            while (count > 0)
                takeItem(0).destroy();
            entries.forEach(entry => {
                if (entry.beginsPart)
                    addItem(line.createObject(contentItem));
                addItem(choice.createObject(contentItem, {entry: entry}));
            });
        }
    }
    Component {
        id: line
        AppMenuSeparator { }
    }
    Component {
        id: choice
        AppMenuItem {
            property schemaMenuEntry entry

            text: entry.text
            iconName: entry.icon
            danger: entry.isDanger
            onTriggered: root.explorer.choose(entry)
        }
    }

    ConfirmDialog {
        id: searchInformation

        title: "Search Information"
        iconName: "info_outline"
        text: "To optimize performance and data usage, search queries only scan databases, schemas, "
            + "tables, and columns that have already been opened or loaded from the server."
        actions: [{text: "Got it", role: "dismiss"}]
    }
}
