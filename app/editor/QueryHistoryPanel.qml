import QtQuick
import QtQuick.Layouts
import Korvel.Editor
import Korvel.Store
import Korvel.Ui

// The runs of the past and the saved queries. Answers the text that the user wants in the editor.
ConfirmDialog {
    id: root

    function copy(row: int) {
        entries.copyQuery(row);
        SnackBar.show("Copied");
    }

    title: "Query History"
    maximumWidth: 700
    actions: [{text: "Close", role: "dismiss"}]
    onAboutToShow: QueryHistoryNotifier.loadAll()

    HistoryModel {
        id: entries

        history: QueryHistoryNotifier
        search: searchField.text
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        RowLayout {
            width: parent.width
            spacing: Theme.spaceS

            AppTextField {
                id: searchField

                Layout.fillWidth: true
                focus: true
                placeholderText: "Search queries..."
                trailing: AppIcon { name: "search" }
                Keys.onDownPressed: {
                    if (list.count > 0)
                        list.forceActiveFocus(Qt.TabFocusReason);
                }
            }
            AppIconButton {
                visible: QueryHistoryNotifier.count > 0
                iconName: "delete_sweep"
                color: AppPalette.dangerInk
                toolTip: "Clear All"
                onClicked: clearing.open()
            }
        }

        Item {
            width: parent.width
            height: Math.max(160, Math.min(600, (root.parent ? root.parent.height : 600) - 80) - 230)

            Rectangle {
                width: parent.width
                height: 1
                color: AppPalette.border
            }
            Rectangle {
                anchors.bottom: parent.bottom
                width: parent.width
                height: 1
                color: AppPalette.border
            }

            Column {
                anchors.centerIn: parent
                visible: list.count === 0
                spacing: Theme.spaceS

                AppIcon {
                    anchors.horizontalCenter: parent.horizontalCenter
                    name: "history"
                    size: 48
                    color: AppPalette.secondaryText
                }
                AppText {
                    text: searchField.text !== "" ? "No matching queries" : "No queries executed yet"
                    secondary: true
                }
            }

            AppListView {
                id: list

                anchors { fill: parent; topMargin: 1; bottomMargin: 1 }
                model: entries
                spacing: 1

                Connections {
                    target: entries
                    function onSearchChanged() { list.positionViewAtBeginning(); }
                }

                onActivated: index => root.answer(entries.query(index))
                Keys.onPressed: event => {
                    if (currentIndex < 0 || event.isAutoRepeat)
                        return;
                    if (event.key === Qt.Key_Delete)
                        entries.deleteEntry(currentIndex);
                    else if (event.key === Qt.Key_D && event.modifiers === Qt.ControlModifier)
                        entries.toggleBookmark(currentIndex);
                    else if (event.matches(StandardKey.Copy))
                        root.copy(currentIndex);
                    else
                        return;
                    event.accepted = true;
                }

                delegate: HistoryRow {
                    width: ListView.view.width
                    onLoadWanted: root.answer(entries.query(index))
                    onCopyWanted: root.copy(index)
                    onBookmarkWanted: entries.toggleBookmark(index)
                    onDeleteWanted: entries.deleteEntry(index)
                }
            }
        }

        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            wrapMode: Text.Wrap
            text: "Showing the 50 most recent queries. Saved Queries: "
                + QueryHistoryNotifier.savedQueryCount + ". Bookmarked items are pinned."
            size: Theme.fontCaption
            secondary: true
        }
    }

    ConfirmDialog {
        id: clearing

        title: "Clear All History"
        text: "Are you sure you want to delete all query history? This cannot be undone."
        actions: [
            {text: "Cancel", value: false, role: "dismiss"},
            {text: "Clear All", value: true, role: "destructive"}
        ]
        onAnswered: value => {
            if (value !== true)
                return;
            QueryHistoryNotifier.clearUnbookmarkedHistory();
            searchField.focus = true; // the button hides when nothing is left
        }
    }
}
