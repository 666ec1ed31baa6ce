import QtQuick
import Korvel.Shell
import Korvel.Ui

// All settings of the program. Each control shows the stored value and changes it at once.
AppScrollView {
    id: root

    // Of its own, so that a change of another setting does not make the tiles anew.
    readonly property bool darkMode: SettingsNotifier.darkMode

    Item {
        width: parent.width
        implicitHeight: column.height + 2 * Theme.spaceXl

        Column {
            id: column

            anchors.horizontalCenter: parent.horizontalCenter
            y: Theme.spaceXl
            width: Math.min(800, parent.width) - 2 * Theme.spaceXl
            spacing: 28

            SettingsCard {
                title: Tr.text("interface")

                AppSwitchRow {
                    width: parent.width
                    title: Tr.text("dark_mode")
                    description: Tr.text("dark_mode_desc")
                    checked: root.darkMode
                    onToggleRequested: checked => SettingsNotifier.setDarkMode(checked)
                }
                Divider { }
                SettingRow {
                    title: Tr.text("language_label")

                    AppComboBox {
                        width: 200
                        placeholderText: Tr.text("language_label")
                        model: [
                            {text: "English", value: "en"},
                            {text: "Bahasa Indonesia", value: "id"}
                        ]
                        currentValue: Translator.languageCode
                        onChosen: value => SettingsNotifier.setLanguage(value)
                    }
                }
            }

            SettingsCard {
                title: Tr.text("themes_preset")

                AppText {
                    width: parent.width
                    height: implicitHeight + Theme.spaceM
                    text: Tr.text(root.darkMode ? "dark_themes" : "light_themes")
                    secondary: true
                    weight: Font.DemiBold
                }
                ThemeTiles {
                    width: parent.width
                    presets: AppPalette.presets.filter(preset => preset.isDark === root.darkMode)
                }
            }

            SettingsCard {
                title: Tr.text("query_editor")

                AppSwitchRow {
                    width: parent.width
                    title: Tr.text("auto_format")
                    description: Tr.text("auto_format_pro_desc")
                    checked: SettingsNotifier.autoFormat
                    onToggleRequested: checked => SettingsNotifier.setAutoFormat(checked)
                }
                Divider { }
                AppSwitchRow {
                    width: parent.width
                    title: Tr.text("save_history")
                    description: Tr.text("save_history_desc")
                    checked: SettingsNotifier.saveHistory
                    onToggleRequested: checked => SettingsNotifier.setSaveHistory(checked)
                }
            }

            SettingsCard {
                title: Tr.text("execution_constraints")

                SettingRow {
                    title: Tr.text("query_timeout")
                    description: Tr.text("query_timeout_pro_desc",
                        {seconds: Math.floor(SettingsNotifier.queryTimeout)})

                    AppSlider {
                        width: 150
                        label: Tr.text("query_timeout")
                        from: 10
                        to: 600
                        stepSize: 10
                        value: SettingsNotifier.queryTimeout
                        valueText: Math.round(SettingsNotifier.queryTimeout).toString()
                        onMoved: value => SettingsNotifier.setQueryTimeout(value)
                    }
                }
            }

            AppLockSettings { }

            SettingsCard {
                title: Tr.text("data_management")

                SettingRow {
                    title: Tr.text("clear_all_data")
                    description: Tr.text("clear_all_data_desc")
                        + (ClearAppData.isCloudLinked ? " " + Tr.text("clear_data_cloud_suffix") : "")

                    AppButton {
                        text: Tr.text("clear_all_btn")
                        kind: AppButton.Danger
                        onClicked: DialogService.show(Qt.resolvedUrl("ClearAppDataDialog.qml"), {}, cleared => {
                            if (cleared === true)
                                SnackBar.show("Selected app data has been cleared successfully.", SnackBar.Success);
                        })
                    }
                }
            }

            SettingsCard {
                title: Tr.text("about")

                SettingRow {
                    title: Tr.text("app_name_about")
                    description: About.version ? Tr.text("version", {version: About.version}) : "..."

                    AppButton {
                        text: Tr.text("show_details")
                        kind: AppButton.Plain
                        onClicked: DialogService.show(Qt.resolvedUrl("AboutDialog.qml"))
                    }
                }
                Divider { }
                UpdateRow { }
                Divider { }
                SettingRow {
                    id: licenses

                    title: Tr.text("open_source_licenses")
                    description: Tr.text("open_source_licenses_desc")
                    interactive: true
                    onClicked: PageStack.show(Qt.resolvedUrl("LicensesPage.qml"))

                    AppButton {
                        text: Tr.text("show_details")
                        kind: AppButton.Plain
                        onClicked: licenses.clicked()
                    }
                }
            }
        }
    }

    component Divider: Rectangle {
        width: parent.width
        height: 1
        color: AppPalette.border
    }
}
