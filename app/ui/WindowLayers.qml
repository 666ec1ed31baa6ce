import QtQuick
import Korvel.Ui

// The layers of a window, from below: the content, the pages above it, dialogs, and the snack bar,
// which no dialog's shade may cover.
FocusScope {
    id: root

    default property alias content: base.data

    // What is closed gives the focus back to where it was before. That may have gone meanwhile, and
    // then nothing would hear the keys.
    readonly property bool isFocusLost: [root, Window.contentItem].includes(Window.activeFocusItem)

    function catchFocus() {
        if (isFocusLost)
            (pages.visibleChildren[0] ?? base).forceActiveFocus(Qt.OtherFocusReason);
    }

    focus: true
    onIsFocusLostChanged: soon.start()
    Window.onActiveFocusItemChanged: DialogService.keepFocusOnTop()
    Component.onCompleted: {
        PageStack.setHost(pages);
        DialogService.setHost(root);
    }

    // Qt.callLater() would bring forward what others have called for later.
    Timer { id: soon; interval: 0; onTriggered: root.catchFocus() }

    Rectangle {
        anchors.fill: parent
        color: AppPalette.background
    }

    FocusScope {
        id: base

        anchors.fill: parent
        focus: true
        visible: PageStack.depth === 0
    }

    Item {
        id: pages

        anchors.fill: parent
    }

    Loader {
        parent: root.Window.contentItem
        anchors.fill: parent
        z: 2000000 // dialogs and their shade lie at 1000001
        asynchronous: true // behind the first frame, which has no message yet
        source: "SnackBarView.qml"
    }
}
