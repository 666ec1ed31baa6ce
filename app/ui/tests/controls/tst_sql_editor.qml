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
