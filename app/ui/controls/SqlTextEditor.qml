import QtQuick
import Korvel.Ui

// The one surface on which SQL is read and written. It shows the caller's document, with line
// numbers and a bar to find and replace.
FocusScope {
    id: root

    required property SqlDocument document
    property bool readOnly: false
    property string heading: readOnly ? "DDL VIEW" : "SQL EDITOR"
    property bool showTopBorder: false
    // In a form, who goes from field to field by Tab would write tabs into the text.
    property alias reachedByTab: input.activeFocusOnTab
    property alias cursorPosition: input.cursorPosition

    readonly property real lineHeight: 19.5
    readonly property int inset: Theme.spaceM
    readonly property int firstLine: Math.max(0, Math.floor((view.contentY - inset) / lineHeight))
    readonly property int lastLine: Math.min(document.lineCount - 1,
        Math.floor((view.contentY + view.height - inset) / lineHeight))

    function focusText() { input.forceActiveFocus(); }
    // For keys that were pressed elsewhere: they begin something new, and change no word that stands.
    function typeText(text: string) {
        focusText();
        if (!readOnly) {
            const place = input.cursorPosition;
            const isBehindWord = input.getText(place - 1, place).trim() !== "";
            input.deselect();
            input.insert(place, isBehindWord ? "\n" + text : text);
        }
    }
    function findVisible(): bool { return bar.active; }
    function toggleFind(show: bool) {
        bar.active = show;
        if (show)
            bar.item.start();
        else
            input.forceActiveFocus();
    }

    function find(text: string) {
        toggleFind(true);
        bar.item.find(text);
    }

    // Moves the cursor there and the line into the middle of the view.
    function showPosition(position: int) {
        input.cursorPosition = position;
        scrollToLine(document.lineAt(position));
    }
    function scrollToLine(line: int) {
        const middle = line * lineHeight - view.height / 2 + 10;
        scrolling.to = Math.max(0, Math.min(middle, view.contentHeight - view.height));
        scrolling.restart();
    }

    // While the view jumps, the two lines above change one after the other: between them may lie the
    // whole text for a moment.
    readonly property int mostLines: Math.ceil(view.height / lineHeight) + 1

    implicitWidth: 400
    implicitHeight: 200
    Component.onCompleted: {
        document.attach(input.textDocument, lineHeight);
        input.cursorPosition = 0;
        input.setReadOnly(readOnly);
    }
    onReadOnlyChanged: input.setReadOnly(readOnly)
    Component.onDestruction: if (document) document.detach()

    Keys.onPressed: event => {
        const command = event.modifiers & (Qt.ControlModifier | Qt.MetaModifier);
        if (command && event.key === Qt.Key_F) {
            root.toggleFind(true);
            event.accepted = true;
        } else if (event.key === Qt.Key_Escape && bar.active) {
            root.toggleFind(false);
            event.accepted = true;
        }
    }

    Connections {
        target: root.document
        function onCursorWanted(position) { input.cursorPosition = position; }
    }

    SqlSearch {
        id: finder
        document: root.document
    }

    Rectangle {
        id: topLine

        visible: root.showTopBorder
        width: parent.width
        height: 1
        color: AppPalette.border
    }

    Item {
        id: head

        y: topLine.visible ? 1 : 0
        width: parent.width
        height: bar.active ? bar.height : 32

        AppText {
            visible: !bar.active
            x: Theme.spaceM
            height: parent.height
            verticalAlignment: Text.AlignVCenter
            text: root.heading
            size: Theme.fontCaption
            weight: Font.Bold
            font.letterSpacing: 1.2
            secondary: true
            Accessible.ignored: true // it is the name of the text below
        }
        AppIconButton {
            visible: !bar.active
            anchors.right: parent.right
            anchors.rightMargin: Theme.spaceS
            anchors.verticalCenter: parent.verticalCenter
            implicitWidth: 28
            implicitHeight: 28
            iconSize: 16
            iconName: "search"
            toolTip: "Find & Replace (Ctrl+F)"
            onClicked: root.toggleFind(true)
        }
        Loader {
            id: bar

            active: false
            width: parent.width
            sourceComponent: FindReplaceBar {
                search: finder
                readOnly: root.readOnly
                onMatchWanted: position => root.scrollToLine(root.document.lineAt(position))
                onCloseWanted: root.toggleFind(false)
            }
            onActiveChanged: if (!active) finder.query = ""
        }
    }

    Item {
        id: gutter

        anchors { top: head.bottom; bottom: parent.bottom }
        width: 50
        clip: true

        Repeater {
            model: Math.max(0, Math.min(root.mostLines, root.lastLine - root.firstLine + 1))

            Text {
                required property int index
                readonly property int line: root.firstLine + index

                // The text stands two pixels below the middle of its line.
                y: root.inset + line * root.lineHeight - view.contentY + 2
                width: gutter.width - Theme.spaceS
                height: root.lineHeight
                horizontalAlignment: Text.AlignRight
                verticalAlignment: Text.AlignVCenter
                textFormat: Text.PlainText
                text: line + 1
                font.family: Theme.monoFont
                font.pixelSize: Theme.fontSmall
                color: line === input.cursorLine ? AppPalette.primaryText : AppPalette.secondaryText
                Accessible.ignored: true
            }
        }
    }

    Rectangle {
        anchors.fill: view
        color: AppPalette.surface
    }

    Flickable {
        id: view

        anchors { top: head.bottom; bottom: parent.bottom; left: gutter.right; right: parent.right }
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        contentWidth: input.width
        onContentWidthChanged: contentX = Math.max(0, Math.min(contentX, contentWidth - width))
        contentHeight: Math.max(height, root.document.lineCount * root.lineHeight + 2 * root.inset)

        NumberAnimation {
            id: scrolling

            target: view
            property: "contentY"
            duration: 200
            easing.type: Easing.InOutQuad
        }

        Rectangle {
            x: view.contentX
            y: root.inset + input.cursorLine * root.lineHeight
            width: view.width
            height: root.lineHeight
            visible: !root.readOnly
            color: AppPalette.faded(AppPalette.secondaryText, 0.08)
        }

        Repeater {
            // Reads what the marks hang on; the list itself comes from a function.
            model: {
                finder.count;
                root.document.lineCount;
                return bar.active && input.textVersion >= 0
                    ? finder.matchesInLines(root.firstLine, Math.min(root.lastLine,
                        root.firstLine + root.mostLines)) : [];
            }

            Rectangle {
                required property int modelData
                readonly property rect start: input.positionToRectangle(modelData)
                readonly property rect end: input.positionToRectangle(modelData + finder.query.length)

                x: start.x
                y: input.y + start.y
                width: end.y === start.y ? end.x - start.x : Theme.spaceS
                height: root.lineHeight
                radius: 2
                // A stronger filling would drown light letters, so a frame marks the current one.
                color: Qt.rgba(1, 0.757, 0.027, 0.4)
                border.width: {
                    finder.current; // the place itself comes from a function
                    return modelData === finder.currentPosition() ? 2 : 0;
                }
                border.color: AppPalette.amber
            }
        }

        TextEdit {
            id: input

            // Each of these is read without a look at the whole text.
            readonly property int cursorLine: {
                textVersion;
                return root.document.lineAt(cursorPosition);
            }
            property int textVersion: 0

            // When it can be written again, the text sends the cursor to its end.
            function setReadOnly(locked: bool) {
                const [start, end, place] = [selectionStart, selectionEnd, cursorPosition];
                readOnly = locked;
                select(place === start ? end : start, place);
            }

            function keepCursorInSight() {
                if (!activeFocus)
                    return;
                const cursor = mapToItem(view.contentItem, cursorRectangle);
                const room = Theme.spaceL;
                if (cursor.y < view.contentY)
                    view.contentY = Math.max(0, cursor.y - root.inset);
                else if (cursor.y + root.lineHeight > view.contentY + view.height)
                    view.contentY = cursor.y + root.lineHeight + root.inset - view.height;
                if (cursor.x < view.contentX + room) // the line's beginning too, if there is room
                    view.contentX = cursor.x + room <= view.width ? 0 : cursor.x - room;
                else if (cursor.x > view.contentX + view.width - room)
                    view.contentX = Math.min(cursor.x + room - view.width,
                                             view.contentWidth - view.width);
            }

            // In steps, which leave room for the next letter behind the widest line.
            width: {
                const needed = root.document.widestLine + 2 * root.inset;
                return needed <= view.width ? view.width : Math.ceil(needed / 1000) * 1000;
            }

            // Padding above the text would hide the topmost line while it is half in sight.
            y: root.inset
            height: view.contentHeight - y
            focus: true
            leftPadding: root.inset
            rightPadding: root.inset
            textFormat: TextEdit.PlainText
            wrapMode: TextEdit.NoWrap
            selectByMouse: true
            selectByKeyboard: true
            persistentSelection: true
            color: AppPalette.primaryText
            selectionColor: AppPalette.accent
            selectedTextColor: AppPalette.onAccent
            font.family: Theme.monoFont
            font.pixelSize: Theme.fontSmall
            tabStopDistance: 4 * metrics.advanceWidth
            onTextChanged: ++textVersion
            // Where it comes to rest: a text that is exchanged takes it from end to end.
            onCursorRectangleChanged: Qt.callLater(keepCursorInSight)

            // Without its role a screen reader cannot read the text.
            Accessible.role: Accessible.EditableText
            Accessible.name: root.heading

            ExactCopy {
                id: exactCopy

                text: input
                document: root.document
            }

            // The item's own way makes a document of the lines before it inserts them.
            function pasteByKey(event: var): bool {
                if (readOnly || !event.matches(StandardKey.Paste))
                    return false;
                root.document.paste(selectionStart, selectionEnd);
                return true;
            }

            // The item's own key writes a separator that no server takes for a line break.
            function breakLineByKey(event: var): bool {
                if (readOnly || !event.matches(StandardKey.InsertLineSeparator))
                    return false;
                remove(selectionStart, selectionEnd);
                insert(cursorPosition, "\n");
                return true;
            }

            function indentByKey(event: var): bool {
                const shift = event.key === Qt.Key_Backtab;
                if (readOnly || selectionStart === selectionEnd
                        || !(shift || event.key === Qt.Key_Tab) || event.modifiers & Qt.ControlModifier)
                    return false;
                root.document.indent(selectionStart, selectionEnd, !shift);
                return true;
            }

            // Whoever runs the text by Return on its button, and holds it, means no line breaks here.
            property bool hasFreshKey: false
            onActiveFocusChanged: hasFreshKey = false

            // Tab writes a tab, so another key must lead out of the text.
            Keys.onPressed: event => {
                scrolling.stop(); // it would lead away from the cursor
                hasFreshKey = hasFreshKey || !event.isAutoRepeat;
                if (!hasFreshKey || exactCopy.press(event) || pasteByKey(event) || breakLineByKey(event)
                        || indentByKey(event)) {
                    event.accepted = true;
                    return;
                }
                const leaves = event.modifiers & Qt.ControlModifier
                    && (event.key === Qt.Key_Tab || event.key === Qt.Key_Backtab);
                if (!leaves)
                    return;
                const forward = event.key === Qt.Key_Tab;
                nextItemInFocusChain(forward).forceActiveFocus(
                    forward ? Qt.TabFocusReason : Qt.BacktabFocusReason);
                event.accepted = true;
            }

            TextMetrics {
                id: metrics
                font: input.font
                text: "0"
            }
        }
    }

    AppScrollBar {
        orientation: Qt.Vertical
        anchors { top: view.top; bottom: view.bottom; right: view.right }
        size: view.visibleArea.heightRatio
        position: view.visibleArea.yPosition
        onPositionChanged: if (pressed) view.contentY = position * view.contentHeight
    }
    AppScrollBar {
        orientation: Qt.Horizontal
        anchors { left: view.left; right: view.right; bottom: view.bottom }
        size: view.visibleArea.widthRatio
        position: view.visibleArea.xPosition
        onPositionChanged: if (pressed) view.contentX = position * view.contentWidth
    }
}
