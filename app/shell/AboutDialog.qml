import QtQuick
import Korvel.Account
import Korvel.Shell
import Korvel.Ui

// Which version runs, and who answers for it.
ConfirmDialog {
    title: Tr.text("about")
    actions: [{text: Tr.text("close"), role: "dismiss"}]

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppLogo { anchors.horizontalCenter: parent.horizontalCenter }
        Line {
            text: About.version
                ? Tr.text("version_with_build", {version: About.version, build: About.buildNumber})
                : "..."
            size: Theme.fontBody
        }
        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        Line { text: Tr.text("about_notice") }
        Line {
            visible: AuthSessionController.hasBackend
            text: Tr.text("about_contact")
        }
    }

    component Line: AppText {
        width: parent.width
        size: Theme.fontSmall
        secondary: true
        horizontalAlignment: Text.AlignHCenter
        wrapMode: Text.Wrap
    }
}
