import QtQuick
import Korvel.Sync
import Korvel.Ui

// Asks what becomes of the data here when this device no longer syncs. Answers whether they go.
ConfirmDialog {
    id: root

    property bool deletesData: false

    title: Tr.text("disable_sync_title")
    text: Tr.text("disable_sync_confirm")
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: Tr.text("disable"), value: deletesData, role: deletesData ? "destructive" : "main"}
    ]

    component Choice: Pressable {
        id: choice

        required property bool value
        property string title
        property string description
        property color titleColor: AppPalette.primaryText
        readonly property bool selected: root.deletesData === value

        width: parent?.width ?? 0
        padding: Theme.spaceM
        onClicked: root.deletesData = value
        Accessible.role: Accessible.RadioButton
        Accessible.name: title
        Accessible.description: description
        Accessible.checkable: true
        Accessible.checked: selected

        contentItem: Item {
            implicitHeight: texts.height

            AppIcon {
                id: mark

                name: choice.selected ? "radio_button_checked" : "radio_button_unchecked"
                color: choice.selected ? AppPalette.accentInk : AppPalette.secondaryText
            }
            Column {
                id: texts

                anchors.left: mark.right
                anchors.leftMargin: Theme.spaceM
                anchors.right: parent.right
                spacing: 2

                AppText {
                    width: parent.width
                    text: choice.title
                    color: choice.titleColor
                    weight: Font.DemiBold
                    wrapMode: Text.Wrap
                    Accessible.ignored: true
                }
                AppText {
                    width: parent.width
                    text: choice.description
                    size: Theme.fontSmall
                    secondary: true
                    wrapMode: Text.Wrap
                    Accessible.ignored: true
                }
            }
        }
        background: Rectangle {
            radius: Theme.radiusControl
            color: Qt.tint(AppPalette.surface, choice.stateTint)
            border.color: choice.selected ? AppPalette.accent : AppPalette.border

            FocusRing { control: choice }
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Choice {
            value: false
            title: Tr.text("disable_sync_keep_data")
            description: Tr.text("disable_sync_keep_data_desc")
        }
        Choice {
            value: true
            title: Tr.text("disable_sync_delete_all")
            description: Tr.text("disable_sync_delete_all_desc")
            titleColor: AppPalette.dangerInk
        }
    }
}
