import QtQuick
import Korvel.Ui

// A whole page above the home screen: a top bar that stays, and the content below it. Tab goes
// through the content before it reaches the actions in the bar, the last things to press.
FocusScope {
    id: root

    property string title
    property string backText: Tr.text("back")
    property alias actions: actionRow.children
    default property alias content: body.data
    // A page with unsaved input is left by its button only.
    property bool closesOnEscape: true
    // Without it only the content ends the page.
    property bool hasBack: true

    signal finished(var result)

    // Pages with unsaved input ask here before they finish.
    function requestClose() {
        finished(undefined);
    }

    implicitWidth: 800
    implicitHeight: 600
    Keys.onEscapePressed: {
        if (closesOnEscape && hasBack)
            requestClose();
    }
    Accessible.role: Accessible.Pane
    Accessible.name: title

    Rectangle {
        anchors.fill: parent
        color: AppPalette.background
    }

    Item {
        id: bar

        width: parent.width
        height: root.hasBack || root.title !== "" ? 56 : 0
        visible: height > 0

        AppIconButton {
            id: back

            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            visible: root.hasBack
            iconName: "arrow_back"
            toolTip: root.backText
            onClicked: root.requestClose()
        }
        AppText {
            anchors.left: root.hasBack ? back.right : parent.left
            anchors.leftMargin: root.hasBack ? Theme.spaceS : Theme.spaceXl
            anchors.right: parent.right
            anchors.rightMargin: actionRow.width + Theme.spaceXl + Theme.spaceL
            anchors.verticalCenter: parent.verticalCenter
            text: root.title
            size: Theme.fontHeading
            weight: Font.Bold
            Accessible.role: Accessible.Heading
        }
        Rectangle {
            anchors.bottom: parent.bottom
            width: parent.width
            height: 1
            color: AppPalette.border
        }
    }

    Item {
        id: body

        anchors.fill: parent
        anchors.topMargin: bar.height
    }

    Row {
        id: actionRow

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceXl
        y: (bar.height - height) / 2
        spacing: Theme.spaceS
    }
}
