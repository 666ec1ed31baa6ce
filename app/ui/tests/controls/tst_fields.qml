import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: page

    property string name: "a stored name"
    property int engine: 1

    width: 600
    height: 500

    Column {
        width: 300

        AppTextField {
            id: field

            label: "Name"
            typingLimit: 5
            text: page.name
            onEdited: page.name = text
        }
        AppTextField { id: secretField; label: "Password"; secret: true; text: "s3cret " }
        AppTextArea { id: area; label: "Notes" }
        AppComboBox {
            id: box

            label: "Engine"
            currentValue: page.engine
            model: [
                {text: "PostgreSQL", value: 1},
                {text: "MySQL", value: 2, enabled: false},
                {text: "MariaDB", value: 3},
                {text: "SQLite", value: 4}
            ]
            onChosen: value => page.engine = value
        }
        AppButton { id: last; text: "Save" }
        AppTextField {
            id: searchField

            label: "Search"
            trailing: AppIconButton { id: clear; iconName: "close"; toolTip: "Clear" }
        }
    }

    SqlDocument { id: value }
    Component {
        id: exactArea

        AppTextArea { width: 300; exactText: value }
    }

    Component {
        id: form

        AppScrollView {
            width: 200
            height: 100

            Item {
                width: parent.width
                implicitHeight: 400

                AppTextArea { width: parent.width }
            }
        }
    }

    SignalSpy { id: choices; target: box; signalName: "chosen" }

    Shortcut { id: shortcut; sequence: "F6" }
    SignalSpy { id: shortcuts; target: shortcut; signalName: "activated" }

    TestCase {
        name: "Fields"
        when: windowShown

        function init() {
            failOnWarning(/.?/);
            page.engine = 1;
            choices.clear();
        }

        // The limit holds for what is typed, never for what is stored.
        function test_typingLimit() {
            page.name = "a stored name";
            compare(field.text, "a stored name");
            field.forceActiveFocus();
            field.cursorPosition = 1;
            keyClick("x");
            compare(field.text, "a stored name");
            field.selectAll();
            for (const letter of "abcdefg")
                keyClick(letter);
            compare(page.name, "abcde");
            page.name = "from elsewhere";
            compare(field.text, "from elsewhere");
        }

        function test_typingReplacesWhatTabLeadsTo() {
            last.forceActiveFocus();
            page.name = "5432";
            field.forceActiveFocus(Qt.MouseFocusReason);
            compare(field.selectedText, "");
            keyClick(Qt.Key_Tab);
            keyClick(Qt.Key_Backtab);
            keyClick("1");
            compare(page.name, "1");
        }

        function test_returnsToTheTextAfterItsButton() {
            mouseClick(clear);
            verify(clear.activeFocus);
            last.forceActiveFocus();
            searchField.forceActiveFocus();
            verify(searchField.input.activeFocus);
        }

        function test_aButtonOfTheFieldHandsTheKeyboardOn() {
            clear.forceActiveFocus();
            searchField.focusText();
            verify(searchField.input.activeFocus);
        }

        function test_aKeyShowsAPassword() {
            secretField.forceActiveFocus();
            for (const echo of [TextInput.Normal, TextInput.Password]) {
                keyClick(Qt.Key_R, Qt.ControlModifier);
                compare(secretField.input.echoMode, echo);
            }
            compare(secretField.text, "s3cret ");
        }

        function test_tabGoesFromFieldToField() {
            field.forceActiveFocus();
            for (const next of [secretField, area, box, last]) {
                keyClick(Qt.Key_Tab);
                verify(next.activeFocus);
            }
            keyClick(Qt.Key_Backtab);
            verify(box.activeFocus);
        }

        function test_keysScrollAForm() {
            const view = createTemporaryObject(form, page);
            view.forceActiveFocus();
            keyClick(Qt.Key_Down);
            compare(view.contentItem.contentY, 60);
            keyClick(Qt.Key_PageDown);
            compare(view.contentItem.contentY, 150);
            keyClick(Qt.Key_PageUp);
            keyClick(Qt.Key_PageUp);
            compare(view.contentItem.contentY, 0);
        }

        function test_theWheelPassesAShortText() {
            const view = createTemporaryObject(form, page);
            mouseWheel(view, 50, 50, 0, -120);
            tryVerify(() => view.contentItem.contentY > 0);
        }

        function test_severalLines() {
            area.forceActiveFocus();
            keyClick("a");
            keyClick(Qt.Key_Return);
            keyClick("b");
            compare(area.text, "a\nb");
        }

        function test_copiesToTheLetter() {
            const text = "10\u00a0000\u2028x";
            const field = createTemporaryObject(exactArea, page);
            value.attach(field.textDocument, 18);
            value.replaceText(text);
            field.forceActiveFocus();
            for (const key of [Qt.Key_A, Qt.Key_X, Qt.Key_V])
                keyClick(key, Qt.ControlModifier);
            compare(value.text(), text);
            value.detach();
        }

        function test_aTextThatIsOnlyReadTakesNoShortcut() {
            area.readOnly = true;
            area.forceActiveFocus();
            keyClick(Qt.Key_F6);
            area.readOnly = false;
            compare(shortcuts.count, 1);
        }

        function test_keysOnAClosedBoxOpenTheList_data() {
            return [{tag: "down", key: Qt.Key_Down}, {tag: "up", key: Qt.Key_Up},
                {tag: "letter", key: "s"}, {tag: "space", key: Qt.Key_Space},
                {tag: "return", key: Qt.Key_Return}];
        }

        function test_keysOnAClosedBoxOpenTheList(data) {
            box.forceActiveFocus();
            keyClick(data.key);
            verify(box.opened);
            keyClick(Qt.Key_Escape);
            verify(!box.opened);
            compare(choices.count, 0);
            verify(box.activeFocus);
        }

        function test_oneChoice() {
            box.forceActiveFocus();
            keyClick(Qt.Key_Down);
            keyClick(Qt.Key_Down); // over the disabled entry
            keyClick(Qt.Key_Down);
            keyClick(Qt.Key_Up);
            keyClick(Qt.Key_Return);
            compare(choices.count, 1);
            compare(page.engine, 3);
            verify(!box.opened);

            keyClick("s");
            keyClick(Qt.Key_Return);
            compare(page.engine, 4);
            compare(choices.count, 2);
        }

        function test_tabTakesWhatTheKeysFound() {
            box.forceActiveFocus();
            keyClick(Qt.Key_Space);
            keyClick(Qt.Key_Tab);
            compare(choices.count, 0); // only looked at
            verify(last.activeFocus);

            box.forceActiveFocus();
            keyClick("m");
            keyClick(Qt.Key_Tab);
            compare(page.engine, 3);
            verify(last.activeFocus);
            verify(!box.opened);
        }

        function test_aMouseThatLiesStillChoosesNothing() {
            const below = box.mapToItem(page, 40, box.height + 25);
            mouseMove(page, below.x, below.y);
            box.forceActiveFocus();
            keyClick("s");
            wait(50); // the window tells the list of the mouse with its next frame
            keyClick(Qt.Key_Return);
            compare(page.engine, 4);

            keyClick(Qt.Key_Down);
            for (let i = 0; i < 3; ++i)
                mouseMove(page, below.x + i, below.y);
            keyClick(Qt.Key_Return);
            compare(page.engine, 1);
        }
    }
}
