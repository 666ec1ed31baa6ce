import QtQuick
import Korvel.Ui

// One step of a test: how it stands, and in words.
Item {
    id: root

    required property int status
    required property string title
    required property string text
    property bool hasNext: false

    readonly property bool hasFailed: status === TestStep.Failed
    readonly property color ink: hasFailed ? AppPalette.dangerInk : AppPalette.accentInk

    implicitHeight: Math.max(mark.height, texts.height) + (hasNext ? Theme.spaceL : 0)
    Accessible.role: Accessible.StaticText
    Accessible.name: title + ": " + text

    Rectangle {
        id: mark

        readonly property bool hasEnded: root.hasFailed || root.status === TestStep.Success

        width: 24
        height: 24
        radius: 12
        color: hasEnded ? AppPalette.faded(root.ink, 0.15) : "transparent"
        border.width: root.status === TestStep.Pending ? 1 : 0
        border.color: AppPalette.secondaryText

        Rectangle {
            anchors.centerIn: parent
            visible: root.status === TestStep.Pending
            width: 4
            height: 4
            radius: 2
            color: AppPalette.secondaryText
        }
        AppIcon {
            anchors.centerIn: parent
            visible: mark.hasEnded
            name: root.hasFailed ? "close" : "check"
            size: 16
            color: root.ink
        }
        Loader {
            anchors.centerIn: parent
            active: root.status === TestStep.Running
            sourceComponent: AppSpinner { size: 20; color: AppPalette.accentInk }
        }
    }
    Rectangle {
        visible: root.hasNext
        x: 11
        y: 28
        width: 2
        height: root.height - 32
        radius: 1
        color: root.status === TestStep.Success ? AppPalette.accent : AppPalette.border
    }
    Column {
        id: texts

        x: mark.width + Theme.spaceM
        width: parent.width - x
        spacing: 2

        AppText {
            width: parent.width
            text: root.title
            weight: Font.Bold
            secondary: root.status === TestStep.Pending
        }
        AppText {
            width: parent.width
            text: root.text
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
    }
}
