import QtQuick
import Korvel.Store
import Korvel.Ui

// Greets a new user while the key to the saved data is made ready.
AppPage {
    id: root

    readonly property var steps: [
        {iconName: "folder_special", key: "local_vault_step1"},
        {iconName: "vpn_key", key: "local_vault_step2"},
        {iconName: "verified_user", key: "local_vault_step3"}
    ]
    property bool isReady: false
    property real progress: 0
    property bool isBusy: false

    function getStarted() {
        isBusy = true;
        VaultActions.completeLocalVaultWelcome();
    }

    hasBack: false

    // The key is there before this page shows; the user gets the time to see what was done.
    SequentialAnimation {
        running: true

        PauseAnimation { duration: 1400 }
        ScriptAction { script: root.isReady = true }
    }

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: Math.max(root.height, column.height + 2 * Theme.spaceXl)

            Column {
                id: column

                anchors.centerIn: parent
                width: Math.min(720, parent.width - 2 * Theme.spaceXl)

                Rectangle {
                    id: badge

                    anchors.horizontalCenter: parent.horizontalCenter
                    width: 100
                    height: 100
                    radius: 50
                    border.width: 2
                    border.color: AppPalette.faded(AppPalette.accent, 0.45)
                    gradient: Gradient {
                        GradientStop { position: 0; color: AppPalette.faded(AppPalette.accent, 0.35) }
                        GradientStop { position: 1; color: AppPalette.faded(AppPalette.accent, 0.05) }
                    }

                    AppIcon {
                        anchors.centerIn: parent
                        name: "enhanced_encryption"
                        size: 48
                        color: AppPalette.accentInk
                    }
                    // Ends with the preparation, so that a page at rest draws nothing.
                    SequentialAnimation on scale {
                        running: !root.isReady
                        loops: Animation.Infinite

                        NumberAnimation { from: 0.92; to: 1.08; duration: 1800; easing.type: Easing.InOutQuad }
                        NumberAnimation { from: 1.08; to: 0.92; duration: 1800; easing.type: Easing.InOutQuad }
                    }
                }
                Item { width: 1; height: Theme.spaceXl }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    text: Tr.text("local_vault_welcome_title")
                    size: 26
                    weight: Font.Bold
                    wrapMode: Text.Wrap
                    Accessible.role: Accessible.Heading
                }
                Item { width: 1; height: Theme.spaceM }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    text: Tr.text("local_vault_welcome_desc")
                    size: 15
                    secondary: true
                    wrapMode: Text.Wrap
                    lineHeight: 1.5
                }
                Item { width: 1; height: Theme.spaceXl }
                Rectangle {
                    width: parent.width
                    height: 4
                    radius: 2
                    color: AppPalette.border

                    Rectangle {
                        width: parent.width * (root.isReady ? 1 : root.progress)
                        height: parent.height
                        radius: 2
                        color: AppPalette.accent
                    }
                    NumberAnimation {
                        target: root
                        property: "progress"
                        running: !root.isReady
                        from: 0
                        to: 1
                        duration: 4200
                    }
                }
                Item { width: 1; height: Theme.spaceXl }
                Row {
                    id: tiles

                    width: parent.width
                    spacing: Theme.spaceS

                    Repeater {
                        model: root.steps

                        VaultWelcomeStepTile {
                            required property var modelData

                            width: (tiles.width - 2 * tiles.spacing) / 3
                            iconName: modelData.iconName
                            title: Tr.text(modelData.key + "_title")
                            description: Tr.text(modelData.key + "_desc")
                            currentIndex: 0
                            allDone: root.isReady
                        }
                    }
                }
                Item { width: 1; height: Theme.spaceXl }
                // As high as what takes its place, so that nothing moves under the mouse.
                Item {
                    width: parent.width
                    height: ready.implicitHeight

                    AppText {
                        anchors.horizontalCenter: parent.horizontalCenter
                        visible: !root.isReady
                        text: Tr.text("local_vault_please_wait")
                        size: 12
                        secondary: true
                    }
                    Column {
                        id: ready

                        width: parent.width
                        visible: root.isReady
                        spacing: Theme.spaceL
                        onVisibleChanged: {
                            if (visible)
                                start.forceActiveFocus(Qt.TabFocusReason);
                        }

                        Row {
                            anchors.horizontalCenter: parent.horizontalCenter
                            spacing: Theme.spaceS

                            AppIcon { name: "check_circle"; color: AppPalette.accentInk }
                            AppText {
                                anchors.verticalCenter: parent.verticalCenter
                                text: Tr.text("local_vault_ready")
                                size: Theme.fontSmall
                            }
                        }
                        AppButton {
                            id: start

                            width: parent.width
                            height: 48
                            kind: AppButton.Filled
                            busy: root.isBusy
                            text: Tr.text("local_vault_get_started")
                            onClicked: root.getStarted()
                        }
                    }
                }
            }
        }
    }
}
