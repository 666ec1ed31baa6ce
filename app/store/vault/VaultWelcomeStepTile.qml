import QtQuick
import Korvel.Ui

// One step of the welcome: pending, under way, or done.
Rectangle {
    id: root

    required property string iconName
    required property string title
    required property string description
    required property int index
    required property int currentIndex
    required property bool allDone

    readonly property bool isDone: allDone || index < currentIndex
    readonly property bool isCurrent: !isDone && index === currentIndex

    implicitHeight: texts.y + texts.height + Theme.spaceL
    radius: Theme.radiusCard
    color: isCurrent ? Qt.tint(AppPalette.background, AppPalette.faded(AppPalette.accent, 0.08)) : AppPalette.surface
    border.color: isDone ? AppPalette.faded(AppPalette.accent, 0.5)
        : isCurrent ? AppPalette.faded(AppPalette.accent, 0.35) : AppPalette.border

    Behavior on color { ColorAnimation { duration: 400; easing.type: Easing.OutCubic } }
    Behavior on border.color { ColorAnimation { duration: 400; easing.type: Easing.OutCubic } }

    Item {
        id: sign

        anchors.horizontalCenter: parent.horizontalCenter
        y: Theme.spaceL
        width: 24
        height: 24

        AppIcon {
            name: root.isDone ? "check_circle" : root.iconName
            size: 24
            color: root.isDone ? AppPalette.accentInk : AppPalette.faded(AppPalette.secondaryText, 0.5)
            opacity: root.isCurrent ? 0 : 1

            Behavior on opacity { NumberAnimation { duration: 300 } }
        }
        Loader {
            active: root.isCurrent
            sourceComponent: AppSpinner { size: 24 }
        }
    }
    Column {
        id: texts

        y: sign.y + sign.height + Theme.spaceM
        x: Theme.spaceM
        width: parent.width - 2 * Theme.spaceM
        spacing: Theme.spaceXs

        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: root.title
            size: Theme.fontSmall
            weight: Font.DemiBold
            secondary: !root.isDone && !root.isCurrent
            wrapMode: Text.Wrap
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: root.description
            size: Theme.fontCaption
            secondary: true
            opacity: root.isDone || root.isCurrent ? 1 : 0.5
            wrapMode: Text.Wrap
            lineHeight: 1.4
        }
    }
}
