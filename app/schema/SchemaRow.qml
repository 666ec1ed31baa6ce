import QtQuick
import Korvel.Schema
import Korvel.Ui

// One row of the schema tree: a node, or what there is to say in place of a list.
Item {
    id: root

    required property int index
    required property bool isNode
    required property bool isLoading
    required property bool hasFailed
    required property string icon
    required property string text
    required property string detail
    required property string description
    required property int depth
    required property bool canOpen
    required property bool isOpen
    required property bool isPrimaryKey
    required property bool isForeignKey
    required property bool canSelectAll
    required property bool hasMenu

    readonly property bool current: ListView.isCurrentItem
    // Thousands of rows would make as many buttons: only these have theirs.
    readonly property bool inHand: current || hover.hovered

    signal pressed()
    signal selectAllWanted()
    signal menuWanted(Item place)

    height: 28
    // A screen reader would go on reading what the view keeps for later.
    ListView.onPooled: visible = false
    ListView.onReused: visible = true
    Accessible.role: Accessible.TreeItem
    Accessible.name: isLoading ? "Loading" : text
    Accessible.description: description
    Accessible.focusable: true
    Accessible.selected: current
    Accessible.onPressAction: pressed()

    HoverHandler { id: hover }

    Rectangle {
        anchors { fill: parent; leftMargin: Theme.spaceS; rightMargin: Theme.spaceS }
        radius: Theme.radiusChip
        color: root.current ? AppPalette.selectedTint
            : hover.hovered ? AppPalette.hoverTint : "transparent"
        border.width: root.activeFocus ? 1 : 0
        border.color: AppPalette.accent
    }

    MouseArea {
        anchors.fill: parent
        acceptedButtons: Qt.LeftButton | Qt.RightButton
        onClicked: event => {
            if (event.button === Qt.RightButton)
                root.menuWanted(root);
            else
                root.pressed();
        }
        // Else the second press would close what the first has opened.
        onDoubleClicked: { }
    }

    Row {
        id: lead

        x: Theme.spaceM + 14 * root.depth
        height: parent.height
        spacing: Theme.spaceXs

        AppIcon {
            anchors.verticalCenter: parent.verticalCenter
            width: root.isNode ? 16 : 0
            name: !root.canOpen ? "" : root.isOpen ? "expand_more" : "chevron_right"
            size: 16
        }
        AppIcon {
            anchors.verticalCenter: parent.verticalCenter
            visible: name !== ""
            name: root.hasFailed ? "error_outline" : root.icon
            size: 16
            color: root.hasFailed ? AppPalette.dangerInk
                : root.current ? AppPalette.accentInk : AppPalette.secondaryText
        }
    }
    HintedText {
        id: label

        anchors {
            left: lead.right
            leftMargin: Theme.spaceXs + 2
            right: ends.left
            rightMargin: Theme.spaceXs
            verticalCenter: parent.verticalCenter
        }
        text: root.text
        size: Theme.fontSmall
        secondary: !root.isNode
        weight: root.depth === 0 && root.isNode ? Font.DemiBold : Font.Normal
        Accessible.ignored: true
    }
    Loader {
        anchors { left: label.left; verticalCenter: parent.verticalCenter }
        active: root.isLoading
        sourceComponent: ShimmerBlock { implicitWidth: 120 }
    }

    Row {
        id: ends

        readonly property real room: root.width - label.x - label.implicitWidth - 2 * Theme.spaceL
            - (root.isPrimaryKey ? 28 : 0) - (root.isForeignKey ? 28 : 0)

        anchors { right: parent.right; rightMargin: Theme.spaceL; verticalCenter: parent.verticalCenter }
        spacing: Theme.spaceXs

        Badge {
            visible: root.isPrimaryKey
            text: "PK"
            tone: AppPalette.amber
        }
        Badge {
            visible: root.isForeignKey
            text: "FK"
            tone: "#448AFF"
        }
        HintedText {
            anchors.verticalCenter: parent.verticalCenter
            visible: text !== "" && !buttons.active
            // A long type leaves the row to the name, and keeps enough to be known by.
            width: Math.min(implicitWidth, Math.max(64, ends.room))
            text: root.detail
            size: Theme.fontCaption
            secondary: true
        }
        Loader {
            id: buttons

            anchors.verticalCenter: parent.verticalCenter
            visible: active
            active: root.hasFailed || root.inHand && (root.canSelectAll || root.hasMenu)
            sourceComponent: Row {
                SmallButton {
                    visible: root.hasFailed
                    iconName: "refresh"
                    toolTip: "Retry"
                    onClicked: root.pressed()
                }
                SmallButton {
                    visible: root.canSelectAll
                    iconName: "play_arrow"
                    toolTip: "SELECT *"
                    onClicked: root.selectAllWanted()
                }
                SmallButton {
                    visible: root.hasMenu
                    iconName: "more_vert"
                    toolTip: "More"
                    onClicked: root.menuWanted(this)
                }
            }
        }
    }

    // The tree keeps the focus: its keys do the same.
    component SmallButton: AppIconButton {
        implicitWidth: 24
        implicitHeight: 24
        iconSize: 16
        focusPolicy: Qt.NoFocus
    }
    component Badge: Rectangle {
        id: badge

        property alias text: badgeText.text
        property color tone

        anchors.verticalCenter: parent?.verticalCenter
        width: badgeText.implicitWidth + 8
        height: badgeText.implicitHeight + 4
        radius: 4
        color: AppPalette.faded(tone, 0.15)

        AppText {
            id: badgeText

            anchors.centerIn: parent
            size: 9
            weight: Font.DemiBold
            color: {
                const followed = AppPalette.isDark; // else it would not follow the theme
                return AppPalette.letterInk(badge.tone);
            }
        }
    }
}
