pragma Singleton
import QtQuick

// Tells the second click of a double one, which was meant for what the first has already done.
QtObject {
    property Item last
    property real time: 0

    // `item` may be a group, whose next member comes beneath the mouse when the clicked one goes.
    function isSecond(item: Item): bool {
        const now = Date.now();
        const second = item === last && now - time < Qt.styleHints.mouseDoubleClickInterval;
        last = item;
        time = now;
        return second;
    }
}
