import QtQuick
import Korvel.Ui

// A row with a switch at its end. It shows the stored value and asks for a change; it never flips
// by itself, since a change can be refused.
Pressable {
    id: root

    property string title
    property string description
    property string iconName
    property bool checked: false
    // As wide as its title, for bars above a panel.
    property bool dense: false

    signal toggleRequested(bool checked)

    implicitWidth: dense ? Math.ceil(label.implicitWidth) + Theme.spaceS + toggle.width : 320
    topPadding: dense ? Theme.spaceXs : Theme.spaceS
    bottomPadding: topPadding
    opacity: enabled ? 1 : 0.45
    onClicked: toggleRequested(!checked)
    Accessible.role: Accessible.CheckBox
    Accessible.name: title
    Accessible.description: description
    Accessible.checkable: true
    Accessible.checked: checked

    contentItem: Item {
        implicitHeight: Math.max(texts.implicitHeight, toggle.height)

        AppIcon {
            id: icon

            anchors.verticalCenter: parent.verticalCenter
            visible: root.iconName !== ""
            name: root.iconName
        }
        Column {
            id: texts

            anchors.left: parent.left
            anchors.leftMargin: root.iconName !== "" ? icon.width + Theme.spaceM : 0
            anchors.right: toggle.left
            anchors.rightMargin: root.dense ? 0 : Theme.spaceL
            anchors.verticalCenter: parent.verticalCenter
            spacing: 2

            AppText {
                id: label

                width: parent.width
                text: root.title
                Accessible.ignored: true
                size: root.dense ? Theme.fontSmall : Theme.fontBody
                weight: Font.Medium
                secondary: root.dense
                wrapMode: Text.Wrap
            }
            AppText {
                visible: text !== ""
                width: parent.width
                text: root.description
                Accessible.ignored: true
                size: Theme.fontSmall
                secondary: true
                wrapMode: Text.Wrap
            }
        }
        AppSwitch {
            id: toggle

            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            checked: root.checked
            stateTint: root.stateTint
        }
    }

    background: Item {
        FocusRing {
            control: root
            anchors.leftMargin: -Theme.spaceS
            anchors.rightMargin: -Theme.spaceS
        }
    }
}
