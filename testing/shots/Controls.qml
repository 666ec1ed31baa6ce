import QtQuick
import QtQuick.Layouts
import Korvel.Ui

// The shared controls in their states.
AppPage {
    title: "Controls & <b>names</b>"
    actions: [
        AppButton { text: "Test Connection"; iconName: "network_check" },
        AppButton { text: "Save"; iconName: "save"; kind: AppButton.Filled }
    ]

    AppScrollView {
        anchors.fill: parent

        ColumnLayout {
            width: parent.width
            spacing: Theme.spaceL

            Flow {
                Layout.fillWidth: true
                Layout.margins: Theme.spaceXl
                Layout.bottomMargin: 0
                spacing: Theme.spaceS

                AppButton { text: "Filled"; kind: AppButton.Filled; iconName: "add" }
                AppButton { text: "Outlined"; iconName: "history" }
                AppButton { text: "Plain"; kind: AppButton.Plain }
                AppButton { text: "Danger"; kind: AppButton.Danger; iconName: "delete" }
                AppButton { text: "Busy"; busy: true }
                AppButton { text: "Off"; kind: AppButton.Filled; enabled: false }
                AppButton { text: "Off"; enabled: false }
                AppIconButton { iconName: "refresh"; toolTip: "Refresh" }
                AppIconButton { iconName: "more_vert"; toolTip: "More"; enabled: false }
                RefreshActionButton { busy: true }
                AppCheckBox { text: "Ticked"; checked: true }
                AppCheckBox { text: "Not ticked" }
                AppCheckBox { text: "Off"; checked: true; enabled: false }
            }

            GridLayout {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                columns: 3
                columnSpacing: Theme.spaceL
                rowSpacing: Theme.spaceM

                AppTextField {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Connection Name"
                    text: "Orders"
                    focus: true
                }
                AppTextField {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Port"
                    text: "54321x"
                    errorText: "Port must be a valid number"
                }
                AppTextField {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Password"
                    text: "secret secret"
                    secret: true
                }
                AppComboBox {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Log-in"
                    model: [{text: "Saved key: deploy", value: 1, iconName: "vpn_key"}]
                    currentValue: 1
                    supportingText: "This route is shared with 2 other profiles"
                }
                AppComboBox {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Nothing chosen"
                    placeholderText: "Choose one"
                    errorText: "Choose a log-in"
                }
                AppTextField {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Off"
                    placeholderText: "Nothing here"
                    enabled: false
                }
                FilePathField {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Private Key"
                    path: "/home/ada/.ssh/id_ed25519"
                }
                AppTextArea {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    label: "Statement"
                    text: "SELECT * FROM orders\nWHERE total >= 10 AND a -> 'b' <> c;"
                    mono: true
                }
                ColumnLayout {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    Layout.alignment: Qt.AlignTop
                    AppSwitchRow {
                        Layout.fillWidth: true
                        title: "Dark Mode"
                        description: "Use the dark colours"
                        iconName: "dark_mode"
                        checked: true
                    }
                    AppSwitchRow { Layout.fillWidth: true; title: "Auto Format" }
                    AppSlider { Layout.fillWidth: true; from: 0; to: 10; value: 4 }
                }
            }

            OverflowTabRow {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                model: ["SELECT orders", "Stock update", "Query 3", "Query 4", "Customers",
                    "A tab with a longer name", "Sales"]
                currentIndex: 1
                delegate: Rectangle {
                    required property int index
                    required property string modelData
                    width: name.implicitWidth + 2 * Theme.spaceL
                    height: 32
                    radius: Theme.radiusControl
                    color: index === 1 ? AppPalette.selectedTint : AppPalette.surface
                    AppText { id: name; anchors.centerIn: parent; text: parent.modelData }
                }
                trailing: AppIconButton { iconName: "add"; toolTip: "New tab" }
            }

            RowLayout {
                Layout.fillWidth: true
                Layout.leftMargin: Theme.spaceXl
                Layout.rightMargin: Theme.spaceXl
                Layout.bottomMargin: Theme.spaceXl
                spacing: Theme.spaceL

                AppCard {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    interactive: true
                    selected: true
                    AppText { width: parent.width; text: "A selected card" }
                }
                AppCard {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    AppText { width: parent.width; text: "A card"; secondary: true }
                }
                SectionCard {
                    Layout.fillWidth: true
                    Layout.preferredWidth: 1
                    title: "SSL/TLS"
                    subtitle: "verify-full"
                    iconName: "lock"
                    expanded: false
                }
            }
        }
    }
}
