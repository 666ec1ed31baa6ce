import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// One choice of several. Keys on the closed box open the list and choose nothing, since each
// choice may change the whole form around it.
FieldFrame {
    id: root

    // A list of {text, value, iconName?, badge?, enabled?}; badge is the typeKey of an EngineBadge.
    property var model: []
    property var currentValue
    property string placeholderText

    readonly property var currentEntry: model.find(entry => entry.value === currentValue)
    readonly property alias opened: popup.opened

    signal chosen(var value)

    function open() {
        if (enabled && model.length > 0)
            popup.open();
    }

    component EntryPicture: Item {
        id: picture

        property var entry

        visible: Boolean(entry?.iconName || entry?.badge)
        width: 18
        height: 18

        AppIcon {
            visible: name !== ""
            name: picture.entry?.iconName ?? ""
            size: 18
        }
        Loader {
            active: Boolean(picture.entry?.badge)
            sourceComponent: EngineBadge { iconSize: 18; typeKey: picture.entry.badge }
        }
    }

    spokenName: label || placeholderText
    implicitWidth: 220
    input: button

    Pressable {
        id: button

        anchors.fill: parent
        focus: true
        leftPadding: Theme.spaceM
        rightPadding: Theme.spaceS
        onClicked: root.open()

        Accessible.role: Accessible.ComboBox
        Accessible.name: root.spokenName
        Accessible.description: shown.text

        Keys.onPressed: event => {
            const opening = event.key === Qt.Key_Down || event.key === Qt.Key_Up
                || event.key === Qt.Key_F4;
            const typing = event.text > " " && !(event.modifiers & (Qt.ControlModifier
                | Qt.AltModifier | Qt.MetaModifier));
            if (event.accepted || !opening && !typing)
                return;
            event.accepted = true;
            root.open();
            if (typing)
                list.find(event.text);
        }

        contentItem: Item {
            EntryPicture {
                id: icon

                anchors.verticalCenter: parent.verticalCenter
                entry: root.currentEntry
            }
            AppText {
                id: shown

                anchors.fill: parent
                anchors.leftMargin: icon.visible ? icon.width + Theme.spaceS : 0
                anchors.rightMargin: arrow.width + Theme.spaceXs
                verticalAlignment: Text.AlignVCenter
                text: root.currentEntry?.text ?? root.placeholderText
                secondary: root.currentEntry === undefined
            }
            AppIcon {
                id: arrow

                anchors.right: parent.right
                anchors.verticalCenter: parent.verticalCenter
                name: "arrow_drop_down"
            }
        }
    }

    T.Popup {
        id: popup

        parent: button
        y: parent.height + Theme.spaceXs
        width: Math.max(parent.width, list.widest + leftPadding + rightPadding)
        implicitHeight: list.contentHeight + topPadding + bottomPadding
        height: Math.min(implicitHeight, 340)
        margins: Theme.spaceS
        padding: Theme.spaceXs
        focus: true
        modal: true // a click beside it only closes it
        dim: false
        onAboutToShow: {
            pointer.rest();
            list.isSteered = false;
            list.typed = "";
            list.measure();
            list.currentIndex = root.model.findIndex(entry => entry.value === root.currentValue);
            if (list.currentIndex < 0)
                list.step(1);
            list.positionViewAtIndex(list.currentIndex, ListView.Contain);
        }

        FocusReturn { target: popup }

        background: PopupGround { }

        contentItem: ListView {
            id: list

            property string typed
            property bool isSteered: false // by keys
            property real widest: 0

            function measure() {
                widest = 0;
                for (const entry of root.model) {
                    const icon = entry.iconName || entry.badge ? 18 + Theme.spaceS : 0;
                    const width = metrics.advanceWidth(entry.text) + icon + 2 * Theme.spaceM;
                    widest = Math.max(widest, Math.ceil(width) + Theme.spaceS);
                }
            }

            function isEnabled(index: int): bool {
                return root.model[index]?.enabled ?? true;
            }

            function step(rows: int) {
                let index = currentIndex;
                do
                    index += rows;
                while (index >= 0 && index < count && !isEnabled(index));
                if (index >= 0 && index < count)
                    currentIndex = index;
            }

            // Letters typed in a row look for the entry that begins with them.
            function find(letters: string) {
                typed = pause.running ? typed + letters : letters;
                pause.restart();
                isSteered = true;
                const index = root.model.findIndex((entry, place) => isEnabled(place)
                    && entry.text.toLowerCase().startsWith(typed.toLowerCase()));
                if (index >= 0)
                    currentIndex = index;
            }

            function choose(index: int) {
                if (index < 0 || index >= count || !isEnabled(index))
                    return;
                const value = root.model[index].value;
                popup.close();
                root.chosen(value);
            }

            // Somebody who fills in a form goes on from the entry that the keys have found.
            function leave(forward: bool) {
                if (isSteered)
                    choose(currentIndex);
                popup.close();
                button.nextItemInFocusChain(forward).forceActiveFocus(
                    forward ? Qt.TabFocusReason : Qt.BacktabFocusReason);
            }

            model: root.model.length
            focus: true
            clip: true
            keyNavigationEnabled: false
            boundsBehavior: Flickable.StopAtBounds
            highlightMoveDuration: 0
            Accessible.role: Accessible.List

            Keys.onPressed: event => {
                event.accepted = true;
                pointer.rest();
                isSteered = isSteered || [Qt.Key_Down, Qt.Key_Up, Qt.Key_Home, Qt.Key_End].includes(event.key);
                switch (event.key) {
                case Qt.Key_Down: step(1); break;
                case Qt.Key_Up: step(-1); break;
                case Qt.Key_Home: currentIndex = -1; step(1); break;
                case Qt.Key_End: currentIndex = count; step(-1); break;
                case Qt.Key_Return:
                case Qt.Key_Enter:
                    if (!event.isAutoRepeat)
                        choose(currentIndex);
                    break;
                case Qt.Key_Tab: leave(true); break;
                case Qt.Key_Backtab: leave(false); break;
                case Qt.Key_Space:
                    if (pause.running)
                        find(" ");
                    else if (!event.isAutoRepeat)
                        choose(currentIndex);
                    break;
                default:
                    if (event.text > " ")
                        find(event.text);
                    else
                        event.accepted = false;
                }
            }

            PointerMoves { id: pointer }
            Timer { id: pause; interval: 800 }
            FontMetrics { id: metrics; font: shown.font }

            delegate: Pressable {
                id: row

                required property int index
                readonly property var entry: root.model[index] ?? {}
                readonly property bool isPointedAt: hovered && pointer.isPointing

                width: list.width
                implicitHeight: Theme.controlHeight
                leftPadding: Theme.spaceM
                rightPadding: Theme.spaceM
                focusPolicy: Qt.NoFocus
                enabled: entry.enabled ?? true
                opacity: enabled ? 1 : 0.45
                onClicked: list.choose(index)
                onIsPointedAtChanged: {
                    if (!isPointedAt)
                        return;
                    list.currentIndex = index;
                    list.isSteered = false;
                }
                Accessible.role: Accessible.ListItem
                Accessible.name: entry.text ?? ""

                contentItem: Item {
                    EntryPicture {
                        id: rowIcon

                        anchors.verticalCenter: parent.verticalCenter
                        entry: row.entry
                    }
                    AppText {
                        anchors.fill: parent
                        anchors.leftMargin: rowIcon.visible ? rowIcon.width + Theme.spaceS : 0
                        verticalAlignment: Text.AlignVCenter
                        text: row.entry.text ?? ""
                        weight: row.entry.value === root.currentValue ? Font.DemiBold : Font.Normal
                        color: row.entry.value === root.currentValue
                            ? AppPalette.accentInk : AppPalette.primaryText
                    }
                }
                background: Rectangle {
                    radius: Theme.radiusChip
                    color: row.down ? AppPalette.pressTint
                        : row.ListView.isCurrentItem ? AppPalette.faded(AppPalette.primaryText, 0.08) : "transparent"
                }
            }

            T.ScrollBar.vertical: AppScrollBar { }
        }
    }
}
