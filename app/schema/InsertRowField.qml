import QtQuick
import Korvel.Ui

// One column of a new row: whether it gets a value, and which. The Tab key leads from value to value;
// F4 opens a menu with all that the buttons do.
FocusScope {
    id: root

    required property string name
    required property string dataType
    required property bool isPrimaryKey
    required property bool isForeignKey
    required property bool included
    required property string value
    required property bool isRaw
    required property string hint
    property list<string> presets

    signal includedWanted(bool wanted)
    signal typed(string text)
    signal rawWanted(bool wanted)
    signal presetWanted(int preset)

    // Once: who ticks the box later goes on from there.
    Component.onCompleted: (included ? field : box).focus = true

    Keys.onPressed: event => {
        if (!included || event.key !== Qt.Key_F4)
            return;
        event.accepted = true;
        menu.openBelow(button);
    }

    implicitHeight: head.height + (field.visible ? field.height + Theme.spaceXs : 0)

    component KeyMark: AppText {
        anchors.verticalCenter: parent.verticalCenter
        size: Theme.fontCaption
        weight: Font.Bold
        color: AppPalette.accentInk
    }

    Row {
        id: head

        width: parent.width
        height: Theme.controlHeight
        spacing: Theme.spaceS

        AppCheckBox {
            id: box

            text: root.name
            checked: root.included
            isTabStop: !root.included || activeFocus
            onToggleRequested: checked => root.includedWanted(checked)
        }
        AppText {
            anchors.verticalCenter: parent.verticalCenter
            text: "(" + root.dataType + ")"
            size: Theme.fontSmall
            font.family: Theme.monoFont
            secondary: true
        }
        KeyMark {
            visible: root.isPrimaryKey
            text: "PK"
        }
        KeyMark {
            visible: root.isForeignKey
            text: "FK"
        }
    }
    AppTextField {
        id: field

        anchors { top: head.bottom; left: parent.left; right: parent.right }
        visible: root.included
        label: root.isRaw ? "Raw SQL Expression" : ""
        placeholderText: root.hint
        text: root.value
        spokenName: root.name
        onEdited: root.typed(text)
        trailing: [
            AppIconButton {
                id: button

                implicitWidth: 28
                implicitHeight: 28
                iconName: "auto_fix_high"
                toolTip: "Presets & Generation (F4)"
                isTabStop: false
                onClicked: menu.openBelow(button)
            },
            AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                iconName: "code"
                color: root.isRaw ? AppPalette.accentInk : AppPalette.secondaryText
                toolTip: root.isRaw ? "SQL: sent as it stands" : "SQL"
                isTabStop: false
                Accessible.checkable: true
                Accessible.checked: root.isRaw
                onClicked: root.rawWanted(!root.isRaw)
            }
        ]
    }
    // A preset is no typing, which the field would keep.
    onValueChanged: {
        if (field.text !== value)
            field.replaceText(value);
    }

    AppMenu {
        id: menu

        Repeater {
            model: root.presets
            delegate: AppMenuItem {
                required property int index
                required property string modelData

                text: modelData
                onTriggered: root.presetWanted(index)
            }
        }
        AppMenuItem {
            text: "SQL"
            iconName: root.isRaw ? "check" : "code"
            onTriggered: root.rawWanted(!root.isRaw)
        }
        AppMenuItem {
            text: "Leave Out"
            iconName: "clear"
            onTriggered: {
                root.includedWanted(false);
                box.forceActiveFocus(Qt.TabFocusReason);
            }
        }
    }
}
