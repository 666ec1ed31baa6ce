import QtQuick
import Korvel.Ui

// All that a start shows that finds the saved data with another program.
Rectangle {
    id: root

    required property string otherComputer // empty: this one
    readonly property string reason: otherComputer ? "data_in_use_elsewhere" : "data_in_use_silent"

    width: 480
    height: column.height + 2 * Theme.spaceXl
    color: AppPalette.background

    Accessible.role: Accessible.Dialog
    Accessible.name: heading.text
    Accessible.description: explanation.text

    AppLogo {
        id: logo

        x: Theme.spaceXl
        y: Theme.spaceXl
    }
    Column {
        id: column

        anchors.left: logo.right
        anchors.leftMargin: Theme.spaceL
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceXl
        y: Theme.spaceXl
        spacing: Theme.spaceM

        AppText {
            id: heading

            width: parent.width
            text: Tr.text(root.reason + "_title", {computer: root.otherComputer})
            size: Theme.fontHeading
            weight: Font.Bold
            wrapMode: Text.Wrap
            Accessible.role: Accessible.Heading
        }
        AppText {
            id: explanation

            width: parent.width
            text: Tr.text(root.reason, {computer: root.otherComputer})
            secondary: true
            wrapMode: Text.Wrap
            lineHeight: 1.4
        }
        AppButton {
            anchors.right: parent.right
            text: Tr.text("close")
            kind: AppButton.Filled
            focus: true
            onClicked: Window.window.close()
            Keys.onEscapePressed: clicked()
        }
    }
}
