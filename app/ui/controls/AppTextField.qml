import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A field for one line of text.
FieldFrame {
    id: root

    property alias text: field.text
    property string iconName // stands before the text
    property string placeholderText
    property real placeholderOpacity: 1
    property bool secret: false
    property bool mono: false
    property int fontSize: Theme.fontBody
    property int fontWeight: Font.Normal
    property real letterSpacing: 0
    // How long the text may get by typing; 0 for any length. A longer stored text stays whole.
    property int typingLimit: 0
    // Return accepts again and again while it stays down: for steps through a text.
    property bool repeats: false
    property alias trailing: ends.children
    property alias readOnly: field.readOnly
    property alias validator: field.validator
    property alias inputMethodHints: field.inputMethodHints
    property alias horizontalAlignment: field.horizontalAlignment
    property alias cursorPosition: field.cursorPosition
    property alias selectedText: field.selectedText

    signal edited()
    signal accepted()

    // Sets the text and leaves a binding to it in force; no edit is reported.
    function replaceText(newText: string) {
        field.replacing = true;
        field.clear();
        field.insert(0, newText);
        field.replacing = false;
    }
    // For the buttons at the end of the field, which have the keyboard while they are pressed.
    function focusText() { field.forceActiveFocus(Qt.OtherFocusReason); }
    function selectAll() { field.selectAll(); }
    function copyAll() {
        field.selectAll();
        field.copy();
        field.deselect();
    }
    function select(start: int, end: int) { field.select(start, end); }

    spokenName: label || placeholderText
    input: field

    T.TextField {
        id: field

        property bool revealed: false
        property bool replacing: false
        // A Return that is still down since another page had the keyboard accepts nothing here.
        property bool isHeld: false
        // While an edit is reported, this is still the length before it.
        property int lengthBefore: 0

        // The limit cuts what was put in before the cursor, never what was there.
        function cutToLimit() {
            const excess = length - Math.max(root.typingLimit, lengthBefore);
            if (root.typingLimit > 0 && excess > 0)
                remove(cursorPosition - excess, cursorPosition);
        }

        anchors.fill: parent
        anchors.rightMargin: ends.width > 0 ? ends.width + Theme.spaceXs : 0
        focus: true
        leftPadding: lead.visible ? lead.x + lead.width + Theme.spaceS : Theme.spaceM
        rightPadding: ends.width > 0 ? Theme.spaceXs : Theme.spaceM
        verticalAlignment: TextInput.AlignVCenter
        color: AppPalette.primaryText
        selectionColor: AppPalette.accent
        selectedTextColor: AppPalette.onAccent
        selectByMouse: true
        autoScroll: activeFocus // else a long text shows its end
        font.family: root.mono ? Theme.monoFont : Theme.uiFont
        font.pixelSize: root.fontSize
        font.weight: root.fontWeight
        font.letterSpacing: root.letterSpacing
        echoMode: root.secret && !revealed ? TextInput.Password : TextInput.Normal
        passwordCharacter: "•"
        onActiveFocusChanged: {
            // What Tab leads to is replaced by typing, as everywhere.
            if (activeFocus && (focusReason === Qt.TabFocusReason || focusReason === Qt.BacktabFocusReason))
                selectAll();
        }
        onTextChanged: lengthBefore = length
        onTextEdited: {
            if (replacing)
                return;
            replacing = true;
            cutToLimit();
            replacing = false;
            root.edited();
        }
        Keys.onPressed: event => {
            isHeld = event.isAutoRepeat;
            if (!root.secret || event.key !== Qt.Key_R || event.modifiers !== Qt.ControlModifier)
                return;
            event.accepted = true;
            if (!isHeld)
                revealed = !revealed;
        }
        onAccepted: {
            if (!isHeld || root.repeats)
                root.accepted();
        }

        Accessible.name: root.spokenName
        Accessible.description: root.errorText || root.supportingText

        AppText {
            visible: field.length === 0 && field.preeditText === ""
            x: field.leftPadding
            width: field.width - field.leftPadding - field.rightPadding
            height: parent.height
            verticalAlignment: Text.AlignVCenter
            horizontalAlignment: field.horizontalAlignment
            text: root.placeholderText
            font: field.font
            secondary: true
            opacity: root.placeholderOpacity
            Accessible.ignored: true
        }
    }

    AppIcon {
        id: lead

        visible: root.iconName !== ""
        x: Theme.spaceS
        anchors.verticalCenter: parent.verticalCenter
        name: root.iconName
        size: 16
    }
    Row {
        id: ends

        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceXs
        anchors.verticalCenter: parent.verticalCenter
    }

    Component {
        id: eye

        AppIconButton {
            implicitWidth: 28
            implicitHeight: 28
            focusPolicy: Qt.NoFocus // Tab leads from field to field
            iconName: field.revealed ? "visibility_off" : "visibility"
            toolTip: Tr.text(field.revealed ? "hide_secret" : "show_secret") + " (Ctrl+R)"
            Accessible.description: root.spokenName
            onClicked: field.revealed = !field.revealed

            SecretText {
                input: field
                name: root.spokenName
            }
        }
    }
    Loader {
        parent: ends
        active: root.secret
        sourceComponent: eye
    }
}
