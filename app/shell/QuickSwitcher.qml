import QtQuick
import QtQuick.Templates as T
import Korvel.Shell
import Korvel.Ui

// Finds a saved profile for one more tab of the workspace, or makes one. It answers the type and the
// id of the profile.
ConfirmDialog {
    id: root

    property var collapsed: ({}) // by type
    // By id: the lists may change while the dialog is open. None: the first.
    property string currentId

    // Each group's heading, and the profiles below it unless it is folded.
    readonly property var lines: {
        const found = [];
        for (const group of QuickSwitcherState.groups) {
            const rows = group.rows;
            found.push({type: group.type, title: group.title, count: rows.length});
            for (const row of collapsed[group.type] ? [] : rows)
                found.push({type: group.type, row: row});
        }
        return found;
    }
    // The places of those that arrow keys go through.
    readonly property var rows: Array.from(lines.keys()).filter(place => lines[place].row)
    readonly property int currentRow:
        Math.max(0, rows.findIndex(place => lines[place].row.id === currentId))
    readonly property int currentLine: rows[currentRow] ?? -1

    function step(count: int) {
        const row = Math.max(0, Math.min(rows.length - 1, currentRow + count));
        currentId = lines[rows[row]]?.row.id ?? "";
    }

    function pick(type: string, id: string) {
        answer({type: type, id: id});
    }

    function createProfile(creation: var) {
        isAside = true;
        PageStack.show(creation.page, {returnSavedProfile: true}, id => {
            isAside = false;
            if (id)
                pick(creation.type, id);
            else
                search.forceActiveFocus(Qt.OtherFocusReason);
        });
    }

    function toggle(type: string, hasKeyboard: bool) {
        collapsed = Object.assign({}, collapsed, {[type]: !collapsed[type]});
        if (!hasKeyboard)
            return;
        list.forceLayout(); // another number of lines makes them all anew
        const heading = list.itemAtIndex(lines.findIndex(line => line.type === type));
        heading?.item.forceActiveFocus(Qt.TabFocusReason);
    }

    title: "Open New Connection"
    maximumWidth: 450
    padding: Theme.spaceL
    closesOnClickBeside: true
    onAboutToShow: QuickSwitcherState.search = ""

    component Caption: AppText {
        size: Theme.fontCaption
        weight: Font.Bold
        font.letterSpacing: 0.8
        color: AppPalette.secondaryText
    }

    AppIconButton {
        parent: root.contentItem
        anchors.right: parent.right
        y: -Theme.spaceS
        iconName: "close"
        toolTip: Tr.text("close")
        onClicked: root.answer(undefined)
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppTextField {
            id: search

            width: parent.width
            focus: true
            placeholderText: "Search databases, SSH, storage..."
            trailing: AppIcon { name: "search" }
            onEdited: {
                QuickSwitcherState.search = text;
                root.currentId = "";
            }
            onAccepted: {
                if (root.currentLine >= 0)
                    root.pick(root.lines[root.currentLine].type, root.lines[root.currentLine].row.id);
            }
            Keys.onUpPressed: root.step(-1)
            Keys.onDownPressed: root.step(1)
        }

        ListView {
            id: list

            width: parent.width
            height: Math.max(80, Math.min(contentHeight, 300, (root.parent?.height ?? 600) - 300))
            clip: true
            boundsBehavior: Flickable.StopAtBounds
            keyNavigationEnabled: false
            highlightFollowsCurrentItem: false
            cacheBuffer: 0 // each letter may shorten the list
            model: root.lines.length // by number: what stays keeps the focus

            Connections {
                target: root
                function onCurrentLineChanged() {
                    // The first profile is shown with its heading.
                    list.positionViewAtIndex(root.currentRow === 0 ? 0 : root.currentLine, ListView.Contain);
                }
            }

            AppText {
                visible: root.lines.length === 0
                anchors.centerIn: parent
                text: "No connections found"
                secondary: true
            }

            T.ScrollBar.vertical: AppScrollBar { id: scrollBar }

            delegate: Loader {
                id: line

                required property int index
                readonly property var entry: root.lines[index] ?? {}

                width: list.width - (scrollBar.visible ? 12 : 0)
                sourceComponent: entry.row ? row : heading

                Component {
                    id: row

                    QuickSwitcherRow {
                        entry: line.entry.row ?? {}
                        isCurrent: root.currentLine === line.index
                        onClicked: root.pick(line.entry.type, entry.id)
                    }
                }
                Component {
                    id: heading

                    Pressable {
                        id: header

                        readonly property bool isCollapsed: root.collapsed[line.entry.type] ?? false

                        implicitHeight: 32
                        leftPadding: Theme.spaceS
                        rightPadding: Theme.spaceS
                        focusPolicy: Qt.TabFocus // a click leaves the keyboard in the search field
                        onClicked: root.toggle(line.entry.type, visualFocus)
                        Accessible.name: title.text
                        Accessible.checkable: true
                        Accessible.checked: !isCollapsed

                        contentItem: Item {
                            Caption {
                                id: title

                                anchors.verticalCenter: parent.verticalCenter
                                text: line.entry.title ?? ""
                            }
                            Rectangle {
                                anchors.left: title.right
                                anchors.leftMargin: Theme.spaceS
                                anchors.verticalCenter: parent.verticalCenter
                                width: count.implicitWidth + 2 * Theme.spaceS
                                height: 18
                                radius: 9
                                color: AppPalette.raisedSurface

                                AppText {
                                    id: count

                                    anchors.centerIn: parent
                                    text: line.entry.count ?? ""
                                    size: Theme.fontCaption
                                    secondary: true
                                }
                            }
                            AppIcon {
                                anchors.right: parent.right
                                anchors.verticalCenter: parent.verticalCenter
                                name: "expand_more"
                                rotation: header.isCollapsed ? -90 : 0

                                Behavior on rotation { NumberAnimation { duration: 200 } }
                            }
                        }
                        background: Rectangle {
                            radius: Theme.radiusControl
                            color: header.stateTint

                            FocusRing { control: header }
                        }
                    }
                }
            }
        }

        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        Caption { text: "CREATE NEW" }
        Row {
            id: tiles

            width: parent.width
            spacing: Theme.spaceS

            Repeater {
                model: QuickSwitcherState.creations

                Pressable {
                    id: tile

                    required property var modelData

                    width: (tiles.width - 2 * tiles.spacing) / 3
                    implicitHeight: 56
                    onClicked: root.createProfile(modelData)
                    Accessible.name: modelData.text

                    contentItem: Item {
                        Column {
                            anchors.centerIn: parent
                            spacing: Theme.spaceXs

                            AppIcon {
                                anchors.horizontalCenter: parent.horizontalCenter
                                name: tile.modelData.iconName
                                size: 18
                                color: AppPalette.accentInk
                            }
                            AppText {
                                anchors.horizontalCenter: parent.horizontalCenter
                                text: tile.modelData.text
                                size: Theme.fontCaption
                                weight: Font.DemiBold
                            }
                        }
                    }
                    background: Rectangle {
                        radius: 10
                        color: tile.stateTint
                        border.color: AppPalette.border

                        FocusRing { control: tile; radius: parent.radius }
                    }
                }
            }
        }
    }
}
