import QtQuick
import Korvel.Ui

// One saved profile in the quick switcher. The keyboard stays in the search field.
Pressable {
    id: root

    property var entry: ({})
    property bool isCurrent: false

    implicitHeight: 50
    leftPadding: Theme.spaceS
    rightPadding: Theme.spaceS
    focusPolicy: Qt.NoFocus
    Accessible.name: entry.title ?? ""
    Accessible.description: entry.subtitle ?? ""

    contentItem: Item {
        EngineBadge {
            id: badge

            anchors.verticalCenter: parent.verticalCenter
            typeKey: root.entry.badge ?? ""
            iconSize: 18
            framed: true
            frameSize: 38
            cornerRadius: 8
        }
        Column {
            anchors.left: badge.right
            anchors.leftMargin: Theme.spaceM
            anchors.right: tag.left
            anchors.rightMargin: Theme.spaceS
            anchors.verticalCenter: parent.verticalCenter

            HintedText {
                width: parent.width
                text: root.entry.title ?? ""
                size: Theme.fontSmall
                weight: Font.DemiBold
            }
            AppText {
                width: parent.width
                text: root.entry.subtitle ?? ""
                size: Theme.fontCaption
                secondary: true
            }
        }
        Rectangle {
            id: tag

            anchors.right: parent.right
            anchors.verticalCenter: parent.verticalCenter
            visible: root.entry.isOpen ?? false
            width: visible ? open.implicitWidth + 2 * Theme.spaceS : 0
            height: 18
            radius: Theme.radiusChip
            color: AppPalette.faded(AppPalette.accent, 0.15)

            AppText {
                id: open

                anchors.centerIn: parent
                text: "Open"
                size: 10
                weight: Font.Bold
                color: AppPalette.accentInk
            }
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: root.isCurrent ? Qt.tint(AppPalette.selectedTint, root.stateTint) : root.stateTint
    }
}
