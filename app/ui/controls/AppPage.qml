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
    // Without it only the content ends the page.
    property bool hasBack: true
    // True while something was typed that the page would take along: whatever leads out then asks
    // first, and so does closing the window.
    property bool hasUnsavedEntries: false
    // These entries are just being saved, so that there may soon be nothing to ask about.
    property bool isSaving: false
    // Where a stray key would cost more than typed entries.
    property bool closesOnEscape: true

    signal finished(var result)

    // What the back button and Escape do.
    function requestClose() { leave(); }
    // After a question, where something would be lost.
    function leave() {
        if (hasUnsavedEntries)
            UnsavedForms.leave(root, () => finished(undefined));
        else
            finished(undefined);
    }

    Component.onCompleted: UnsavedForms.watch(root)

    implicitWidth: 800
    implicitHeight: 600
    Keys.onEscapePressed: {
        if (hasBack && closesOnEscape)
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
