import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// Cards of one height, as many in a line as have room, with the folders that they lie in. Only the
// lines in sight exist. A card finds its entry in `parent.profile`. The arrows, Home, End and the
// page keys lead from card to card.
ListView {
    id: root

    property var lines // a ProfileLines
    property Component card
    property real cardHeight: 160
    property real widestCard: 380
    // Needed where there are folders.
    property string countWord
    property string emptyFolderText

    signal folderToggled(var folder)
    signal folderRenameRequested(var folder)
    signal folderDeleteRequested(var folder)

    readonly property real lineWidth: width - 2 * Theme.spaceXl

    function lineOf(item: Item): Item {
        for (let above = item; above; above = above.parent) {
            if (above.parent === contentItem)
                return above;
        }
        return null;
    }

    // To the next line from there on that can have the keyboard.
    function goTo(place: int, column: int, step: int) {
        for (let i = Math.max(0, Math.min(count - 1, place)); i >= 0 && i < count; i += step) {
            positionViewAtIndex(i, ListView.Contain);
            forceLayout();
            if (itemAtIndex(i)?.takeFocus(column))
                return;
        }
    }

    Keys.onPressed: event => {
        const line = lineOf(Window.activeFocusItem);
        const place = line?.place ?? -1;
        const column = line?.columnOf?.(Window.activeFocusItem) ?? 0;
        const page = Math.max(1, Math.floor(height / (cardHeight + Theme.spaceL)));
        const end = lines?.columns ?? 1;
        if (event.modifiers & ~Qt.KeypadModifier)
            return;
        switch (event.key) {
        case Qt.Key_Up: goTo(place - 1, column, -1); break;
        case Qt.Key_Down: goTo(place + 1, column, 1); break;
        case Qt.Key_Left:
            if (column > 0)
                line.takeFocus(column - 1);
            else if (place > 0)
                goTo(place - 1, end, -1);
            break;
        case Qt.Key_Right:
            if (!line || column + 1 >= line.cards.length || !line.takeFocus(column + 1))
                goTo(place + 1, 0, 1);
            break;
        case Qt.Key_Home: goTo(0, 0, 1); break;
        case Qt.Key_End: goTo(count - 1, end, -1); break;
        case Qt.Key_PageUp: goTo(place - page, column, -1); break;
        case Qt.Key_PageDown: goTo(place + page, column, 1); break;
        default: return;
        }
        event.accepted = true;
    }

    // Cards belong to their places, the focus to a profile: when the list changes, it goes along.
    property Item lastFocused
    property string heldProfile // until the focus is on its card again

    function profileAt(item: Item): string {
        for (let above = item; above && above !== root; above = above.parent) {
            if (above.profile?.id)
                return above.profile.id;
        }
        return "";
    }

    // Dialogs, menus and other pages give the focus back to the item that had it.
    function comesBackFrom(item: Item): bool {
        let above = item;
        while (above && above !== T.Overlay.overlay)
            above = above.parent;
        return above !== null || !visible;
    }

    function followProfile() {
        const profile = heldProfile;
        const now = Window.activeFocusItem;
        heldProfile = "";
        if (profile === "" || (now !== root && !lineOf(now)) || profileAt(now) === profile)
            return;
        const place = lines.placeOf(profile);
        if (place.y < 0)
            return; // who took the place keeps the focus
        forceLayout();
        if (!itemAtIndex(place.y))
            positionViewAtIndex(place.y, ListView.Contain);
        itemAtIndex(place.y).cardAt(place.x).forceActiveFocus(now.focusReason ?? Qt.OtherFocusReason);
    }

    Connections {
        target: root.lines
        function onAboutToMove() {
            const now = root.Window.activeFocusItem;
            if (root.heldProfile !== "")
                return;
            if (root.lineOf(now)) {
                root.heldProfile = root.profileAt(now);
                Qt.callLater(root.followProfile);
            } else if (root.lastFocused && root.comesBackFrom(now)) {
                root.heldProfile = root.profileAt(root.lastFocused);
            }
        }
    }

    clip: true
    focus: true
    boundsBehavior: Flickable.StopAtBounds
    keyNavigationEnabled: false // the cards themselves have the focus
    highlightFollowsCurrentItem: false // a view that moves under a pressed mouse takes the click away
    currentIndex: -1
    cacheBuffer: 2 * cardHeight
    Accessible.role: Accessible.List
    model: lines
    footer: Item { height: Theme.spaceXl + 52 } // the add button covers nothing

    Binding {
        target: root.lines
        property: "columns"
        value: root.width <= 0 || (root.Window.width || 800) <= 600
            ? 1 : Math.ceil((root.lineWidth + Theme.spaceL) / (root.widestCard + Theme.spaceL))
    }

    // The line with the focus is the current one: the view keeps it when it scrolls out of sight.
    Connections {
        target: root.Window.window
        function onActiveFocusItemChanged() {
            const item = root.Window.activeFocusItem;
            const line = root.lineOf(item);
            if (!line || line.place === undefined) {
                if (item && item !== root && item !== root.Window.contentItem
                        && !root.comesBackFrom(item))
                    root.heldProfile = "";
                return;
            }
            if (root.heldProfile !== "")
                Qt.callLater(root.followProfile);
            root.lastFocused = item;
            root.currentIndex = line.place;
            if (item.focusReason === Qt.MouseFocusReason)
                return;
            // The next Tab needs the neighbours.
            for (const place of [line.place + 1, line.place - 1, line.place])
                root.positionViewAtIndex(place, ListView.Contain);
        }
    }

    T.ScrollBar.vertical: AppScrollBar { }

    // The part of a folder's frame that runs along one line.
    component FolderFrame: Item {
        property bool isFirst: false
        property bool isLast: false

        clip: true

        Rectangle {
            y: parent.isFirst ? 0 : -radius
            width: parent.width
            height: parent.height - y + (parent.isLast ? 0 : radius)
            radius: Theme.radiusCard
            color: "transparent"
            border.color: AppPalette.border
        }
    }

    delegate: ListLine {
        id: line

        required property int index
        required property string kind
        required property var folder
        required property var cards
        required property bool isLast

        readonly property bool isInFolder: folder.id !== undefined
        readonly property real gap: {
            if (kind === "folder")
                return folder.isExpanded ? Theme.spaceS : Theme.spaceL;
            if (kind === "looseTitle" || !isInFolder)
                return Theme.spaceL;
            return isLast ? 2 * Theme.spaceL : Theme.spaceM; // inside and below the frame
        }

        function cardAt(place: int): Item { return content.item.cardAt(place); }
        function columnOf(item: Item): int {
            for (let above = item; above && above !== line; above = above.parent) {
                for (let i = 0; i < cards.length; ++i) {
                    if (above === cardAt(i))
                        return i;
                }
            }
            return 0;
        }
        // False for a line that only says something.
        function takeFocus(column: int): bool {
            const item = kind === "cards" ? cardAt(Math.min(column, cards.length - 1))
                : kind === "folder" ? content.item : null;
            item?.forceActiveFocus(Qt.TabFocusReason);
            return item !== null;
        }

        place: index
        width: root.width
        height: content.height + gap

        FolderFrame {
            visible: line.isInFolder
            x: Theme.spaceXl
            width: root.lineWidth
            height: line.height - (isLast ? Theme.spaceL : 0)
            isFirst: line.kind === "folder"
            isLast: isFirst ? !line.folder.isExpanded : line.isLast
        }

        Loader {
            id: content

            readonly property real inset: line.isInFolder && line.kind !== "folder" ? Theme.spaceL : 0

            x: Theme.spaceXl + inset
            width: root.lineWidth - 2 * inset
            focus: true
            sourceComponent: line.kind === "folder" ? header : line.kind === "cards" ? cardRow
                : line.kind === "emptyFolder" ? emptyFolder : looseTitle
        }

        Component {
            id: header

            FolderHeader {
                name: line.folder.name ?? ""
                countText: line.folder.profileCount + root.countWord
                    + (line.folder.profileCount === 1 ? "" : "s")
                expanded: line.folder.isExpanded ?? false
                onClicked: root.folderToggled(line.folder)
                onRenameRequested: root.folderRenameRequested(line.folder)
                onDeleteRequested: root.folderDeleteRequested(line.folder)
            }
        }
        Component {
            id: cardRow

            CardRow {
                columns: root.lines.columns
                spacing: line.isInFolder ? Theme.spaceM : Theme.spaceL
                profiles: line.cards
                card: root.card
                cardHeight: root.cardHeight
            }
        }
        Component {
            id: emptyFolder

            AppText {
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                height: implicitHeight + 2 * Theme.spaceL
                text: root.emptyFolderText
                size: Theme.fontSmall
                secondary: true
                wrapMode: Text.Wrap
            }
        }
        Component {
            id: looseTitle

            AppText {
                text: "Uncategorized"
                weight: Font.Bold
                Accessible.role: Accessible.Heading
            }
        }
    }
}
