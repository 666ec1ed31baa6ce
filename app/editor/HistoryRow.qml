import QtQuick
import Korvel.Editor
import Korvel.Store
import Korvel.Ui

// One run of the past with what can be done with it.
Rectangle {
    id: root

    required property int index
    required property var entryId
    required property string query
    required property bool succeeded
    required property string errorMessage
    required property string summary
    required property bool bookmarked

    signal loadWanted()

    implicitHeight: texts.height + 2 * Theme.spaceS
    radius: Theme.radiusControl
    color: ListView.isCurrentItem && ListView.view.activeFocus ? AppPalette.selectedTint
        : hover.hovered ? AppPalette.hoverTint : "transparent"
    Accessible.role: Accessible.ListItem
    Accessible.name: query

    HoverHandler { id: hover }

    TextEdit {
        id: clipboard

        visible: false
        text: root.query
        textFormat: TextEdit.PlainText
    }

    Column {
        id: texts

        x: Theme.spaceM
        y: Theme.spaceS
        width: buttons.x - x - Theme.spaceS
        spacing: Theme.spaceXs

        AppText {
            width: parent.width
            text: root.query
            mono: true
            size: Theme.fontSmall
            maximumLineCount: 4
            wrapMode: Text.WrapAnywhere
        }
        AppText {
            visible: !root.succeeded && text !== ""
            width: parent.width
            text: root.errorMessage
            size: Theme.fontCaption
            color: AppPalette.danger
            maximumLineCount: 2
            wrapMode: Text.Wrap
        }
        Row {
            spacing: Theme.spaceXs

            AppIcon {
                name: root.succeeded ? "check_circle" : "error"
                size: 14
                color: root.succeeded ? AppPalette.accent : AppPalette.danger
            }
            AppText {
                text: root.summary
                size: Theme.fontCaption
                secondary: true
            }
        }
    }

    Row {
        id: buttons

        anchors { right: parent.right; rightMargin: Theme.spaceM; verticalCenter: parent.verticalCenter }

        AppIconButton {
            iconName: root.bookmarked ? "bookmark" : "bookmark_border"
            color: root.bookmarked ? "#FFC107" : AppPalette.secondaryText
            toolTip: root.bookmarked ? "Remove Bookmark" : "Add Bookmark"
            onClicked: QueryHistoryNotifier.setBookmarked(root.entryId, !root.bookmarked)
        }
        AppIconButton {
            iconName: "content_copy"
            toolTip: "Copy"
            onClicked: {
                clipboard.selectAll();
                clipboard.copy();
                SnackBar.show("Copied");
            }
        }
        AppIconButton {
            iconName: "input"
            color: AppPalette.accent
            toolTip: "Load to Editor"
            onClicked: root.loadWanted()
        }
        AppIconButton {
            iconName: "delete_outline"
            toolTip: "Delete"
            onClicked: QueryHistoryNotifier.deleteEntry(root.entryId)
        }
    }
}
