import QtQuick
import QtTest
import Korvel.Ui

Item {
    width: 800
    height: 200

    OverflowTabRow {
        id: row

        property var names: []

        width: 600
        reservedWidth: 40
        currentIndex: 0
        model: names
        delegate: Rectangle {
            required property string modelData

            objectName: modelData
            width: 60 + 10 * modelData.length
            height: 32
        }
        trailing: AppIconButton { id: add; iconName: "add"; toolTip: "New" }
        onActivated: index => {
            currentIndex = index;
            add.forceActiveFocus(); // as the page of a tab does
        }
        onCloseWanted: index => names = names.filter((name, place) => place !== index)
        onMoved: (from, to) => {
            const changed = names.slice();
            changed.splice(to, 0, ...changed.splice(from, 1));
            names = changed;
        }
    }

    SignalSpy { id: moves; target: row; signalName: "moved" }

    TestCase {
        name: "TabRow"
        when: windowShown

        function init() {
            failOnWarning(/.?/);
            moves.clear();
        }

        function fill(count) {
            row.names = Array.from({length: count}, (unused, index) => "t" + index);
            const widths = row.names.reduce((sum, name) => sum + 60 + 10 * name.length + 4, 0);
            tryCompare(row, "implicitWidth", Math.max(0, widths - 4) + 44); // laid out
        }

        function test_theTrailingControlStaysInSight() {
            for (let count = 0; count <= 20; ++count) {
                fill(count);
                for (const width of [600, 300, 120, 450, 799]) {
                    row.width = width;
                    const left = add.mapToItem(row, 0, 0).x;
                    verify(left >= 0 && left + add.width <= width, `${count} tabs in ${width}`);
                }
            }
        }

        function test_aNewTabComesIntoSight() {
            row.width = 300;
            fill(9);
            row.names = row.names.concat("new");
            row.currentIndex = 9;
            tryVerify(() => {
                const tab = findChild(row, "new");
                const left = tab.mapToItem(row, 0, 0).x;
                return left > 0 && left + tab.width <= 256;
            });
            row.currentIndex = 0;
        }

        // Tabs that just fit do not scroll: 3 of 80 with 2 gaps of 4, the trailing control and 4.
        function test_theLimit() {
            fill(3);
            row.width = 3 * 80 + 2 * 4 + 40 + 4;
            verify(!row.overflowing);
            row.width -= 1;
            verify(row.overflowing);
        }

        function test_dragging_data() {
            return [{tag: "fits", count: 4, width: 600, step: 10},
                    {tag: "in one move", count: 4, width: 600, step: 600},
                    {tag: "scrolls", count: 12, width: 400, step: 10}];
        }

        function test_dragging(data) {
            fill(data.count);
            row.width = data.width;
            row.currentIndex = 0;
            const end = Math.min(data.width, data.count * 84) - 50;
            mousePress(row, 20, 16);
            for (let x = 20; x < end; x += data.step)
                mouseMove(row, x, 16);
            mouseMove(row, data.width - 46, 16);
            if (row.overflowing)
                tryVerify(() => row.atEnd);
            mouseRelease(row, data.width - 46, 16);
            compare(moves.count, 1);
            compare(moves.signalArguments[0][1], data.count - 1);
            compare(row.names[data.count - 1], "t0");
        }

        function test_keys() {
            fill(3);
            row.currentIndex = 0;
            row.forceActiveFocus();
            keyClick(Qt.Key_Right);
            compare(row.currentIndex, 1);
            keyClick(Qt.Key_Right, Qt.ControlModifier | Qt.ShiftModifier);
            compare(moves.count, 1);
            compare(row.names, ["t0", "t2", "t1"]);
            keyClick(Qt.Key_Delete);
            compare(row.names, ["t0", "t1"]);
            add.forceActiveFocus();
            keyClick(Qt.Key_Delete);
            compare(row.names, ["t0", "t1"]);
        }
    }
}
