import QtQuick
import Korvel.Shell
import Korvel.Ui

// The foot of the side menu, which leads to the account.
Pressable {
    id: root

    readonly property bool selected: HomeSections.current === HomeSections.Account

    width: parent.width
    implicitHeight: 52
    focusPolicy: selected ? Qt.StrongFocus : Qt.ClickFocus
    focus: selected
    onClicked: HomeSections.selectSection(HomeSections.Account)

    Accessible.role: Accessible.PageTab
    Accessible.name: label.text
    Accessible.selected: selected

    contentItem: Item {
        Rectangle {
            id: portrait

            x: 10
            anchors.verticalCenter: parent.verticalCenter
            width: 32
            height: 32
            radius: 16
            color: AppPalette.faded(AppPalette.accent, 0.15)

            AppIcon {
                anchors.centerIn: parent
                name: "person"
                color: AppPalette.accent
            }
        }
        AppText {
            id: label

            anchors.left: portrait.right
            anchors.leftMargin: 10
            anchors.right: parent.right
            anchors.rightMargin: Theme.spaceS
            anchors.verticalCenter: parent.verticalCenter
            text: Tr.text("account_profile")
            size: Theme.fontSmall
            weight: Font.DemiBold
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: Qt.tint(AppPalette.surface, root.stateTint)
        border.color: root.selected ? AppPalette.accent : AppPalette.border

        FocusRing { control: root }
    }
}
