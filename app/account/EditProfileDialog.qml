import QtQuick
import Korvel.Account
import Korvel.Ui

// The user's name and picture.
ConfirmDialog {
    id: root

    function choose(value: var) {
        if (value === true)
            profile.save();
        else
            answer(undefined);
    }

    title: Tr.text("edit_profile")
    iconName: "edit"
    closesOnClickBeside: !profile.busy && nameField.text === AuthSessionController.userName
    actions: [
        {text: Tr.text("cancel"), role: "dismiss", enabled: !profile.busy},
        {text: Tr.text("save_profile"), value: true, role: "main", busy: profile.busy}
    ]

    component Tile: Pressable {
        id: tile

        property string name
        property bool chosen: false
        default property alias picture: face.data

        width: 56
        height: 56
        Accessible.role: Accessible.RadioButton
        Accessible.name: name
        Accessible.checkable: true
        Accessible.checked: chosen

        contentItem: Item {
            id: face

            AppIcon {
                z: 1
                anchors.right: parent.right
                anchors.bottom: parent.bottom
                visible: tile.chosen
                name: "check_circle"
                size: 18
                color: AppPalette.accentInk
            }
        }
        background: Rectangle {
            radius: width / 2
            color: "transparent"
            border.width: 2.5
            border.color: tile.chosen ? AppPalette.accent : "transparent"

            FocusRing { control: tile; radius: parent.radius }
        }
        HoverTip { text: tile.name; wanted: tile.hovered || tile.visualFocus }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceL

        ProfileForm {
            id: profile

            onDone: root.answer(true)
            Component.onCompleted: {
                load();
                nameField.replaceText(name);
            }
        }
        AppTextField {
            id: nameField

            width: parent.width
            focus: true
            label: Tr.text("display_name")
            typingLimit: profile.longestName
            onEdited: profile.name = text
        }
        AppText {
            width: parent.width
            text: Tr.text("choose_avatar_title")
            size: 12
            weight: Font.Bold
            secondary: true
            wrapMode: Text.Wrap
        }
        Flow {
            width: parent.width
            spacing: Theme.spaceM

            Repeater {
                model: profile.presets

                Tile {
                    required property var modelData

                    name: modelData.name
                    chosen: profile.photo === "" && profile.presetId === modelData.id
                    onClicked: profile.choosePreset(modelData.id)

                    Avatar { anchors.centerIn: parent; size: 48; presetId: parent.parent.modelData.id }
                }
            }
            Tile {
                name: Tr.text("upload_photo")
                chosen: profile.photo !== ""
                onClicked: profile.pickAvatar()

                Rectangle {
                    anchors.centerIn: parent
                    width: 48
                    height: 48
                    radius: 24
                    color: AppPalette.raisedSurface
                    border.color: AppPalette.border

                    AppIcon { anchors.centerIn: parent; name: "add_a_photo" }
                    Avatar {
                        anchors.fill: parent
                        visible: profile.photo !== ""
                        size: 48
                        address: profile.photo
                    }
                }
            }
        }
        FormNote {
            width: parent.width
            visible: text !== ""
            text: profile.errorText
            iconName: "error"
            tone: AppPalette.danger
            Accessible.role: Accessible.AlertMessage
            Accessible.name: text
        }
    }
}
