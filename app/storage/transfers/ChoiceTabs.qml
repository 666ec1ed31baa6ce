import QtQuick
import Korvel.Ui

// A row of a few labels, of which one is chosen. The arrows go through them.
Row {
    id: root

    property var labels: []
    property int current: 0

    spacing: Theme.spaceS

    Repeater {
        model: root.labels.length

        Pressable {
            id: tab

            required property int index
            readonly property bool isCurrent: index === root.current

            implicitHeight: 32
            leftPadding: Theme.spaceM
            rightPadding: Theme.spaceM
            onClicked: root.current = index
            Keys.onLeftPressed: root.current = Math.max(0, index - 1)
            Keys.onRightPressed: root.current = Math.min(root.labels.length - 1, index + 1)
            Accessible.role: Accessible.PageTab
            Accessible.name: root.labels[index]
            Accessible.selected: isCurrent

            contentItem: AppText {
                verticalAlignment: Text.AlignVCenter
                text: root.labels[tab.index]
                weight: tab.isCurrent ? Font.DemiBold : Font.Normal
                secondary: !tab.isCurrent
                Accessible.ignored: true
            }
            background: Rectangle {
                radius: Theme.radiusControl
                color: tab.isCurrent ? AppPalette.faded(AppPalette.accent, 0.15) : tab.stateTint

                FocusRing { control: tab }
            }
        }
    }
}
