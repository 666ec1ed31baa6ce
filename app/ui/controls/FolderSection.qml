import QtQuick
import Korvel.Ui

// One folder of a list page: a header that opens and closes it, and its content.
Rectangle {
    id: root

    property string name
    property string countText
    property bool expanded: false
    default property alias content: slot.data

    signal toggled()
    signal renameRequested()
    signal deleteRequested()

    implicitWidth: 480
    implicitHeight: header.height
        + (expanded ? slot.implicitHeight + Theme.spaceS + Theme.spaceL : 0)
    radius: Theme.radiusCard
    color: "transparent"
    border.color: AppPalette.border

    Pressable {
        id: header

        width: parent.width
        implicitHeight: 44
        leftPadding: Theme.spaceM
        rightPadding: Theme.spaceXs
        onClicked: root.toggled()
        Accessible.name: root.name
        Accessible.description: root.countText
        Accessible.checkable: true
        Accessible.checked: root.expanded

        contentItem: Item {
            AppIcon {
                id: arrow

                anchors.verticalCenter: parent.verticalCenter
                name: root.expanded ? "expand_more" : "chevron_right"
            }
            AppIcon {
                id: picture

                anchors.left: arrow.right
                anchors.leftMargin: Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                name: root.expanded ? "folder_open" : "folder"
                color: AppPalette.accent
            }
            AppText {
                id: label

                anchors.left: picture.right
                anchors.leftMargin: Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, more.x - x - count.implicitWidth - 2 * Theme.spaceM)
                text: root.name
                weight: Font.Bold
            }
            AppText {
                id: count

                anchors.left: label.right
                anchors.leftMargin: Theme.spaceM
                anchors.baseline: label.baseline
                text: root.countText
                size: Theme.fontCaption
                secondary: true
            }
            AppIconButton {
                id: more

                anchors.right: parent.right
                anchors.verticalCenter: parent.verticalCenter
                iconName: "more_vert"
                toolTip: Tr.text("more_actions")
                onClicked: menu.openBelow(more)
            }
        }
        background: Rectangle {
            radius: root.radius
            color: header.stateTint

            FocusRing { control: header; radius: root.radius }
        }
    }

    AppMenu {
        id: menu

        AppMenuItem {
            text: "Rename Folder"
            iconName: "edit"
            onTriggered: root.renameRequested()
        }
        AppMenuItem {
            text: "Delete Folder"
            iconName: "delete"
            danger: true
            onTriggered: root.deleteRequested()
        }
    }

    ContentSlot {
        id: slot

        visible: root.expanded
        x: Theme.spaceL
        y: header.height + Theme.spaceS
        width: parent.width - 2 * Theme.spaceL
        height: implicitHeight
    }
}
