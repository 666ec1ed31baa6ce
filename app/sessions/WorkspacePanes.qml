import QtQuick
import Korvel.Sessions
import Korvel.Ui

// The schema, the editor and the results of a connected session, each from its own room.
FocusScope {
    id: root

    required property DatabaseSession session
    required property DatabaseNames databases
    property bool showSchema: true
    property bool showEditor: true
    property bool showResults: true
    property real resultsShare: 0.35

    focus: true

    readonly property bool split: showEditor && showResults
    readonly property real resultsHeight: !showResults ? 0 : !showEditor ? height
        : Math.max(180, Math.min(resultsShare * height, Math.max(180, height - 230)))

    signal resultsShareWanted(real share)
    signal ran() // the editor's text, with whatever outcome

    readonly property bool isInRows: results.activeFocus && !(Window.activeFocusItem instanceof TextInput)

    // A statement that somebody begins elsewhere is meant for the text, which had the keyboard before.
    // A digit would only change the last number of what stands in it.
    function typeInText(event: var) {
        const commands = Qt.ControlModifier | Qt.AltModifier | Qt.MetaModifier;
        const isLetter = /[a-z]/i.test(event.text);
        if (showEditor && isLetter && !(event.modifiers & commands)) {
            editor.item.typeText(event.text);
            event.accepted = true;
        }
    }

    function cancel() { editor.item.editor.cancel(); }

    // After a run: in the text, or in the schema or the rows when the run began there.
    function goOn() {
        const place = [schema, results].find(pane => pane.focus && pane.visible);
        if (place)
            place.forceActiveFocus(Qt.OtherFocusReason);
        else if (editor.item)
            editor.item.goOn();
    }

    // For the Tab key a dozen buttons lie between them.
    function goToPane(step: int) {
        const panes = [schema, editor, results].filter(pane => pane.visible);
        const next = panes.findIndex(pane => pane.activeFocus) + step;
        const pane = panes[(next + panes.length) % panes.length];
        if (pane === results)
            results.item.focusResult();
        else
            pane.forceActiveFocus(Qt.ShortcutFocusReason);
    }

    Shortcut {
        enabled: root.visible && root.activeFocus
        sequence: "F6"
        onActivated: root.goToPane(1)
    }
    Shortcut {
        enabled: root.visible && root.activeFocus
        sequence: "Shift+F6"
        onActivated: root.goToPane(-1)
    }

    Loader {
        id: schema

        width: root.showSchema ? 280 : 0
        height: parent.height
        visible: root.showSchema
        Component.onCompleted: setSource(PageRegistry.file("workspace.schema"), {session: root.session})
    }
    Rectangle {
        id: line

        x: schema.width
        width: root.showSchema ? 1 : 0
        height: parent.height
        color: AppPalette.border
    }

    Loader {
        id: editor

        x: line.x + line.width
        width: parent.width - x
        height: root.height - root.resultsHeight - (root.split ? handle.height : 0)
        visible: root.showEditor
        focus: true
        Keys.onPressed: event => root.typeInText(event) // behind a click on a button above it
        Component.onCompleted: setSource(PageRegistry.file("workspace.editor"),
            {session: root.session, databases: Qt.binding(() => root.databases.names),
             inUse: Qt.binding(() => root.activeFocus)})
        onLoaded: {
            item.focusText();
            item.ran.connect(root.ran);
        }
    }
    PanelResizeHandle {
        id: handle

        x: editor.x
        y: editor.height
        width: editor.width
        visible: root.split
        toolTip: "Resize the results"
        onDragged: distance =>
            root.resultsShareWanted((root.resultsHeight - distance) / root.height)
        onResetWanted: root.resultsShareWanted(0.35)
    }
    Loader {
        id: results

        x: editor.x
        y: root.height - height
        width: editor.width
        height: root.resultsHeight
        visible: root.showResults
        Keys.onPressed: event => root.typeInText(event)
        Component.onCompleted: setSource(PageRegistry.file("workspace.results"),
            {session: root.session, editorShown: Qt.binding(() => root.showEditor)})
    }
}
