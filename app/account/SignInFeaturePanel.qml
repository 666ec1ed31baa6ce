import QtQuick
import Korvel.Ui

// What an account gives.
Rectangle {
    readonly property var features: [
        {iconName: "vpn_key", title: "Zero-Knowledge Security",
            description: "Credentials are encrypted client-side using your master key. Passwords leave this device only encrypted."},
        {iconName: "sync", title: "Automated Live Sync",
            description: "Your connection configs sync after each change. No manual exporting or importing configurations required."},
        {iconName: "devices", title: "Multi-Device Management",
            description: "Link and sync database list settings between up to 5 authorized device sessions simultaneously."}
    ]

    color: AppPalette.faded(AppPalette.accent, 0.06)
    implicitHeight: column.height + 2 * Theme.spaceXl

    Column {
        id: column

        anchors.verticalCenter: parent.verticalCenter
        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        spacing: Theme.spaceL

        AppLogo { size: 64 }
        AppText {
            width: parent.width
            text: "KORVEL Cloud Sync"
            size: 24
            weight: Font.Bold
            wrapMode: Text.Wrap
            Accessible.role: Accessible.Heading
        }
        AppText {
            width: parent.width
            text: "Backup and synchronize your connection profiles securely across all environments."
            secondary: true
            wrapMode: Text.Wrap
            lineHeight: 1.4
        }
        Repeater {
            model: parent.parent.features

            Item {
                id: feature

                required property var modelData

                width: column.width
                height: texts.height

                Rectangle {
                    width: 32
                    height: 32
                    radius: Theme.radiusControl
                    color: AppPalette.faded(AppPalette.accent, 0.15)

                    AppIcon {
                        anchors.centerIn: parent
                        name: feature.modelData.iconName
                        size: 16
                        color: AppPalette.accentInk
                    }
                }
                Column {
                    id: texts

                    x: 32 + Theme.spaceM
                    width: parent.width - x
                    spacing: 2

                    AppText {
                        width: parent.width
                        text: feature.modelData.title
                        weight: Font.Bold
                        wrapMode: Text.Wrap
                    }
                    AppText {
                        width: parent.width
                        text: feature.modelData.description
                        size: 12
                        secondary: true
                        wrapMode: Text.Wrap
                        lineHeight: 1.3
                    }
                }
            }
        }
    }
}
