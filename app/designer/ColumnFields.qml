import QtQuick
import Korvel.Designer
import Korvel.Sessions
import Korvel.Ui

// All that a form shows of one column: its name, type and flags, and a field for what a flag needs.
FocusScope {
    id: root

    required property TableDesignerState designer
    required property DatabaseSession session
    required property string database
    required property string schema
    required property int row
    required property var values // the roles of the row
    property string nameLabel: "Name"
    property string typeLabel: "Type"
    property string defaultLabel: "Default value"
    property string defaultHint: "e.g. 0, 'active', NOW()"
    property alias flags: flagLine.flags
    // What stands at the end of the first line has this much room.
    property real endRoom: 0

    readonly property bool wide: Window.width >= 600

    function pickType() {
        DialogService.show(Qt.resolvedUrl("DataTypePicker.qml"),
            {types: designer.typeChoices(row), current: designer.markedType(row)},
            type => {
                if (type !== undefined)
                    designer.pickType(row, type);
            });
    }
    function editReference() {
        const first = designer.reference(row);
        DialogService.show(Qt.resolvedUrl("ForeignKeyDialog.qml"),
            {session: session, database: database, schema: first.schema, first: first},
            reference => {
                if (reference !== undefined)
                    designer.setReference(row, reference);
            });
    }
    function focusName() { nameField.forceActiveFocus(Qt.TabFocusReason); }

    implicitHeight: fields.height

    Column {
        id: fields

        width: parent.width
        spacing: Theme.spaceM

        Grid {
            id: head

            readonly property real typeWidth: root.wide ? 232 : width
            readonly property real room: width - root.endRoom

            width: parent.width
            columns: root.wide ? 3 : 1
            spacing: Theme.spaceS

            AppTextField {
                id: nameField

                width: root.wide ? head.room - head.typeWidth - head.spacing
                    - (parameter.visible ? parameter.width + head.spacing : 0) : head.room
                focus: true
                label: root.nameLabel
                typingLimit: 30
                text: root.values.name
                onEdited: root.designer.setName(root.row, text)
            }
            FieldFrame {
                width: head.typeWidth
                label: root.typeLabel
                input: typeButton

                Pressable {
                    id: typeButton

                    anchors.fill: parent
                    leftPadding: Theme.spaceM
                    rightPadding: Theme.spaceS
                    onClicked: root.pickType()
                    Accessible.role: Accessible.ComboBox
                    Accessible.name: root.typeLabel
                    Accessible.description: root.values.typeText

                    contentItem: Item {
                        AppText {
                            anchors.fill: parent
                            anchors.rightMargin: arrow.width
                            verticalAlignment: Text.AlignVCenter
                            text: root.values.typeText
                            font.family: Theme.monoFont
                            size: Theme.fontSmall
                        }
                        AppIcon {
                            id: arrow

                            anchors.right: parent.right
                            anchors.verticalCenter: parent.verticalCenter
                            name: "arrow_drop_down"
                        }
                    }
                }
            }
            AppTextField {
                id: parameter

                visible: root.values.parameterLabel !== ""
                width: root.wide ? 120 : head.width
                label: root.values.parameterLabel
                mono: true
                text: root.values.parameter
                onEdited: root.designer.setParameter(root.row, text)
            }
        }

        ColumnFlags {
            id: flagLine

            width: parent.width
            designer: root.designer
            row: root.row
            flagsOn: root.values.flagsOn
            flagsEnabled: root.values.flagsEnabled
            onReferenceWanted: root.editReference()
            onTurnedOn: flag => // on to what it asks for
                ({DEFAULT: defaultField, CHECK: checkField})[flag]?.forceActiveFocus(Qt.TabFocusReason)
        }

        Row {
            visible: root.values.reference !== "" && root.flags.includes("FK")
            width: parent.width
            height: Theme.controlHeight
            spacing: Theme.spaceS

            AppIcon {
                id: link

                anchors.verticalCenter: parent.verticalCenter
                name: "link"
                size: 16
            }
            AppText {
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, parent.width - link.width - edit.width - 2 * parent.spacing)
                text: "References: " + root.values.reference
                size: Theme.fontSmall
                secondary: true
            }
            AppButton {
                id: edit

                anchors.verticalCenter: parent.verticalCenter
                text: "Edit"
                kind: AppButton.Plain
                onClicked: root.editReference()
            }
        }
        AppTextField {
            id: defaultField

            visible: root.values.hasDefault
            width: parent.width
            label: root.defaultLabel
            placeholderText: root.defaultHint
            mono: true
            text: root.values.defaultText
            onEdited: root.designer.setDefault(root.row, text)
        }
        AppTextField {
            id: checkField

            visible: root.values.hasCheck
            width: parent.width
            label: "CHECK expression"
            placeholderText: "e.g. age >= 0"
            mono: true
            text: root.values.checkText
            onEdited: root.designer.setCheck(root.row, text)
        }
    }
}
