import QtQuick
import Korvel.Ui

// Lets the user choose the folder of a profile. The answer "create" asks for a new one.
ConfirmDialog {
    id: root

    property var folders // the page's ProfileFolders
    property string profileId
    property string folderId // where the profile is

    // As it was at the opening: no entry moves away under the mouse.
    property var entries: []

    function moveTo(id: string) {
        failure.text = folders.move(profileId, id);
        if (failure.text === "")
            answer(undefined);
    }

    component Entry: Pressable {
        id: entry

        property string text
        property string iconName
        property bool checked: false
        property color inkColor: AppPalette.primaryText

        width: parent.width
        implicitHeight: 40
        leftPadding: Theme.spaceM
        rightPadding: Theme.spaceM
        Accessible.name: text
        Accessible.checkable: true
        Accessible.checked: checked
        Keys.onUpPressed: nextItemInFocusChain(false).forceActiveFocus(Qt.BacktabFocusReason)
        Keys.onDownPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)

        contentItem: Item {
            AppIcon {
                id: picture

                anchors.verticalCenter: parent.verticalCenter
                name: entry.iconName
                color: AppPalette.accentInk
            }
            HintedText {
                anchors.left: picture.right
                anchors.leftMargin: Theme.spaceM
                anchors.right: mark.left
                anchors.rightMargin: Theme.spaceS
                anchors.verticalCenter: parent.verticalCenter
                text: entry.text
                color: entry.inkColor
            }
            AppIcon {
                id: mark

                anchors.right: parent.right
                anchors.verticalCenter: parent.verticalCenter
                visible: entry.checked
                name: "check"
                color: AppPalette.accentInk
            }
        }
        background: Rectangle {
            radius: Theme.radiusControl
            color: entry.stateTint

            FocusRing { control: entry }
        }
    }

    component Line: Rectangle {
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    closesOnClickBeside: true
    maximumWidth: 320 + 2 * padding
    onAboutToShow: entries = folders.all

    Column {
        width: parent.width
        spacing: Theme.spaceXs

        Entry {
            focus: true
            text: "Root / Uncategorized"
            iconName: "home"
            checked: root.folderId === ""
            onClicked: root.moveTo("")
        }
        Line { }
        Repeater {
            model: root.entries

            Entry {
                required property var modelData

                text: modelData.name
                iconName: "folder"
                checked: modelData.id === root.folderId
                onClicked: root.moveTo(modelData.id)
            }
        }
        Line { visible: root.entries.length > 0 }
        Entry {
            text: "Create New Folder..."
            iconName: "create_new_folder"
            inkColor: AppPalette.accentInk
            Accessible.checkable: false
            onClicked: root.answer("create")
        }
        AppText {
            id: failure

            visible: text !== ""
            width: parent.width
            color: AppPalette.dangerInk
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }
}
