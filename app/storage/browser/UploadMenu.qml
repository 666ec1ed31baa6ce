import QtQuick
import Korvel.Storage
import Korvel.Ui

// The round button that opens into what can be added to a folder.
FocusScope {
    id: root

    required property FileBrowserActions actions

    property bool isOpen: false
    property real progress: isOpen ? 1 : 0

    signal keyboardFreed()

    function toggle() { isOpen = !isOpen; }

    onVisibleChanged: isOpen = false
    // The entries go, and the keyboard would go with them.
    onIsOpenChanged: {
        if (isOpen || !activeFocus)
            return;
        main.forceActiveFocus(Qt.OtherFocusReason);
        keyboardFreed();
    }
    Keys.onEscapePressed: event => {
        event.accepted = isOpen;
        isOpen = false;
    }

    Behavior on progress {
        NumberAnimation { duration: 250; easing.type: Easing.InOutQuad }
    }

    Rectangle {
        anchors.fill: parent
        visible: root.progress > 0
        color: Qt.rgba(0, 0, 0, 0.5 * root.progress)

        MouseArea {
            anchors.fill: parent
            enabled: root.isOpen
            hoverEnabled: true
            onClicked: root.isOpen = false
            onWheel: wheel => wheel.accepted = true
        }
    }

    component RoundButton: Pressable {
        id: round

        property string iconName
        property string toolTip
        property real turn: 0

        Accessible.name: toolTip

        contentItem: Item {
            AppIcon {
                anchors.centerIn: parent
                name: round.iconName
                size: round.width / 2
                color: AppPalette.onAccent
                rotation: round.turn
            }
        }
        background: Rectangle {
            radius: width / 2
            color: Qt.tint(AppPalette.accent, round.stateTint)

            FocusRing { control: round; radius: parent.radius; apart: true }
        }
    }

    Column {
        anchors.right: parent.right
        anchors.bottom: main.top
        anchors.margins: Theme.spaceXl
        anchors.bottomMargin: Theme.spaceL
        visible: root.progress > 0
        opacity: root.progress
        spacing: Theme.spaceM
        transform: Translate { y: 30 * (1 - root.progress) }

        Repeater {
            model: [
                {text: "New Folder", iconName: "create_new_folder", run: () => root.actions.createFolder()},
                {text: "Upload Files", iconName: "upload_file", run: () => root.actions.uploadFiles()},
                {text: "Upload Folder", iconName: "drive_folder_upload", run: () => root.actions.uploadFolder()}
            ]

            Row {
                id: entry

                required property var modelData

                function run() {
                    root.isOpen = false;
                    modelData.run();
                }

                anchors.right: parent?.right
                spacing: Theme.spaceM

                Rectangle {
                    anchors.verticalCenter: parent.verticalCenter
                    width: label.implicitWidth + 2 * Theme.spaceM
                    height: 28
                    radius: Theme.radiusChip
                    color: AppPalette.surface
                    border.color: AppPalette.border

                    AppText {
                        id: label

                        anchors.centerIn: parent
                        text: entry.modelData.text
                        size: Theme.fontSmall
                        weight: Font.DemiBold
                        Accessible.ignored: true
                    }
                    MouseArea {
                        anchors.fill: parent
                        onClicked: entry.run()
                    }
                }
                RoundButton {
                    implicitWidth: 40
                    implicitHeight: 40
                    enabled: root.isOpen
                    iconName: entry.modelData.iconName
                    toolTip: entry.modelData.text
                    onClicked: entry.run()
                }
            }
        }
    }

    RoundButton {
        id: main

        anchors.right: parent.right
        anchors.bottom: parent.bottom
        anchors.margins: Theme.spaceXl
        implicitWidth: 52
        implicitHeight: 52
        iconName: "add"
        toolTip: "Add"
        turn: 45 * root.progress
        onClicked: root.toggle()
    }
}
