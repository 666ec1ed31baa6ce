import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: page

    width: 600
    height: 700

    Column {
        id: loading

        width: parent.width

        ConnectionCardSkeleton { width: parent.width }
        SshClientCardSkeleton { width: parent.width }
        SshKeyRowSkeleton { width: parent.width }
    }

    AppListView {
        id: list

        y: 400
        width: 200
        height: 100
        model: 20
        delegate: Item {
            implicitHeight: 20
            height: 20
            width: 200
        }
    }

    SignalSpy { id: activations; target: list; signalName: "activated" }

    TestCase {
        name: "Lists"
        when: windowShown

        function init() {
            failOnWarning(/.?/);
        }

        // An animation behind the scenes would keep the window drawing for ever.
        function test_placeholdersRestWhileNobodySeesThem() {
            verify(ShimmerClock.sweep.running);
            loading.visible = false;
            verify(!ShimmerClock.sweep.running);
            loading.visible = true;
            verify(ShimmerClock.sweep.running);
        }

        function test_keysInAList() {
            list.forceActiveFocus();
            for (const [key, index] of [[Qt.Key_Down, 1], [Qt.Key_PageDown, 6], [Qt.Key_End, 19],
                    [Qt.Key_PageUp, 14], [Qt.Key_Home, 0]]) {
                keyClick(key);
                compare(list.currentIndex, index);
            }
            keyClick(Qt.Key_Return);
            compare(activations.count, 1);
        }
    }
}
