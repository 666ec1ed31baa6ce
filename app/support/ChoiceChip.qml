import QtQuick
import Korvel.Ui

// One of a few choices that stand side by side, with how much there is behind it.
Pressable {
    id: root

    property string text
    property int count: 0
    property bool isCurrent: false
    // The main choice of a page is filled. It takes little room, and as much in each state.
    property bool filled: false

    readonly property color ink: isCurrent && filled ? AppPalette.onAccent : AppPalette.primaryText

    implicitHeight: 32
    leftPadding: filled ? Theme.spaceXs : Theme.spaceM
    rightPadding: leftPadding
    Accessible.role: Accessible.RadioButton
    Accessible.name: text
    Accessible.description: count > 0 ? count : ""
    Accessible.checked: isCurrent

    contentItem: Item {
        implicitWidth: row.width

        Row {
            id: row

            anchors.centerIn: parent
            spacing: 6

            AppText {
                text: root.text
                size: root.filled ? 12 : Theme.fontSmall
                weight: root.isCurrent || root.filled ? Font.Bold : Font.Normal
                color: root.ink
                Accessible.ignored: true
            }
            Rectangle {
                anchors.verticalCenter: parent.verticalCenter
                visible: root.count > 0
                width: Math.max(height, number.width + 10)
                height: 18
                radius: 9
                color: root.isCurrent ? AppPalette.faded(AppPalette.accent, 0.25) : AppPalette.pressTint

                AppText {
                    id: number

                    anchors.centerIn: parent
                    text: root.count
                    size: Theme.fontCaption
                    Accessible.ignored: true
                }
            }
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: !root.isCurrent ? root.stateTint : root.filled ? AppPalette.accent : AppPalette.selectedTint
        border.width: root.filled ? 0 : 1
        border.color: root.isCurrent ? AppPalette.accent : AppPalette.border

        Behavior on color { ColorAnimation { duration: 180 } }

        FocusRing { control: root; apart: root.filled && root.isCurrent }
    }
}
