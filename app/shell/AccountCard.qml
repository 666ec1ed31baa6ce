import QtQuick
import Korvel.Account
import Korvel.Shell
import Korvel.Ui

// The foot of the side menu: who is signed in. It leads to the account.
Pressable {
    id: root

    readonly property bool selected: HomeSections.current === HomeSections.Account
    readonly property bool isSignedIn: AuthSessionController.isSignedIn
    readonly property string name: isSignedIn ? AuthSessionController.userName
        : !AuthSessionController.hasBackend ? Tr.text("account_profile")
        : Tr.text(AuthSessionController.isOver ? "account_over" : "sign_in_to_sync")

    width: parent.width
    implicitHeight: Math.max(52, texts.height + 2 * Theme.spaceM)
    isTabStop: selected
    focus: selected
    onClicked: HomeSections.selectSection(HomeSections.Account)

    Accessible.role: Accessible.PageTab
    Accessible.name: name
    Accessible.description: isSignedIn ? AuthSessionController.email : ""
    Accessible.selected: selected

    contentItem: Item {
        Avatar {
            id: portrait

            x: 10
            anchors.verticalCenter: parent.verticalCenter
            size: AuthSessionController.hasBackend ? 40 : 32
            isPlain: !AuthSessionController.hasBackend
            isSignedIn: root.isSignedIn
            address: AuthSessionController.avatarAddress
            presetId: AuthSessionController.avatarPreset
        }
        Column {
            id: texts

            anchors.left: portrait.right
            anchors.leftMargin: Theme.spaceM
            anchors.right: parent.right
            anchors.rightMargin: Theme.spaceS
            anchors.verticalCenter: parent.verticalCenter
            spacing: 2

            AppText {
                width: parent.width
                text: root.name
                size: Theme.fontSmall
                weight: Font.Bold
                wrapMode: Text.WrapAtWordBoundaryOrAnywhere
                maximumLineCount: 2
                Accessible.ignored: true
            }
            Loader {
                width: parent.width
                active: root.isSignedIn
                visible: active
                sourceComponent: AppText {
                    text: AuthSessionController.email
                    size: Theme.fontCaption
                    secondary: true
                    wrapMode: Text.WrapAtWordBoundaryOrAnywhere
                    maximumLineCount: 2
                    Accessible.ignored: true
                }
            }
        }
    }
    background: Rectangle {
        radius: Theme.radiusControl
        color: Qt.tint(AppPalette.surface, root.stateTint)
        border.color: root.selected ? AppPalette.accent : AppPalette.border

        FocusRing { control: root }
    }
}
