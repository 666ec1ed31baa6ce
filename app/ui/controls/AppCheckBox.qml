import QtQuick
import Korvel.Ui

// A box to tick. It shows `checked` and asks for a change; it never flips by itself.
Pressable {
    id: root

    property string text
    property bool checked: false
    property int boxSize: 18
    property alias wrapMode: label.wrapMode

    signal toggleRequested(bool checked)

    implicitHeight: Math.max(Theme.controlHeight, implicitContentHeight)
    rightPadding: Theme.spaceS
    opacity: enabled ? 1 : 0.45
    onClicked: toggleRequested(!checked)
    Accessible.role: Accessible.CheckBox
    Accessible.name: text
    Accessible.checkable: true
    Accessible.checked: checked

    contentItem: Item {
        implicitWidth: box.width + (root.text !== "" ? Theme.spaceS + label.implicitWidth : 0)
        implicitHeight: Math.max(box.height, label.implicitHeight)

        Rectangle {
            id: box

            anchors.verticalCenter: parent.verticalCenter
            width: root.boxSize
            height: root.boxSize
            radius: 4
            color: root.checked ? Qt.tint(AppPalette.accent, root.stateTint) : root.stateTint
            border.width: root.checked ? 0 : 1
            border.color: AppPalette.faded(AppPalette.secondaryText, 0.7)

            AppIcon {
                anchors.centerIn: parent
                visible: root.checked
                name: "check"
                size: root.boxSize - 2
                color: AppPalette.onAccent
            }
        }
        AppText {
            id: label

            anchors.left: box.right
            anchors.leftMargin: Theme.spaceS
            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            text: root.text
            Accessible.ignored: true
        }
    }

    background: Item {
        FocusRing {
            control: root
            anchors.leftMargin: -6
            anchors.topMargin: 2
            anchors.bottomMargin: 2
        }
    }
}
