import QtQuick
import QtQuick.Layouts
import Korvel.Ui

// Finds a text in the editor above which it stands, and replaces it.
Rectangle {
    id: root

    required property SqlSearch search
    property bool readOnly: false
    property bool replaceVisible: false

    signal matchWanted(int position)
    signal closeWanted()

    function start() {
        findField.forceActiveFocus();
        findField.selectAll();
    }
    function find(text: string) {
        findField.text = text;
        search.query = text;
        showMatch();
    }
    function showMatch() {
        if (search.current >= 0)
            matchWanted(search.currentPosition());
    }

    implicitHeight: rows.height + 2 * Theme.spaceXs
    color: AppPalette.surface

    Rectangle {
        anchors.bottom: parent.bottom
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    component Tool: AppIconButton {
        implicitWidth: 30
        implicitHeight: 30
        iconSize: 18
    }

    GridLayout {
        id: rows

        x: Theme.spaceS
        y: Theme.spaceXs
        width: parent.width - 2 * Theme.spaceS
        columns: 6
        columnSpacing: Theme.spaceXs
        rowSpacing: Theme.spaceXs

        Tool {
            visible: !root.readOnly
            iconName: root.replaceVisible ? "keyboard_arrow_down" : "keyboard_arrow_right"
            toolTip: "Toggle Replace"
            onClicked: root.replaceVisible = !root.replaceVisible
        }
        AppTextField {
            id: findField

            Layout.fillWidth: true
            boxHeight: 30
            placeholderText: "Find..."
            repeats: true
            onEdited: root.find(text)
            onAccepted: {
                root.search.nextMatch();
                root.showMatch();
            }
        }
        AppText {
            Layout.minimumWidth: 84
            horizontalAlignment: Text.AlignHCenter
            text: root.search.count === 0 ? "No matches"
                : "%1 of %2".arg(root.search.current + 1).arg(root.search.count)
            size: Theme.fontSmall
            secondary: true
        }
        Tool {
            iconName: "keyboard_arrow_up"
            toolTip: "Previous match"
            onClicked: {
                root.search.previousMatch();
                root.showMatch();
            }
        }
        Tool {
            iconName: "keyboard_arrow_down"
            toolTip: "Next match"
            onClicked: {
                root.search.nextMatch();
                root.showMatch();
            }
        }
        Tool {
            iconName: "close"
            toolTip: "Close"
            onClicked: root.closeWanted()
        }

        Item {
            visible: replaceField.visible
            implicitWidth: 1
            implicitHeight: 1
        }
        AppTextField {
            id: replaceField

            visible: root.replaceVisible && !root.readOnly
            Layout.fillWidth: true
            boxHeight: 30
            placeholderText: "Replace with..."
        }
        RowLayout {
            visible: replaceField.visible
            Layout.columnSpan: 4
            Layout.alignment: Qt.AlignRight
            spacing: Theme.spaceXs

            AppButton {
                implicitHeight: 30
                dense: true
                text: "Replace"
                onClicked: {
                    root.search.replaceCurrent(replaceField.text);
                    root.showMatch();
                }
            }
            AppButton {
                implicitHeight: 30
                dense: true
                text: "Replace All"
                onClicked: root.search.replaceAll(replaceField.text)
            }
        }
    }
}
