import QtQuick
import Korvel.Ui

// One thing to do on the encryption page; without `enabled` it only tells something.
Pressable {
    id: root

    property string iconName
    property string label
    property string description
    property bool danger: false
    property bool dividerAbove: false
    property bool hasArrow: true

    readonly property color ink: danger ? AppPalette.dangerInk : AppPalette.primaryText

    implicitHeight: Math.max(56, texts.height + 2 * Theme.spaceM)
    leftPadding: Theme.spaceL
    rightPadding: Theme.spaceL
    Accessible.name: label
    Accessible.description: description

    contentItem: Item {
        AppIcon {
            id: icon

            anchors.verticalCenter: parent.verticalCenter
            name: root.iconName
            color: root.danger ? AppPalette.dangerInk : AppPalette.accentInk
        }
        Column {
            id: texts

            anchors.left: icon.right
            anchors.leftMargin: Theme.spaceM
            anchors.right: arrow.left
            anchors.rightMargin: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            spacing: 2

            AppText {
                width: parent.width
                text: root.label
                color: root.ink
                weight: Font.DemiBold
                wrapMode: Text.Wrap
                Accessible.ignored: true
            }
            AppText {
                width: parent.width
                visible: text !== ""
                text: root.description
                size: Theme.fontSmall
                secondary: true
                wrapMode: Text.Wrap
                Accessible.ignored: true
            }
        }
        AppIcon {
            id: arrow

            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            visible: root.hasArrow && !root.busy
            name: "chevron_right"
        }
        AppSpinner {
            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            visible: root.busy
            size: 20
        }
    }
    background: Rectangle {
        radius: 14
        color: root.stateTint

        Rectangle {
            visible: root.dividerAbove
            width: parent.width
            height: 1
            color: AppPalette.faded(AppPalette.border, 0.6)
        }
        FocusRing { control: root }
    }
}
