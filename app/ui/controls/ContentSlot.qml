import QtQuick

// Holds what a page puts into a control and is as large as the largest of it wants to be. Whether
// it is visible does not count: a page that another one covers must keep its shape.
Item {
    implicitWidth: {
        let most = 0;
        for (let i = 0; i < children.length; ++i)
            most = Math.max(most, children[i].implicitWidth);
        return most;
    }
    implicitHeight: {
        let most = 0;
        for (let i = 0; i < children.length; ++i)
            most = Math.max(most, children[i].implicitHeight);
        return most;
    }
}
