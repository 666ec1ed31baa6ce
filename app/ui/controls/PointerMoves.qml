import QtQuick

// Tells a mouse that moves from one that only lies where the keyboard has opened or scrolled
// something: nobody points with that one.
HoverHandler {
    property bool isPointing: false
    property var restsAt: null

    // To be called where the keyboard opens or moves what lies below.
    function rest() {
        isPointing = false;
        restsAt = null;
    }

    onPointChanged: {
        const place = point.scenePosition;
        if (!hovered || isPointing)
            return;
        if (restsAt === null)
            restsAt = Qt.point(place.x, place.y);
        else
            isPointing = place.x !== restsAt.x || place.y !== restsAt.y;
    }
}
