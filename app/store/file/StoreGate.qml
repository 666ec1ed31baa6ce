import QtQuick
import Korvel.Store
import Korvel.Ui

// Wraps a section that shows saved data: while that is not available, the reason stands in its
// place, with a way to try again.
FocusScope {
    id: root

    // The section's number; those of the profile lists also tell of entries that do not open, and
    // so does any page that counts its own.
    required property int section
    property bool needsStore: true
    property int unreadableCount: ProfileSections.unreadable[section] ?? 0
    default property alias content: page.data

    readonly property bool hasProblem: needsStore && StoreStatus.problemKey !== ""
    readonly property string noticeText: {
        if (!needsStore || hasProblem)
            return "";
        if (StoreStatus.isSlow)
            return Tr.text("store_waiting");
        return unreadableCount === 0 ? "" : Tr.text("store_unreadable", {count: unreadableCount});
    }

    onHasProblemChanged: {
        // Only when the problem comes up: who walks through the menu keeps the focus there.
        if (hasProblem && visible)
            Qt.callLater(() => problem.item?.takeFocus());
        // The button that had the focus is gone.
        if (!hasProblem && root.activeFocus)
            page.forceActiveFocus();
    }

    Loader {
        id: notice

        x: Theme.spaceXl
        width: parent.width - 2 * Theme.spaceXl
        active: root.noticeText !== ""
        sourceComponent: AppText {
            text: root.noticeText
            size: Theme.fontSmall
            secondary: true
            wrapMode: Text.Wrap
            Accessible.role: Accessible.AlertMessage
        }
    }

    FocusScope {
        id: page

        anchors.fill: parent
        anchors.topMargin: notice.active ? notice.height + Theme.spaceM : 0
        visible: !root.hasProblem
        focus: !root.hasProblem
    }

    // Made when it is needed: every section has a gate, and hardly any ever shows this.
    Loader {
        id: problem

        anchors.fill: parent
        active: root.hasProblem
        focus: root.hasProblem
        source: "StoreProblemPanel.qml"
    }
}
