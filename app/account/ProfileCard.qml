import QtQuick
import Korvel.Account
import Korvel.Ui

// Who is signed in, or the way to sign in.
Rectangle {
    id: root

    readonly property bool isSignedIn: AuthSessionController.isSignedIn

    implicitHeight: column.height + 2 * Theme.spaceXl
    radius: 16
    color: AppPalette.surface
    border.color: AppPalette.border

    Column {
        id: column

        anchors.centerIn: parent
        width: parent.width - 2 * Theme.spaceXl
        spacing: Theme.spaceM

        Rectangle {
            anchors.horizontalCenter: parent.horizontalCenter
            width: 114
            height: 114
            radius: 57
            color: "transparent"
            border.width: 3
            border.color: AppPalette.faded(AppPalette.accent, 0.3)

            Avatar {
                anchors.centerIn: parent
                size: 108
                address: AuthSessionController.avatarAddress
                presetId: AuthSessionController.avatarPreset
            }
            Pressable {
                id: edit

                anchors.right: parent.right
                anchors.bottom: parent.bottom
                visible: root.isSignedIn
                width: 32
                height: 32
                Accessible.name: Tr.text("edit_profile")
                onClicked: DialogService.show(Qt.resolvedUrl("EditProfileDialog.qml"))

                contentItem: Item {
                    AppIcon { anchors.centerIn: parent; name: "edit"; size: 16; color: AppPalette.onAccent }
                }
                background: Rectangle {
                    radius: 16
                    color: Qt.tint(AppPalette.accent, edit.stateTint)

                    FocusRing { control: edit; radius: 16 }
                }
                HoverTip { text: Tr.text("edit_profile"); wanted: edit.hovered || edit.visualFocus }
            }
        }
        AppText {
            width: parent.width
            horizontalAlignment: Text.AlignHCenter
            text: root.isSignedIn ? AuthSessionController.userName : Tr.text("sign_in_to_sync")
            size: 22
            weight: Font.Bold
            wrapMode: Text.WrapAtWordBoundaryOrAnywhere
            maximumLineCount: 2
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            visible: root.isSignedIn
            horizontalAlignment: Text.AlignHCenter
            text: AuthSessionController.email
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.WrapAtWordBoundaryOrAnywhere
            maximumLineCount: 2
        }
        AppText {
            width: parent.width
            visible: AuthSessionController.isOver
            horizontalAlignment: Text.AlignHCenter
            text: Tr.text("account_over")
            wrapMode: Text.Wrap
        }
        Rectangle {
            width: parent.width
            height: 1
            visible: !root.isSignedIn
            color: AppPalette.border
        }
        AppButton {
            width: parent.width
            implicitHeight: 48
            visible: !root.isSignedIn
            kind: AppButton.Filled
            iconName: "login"
            text: Tr.text("sign_in_register")
            onClicked: PageStack.show(Qt.resolvedUrl("SignInPage.qml"))
        }
    }
}
