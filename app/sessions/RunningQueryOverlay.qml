import QtQuick
import Korvel.Sessions
import Korvel.Ui

// Keeps the page from being used while a statement runs, and offers to end the statement. It takes
// all input at once but shows a little later, so that short runs do not flash.
FocusScope {
    id: root

    required property QueryResultsNotifier results

    signal finished()

    visible: results.running && !results.runningInDialog
    onVisibleChanged: if (visible) unseen.forceActiveFocus()
    Keys.onEscapePressed: results.cancel()

    // Not by `visible`, which also goes with the page when another session is shown.
    Connections {
        target: root.results
        function onRunningChanged() {
            if (!root.results.running)
                root.finished();
        }
        function onRunningLongChanged() {
            if (root.results.runningLong && unseen.activeFocus)
                button.forceActiveFocus();
        }
    }

    // What is typed behind the key that runs must not press what nobody sees yet.
    Item {
        id: unseen

        focus: true
    }

    MouseArea {
        anchors.fill: parent
        hoverEnabled: true
        acceptedButtons: Qt.AllButtons
        onWheel: wheel => wheel.accepted = true
    }

    Rectangle {
        anchors.fill: parent
        opacity: root.results.runningLong ? 1 : 0
        color: Qt.rgba(0, 0, 0, 0.45)

        Rectangle {
            anchors.centerIn: parent
            width: Math.min(320, parent.width - 2 * Theme.spaceXl)
            height: column.height + 2 * Theme.spaceXl
            radius: Theme.radiusCard
            color: AppPalette.surface
            border.color: AppPalette.border

            Column {
                id: column

                anchors.centerIn: parent
                width: parent.width - 2 * Theme.spaceL
                spacing: Theme.spaceM

                AppSpinner {
                    anchors.horizontalCenter: parent.horizontalCenter
                    size: 36
                }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    text: "Executing SQL Query"
                    size: Theme.fontTitle
                    weight: Font.Bold
                }
                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    wrapMode: Text.Wrap
                    text: "Processing results, please wait..."
                    size: Theme.fontSmall
                    secondary: true
                }
                AppButton {
                    id: button

                    anchors.horizontalCenter: parent.horizontalCenter
                    enabled: !root.results.cancelling
                    text: "Cancel"
                    iconName: "close"
                    onClicked: root.results.cancel()
                }
            }
        }
    }
}
