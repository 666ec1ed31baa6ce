import QtQuick
import Korvel.Account
import Korvel.Ui

// The devices on which the user is signed in.
AppPage {
    id: root

    // The login may end while the page is open: then nobody is left whose devices these are.
    readonly property bool isLeft: !AuthSessionController.isSignedIn && !list.busy

    title: "Active Device Sessions"
    onIsLeftChanged: {
        if (isLeft)
            finished(undefined);
    }
    actions: AppIconButton {
        iconName: "refresh"
        toolTip: "Refresh list"
        enabled: !list.busy
        onClicked: list.loadSessions()
    }

    DeviceList {
        id: list

        onDone: root.finished(true)
        Component.onCompleted: loadSessions()
    }

    AppSpinner {
        anchors.centerIn: parent
        visible: list.busy
        size: 32
    }

    AppScrollView {
        anchors.fill: parent
        visible: !list.busy

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(800, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceXl

                Item {
                    width: parent.width
                    height: Math.max(texts.height, others.height)

                    Column {
                        id: texts

                        anchors.left: parent.left
                        anchors.right: others.left
                        anchors.rightMargin: Theme.spaceL
                        anchors.verticalCenter: parent.verticalCenter
                        spacing: 2

                        AppText {
                            width: parent.width
                            text: "Sessions List"
                            size: Theme.fontHeading
                            weight: Font.Bold
                            Accessible.role: Accessible.Heading
                        }
                        AppText {
                            width: parent.width
                            text: "These devices are currently logged into your account."
                            secondary: true
                            wrapMode: Text.Wrap
                        }
                    }
                    AppButton {
                        id: others

                        anchors.right: parent.right
                        anchors.verticalCenter: parent.verticalCenter
                        visible: list.hasOthers
                        width: visible ? implicitWidth : 0
                        iconName: "logout"
                        text: "Sign Out Others"
                        tone: AppPalette.danger
                        onClicked: list.signOutOtherDevices()
                    }
                }
                RetryNote {
                    width: parent.width
                    text: list.errorText
                    buttonText: "Retry"
                    onRetryWanted: list.loadSessions()
                }
                Column {
                    width: parent.width

                    Repeater {
                        model: list.devices

                        DeviceRow {
                            required property var modelData

                            width: parent?.width ?? 0
                            device: modelData
                            onEndWanted: {
                                if (modelData.isCurrent)
                                    list.signOutThisDevice();
                                else
                                    list.signOutDevice(modelData.id, modelData.name);
                            }
                        }
                    }
                }
                AppText {
                    width: parent.width
                    visible: list.isKnown && list.devices.length === 0
                    horizontalAlignment: Text.AlignHCenter
                    text: "No session records found."
                    secondary: true
                }
            }
        }
    }
}
