import QtQuick
import QtTest
import Korvel.Ui

Item {
    width: 100
    height: 100

    Window {
        id: other

        width: 400
        height: 300
        visible: true

        WindowTitleStrip { id: strip; width: parent.width }
    }

    TestCase {
        name: "WindowStrip"
        when: windowShown

        function test_aDoubleClickFillsTheScreenAndBack() {
            failOnWarning(/.?/);
            tryVerify(() => other.active);
            mouseDoubleClickSequence(strip, 200, 10);
            tryCompare(other, "visibility", Window.Maximized);
            mouseDoubleClickSequence(strip, 200, 10);
            tryCompare(other, "visibility", Window.Windowed);
        }
    }
}
