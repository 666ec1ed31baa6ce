import QtQuick
import Korvel.Account
import Korvel.Shell
import Korvel.Ui

// Introduces the program to a new user, page by page.
AppPage {
    id: root

    // Some pages tell of what only an account brings.
    readonly property bool hasBackend: AuthSessionController.hasBackend

    readonly property var pages: [
        {
            iconName: "lan",
            title: "Unified Database Client, SSH Terminal & Cloud Storage Client",
            description: "Manage all remote databases, active SSH client terminals, and cloud/network storage in a single unified workspace.",
            bullets: [
                "Supports PostgreSQL, MySQL, MariaDB, SQLite, SQL Server, CockroachDB, YugabyteDB, Aurora, Redshift, & Oracle",
                "Built-in secure SSH terminals, key manager & port forwarding tunnels",
                "Connect directly to SFTP, FTP/FTPS, Amazon S3, & S3-Compatible storage",
                "Import and export SQL scripts and CSV tables"
            ],
            colors: ["#2CCB7A", "#1A8F5A"],
            chips: ["SQL DBs", "SSH Terminal", "S3 & SFTP/FTP"]
        },
        {
            iconName: "tab",
            title: "Multi-Session Connection Tabs",
            description: "Establish multiple concurrent connections and switch between active databases or terminals using tabs.",
            bullets: [
                "Isolated query editor history and schema tree state",
                "Fast tab switcher navigation bar for multitasking"
            ],
            colors: ["#FFB347", "#FF6B7A"],
            chips: ["Tab Switcher", "Multi-Session"]
        },
        {
            needsBackend: true,
            iconName: "cloud_sync",
            title: "End-to-End Encrypted Sync",
            description: "Sync your connections, keys, and saved queries securely across iOS, Android, macOS, and Windows.",
            bullets: [
                "Client-side Master Password encryption",
                "Zero-Knowledge protection (AES-256)",
                "Seamless sync across Android, iOS, macOS, & Windows",
                "Automatic cloud backup & instant restore"
            ],
            colors: ["#5B8CFF", "#3249D8"],
            chips: ["Cross-Platform", "E2EE Sync", "Master Password"]
        }
    ].filter(page => hasBackend || !page.needsBackend)
    // The smallest window has just the room for the longest page.
    readonly property bool isTight: height < 700
    readonly property bool isLast: pager.currentIndex === pages.length - 1

    hasBack: false

    OnboardingPicture {
        id: picture

        width: parent.width * 2 / 5
        height: parent.height
        page: root.pages[pager.currentIndex]
    }

    Rectangle {
        anchors.left: picture.right
        anchors.right: parent.right
        height: parent.height
        color: AppPalette.surface

        ListView {
            id: pager

            x: root.isTight ? 32 : 48
            y: root.isTight ? 20 : 40
            width: parent.width - 2 * x
            height: next.y - y - Theme.spaceXl
            orientation: ListView.Horizontal
            snapMode: ListView.SnapOneItem
            highlightRangeMode: ListView.StrictlyEnforceRange
            highlightMoveDuration: 400
            keyNavigationEnabled: false
            clip: true
            spacing: 48
            model: root.pages

            delegate: AppScrollView {
                id: pageText

                required property var modelData
                required property int index

                width: pager.width
                height: pager.height
                focus: false
                // What lies beside the page is not on the screen.
                opacity: index === pager.currentIndex || pager.moving ? 1 : 0

                Item {
                    width: pageText.width
                    implicitHeight: Math.max(pageText.height, column.height)

                    Column {
                        id: column

                        anchors.verticalCenter: parent.verticalCenter
                        width: parent.width

                        AppText {
                            width: parent.width
                            text: pageText.modelData.title
                            size: root.isTight ? 22 : 28
                            weight: Font.Bold
                            wrapMode: Text.Wrap
                            Accessible.role: Accessible.Heading
                        }
                        Item { width: 1; height: Theme.spaceM }
                        AppText {
                            width: parent.width
                            text: pageText.modelData.description
                            secondary: true
                            wrapMode: Text.Wrap
                            lineHeight: 1.5
                        }
                        Item { width: 1; height: root.isTight ? Theme.spaceL : Theme.spaceXl }
                        Column {
                            width: parent.width
                            spacing: root.isTight ? Theme.spaceS : Theme.spaceM

                            Repeater {
                                model: pageText.modelData.bullets

                                CheckBulletRow {
                                    required property string modelData

                                    width: column.width
                                    text: modelData
                                    compact: root.isTight
                                    tint: pageText.modelData.colors[0]
                                }
                            }
                        }
                    }
                }
            }
        }

        Row {
            x: pager.x
            anchors.verticalCenter: next.verticalCenter
            spacing: Theme.spaceS

            Repeater {
                model: root.pages.length

                Rectangle {
                    required property int index

                    width: index === pager.currentIndex ? 28 : 8
                    height: 8
                    radius: 4
                    color: index === pager.currentIndex ? AppPalette.accent : AppPalette.border

                    Behavior on width { NumberAnimation { duration: 250 } }
                }
            }
        }
        AppButton {
            id: next

            anchors.right: parent.right
            anchors.rightMargin: pager.x
            anchors.bottom: parent.bottom
            anchors.bottomMargin: pager.y
            width: 160
            height: 48
            focus: true
            kind: AppButton.Filled
            text: root.isLast ? "Get Started" : "Continue"
            onClicked: {
                if (root.isLast)
                    root.finished(true);
                else
                    pager.currentIndex += 1;
            }
            Component.onCompleted: forceActiveFocus(Qt.TabFocusReason)
        }
    }
}
