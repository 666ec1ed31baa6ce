import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// One column of a table. A removed one stays in sight until it is saved: its data goes with it.
FocusScope {
    id: root

    required property TableDesignerState designer
    required property DatabaseSession session
    required property string database
    required property string schema
    required property int row
    required property var values
    property alias flags: fields.flags
    property alias defaultLabel: fields.defaultLabel
    property alias defaultHint: fields.defaultHint
    property bool movable: false

    readonly property bool isKey: values.isPrimaryKey
    readonly property bool removed: values.isRemoved

    function focusName() { fields.focusName(); }
    function moveBy(rows: int) {
        const to = row + rows;
        if (movable && to >= 0 && to < designer.rowCount())
            designer.moveColumn(row, to);
    }

    implicitHeight: removed ? 48 : fields.height + 2 * Theme.spaceL
    // One button takes the place of the other.
    onRemovedChanged: {
        const [gone, come] = removed ? [remove, back] : [back, remove];
        if (gone.activeFocus)
            come.forceActiveFocus(Qt.TabFocusReason);
    }
    Accessible.role: Accessible.Grouping
    Accessible.name: values.name
    Keys.onPressed: event => {
        if (!movable || !(event.modifiers & Qt.AltModifier)
                || event.key !== Qt.Key_Up && event.key !== Qt.Key_Down)
            return;
        event.accepted = true;
        moveBy(event.key === Qt.Key_Up ? -1 : 1);
    }

    Rectangle {
        anchors.fill: parent
        radius: Theme.radiusCard
        color: AppPalette.surface
        border.color: root.isKey && !root.removed ? AppPalette.faded(AppPalette.amber, 0.5)
            : AppPalette.border
        opacity: root.removed ? 0.6 : 1
    }

    Item {
        id: handle

        visible: root.movable
        x: Theme.spaceS
        width: visible ? 24 : 0
        height: parent.height

        AppIcon {
            anchors.centerIn: parent
            name: "drag_indicator"
            size: 18
        }
        DragHandler {
            id: drag

            target: null
            yAxis.enabled: true
            xAxis.enabled: false
            cursorShape: Qt.ClosedHandCursor
            // Each time the pointer has passed half of a neighbour.
            onTranslationChanged: {
                const step = root.height + Theme.spaceM;
                const rows = Math.round((translation.y - passed) / step);
                if (rows === 0)
                    return;
                const before = root.row;
                root.moveBy(rows);
                if (root.row !== before)
                    passed += rows * step;
            }
            onActiveChanged: passed = 0

            property real passed: 0
        }
        HoverHandler { cursorShape: Qt.OpenHandCursor }
    }

    ColumnFields {
        id: fields

        visible: !root.removed
        x: handle.visible ? handle.x + handle.width + Theme.spaceS : Theme.spaceL
        y: Theme.spaceL
        width: parent.width - x - Theme.spaceL
        focus: true
        designer: root.designer
        session: root.session
        database: root.database
        schema: root.schema
        row: root.row
        values: root.values
        endRoom: remove.width + Theme.spaceXs
    }
    AppText {
        visible: root.removed
        x: Theme.spaceL
        width: back.x - x
        height: parent.height
        verticalAlignment: Text.AlignVCenter
        text: root.values.name
        font.strikeout: true
        secondary: true
    }
    AppButton {
        id: back

        visible: root.removed
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        text: "Keep Column"
        kind: AppButton.Plain
        onClicked: root.designer.restoreColumn(root.row)
    }
    AppIconButton {
        id: remove

        visible: !root.removed
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceM
        y: Theme.spaceL + 20
        iconName: "delete"
        toolTip: "Remove column"
        enabled: root.designer.columnCount > 1
        onClicked: {
            DialogService.dropSecondClick(root); // the next card comes beneath the mouse
            root.designer.removeColumn(root.row);
        }
    }
}
