import QtQuick
import Korvel.Ui

// One of the engine's column types. Typing filters, the arrows choose, Return takes.
ConfirmDialog {
    id: root

    property list<string> types
    property string current

    // Those that begin with it come first: what Return takes after "int" is no tinyint.
    readonly property list<string> found: {
        const wanted = search.text.toLowerCase();
        const those = fits => types.filter(type => fits(type.toLowerCase()));
        return [
            ...those(type => type === wanted),
            ...those(type => type !== wanted && type.startsWith(wanted)),
            ...those(type => !type.startsWith(wanted) && type.includes(wanted))
        ];
    }

    title: "Select Data Type"
    maximumWidth: 340
    closesOnClickBeside: true
    actions: [{text: "Close", role: "dismiss"}]

    FocusScope {
        width: parent.width
        implicitHeight: 340
        focus: true
        Keys.onPressed: event => {
            const step = {[Qt.Key_Down]: 1, [Qt.Key_Up]: -1, [Qt.Key_PageDown]: 8,
                [Qt.Key_PageUp]: -8}[event.key];
            if (step) {
                list.moveBy(step);
            } else if ((event.key === Qt.Key_Return || event.key === Qt.Key_Enter)
                    && list.currentIndex >= 0 && !event.isAutoRepeat) {
                root.answer(root.found[list.currentIndex]);
            } else {
                return;
            }
            event.accepted = true;
        }

        AppTextField {
            id: search

            width: parent.width
            focus: true
            iconName: "search"
            placeholderText: "Search type..."
            onEdited: list.currentIndex = root.found.length > 0 ? 0 : -1
        }
        AppListView {
            id: list

            anchors.top: search.bottom
            anchors.topMargin: Theme.spaceS
            anchors.bottom: parent.bottom
            width: parent.width
            activeFocusOnTab: false
            model: root.found
            Component.onCompleted: {
                currentIndex = root.found.indexOf(root.current);
                positionViewAtIndex(currentIndex, ListView.Center);
            }
            delegate: Pressable {
                id: entry

                required property int index
                required property string modelData
                readonly property bool isCurrent: modelData === root.current

                width: ListView.view.width
                implicitHeight: 32
                leftPadding: Theme.spaceM
                rightPadding: Theme.spaceM
                focusPolicy: Qt.NoFocus
                onClicked: root.answer(modelData)
                Accessible.role: Accessible.ListItem
                Accessible.name: modelData
                Accessible.selected: isCurrent

                contentItem: Item {
                    AppText {
                        anchors.verticalCenter: parent.verticalCenter
                        text: entry.modelData
                        size: Theme.fontSmall
                        weight: entry.isCurrent ? Font.Bold : Font.Normal
                    }
                    AppIcon {
                        visible: entry.isCurrent
                        anchors.right: parent.right
                        anchors.verticalCenter: parent.verticalCenter
                        name: "check"
                        size: 16
                        color: AppPalette.accentInk
                    }
                }
                background: Rectangle {
                    radius: Theme.radiusChip
                    color: entry.ListView.isCurrentItem ? AppPalette.selectedTint : entry.stateTint
                }
            }
        }
        AppText {
            visible: root.found.length === 0
            anchors.centerIn: list
            text: "No such type"
            secondary: true
        }
    }
}
