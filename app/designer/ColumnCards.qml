import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// The columns of a table, and the button for another one. Only cards near the part in sight are
// made, so that a table of a thousand columns opens at once.
Column {
    id: root

    required property TableDesignerState designer
    required property DatabaseSession session
    required property string database
    required property string schema
    // What is in sight of them, in their own places.
    required property real sightTop
    required property real sightBottom
    required property list<string> flags
    property bool movable: false
    property string defaultLabel: "Default value"
    property string defaultHint: "e.g. 0, 'active', NOW()"

    property int wantedFocus: -1

    spacing: Theme.spaceM

    AppText {
        width: parent.width
        text: root.designer.keyColumnCount < 2 ? "Columns"
            : "Columns  ·  Composite PK (" + root.designer.keyColumnCount + " cols)"
        size: Theme.fontTitle
        weight: Font.Bold
        Accessible.role: Accessible.Heading
    }
    Repeater {
        model: root.designer
        delegate: FocusScope {
            id: place

            required property int index
            required property var model
            property real cardHeight: 132

            // Nothing stands at 0 once it has its place: before that only the first can be near.
            readonly property bool isNear: y > 0 ? y > root.sightTop - 900 && y < root.sightBottom + 600
                : index < 8

            width: root.width
            height: cardHeight

            Loader {
                id: card

                width: parent.width
                focus: true
                // Whoever types in a card keeps it, wherever the page is scrolled to.
                active: place.isNear || place.activeFocus || root.wantedFocus === place.index
                sourceComponent: ColumnCard {
                    designer: root.designer
                    session: root.session
                    database: root.database
                    schema: root.schema
                    row: place.index
                    values: place.model
                    flags: root.flags
                    movable: root.movable
                    defaultLabel: root.defaultLabel
                    defaultHint: root.defaultHint
                    onImplicitHeightChanged: place.cardHeight = implicitHeight
                    Component.onCompleted: {
                        place.cardHeight = implicitHeight;
                        if (root.wantedFocus === place.index)
                            Qt.callLater(takeFocus);
                    }

                    // The wish keeps the card there until it has the focus.
                    function takeFocus() {
                        focusName();
                        root.wantedFocus = -1;
                    }
                }
            }
        }
    }
    AppButton {
        text: "Add Column"
        iconName: "add_circle"
        kind: AppButton.Plain
        onClicked: {
            root.wantedFocus = root.designer.rowCount();
            root.designer.addColumn();
        }
    }
}
