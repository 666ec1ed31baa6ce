import QtQuick
import Korvel.Shell
import Korvel.Ui

// Lets the user choose kinds of saved data, asks once more, and deletes them.
ConfirmDialog {
    id: root

    property int kinds: 0
    // Stands for what has no category of its own, too.
    property bool everything: false

    readonly property string cloudSuffix: ClearAppData.isCloudLinked ? " " + Tr.text("clear_data_cloud_suffix") : ""
    readonly property var categories: [
        {kind: ClearAppData.Connections, title: "Database Connections",
            description: "Delete all saved connection configurations and active tabs." + cloudSuffix},
        {kind: ClearAppData.SshClients, title: "SSH Terminal Clients",
            description: "Delete all saved SSH profiles, private keys, and terminal data." + cloudSuffix},
        {kind: ClearAppData.StorageHosts, title: "Storage Host Configs",
            description: "Delete all configured cloud S3, FTP, and SFTP connections." + cloudSuffix},
        {kind: ClearAppData.QueryHistory, title: "SQL Query History",
            description: "Remove all executed SQL command logs (excluding bookmarks)."},
        {kind: ClearAppData.SavedQueries, title: "Saved / Bookmarked Queries",
            description: "Delete all your bookmarked and saved SQL query templates."},
        {kind: ClearAppData.KnownHosts, title: "SSH Trusted Host Keys",
            description: "Clear all saved SSH host key fingerprints. Re-authenticates host keys on next connection."}
    ]

    function toggleEverything() {
        everything = !everything;
        if (everything)
            kinds = ClearAppData.AllKinds;
    }
    function toggle(kind: int) {
        kinds ^= kind;
        everything = kinds === ClearAppData.AllKinds;
    }

    function choose(value: var) {
        if (value !== true) {
            answer(false);
            return;
        }
        DialogService.show(Qt.resolvedUrl("ConfirmClearDialog.qml"), {}, agreed => {
            if (agreed !== true)
                return;
            const error = ClearAppData.clearSelected(root.kinds, root.everything);
            if (error === "")
                root.answer(true);
            else
                SnackBar.show("Failed to clear data: " + error, SnackBar.Danger);
        });
    }

    component Category: Pressable {
        id: tile

        property string title
        property string description
        property color tint: AppPalette.accent
        property bool checked: false

        width: parent?.width ?? 0
        topPadding: Theme.spaceS
        bottomPadding: Theme.spaceS
        opacity: enabled ? 1 : 0.45
        Accessible.role: Accessible.CheckBox
        Accessible.name: title
        Accessible.description: description
        Accessible.checkable: true
        Accessible.checked: checked

        contentItem: Item {
            implicitHeight: texts.height

            AppIcon {
                id: box

                name: tile.checked ? "check_box" : "check_box_outline_blank"
                color: tile.checked ? tile.tint : AppPalette.secondaryText
            }
            Column {
                id: texts

                anchors.left: box.right
                anchors.leftMargin: Theme.spaceM
                anchors.right: parent.right
                spacing: 2

                AppText {
                    width: parent.width
                    text: tile.title
                    weight: Font.DemiBold
                    Accessible.ignored: true
                }
                AppText {
                    width: parent.width
                    text: tile.description
                    size: Theme.fontSmall
                    secondary: true
                    wrapMode: Text.Wrap
                    Accessible.ignored: true
                }
            }
        }
        background: Item {
            FocusRing {
                control: tile
                anchors.leftMargin: -Theme.spaceXs
                anchors.rightMargin: -Theme.spaceXs
            }
        }
    }

    title: "Clear App Data"
    iconName: "warning"
    titleColor: AppPalette.dangerInk
    text: "Select the categories of data you want to delete. This action is permanent and cannot be undone."
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: "Clear Selected", value: true, role: "destructive", enabled: kinds !== 0}
    ]

    Column {
        width: parent.width
        spacing: Theme.spaceXs

        Rectangle {
            width: parent.width
            visible: ClearAppData.isCloudLinked
            height: visible ? warning.height + 2 * Theme.spaceM : 0
            radius: Theme.radiusControl
            color: AppPalette.faded(AppPalette.danger, 0.1)
            border.color: AppPalette.faded(AppPalette.danger, 0.4)

            AppIcon {
                x: Theme.spaceM
                anchors.verticalCenter: parent.verticalCenter
                name: "cloud_off"
                color: AppPalette.dangerInk
            }
            AppText {
                id: warning

                x: 20 + 2 * Theme.spaceM
                anchors.verticalCenter: parent.verticalCenter
                width: parent.width - x - Theme.spaceM
                text: Tr.text("clear_app_data_cloud_warning")
                size: Theme.fontSmall
                wrapMode: Text.Wrap
            }
        }
        Category {
            title: "Clear All Data"
            description: "Deletes all local databases, SSH terminals, storage, and history." + root.cloudSuffix
            tint: AppPalette.danger
            checked: root.everything
            onClicked: root.toggleEverything()
        }
        Rectangle { width: parent.width; height: 1; color: AppPalette.border }
        Repeater {
            model: root.categories

            Category {
                required property var modelData

                title: modelData.title
                description: modelData.description
                enabled: !root.everything
                checked: (root.kinds & modelData.kind) !== 0
                onClicked: root.toggle(modelData.kind)
            }
        }
    }
}
