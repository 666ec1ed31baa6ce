import QtQuick
import Korvel.Shell
import Korvel.Ui

// Finds a saved profile for one more tab of the workspace, or makes one. It answers the type and the
// id of the profile.
ConfirmDialog {
    id: root

    property var collapsed: ({}) // by type
    property int currentRow: 0

    readonly property var groups: QuickSwitcherState.groups
    // The rows that arrow keys go through.
    readonly property var rows: {
        const found = [];
        for (const group of groups) {
            for (const row of collapsed[group.type] ? [] : group.rows)
                found.push({type: group.type, id: row.id});
        }
        return found;
    }

    function pick(row: var) {
        if (row)
            answer({type: row.type, id: row.id});
    }

    function createProfile(creation: var) {
        isAside = true;
        PageStack.show(creation.page, {returnSavedProfile: true}, id => {
            isAside = false;
            if (id)
                pick({type: creation.type, id: id});
            else
                search.forceActiveFocus(Qt.OtherFocusReason);
        });
    }

    function toggle(type: string) {
        collapsed = Object.assign({}, collapsed, {[type]: !collapsed[type]});
    }

    title: "Open New Connection"
    maximumWidth: 450
    padding: Theme.spaceL
    closesOnClickBeside: true
    onAboutToShow: QuickSwitcherState.search = ""
    onRowsChanged: currentRow = Math.max(0, Math.min(currentRow, rows.length - 1))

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
                root.currentRow = 0;
            }
            onAccepted: root.pick(root.rows[root.currentRow])
            Keys.onUpPressed: root.currentRow = Math.max(0, root.currentRow - 1)
            Keys.onDownPressed: root.currentRow = Math.min(root.rows.length - 1, root.currentRow + 1)
        }

        AppScrollView {
            id: list

            width: parent.width
            height: Math.min(groupColumn.height, 300, (root.parent?.height ?? 600) - 300)

            Item {
                width: parent.width - (groupColumn.height > list.height ? 12 : 0) // the scroll bar
                implicitHeight: groupColumn.height

                Column {
                    id: groupColumn

                    width: parent.width

                    AppText {
                        visible: root.groups.length === 0
                        width: parent.width
                        height: 80
                        horizontalAlignment: Text.AlignHCenter
                        verticalAlignment: Text.AlignVCenter
                        text: "No connections found"
                        secondary: true
                    }

                    Repeater {
                        model: root.groups.length

                        Column {
                            id: group

                            required property int index
                            readonly property var entry: root.groups[index] ?? {rows: []}
                            readonly property bool isCollapsed: root.collapsed[entry.type] ?? false

                            width: groupColumn.width
                            bottomPadding: isCollapsed ? 0 : Theme.spaceS

                            Pressable {
                                id: header

                                width: parent.width
                                implicitHeight: 32
                                leftPadding: Theme.spaceS
                                rightPadding: Theme.spaceS
                                onClicked: root.toggle(group.entry.type)
                                Accessible.name: title.text
                                Accessible.checkable: true
                                Accessible.checked: !group.isCollapsed

                                contentItem: Item {
                                    Caption {
                                        id: title

                                        anchors.verticalCenter: parent.verticalCenter
                                        text: group.entry.title ?? ""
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
                                            text: group.entry.rows.length
                                            size: Theme.fontCaption
                                            secondary: true
                                        }
                                    }
                                    AppIcon {
                                        anchors.right: parent.right
                                        anchors.verticalCenter: parent.verticalCenter
                                        name: "expand_more"
                                        rotation: group.isCollapsed ? -90 : 0

                                        Behavior on rotation { NumberAnimation { duration: 200 } }
                                    }
                                }
                                background: Rectangle {
                                    radius: Theme.radiusControl
                                    color: header.stateTint

                                    FocusRing { control: header }
                                }
                            }

                            Repeater {
                                model: group.isCollapsed ? 0 : group.entry.rows.length

                                QuickSwitcherRow {
                                    id: row

                                    required property int index

                                    width: group.width
                                    entry: group.entry.rows[index] ?? {}
                                    isCurrent: root.rows[root.currentRow]?.id === entry.id
                                    onIsCurrentChanged: if (isCurrent) list.show(row)
                                    onClicked: root.pick({type: group.entry.type, id: entry.id})
                                }
                            }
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
