import QtQuick
import QtQuick.Templates as T
import Korvel.Shell
import Korvel.Ui

// Tells of a newer version, which the user's browser fetches.
ConfirmDialog {
    id: root

    // Perhaps in the midst of typing: then no key may press a button.
    property bool comesByItself: false

    readonly property bool forced: UpdateService.forceUpdate
    readonly property bool hasAddress: UpdateService.downloadHost !== ""

    function choose(value: var) {
        // The dialog stays: nobody knows what becomes of the download.
        if (value === "update") {
            UpdateService.openDownloadUrl();
            return;
        }
        if (value === "skip")
            UpdateService.skipVersion();
        answer(value);
    }
    function focusFirst() {
        const button = comesByItself ? null : buttonOf("main") ?? buttonOf("dismiss");
        (button ?? quiet).forceActiveFocus(Qt.TabFocusReason);
    }

    maximumWidth: 420
    iconName: "system_update_alt"
    title: Tr.text(forced ? "force_update_title" : "update_available_title")
    closePolicy: forced ? T.Popup.NoAutoClose : T.Popup.CloseOnEscape | T.Popup.CloseOnPressOutside
    actions: {
        if (forced)
            return [{text: Tr.text("update_now_btn"), value: "update", role: "main"}];
        const others = [
            {text: Tr.text("skip_version_btn"), value: "skip"},
            {text: Tr.text("later_btn"), value: "later", role: "dismiss"}
        ];
        return hasAddress ? [...others, {text: Tr.text("update_btn"), value: "update", role: "main"}] : others;
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Item {
            id: quiet

            Keys.onPressed: event => {
                if (event.key !== Qt.Key_Escape && event.key !== Qt.Key_Tab && event.key !== Qt.Key_Backtab)
                    event.accepted = true;
            }
            Accessible.role: Accessible.AlertMessage
            Accessible.name: root.title
        }
        AppText {
            text: "v" + UpdateService.latestVersion
            width: parent.width
            weight: Font.DemiBold
        }
        AppText {
            text: Tr.text("release_notes_label")
            size: Theme.fontSmall
            secondary: true
        }
        Rectangle {
            width: parent.width
            height: 120
            radius: Theme.radiusControl
            color: AppPalette.background
            border.color: AppPalette.border

            AppScrollView {
                anchors.fill: parent
                anchors.margins: Theme.spaceM

                AppText {
                    width: parent.width
                    text: UpdateService.releaseNotes || Tr.text("default_release_notes")
                    size: Theme.fontSmall
                    wrapMode: Text.Wrap
                }
            }
        }
        AppText {
            visible: root.hasAddress
            width: parent.width
            text: Tr.text("update_browser_opens", {host: UpdateService.downloadHost})
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
    }
}
