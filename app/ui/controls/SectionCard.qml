import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A section of a form that folds away behind its title. Folded it is one tab stop, which Space or Return
// opens; in an open one the Tab key leads from field to field.
Rectangle {
    id: root

    property string title
    property string subtitle
    property string iconName
    property alias expanded: fold.checked
    default property alias content: slot.data

    // What opens at the lower edge of a form would not be seen.
    function reveal() {
        let above = parent;
        while (above && !(above instanceof AppScrollView))
            above = above.parent;
        above?.reveal(root);
    }

    implicitWidth: 480
    implicitHeight: header.height + (expanded ? slot.implicitHeight + Theme.spaceL : 0)
    radius: Theme.radiusCard
    color: AppPalette.surface
    border.color: AppPalette.border

    // Toggling the template's own property leaves a page's binding to `expanded` in force.
    T.AbstractButton {
        id: fold

        visible: false
        checkable: true
        checked: true
    }

    Pressable {
        id: header

        width: parent.width
        implicitHeight: 48
        leftPadding: Theme.spaceL
        rightPadding: Theme.spaceL
        isTabStop: !root.expanded || activeFocus // while it has the focus it has to stay one
        onClicked: {
            fold.toggle();
            if (root.expanded)
                root.reveal();
        }
        Accessible.name: root.title
        Accessible.description: root.subtitle
        Accessible.checkable: true
        Accessible.checked: root.expanded

        contentItem: Item {
            AppIcon {
                id: icon

                anchors.verticalCenter: parent.verticalCenter
                visible: root.iconName !== ""
                name: root.iconName
                color: AppPalette.accentInk
            }
            AppText {
                id: heading

                anchors.left: parent.left
                anchors.leftMargin: root.iconName !== "" ? icon.width + Theme.spaceM - 2 : 0
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, arrow.x - x - Theme.spaceM)
                text: root.title
                weight: Font.DemiBold
            }
            AppText {
                anchors.left: heading.right
                anchors.leftMargin: Theme.spaceM
                anchors.right: arrow.left
                anchors.rightMargin: Theme.spaceM
                anchors.verticalCenter: parent.verticalCenter
                horizontalAlignment: Text.AlignRight
                text: root.subtitle
                size: Theme.fontSmall
                secondary: true
            }
            AppIcon {
                id: arrow

                anchors.right: parent.right
                anchors.verticalCenter: parent.verticalCenter
                name: root.expanded ? "expand_less" : "expand_more"
            }
        }
        background: Rectangle {
            radius: root.radius
            color: header.stateTint

            FocusRing { control: header; radius: root.radius }
        }
    }

    ContentSlot {
        id: slot

        visible: root.expanded
        x: Theme.spaceL
        y: header.height
        width: parent.width - 2 * Theme.spaceL
        height: implicitHeight
    }
}
