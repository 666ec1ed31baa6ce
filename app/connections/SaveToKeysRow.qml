import QtQuick
import QtQuick.Layouts
import Korvel.Ui

// Whether a file becomes a saved certificate, and under which name.
RowLayout {
    id: root

    property string text
    property bool checked
    property string nameLabel
    property string name

    signal toggleRequested(bool checked)
    signal named(string name)

    spacing: Theme.spaceXl

    Column {
        Layout.fillWidth: true
        Layout.preferredWidth: 1
        Layout.alignment: Qt.AlignTop

        AppCheckBox {
            text: root.text
            checked: root.checked
            onToggleRequested: checked => root.toggleRequested(checked)
            Accessible.description: explanation.text
        }
        AppText {
            id: explanation

            width: parent.width
            text: "Makes it visible in the SSH Keys menu for reuse."
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
        }
    }
    AppTextField {
        Layout.fillWidth: true
        Layout.preferredWidth: 1
        Layout.alignment: Qt.AlignTop
        opacity: root.checked ? 1 : 0
        enabled: root.checked
        label: root.nameLabel
        text: root.name
        onEdited: root.named(text)
    }
}
