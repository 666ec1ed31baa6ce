import QtQuick
import Korvel.Sessions
import Korvel.Ui

// Keeps the mouse from the page while a statement runs, and offers to end the statement. It shows a
// little later, so that short runs do not flash. Who goes on typing behind it loses no letter: the
// page decides whether the keyboard has anything to do elsewhere, and Escape ends the statement from
// wherever it is.
FocusScope {
    id: root

    required property QueryResultsNotifier results

    signal cancelWanted()
    signal finished()

    readonly property bool shown: visible && results.runningLong

    visible: results.running && !results.runningInDialog
    Shortcut {
        enabled: root.visible
        sequence: "Escape"
        autoRepeat: false
        onActivated: {
            if (!DoublePresses.isSecond(root)) // it would end another statement
                root.cancelWanted();
        }
    }

    // Not by `visible`, which also goes with the page when another session is shown.
    Connections {
        target: root.results
        function onRunningChanged() {
            if (!root.results.running)
                root.finished();
        }
    }

    MouseArea {
        anchors.fill: parent
        hoverEnabled: true
        acceptedButtons: Qt.AllButtons
        onWheel: wheel => wheel.accepted = true
    }

    Rectangle {
        anchors.fill: parent
        opacity: root.shown ? 1 : 0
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
                    id: words

                    // Not the button, which a blank that somebody is still typing would press.
                    focus: true
                    activeFocusOnTab: true // from here the key leads to the button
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
                    anchors.horizontalCenter: parent.horizontalCenter
                    enabled: !root.results.cancelling
                    ignoresSecondClick: true
                    focusPolicy: Qt.TabFocus // a click leaves the keyboard where it was
                    text: "Cancel"
                    iconName: "close"
                    onClicked: root.cancelWanted()
                }
            }
        }
    }
}
