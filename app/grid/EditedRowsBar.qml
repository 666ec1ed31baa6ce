import QtQuick
import Korvel.Grid
import Korvel.Ui

// Counts the edited rows and lets the user apply them or take them back. It lies over the end of the
// panel, so that no row moves away from under the mouse when it comes.
Rectangle {
    id: root

    required property RowEdits edits

    readonly property bool narrow: width < 420

    signal reverted()

    Component.onCompleted: SnackBar.stayAbove(root)

    height: 40
    visible: edits.count > 0
    color: Qt.tint(AppPalette.surface, AppPalette.faded(AppPalette.amber, 0.2))

    MouseArea { anchors.fill: parent } // else a press beside a button opens the row beneath
    Rectangle {
        width: parent.width
        height: 1
        color: AppPalette.faded(AppPalette.amber, 0.6)
    }
    AppIcon {
        id: icon

        x: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        name: "edit"
        size: 18
    }
    HintedText {
        anchors { left: icon.right; leftMargin: Theme.spaceS; right: buttons.left; rightMargin: Theme.spaceS }
        anchors.verticalCenter: parent.verticalCenter
        text: root.edits.summary
        size: Theme.fontSmall
        weight: Font.DemiBold
    }
    Row {
        id: buttons

        anchors { right: parent.right; rightMargin: Theme.spaceM; verticalCenter: parent.verticalCenter }
        spacing: Theme.spaceS

        AppButton {
            implicitHeight: 28
            dense: true
            iconOnly: root.narrow
            iconName: "undo"
            text: "Revert"
            onClicked: {
                DialogService.dropSecondClick(root); // a cell comes beneath the mouse
                root.edits.revertAll();
                root.reverted();
            }
        }
        AppButton {
            implicitHeight: 28
            dense: true
            kind: AppButton.Filled
            iconName: "play_arrow"
            text: "Apply Changes"
            onClicked: DialogService.show(Qt.resolvedUrl("ApplyChangesDialog.qml"), {edits: root.edits})
        }
    }
}
