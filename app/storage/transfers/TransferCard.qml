import QtQuick
import Korvel.Storage
import Korvel.Ui

// One transfer: where it goes, how far it is, and what can be done about it.
Item {
    id: root

    required property string itemId
    required property string sourceName
    required property string destPath
    required property string destText
    required property int status
    required property string statusText
    required property string sizeText
    required property string speedText
    required property string errorText
    required property real fraction
    required property bool isUpload

    readonly property bool isActive: status === 1
    readonly property bool isPending: status < 2
    readonly property bool isCompleted: status === 3
    readonly property color statusColor: isActive ? AppPalette.accentInk : isCompleted ? AppPalette.green
        : status === 4 ? AppPalette.dangerInk : AppPalette.secondaryText

    implicitHeight: isActive ? 84 : 72
    Accessible.role: Accessible.ListItem
    Accessible.name: sourceName
    Accessible.description: statusText

    Rectangle {
        anchors.fill: parent
        radius: Theme.radiusCard
        color: AppPalette.surface
        border.width: root.activeFocus ? 2 : 1
        border.color: root.activeFocus ? AppPalette.accent : AppPalette.border
    }
    AppIcon {
        id: icon

        x: Theme.spaceL
        y: Theme.spaceM + 2
        name: root.isUpload ? "upload" : "download"
        color: root.isActive ? AppPalette.accentInk : AppPalette.secondaryText
    }
    Column {
        anchors.left: icon.right
        anchors.leftMargin: Theme.spaceM
        anchors.right: action.left
        anchors.rightMargin: Theme.spaceM
        y: Theme.spaceM
        spacing: 3

        AppText {
            width: parent.width
            text: root.sourceName
            weight: Font.Bold
            Accessible.ignored: true
        }
        TransferTarget {
            maximumWidth: parent.width
            path: root.destPath
            text: root.destText
            opensFile: root.isCompleted && !root.isUpload
        }
        Rectangle {
            visible: root.isActive
            width: parent.width
            height: 4
            radius: 2
            color: AppPalette.raisedSurface

            Rectangle {
                width: parent.width * root.fraction
                height: parent.height
                radius: 2
                color: AppPalette.accent
            }
        }
        Item {
            width: parent.width
            height: state.height

            AppText {
                id: state

                text: root.statusText
                size: Theme.fontCaption
                weight: Font.DemiBold
                color: AppPalette.letterInk(root.statusColor)
            }
            AppText {
                anchors.left: state.right
                anchors.leftMargin: Theme.spaceL
                anchors.right: parent.right
                horizontalAlignment: Text.AlignRight
                text: root.isActive ? root.sizeText + "  •  " + root.speedText
                    : root.isCompleted ? root.sizeText : root.errorText
                size: Theme.fontCaption
                secondary: true

                HoverHandler { id: errorHover }
                HoverTip {
                    text: root.errorText
                    wanted: errorHover.hovered && root.errorText !== ""
                }
            }
        }
    }
    AppIconButton {
        id: action

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        enabled: !root.isCompleted
        opacity: 1 // the check mark is no button that waits for something
        iconName: root.isPending ? "close" : root.isCompleted ? "check_circle" : "refresh"
        color: root.isCompleted ? AppPalette.green : AppPalette.secondaryText
        toolTip: root.isPending ? "Cancel Download" : root.isCompleted ? "Completed" : "Retry Download"
        Accessible.description: root.sourceName
        onClicked: {
            if (root.isPending)
                TransferQueue.cancel(root.itemId);
            else
                TransferQueue.retry(root.itemId);
        }
    }
}
