import QtQuick
import Korvel.Ui

// The line that names a folder of a list page, opens and closes it, and has its menu.
Pressable {
    id: root

    property string name
    property string countText
    property bool expanded: false

    signal renameRequested()
    signal deleteRequested()

    implicitHeight: 44
    leftPadding: Theme.spaceM
    rightPadding: Theme.spaceXs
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
            color: AppPalette.accentInk
        }
        HintedText {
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
            Accessible.description: root.name
            onClicked: menu.openBelow(more)
        }
    }
    background: Rectangle {
        radius: Theme.radiusCard
        color: root.stateTint

        FocusRing { control: root; radius: parent.radius }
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
}
