import QtQuick
import QtQuick.Layouts
import Korvel.Editor
import Korvel.Store
import Korvel.Ui

// The runs of the past and the saved queries. Answers the text that the user wants in the editor.
ConfirmDialog {
    id: root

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
            }
            AppIconButton {
                visible: QueryHistoryNotifier.count > 0
                iconName: "delete_sweep"
                color: AppPalette.danger
                toolTip: "Clear All"
                onClicked: clearing.open()
            }
        }

        Item {
            width: parent.width
            height: Math.max(160, (root.parent ? root.parent.height : 600) - 330)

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

                anchors.fill: parent
                model: entries
                spacing: 1
                onActivated: index => root.answer(itemAtIndex(index).query)
                Keys.onDeletePressed: {
                    if (currentItem)
                        QueryHistoryNotifier.deleteEntry(currentItem.entryId);
                }

                delegate: HistoryRow {
                    width: ListView.view.width
                    onLoadWanted: root.answer(query)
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
            if (value === true)
                QueryHistoryNotifier.clearUnbookmarkedHistory();
        }
    }
}
