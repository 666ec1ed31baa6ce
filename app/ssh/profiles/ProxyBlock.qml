import QtQuick
import QtQuick.Layouts
import Korvel.Ssh
import Korvel.Ui

// The switch for a proxy before the first server and, while it is on, how to reach it.
ColumnLayout {
    id: root

    required property RouteForm form
    readonly property ProxyForm proxy: form.proxy
    property string description: "Works for direct database connections or SSH tunnel."

    spacing: Theme.spaceM

    AppSwitchRow {
        Layout.fillWidth: true
        title: "Use Proxy (HTTP/SOCKS5)"
        description: root.description
        checked: root.form.useProxy
        onToggleRequested: checked => root.form.useProxy = checked
    }

    RowLayout {
        visible: root.form.useProxy
        spacing: Theme.spaceXl

        AppComboBox {
            Layout.preferredWidth: 184
            Layout.alignment: Qt.AlignTop
            label: "Proxy Type"
            model: [
                {text: "SOCKS5", value: "socks5", iconName: "swap_horiz"},
                {text: "HTTP CONNECT", value: "http", iconName: "http"}
            ]
            currentValue: root.proxy.type
            onChosen: value => root.proxy.type = value
        }
        AppTextField {
            Layout.fillWidth: true
            Layout.alignment: Qt.AlignTop
            label: "Proxy Host"
            placeholderText: "e.g. 127.0.0.1 or proxy.local"
            text: root.proxy.host
            errorText: root.proxy.errors.host ?? ""
            onEdited: root.proxy.host = text
        }
        AppTextField {
            Layout.preferredWidth: 120
            Layout.alignment: Qt.AlignTop
            label: "Proxy Port"
            inputMethodHints: Qt.ImhDigitsOnly
            text: root.proxy.port
            errorText: root.proxy.errors.port ?? ""
            onEdited: root.proxy.port = text
        }
    }

    RowLayout {
        visible: root.form.useProxy
        spacing: Theme.spaceXl

        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Proxy Username (optional)"
            placeholderText: "Leave empty if no auth"
            text: root.proxy.username
            onEdited: root.proxy.username = text
        }
        AppTextField {
            Layout.fillWidth: true
            Layout.preferredWidth: 1
            label: "Proxy Password (optional)"
            secret: true
            text: root.proxy.password
            onEdited: root.proxy.password = text
        }
    }
}
