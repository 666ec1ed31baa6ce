import QtQuick
import Korvel.Grid
import Korvel.Ui

// Tells how a run ended that has no rows to show.
Item {
    id: root

    property color tone
    property string iconName
    property string title
    property bool wasSent: true
    property string database
    property string facts
    property string warning
    property string text
    readonly property textBeginning beginning: TextBeginnings.of(text)

    function focusText() { body.forceActiveFocus(Qt.OtherFocusReason); }

    Rectangle {
        anchors.fill: parent
        anchors.margins: Theme.spaceM
        radius: Theme.radiusControl
        color: AppPalette.faded(root.tone, 0.06)
        border.color: AppPalette.faded(root.tone, 0.4)

        AppIcon {
            id: icon

            x: Theme.spaceM
            y: Theme.spaceM
            name: root.iconName
            color: root.tone
        }
        Column {
            id: head

            anchors { left: icon.right; right: parent.right; top: parent.top }
            anchors { leftMargin: Theme.spaceS; rightMargin: Theme.spaceM; topMargin: Theme.spaceM }
            spacing: Theme.spaceXs

            AppText {
                height: icon.height
                verticalAlignment: Text.AlignVCenter
                text: root.title
                weight: Font.Bold
            }
            HintedText {
                width: parent.width
                text: [(root.wasSent ? "Executed on: " : "Not sent to: ") + (root.database || "Server/DDL (no database selected)"), root.facts]
                    .filter(part => part !== "").join(" · ")
                size: Theme.fontSmall
                secondary: true
            }
            AppText {
                visible: text !== ""
                width: parent.width
                text: root.warning
                color: AppPalette.letterInk(AppPalette.amber)
                wrapMode: Text.Wrap
                maximumLineCount: 8
                elide: Text.ElideRight
            }
        }

        AppTextArea {
            id: body

            // Its letters stand below those of the title.
            anchors { left: head.left; right: parent.right; top: head.bottom; leftMargin: -Theme.spaceM; topMargin: Theme.spaceXs }
            boxHeight: parent.height - y - messageRoom - (messageRoom > 0 ? Theme.spaceS : 0)
            text: root.beginning.text
            supportingText: root.beginning.extent
            flat: true
            mono: true
            readOnly: true
            spokenName: root.title
        }
    }
}
