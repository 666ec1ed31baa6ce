import QtQuick
import Korvel.Sessions
import Korvel.Ui

// Why a session could not be opened, and the ways on.
AppScrollView {
    id: root

    required property DatabaseSession session

    signal backWanted()

    Item {
        width: parent.width
        implicitHeight: column.height + Theme.spaceXl + Theme.spaceL

        Column {
            id: column

            y: Theme.spaceXl
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(parent.width - 2 * Theme.spaceXl, 560)
            spacing: Theme.spaceL

            Column {
                width: parent.width
                spacing: Theme.spaceS

                AppIcon {
                    anchors.horizontalCenter: parent.horizontalCenter
                    name: "wifi_off"
                    size: 40
                    color: AppPalette.dangerInk
                }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    text: Tr.text("connection_failed")
                    size: Theme.fontDisplay
                    weight: Font.Bold
                }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    wrapMode: Text.Wrap
                    text: Tr.text("unable_to_connect_db", {dbName: root.session.name})
                    secondary: true
                }
            }
            AppCard {
                width: parent.width

                Column {
                    width: parent.width
                    spacing: Theme.spaceS

                    component Detail: DetailRow {
                        width: parent.width
                        visible: value !== ""
                    }

                    Detail {
                        label: Tr.text("database_type")
                        value: root.session.details.type
                        valueItem: EngineChip { type: root.session.details.type }
                    }
                    Detail {
                        label: Tr.text("host_server")
                        value: root.session.details.host
                    }
                    Detail {
                        label: Tr.text("port")
                        value: root.session.details.port
                    }
                    Detail {
                        label: Tr.text("database_name")
                        value: root.session.details.database
                    }
                    Detail {
                        readonly property string host: root.session.details.sshHost

                        label: Tr.text("ssh_tunnel")
                        value: host === "" ? "" : Tr.text("active_with_host", {host: host})
                    }
                }
            }
            AppTextArea {
                width: parent.width
                boxHeight: Math.min(150, wholeHeight)
                label: Tr.text("error_details")
                mono: true
                readOnly: true
                text: root.session.errorText || "Unknown connection error"
            }
            Row {
                anchors.horizontalCenter: parent.horizontalCenter
                spacing: Theme.spaceM

                AppButton {
                    text: Tr.text("edit_settings")
                    iconName: "edit"
                    onClicked: SessionOpeners.editConnection(root.session.profileId)
                }
                AppButton {
                    focus: true
                    text: Tr.text("try_again")
                    iconName: "refresh"
                    kind: AppButton.Filled
                    onClicked: root.session.reconnect()
                }
            }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                text: Tr.text("back_to_my_connections")
                iconName: "arrow_back"
                kind: AppButton.Plain
                onClicked: root.backWanted()
            }
        }
    }
}
