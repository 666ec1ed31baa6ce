import QtQuick
import Korvel.Ssh
import Korvel.Ui

// The blocks of a route, as the forms of profiles show them.
AppPage {
    id: root

    readonly property alias form: route
    property string message

    signal openRequested()

    title: "Route"
    actions: AppButton {
        text: "Open"
        kind: AppButton.Filled
        onClicked: {
            root.message = route.validateConnectionRoute();
            if (root.message === "")
                root.openRequested();
        }
    }

    RouteForm {
        id: route

        useSSH: true
    }

    AppScrollView {
        anchors.fill: parent
        focus: true

        FocusScope {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl
            focus: true

            Column {
                id: column

                anchors.horizontalCenter: parent.horizontalCenter
                y: Theme.spaceXl
                width: Math.min(760, parent.width - 2 * Theme.spaceXl)
                spacing: Theme.spaceL

                SectionCard {
                    width: parent.width
                    title: "SSH Tunnel"
                    iconName: "vpn_lock"

                    Column {
                        width: parent.width
                        spacing: Theme.spaceL

                        SshLoginBlock {
                            width: parent.width
                            login: route.server
                            offersSavingKey: true
                        }
                        JumpHostBlock { width: parent.width; form: route }
                        ProxyBlock { width: parent.width; form: route }
                    }
                }
            }
        }
    }
}
