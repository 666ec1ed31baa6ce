import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A field for several lines of text. Tab leaves it, as it leaves every field.
FieldFrame {
    id: root

    property alias text: area.text
    property string placeholderText
    property bool mono: false
    property alias readOnly: area.readOnly
    // Return accepts, as in a field for one line, and breaks the line together with Shift.
    property bool acceptsByReturn: false
    property bool takesLines: true
    readonly property alias textDocument: area.textDocument
    // What the text belongs to, where each character counts when it is copied.
    property SqlDocument exactText
    // How high the box must be to show all of the text.
    readonly property real wholeHeight: area.implicitHeight + 2 * view.anchors.margins

    signal edited()
    signal accepted()

    function selectAll() { area.selectAll(); }
    function replaceSelection(text: string) {
        area.remove(area.selectionStart, area.selectionEnd);
        area.insert(area.cursorPosition, text);
    }

    spokenName: label || placeholderText
    boxHeight: 108
    input: area

    AppScrollView {
        id: view

        anchors.fill: parent
        anchors.margins: 2
        wheelEnabled: contentHeight > availableHeight // else it scrolls the form

        T.TextArea {
            id: area

            // The view sizes it: the template knows its own scroll view.
            focus: true
            padding: Theme.spaceS
            leftPadding: Theme.spaceM - 2
            implicitHeight: contentHeight + topPadding + bottomPadding
            textFormat: TextEdit.PlainText
            wrapMode: TextEdit.Wrap
            color: AppPalette.primaryText
            selectionColor: AppPalette.accent
            selectedTextColor: AppPalette.onAccent
            selectByMouse: true
            font.family: root.mono ? Theme.monoFont : Theme.uiFont
            font.pixelSize: root.mono ? Theme.fontSmall : Theme.fontBody
            tabStopDistance: 32

            // The template does not tell an edit from a text that the program sets.
            onTextChanged: {
                if (activeFocus)
                    root.edited();
            }

            Accessible.name: root.spokenName
            Accessible.description: root.errorText || root.supportingText

            // Whoever opens a dialog by Return, and holds it, means no line breaks in its text.
            property bool hasFreshKey: false
            onActiveFocusChanged: hasFreshKey = false
            Keys.onPressed: event => {
                hasFreshKey = hasFreshKey || !event.isAutoRepeat;
                event.accepted = !hasFreshKey || (root.exactText && exactCopy.press(event));
                if (event.accepted || readOnly || ![Qt.Key_Return, Qt.Key_Enter].includes(event.key))
                    return;
                if (event.modifiers & Qt.ShiftModifier && root.takesLines) {
                    // The item's own key writes a separator, which is no line break to others.
                    root.replaceSelection("\n");
                    event.accepted = true;
                } else if (root.acceptsByReturn) {
                    event.accepted = true;
                    root.accepted();
                }
            }

            ReadOnlyShortcuts { text: area }
            ExactCopy {
                id: exactCopy

                text: area
                document: root.exactText
            }

            Keys.onTabPressed: nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason)
            Keys.onBacktabPressed: nextItemInFocusChain(false).forceActiveFocus(Qt.BacktabFocusReason)

            AppText {
                visible: area.length === 0 && area.preeditText === ""
                x: area.leftPadding
                y: area.topPadding
                width: area.availableWidth
                text: root.placeholderText
                font: area.font
                secondary: true
                Accessible.ignored: true
            }
        }
    }
}
