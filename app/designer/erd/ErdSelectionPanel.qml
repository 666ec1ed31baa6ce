import QtQuick
import Korvel.Designer
import Korvel.Ui

// The tables of a diagram, to be shown, hidden and found.
PopupGround {
    id: root

    required property ErDiagramState diagram

    signal closeWanted()

    width: 320
    height: Math.min(280, header.height + 1 + list.contentHeight + Theme.spaceS)
    radius: Theme.radiusCard
    Accessible.role: Accessible.Grouping
    Accessible.name: "Table Selection"

    Item {
        id: header

        width: parent.width
        height: 40

        AppText {
            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            text: `Selected: ${root.diagram.shownCount}/${root.diagram.tableCount} `
                + (root.diagram.tableCount === 1 ? "table" : "tables")
            size: Theme.fontSmall
            weight: Font.DemiBold
        }
        Row {
            anchors { right: parent.right; rightMargin: Theme.spaceXs; verticalCenter: parent.verticalCenter }

            AppButton {
                text: "All"
                kind: AppButton.Plain
                dense: true
                onClicked: root.diagram.setAllShown(true)
            }
            AppButton {
                text: "Clear"
                kind: AppButton.Danger
                dense: true
                onClicked: root.diagram.setAllShown(false)
            }
            AppIconButton {
                implicitWidth: 32
                implicitHeight: 32
                iconName: "close"
                iconSize: 18
                toolTip: "Hide"
                onClicked: root.closeWanted()
            }
        }
    }
    Rectangle {
        y: header.height
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    AppListView {
        id: list

        anchors { fill: parent; topMargin: header.height + 1; bottomMargin: Theme.spaceXs; margins: 1 }
        reuseItems: true
        model: root.diagram.tables
        Accessible.name: "Tables"
        Keys.onReturnPressed: root.diagram.find(currentIndex)
        Keys.onEnterPressed: root.diagram.find(currentIndex)
        Keys.onSpacePressed: event => {
            if (!event.isAutoRepeat)
                root.diagram.toggleTable(currentIndex);
        }

        delegate: TableLine { width: ListView.view.width }
    }

    component TableLine: Item {
        id: line

        required property int index
        required property string name
        required property string schema
        required property bool isShown

        readonly property bool isCurrent: ListView.isCurrentItem && list.activeFocus

        height: 28
        Accessible.role: Accessible.CheckBox
        Accessible.name: name
        Accessible.description: schema
        Accessible.checkable: true
        Accessible.checked: isShown
        Accessible.onToggleAction: root.diagram.toggleTable(index)

        Rectangle {
            anchors { fill: parent; leftMargin: Theme.spaceXs; rightMargin: Theme.spaceXs }
            radius: Theme.radiusChip
            color: line.isCurrent ? AppPalette.selectedTint
                : hover.hovered ? AppPalette.hoverTint : "transparent"
        }
        Rectangle {
            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            width: 14
            height: 14
            radius: 4
            color: line.isShown ? AppPalette.accent : "transparent"
            border.width: line.isShown ? 0 : 1
            border.color: AppPalette.faded(AppPalette.secondaryText, 0.7)

            AppIcon {
                anchors.centerIn: parent
                visible: line.isShown
                name: "check"
                size: 12
                color: AppPalette.onAccent
            }
        }
        HintedText {
            anchors { left: parent.left; leftMargin: 34; right: schemaText.left; rightMargin: Theme.spaceS }
            anchors.verticalCenter: parent.verticalCenter
            text: line.name
            size: 11
            mono: true
            Accessible.ignored: true
        }
        AppText {
            id: schemaText

            anchors { right: parent.right; rightMargin: Theme.spaceM; verticalCenter: parent.verticalCenter }
            width: Math.min(implicitWidth, 100)
            text: line.schema
            size: 11
            secondary: true
            Accessible.ignored: true
        }
        HoverHandler { id: hover }
        TapHandler {
            onTapped: {
                list.currentIndex = line.index;
                list.forceActiveFocus(Qt.MouseFocusReason);
                root.diagram.toggleTable(line.index);
            }
        }
    }
}
