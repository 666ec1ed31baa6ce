import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: page

    width: 800
    height: 600

    SqlDocument { id: sql }

    Loader {
        id: holder

        anchors.fill: parent
        sourceComponent: SqlTextEditor { document: sql }
    }

    TestCase {
        name: "SqlTextEditor"
        when: windowShown

        readonly property var editor: holder.item

        function init() {
            failOnWarning(/.?/);
            sql.replaceText("");
            editor.focusText();
            keyClick(Qt.Key_Home); // ends the scrolling of the test before
        }

        function cleanup() {
            editor.toggleFind(false);
        }

        function typeQuery(text) {
            keyClick(Qt.Key_F, Qt.ControlModifier);
            for (const letter of text)
                keyClick(letter);
        }

        function test_textIsKeptToTheLetter() {
            const text = "SELECT 'a\u00a0b',\t'\u{1F600}' -- x\u2028y\n\nFROM t";
            sql.replaceText(text.replace("\n", "\r\n"));
            compare(sql.text(), text);
            keyClick(Qt.Key_Tab);
            compare(sql.text(), "\t" + text);
            for (const key of [Qt.Key_A, Qt.Key_X, Qt.Key_V])
                keyClick(key, Qt.ControlModifier);
            compare(sql.text(), "\t" + text);

            // The text outlives the view, and the next view shows it.
            holder.active = false;
            compare(sql.text(), "\t" + text);
            holder.active = true;
            compare(sql.text(), "\t" + text);
            compare(sql.lineCount, 3);
            editor.focusText();
        }

        function test_eachReturnBreaksTheLine() {
            sql.replaceText("a\nxb");
            editor.cursorPosition = 2;
            keyClick(Qt.Key_Right, Qt.ShiftModifier);
            keyClick(Qt.Key_Return, Qt.ShiftModifier);
            keyClick(Qt.Key_Return);
            keyClick("c");
            compare(sql.text(), "a\n\n\ncb");
        }

        function linesOfText(count) {
            return Array.from({length: count}, (line, index) => `SELECT ${index} AS id, name, city, revenue FROM customers`)
                .join("\n");
        }

        // Line numbers stand where lines do, however the text came in.
        function test_tabIndentsWhatIsMarked() {
            sql.replaceText("a\n\n  b\nc");
            keyClick(Qt.Key_Home, Qt.ControlModifier);
            for (let i = 0; i < 3; ++i)
                keyClick(Qt.Key_Down, Qt.ShiftModifier);
            keyClick(Qt.Key_Tab);
            keyClick(Qt.Key_Tab);
            compare(sql.text(), "\t\ta\n\n\t\t  b\nc");
            for (let i = 0; i < 3; ++i)
                keyClick(Qt.Key_Backtab, Qt.ShiftModifier);
            compare(sql.text(), "a\n\nb\nc");
            keyClick(Qt.Key_Z, Qt.ControlModifier);
            compare(sql.text(), "a\n\n  b\nc");
        }

        function test_theTextComesBackIntoSight() {
            const input = page.Window.activeFocusItem;
            const view = input.parent.parent;
            sql.replaceText("SELECT 1\n" + "x".repeat(3000) + "\nSELECT 2");
            keyClick(Qt.Key_Down);
            keyClick(Qt.Key_End);
            tryVerify(() => view.contentX > 1000);
            keyClick(Qt.Key_Home, Qt.ShiftModifier);
            keyClick("s");
            tryCompare(view, "contentX", 0);
            tryVerify(() => view.contentWidth === view.width);
        }

        function test_linesKeepTheirHeight() {
            const text = linesOfText(30);
            const input = page.Window.activeFocusItem;
            const top = position => input.positionToRectangle(position).y;
            const check = () => fuzzyCompare(top(text.length - 1) - top(0),
                29 * editor.lineHeight, 0.1);
            sql.replaceText(text);
            check();
            for (const key of [Qt.Key_A, Qt.Key_X, Qt.Key_V])
                keyClick(key, Qt.ControlModifier);
            check();
            keyClick(Qt.Key_Z, Qt.ControlModifier);
            compare(sql.text(), "");
            keyClick(Qt.Key_Z, Qt.ControlModifier | Qt.ShiftModifier);
            compare(sql.text(), text);
            check();
            input.selectAll();
            input.paste(); // as a middle click does
            compare(sql.text(), text);
            check();
        }

        function test_aNewLayoutKeepsTheLinesInPlace() {
            const text = linesOfText(200);
            sql.replaceText(text);
            editor.cursorPosition = text.indexOf("SELECT 100");
            const view = page.Window.activeFocusItem.parent.parent;
            tryVerify(() => view.contentY > 0);
            view.contentY += 100;
            const place = view.contentY;
            sql.replaceLayout(text.toLowerCase());
            wait(0);
            fuzzyCompare(view.contentY, place, 1);
        }

        // Else a script of some megabytes would hold the window whenever it is shown.
        function test_laysOutTheLinesInSight() {
            const wide = [300, 400, 500].map(length => "x".repeat(length)).join("\n");
            sql.replaceText(linesOfText(3000) + "\n" + wide + "\n" + linesOfText(3000));
            const input = page.Window.activeFocusItem;
            waitForRendering(editor);
            verify(input.width < editor.width);
            keyClick(Qt.Key_End, Qt.ControlModifier);
            waitForRendering(editor);
            verify(input.width < editor.width);
            editor.showPosition(sql.text().indexOf("xxx"));
            tryVerify(() => input.width > 500 * 7);
            wait(50); // it stays so
            verify(input.width > 500 * 7);
            keyClick(Qt.Key_End);
            tryVerify(() => input.parent.parent.contentX > 1000);
            sql.replaceText("");
            tryVerify(() => input.width < editor.width);
        }

        function test_keepsTheCursorInSight() {
            const before = linesOfText(300) + "\n" + "x".repeat(500);
            sql.replaceText(before + "\n" + linesOfText(300));
            const input = page.Window.activeFocusItem;
            const view = input.parent.parent;
            const isInSight = () => {
                const cursor = input.mapToItem(view, input.cursorRectangle);
                return cursor.x > 0 && cursor.right < view.width && cursor.y > 0
                    && cursor.bottom < view.height;
            };
            verify(sql.widestLine < view.width); // the one with the cursor was not seen yet
            editor.cursorPosition = before.length;
            tryVerify(isInSight);
            editor.scrollToLine(0);
            keyClick(Qt.Key_Left);
            wait(250); // longer than it scrolls
            tryVerify(isInSight);
        }

        // Whatever was drawn before, the lines look as in a view that is made anew.
        function test_drawsEachChange() {
            const input = page.Window.activeFocusItem;
            sql.replaceText(linesOfText(1000));
            const view = input.parent.parent;
            view.contentY = 500 * editor.lineHeight;
            const line = number => sql.text().indexOf(`SELECT ${number} `);
            input.insert(line(501), "\n\n");
            waitForRendering(editor);
            input.remove(line(503), line(505));
            waitForRendering(editor);
            input.insert(line(495), "a wider line than it was before; ");
            input.undo();
            waitForRendering(editor);
            input.insert(3, "\n");
            waitForRendering(editor);
            input.cursorVisible = false; // it blinks
            const changed = grabImage(view);
            input.font.pixelSize += 1; // draws everything
            waitForRendering(editor);
            input.font.pixelSize -= 1;
            waitForRendering(editor);
            verify(changed.equals(grabImage(view)));
        }

        function test_placesInTheText_data() {
            return [
                {tag: "ordinary", text: "SELECT\nid", letters: [0, 3, 6, 7, 9]},
                {tag: "from the right", text: "\u05e9\u05dc\u05d5\u05dd", letters: [1, 2, 3]},
                {tag: "a separator that is no line break", text: "-- a\u2028DROP", letters: [1, 3, 6, 9]}
            ];
        }

        function test_placesInTheText(row) {
            sql.replaceText(row.text);
            const input = page.Window.activeFocusItem;
            for (const letter of row.letters) {
                const place = input.positionToRectangle(letter);
                verify(place.x >= 0 && place.x < 200, `${letter} at ${place.x}`);
                compare(input.positionAt(place.x, place.y + 2), letter);
                compare(Math.floor(place.y / editor.lineHeight), sql.lineAt(letter));
            }
            compare(input.positionAt(5, 300), row.text.length);
        }

        SignalSpy { id: numbers; signalName: "childrenChanged" }

        // A jump over the whole text must not make a number for each line on its way.
        function test_jumpsWithTheNumbersInSight() {
            sql.replaceText(linesOfText(3000));
            numbers.target = Array.from(editor.children)
                .find(child => child.children[0]?.line !== undefined);
            numbers.clear();
            for (const key of [Qt.Key_End, Qt.Key_Home, Qt.Key_End])
                keyClick(key, Qt.ControlModifier);
            sql.replaceText(linesOfText(2999));
            verify(numbers.count < 1000, numbers.count);
        }

        function test_aSelectionLeavesTheLinesAboveIt() {
            sql.replaceText(linesOfText(1000));
            const input = page.Window.activeFocusItem;
            const view = input.parent.parent;
            const middleOf = line => Math.max(0, line * editor.lineHeight - view.height / 2 + 10);
            for (const line of [15, 75]) {
                const start = sql.text().indexOf(`SELECT ${line} `);
                editor.showPosition(start);
                tryVerify(() => Math.abs(view.contentY - middleOf(line)) < 1);
                const before = grabImage(editor);
                for (let step = 0; step < 5; ++step) {
                    keyClick(Qt.Key_Down, Qt.ShiftModifier);
                    waitForRendering(editor);
                }
                const after = grabImage(editor);
                const top = input.mapToItem(editor, 0, input.positionToRectangle(start).y).y;
                let different = 0;
                for (let y = 40; y < top - 6; ++y) {
                    for (let x = 60; x < 160; ++x)
                        different += before.pixel(x, y) !== after.pixel(x, y) ? 1 : 0;
                }
                compare(different, 0, "pixels above the selection");
            }
        }

        function test_undoBringsReplacedTextBack() {
            keyClick("a");
            sql.replaceText("SELECT 1");
            keyClick(Qt.Key_Z, Qt.ControlModifier);
            compare(sql.text(), "a");
        }

        function test_findAndReplace_data() {
            return [
                {tag: "case aside", text: "ABABab", find: "ab", count: 3, next: 1, with: "x",
                    one: "ABxab", all: "xxx"},
                {tag: "never overlapping", text: "aaaa", find: "aa", count: 2, next: 1, with: "b",
                    one: "aab", all: "bb"},
                {tag: "literal", text: "f(a).b", find: "(", count: 1, next: 0, with: ".*",
                    one: "f.*a).b", all: "f.*a).b"},
                {tag: "grows", text: "aXa", find: "a", count: 2, next: 1, with: "aa",
                    one: "aXaa", all: "aaXaa"},
                {tag: "behind a letter that grows in lower case", text: "\u0130x\u0130x", find: "x",
                    count: 2, next: 1, with: "y", one: "\u0130x\u0130y", all: "\u0130y\u0130y"},
                {tag: "nothing there", text: "abc", find: "z", count: 0, next: -1, with: "y",
                    one: "abc", all: "abc"}
            ];
        }

        function test_findAndReplace(row) {
            const search = searchOf(row.text, row.find);
            compare(search.count, row.count);
            search.previousMatch(); // round to the last one
            compare(search.current, row.count - 1);
            search.nextMatch();
            search.nextMatch();
            compare(search.current, row.next);
            search.replaceCurrent(row.with);
            compare(sql.text(), row.one);
            searchOf(row.text, row.find).replaceAll(row.with);
            compare(sql.text(), row.all);
        }

        SqlSearch { id: ownSearch; document: sql }

        function searchOf(text, query) {
            sql.replaceText(text);
            ownSearch.query = "";
            ownSearch.query = query;
            return ownSearch;
        }

        function test_aNewLayoutLeavesTheCursor() {
            const places = {0: 0, 6: 6, 8: 6, 9: 10, 10: 10, 14: 14, 17: 17};
            for (const place in places) {
                sql.replaceText("select  a  from b");
                editor.cursorPosition = place;
                sql.replaceLayout("SELECT\n  a\nFROM b");
                compare(editor.cursorPosition, places[place], `from ${place}`);
            }
        }

        function test_aNewLayoutLeavesTheMark() {
            const marks = {
                "x": () => keyClick(Qt.Key_A, Qt.ControlModifier),
                "SELECT\n  x\nFROM b": () => keyClick(Qt.Key_Right, Qt.ShiftModifier)
            };
            for (const rest in marks) {
                sql.replaceText("select  a  from b");
                editor.cursorPosition = 8;
                marks[rest]();
                sql.replaceLayout("SELECT\n  a\nFROM b");
                keyClick(Qt.Key_X);
                compare(sql.text(), rest);
            }
        }

        function test_aRunLeavesTheCursor() {
            sql.replaceText("one two\ntwo");
            editor.cursorPosition = 3;
            editor.readOnly = true;
            keyClick(Qt.Key_X);
            editor.readOnly = false;
            keyClick(Qt.Key_X);
            compare(sql.text(), "onex two\ntwo");
        }

        function test_barByKeyboard() {
            sql.replaceText("one two\ntwo");
            typeQuery("two");
            verify(editor.findVisible());
            keyClick(Qt.Key_Escape);
            verify(!editor.findVisible());
            keyClick(Qt.Key_X); // the focus is back in the text
            verify(sql.text().includes("x"));
        }
    }
}
