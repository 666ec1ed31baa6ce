import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: root

    property bool open: false

    width: 800
    height: 300

    AppPage {
        id: page

        anchors.fill: parent
        title: "Page"
        actions: [AppButton { id: save; text: "Save" }]

        AppScrollView {
            id: view

            anchors.fill: parent

            Column {
                width: parent.width

                AppTextField { id: top; label: "Top"; focus: true }
                SectionCard {
                    id: section

                    width: parent.width
                    title: "More"
                    expanded: root.open

                    Column {
                        width: parent.width

                        AppTextField { id: inner; width: parent.width; label: "Inner" }
                        Item { width: 1; height: 200 }
                    }
                }
                Item { width: 1; height: 600 }
                AppTextField { id: bottom; label: "Bottom"; errorText: "Wrong" }
            }
        }
    }

    SignalSpy { id: ends; target: page; signalName: "finished" }

    TestCase {
        name: "Page"
        when: windowShown

        function init() {
            failOnWarning(/.?/);
            root.open = false;
            tryVerify(() => section.height < 200); // it folds in some frames
        }

        function inSight(item) {
            const y = item.mapToItem(view, 0, 0).y;
            return y >= 0 && y + item.height <= view.height;
        }

        function test_aFieldThatWantsTheFocusGetsIt() {
            page.forceActiveFocus();
            verify(top.activeFocus);
        }

        function test_tabEndsOnTheActionsAndTheViewFollows() {
            top.forceActiveFocus(Qt.TabFocusReason);
            keyClick(Qt.Key_Tab); // the folded section is one stop
            keyClick(Qt.Key_Tab);
            verify(bottom.activeFocus);
            tryVerify(() => inSight(bottom));
            keyClick(Qt.Key_Tab);
            verify(save.activeFocus);
            top.forceActiveFocus(Qt.TabFocusReason);
            tryVerify(() => inSight(top));
        }

        function test_aSectionOpensByKeyAndByBinding() {
            top.forceActiveFocus(Qt.TabFocusReason);
            keyClick(Qt.Key_Tab);
            for (const isOpen of [true, false, true]) {
                keyClick(Qt.Key_Space);
                compare(section.expanded, isOpen);
            }
            keyClick(Qt.Key_Tab);
            verify(inner.activeFocus);
            keyClick(Qt.Key_Backtab); // past the title
            verify(top.activeFocus);
            mouseClick(section, 50, 20);
            verify(!section.expanded);
            root.open = true;
            verify(section.expanded);
            root.open = true;
            verify(section.expanded);
        }

        function test_whatASectionOpensComesIntoSight() {
            view.contentItem.contentY = 0;
            mouseClick(section, 50, 20);
            tryVerify(() => view.contentItem.contentY > 0);
            mouseClick(section, 50, 20);
            verify(!section.expanded);
        }

        function test_escapeClosesThePage() {
            ends.clear();
            top.forceActiveFocus();
            keyClick(Qt.Key_Escape);
            compare(ends.count, 1);
        }
    }
}
