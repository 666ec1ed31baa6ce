import QtQuick
import Korvel.Editor
import Korvel.Ui

// One run of the past with what can be done with it. Its buttons are in reach of the Tab key while
// it is the current row.
Rectangle {
    id: root

    required property int index
    required property string beginning
    required property bool succeeded
    required property string errorMessage
    required property string summary
    required property bool bookmarked

    readonly property bool isCurrent: ListView.isCurrentItem

    signal loadWanted()
    signal copyWanted()
    signal bookmarkWanted()
    signal deleteWanted()

    implicitHeight: Math.max(texts.height, buttons.height) + 2 * Theme.spaceS
    radius: Theme.radiusControl
    color: isCurrent && ListView.view.activeFocus ? AppPalette.selectedTint
        : hover.hovered ? AppPalette.hoverTint : "transparent"
    Accessible.role: Accessible.ListItem
    Accessible.name: beginning
    Accessible.description: summary

    // Keys act on the current row: it must be the one that was clicked.
    function makeCurrent() {
        ListView.view.currentIndex = index;
    }

    component RowButton: AppIconButton {
        focusPolicy: root.isCurrent || activeFocus ? Qt.TabFocus : Qt.NoFocus
        onClicked: root.makeCurrent()
    }

    HoverHandler { id: hover }
    TapHandler {
        onTapped: {
            root.makeCurrent();
            root.forceActiveFocus(Qt.MouseFocusReason);
        }
    }

    Rectangle { // in the gap to the next row
        y: parent.height
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    Column {
        id: texts

        x: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        width: buttons.x - x - Theme.spaceS
        spacing: Theme.spaceXs

        AppText {
            width: parent.width
            text: root.beginning
            mono: true
            size: Theme.fontSmall
            maximumLineCount: 4
            wrapMode: Text.Wrap
        }
        AppText {
            visible: !root.succeeded && text !== ""
            width: parent.width
            text: root.errorMessage
            size: Theme.fontCaption
            color: AppPalette.dangerInk
            maximumLineCount: 2
            wrapMode: Text.Wrap
        }
        Row {
            spacing: Theme.spaceXs

            AppIcon {
                name: root.succeeded ? "check_circle" : "error"
                size: 14
                color: root.succeeded ? AppPalette.green : AppPalette.dangerInk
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

        RowButton {
            iconName: root.bookmarked ? "bookmark" : "bookmark_border"
            color: root.bookmarked ? AppPalette.amber : AppPalette.secondaryText
            toolTip: root.bookmarked ? "Remove Bookmark" : "Add Bookmark"
            onClicked: root.bookmarkWanted()
        }
        RowButton {
            iconName: "content_copy"
            toolTip: "Copy"
            onClicked: root.copyWanted()
        }
        RowButton {
            iconName: "input"
            color: AppPalette.accentInk
            toolTip: "Load to Editor"
            onClicked: root.loadWanted()
        }
        RowButton {
            iconName: "delete_outline"
            toolTip: "Delete"
            onClicked: root.deleteWanted()
        }
    }
}
