import QtQuick
import QtTest
import Korvel.Ui

Item {
    id: page

    width: 800
    height: 600

    AppTextField { id: before; focus: true }

    ConfirmDialog {
        id: dialog

        property alias input: input
        property alias box: box

        title: "Delete"
        text: "Delete <b>it</b>?"

        Column {
            width: parent.width

            AppTextField { id: input; width: parent.width }
            AppComboBox {
                id: box

                width: parent.width
                model: [{text: "One", value: 1}, {text: "Two", value: 2}]
                onChosen: value => currentValue = value
            }
        }
    }

    ConfirmDialog {
        id: form

        AppTextField { id: wanted; width: parent.width; focus: true }
    }

    AppMenu {
        id: menu

        AppMenuItem { id: rename; text: "Rename" }
        AppMenuSeparator { }
        AppMenuItem { id: remove; text: "Delete"; danger: true; onTriggered: dialog.open() }
        AppMenuItem { text: "Revert"; visible: false }
    }

    Component {
        id: freshMenu

        AppMenu {
            AppMenuItem { text: "Rename" }
            AppMenuSeparator { }
            AppMenuItem { text: "Delete" }
            AppMenuItem { text: "Revert"; visible: false }
        }
    }

    Window { id: other; width: 100; height: 100 }

    SignalSpy { id: answers; target: dialog; signalName: "answered" }
    SignalSpy { id: removals; target: remove; signalName: "triggered" }

    TestCase {
        name: "Dialog"
        when: windowShown

        readonly property var cancel: ({text: "Cancel", value: 0, role: "dismiss"})
        readonly property var save: ({text: "Save", value: 1, role: "main"})
        readonly property var drop: ({text: "Drop", value: 2, role: "destructive"})

        function init() {
            failOnWarning(/.?/);
            answers.clear();
            before.forceActiveFocus();
        }

        function cleanup() {
            dialog.close();
            tryVerify(() => before.activeFocus);
        }

        function test_keys_data() {
            return [
                {tag: "main has the focus", actions: [cancel, save], keys: [Qt.Key_Return], answer: 1},
                {tag: "cancel comes before a deletion", actions: [cancel, drop],
                    keys: [Qt.Key_Return], answer: 0},
                {tag: "escape dismisses", actions: [cancel, save], keys: [Qt.Key_Escape],
                    answer: undefined},
                {tag: "return in a field presses main", actions: [cancel, save], inField: true,
                    keys: [Qt.Key_Return], answer: 1},
                {tag: "return in a field never deletes", actions: [cancel, drop], inField: true,
                    keys: [Qt.Key_Return], silent: true}
            ];
        }

        function test_keys(data) {
            dialog.actions = data.actions;
            dialog.open();
            tryVerify(() => dialog.opened);
            if (data.inField)
                dialog.input.forceActiveFocus();
            for (const key of data.keys)
                keyClick(key);
            if (data.silent) {
                compare(answers.count, 0);
                verify(dialog.opened);
                return;
            }
            compare(answers.count, 1);
            compare(answers.signalArguments[0][0], data.answer);
            tryVerify(() => !dialog.visible);
        }

        function test_aLongTextIsReadByKeys() {
            const usual = dialog.text;
            dialog.text = "A line of it.\n".repeat(60);
            dialog.actions = [cancel];
            dialog.open();
            tryVerify(() => dialog.buttonOf("dismiss").activeFocus && dialog.height > 500);
            const top = dialog.input.mapToItem(page, 0, 0).y;
            keyClick(Qt.Key_PageDown);
            verify(dialog.input.mapToItem(page, 0, 0).y < top);
            keyClick(Qt.Key_PageUp);
            compare(dialog.input.mapToItem(page, 0, 0).y, top);
            dialog.text = usual;
            tryVerify(() => dialog.height < 500); // else the next one clicks beside its fields
        }

        function test_aFieldCanHaveTheFocusFirst() {
            form.open();
            tryVerify(() => wanted.activeFocus);
            form.close();
        }

        // A server may ask for a password while the user is in another program.
        function test_aDialogOfAWindowBehindKeepsTheFocusToo() {
            other.show();
            other.requestActivate();
            tryVerify(() => !page.Window.activeFocusItem);
            form.actions = [cancel, save];
            form.open();
            tryVerify(() => form.opened);
            page.Window.window.requestActivate();
            tryVerify(() => wanted.activeFocus);
            form.close();
            tryVerify(() => before.activeFocus);
            other.close();
        }

        // A list that changes while the dialog is open keeps the focus where it is.
        function test_changedActions() {
            dialog.actions = [cancel, save];
            dialog.open();
            tryVerify(() => dialog.opened);
            dialog.actions = [cancel, {text: "Saving", value: 1, role: "main", busy: true}];
            keyClick(Qt.Key_Return);
            compare(answers.count, 0);
            keyClick(Qt.Key_Backtab);
            keyClick(Qt.Key_Return);
            compare(answers.count, 1);
            compare(answers.signalArguments[0][0], 0);
        }

        function test_escapeClosesTheTopmostOnly() {
            dialog.actions = [cancel, save];
            dialog.open();
            tryVerify(() => dialog.opened);
            dialog.box.forceActiveFocus();
            keyClick(Qt.Key_Down);
            verify(dialog.box.opened);
            keyClick(Qt.Key_Escape);
            verify(!dialog.box.opened);
            verify(dialog.opened);
            mouseClick(dialog.box);
            mouseClick(dialog.box, 20, dialog.box.height + 60);
            compare(dialog.box.currentValue, 2);
            keyClick(Qt.Key_Escape);
            compare(answers.count, 1);
        }

        function test_aClickBesideClosesWhereNothingIsLost() {
            dialog.actions = [cancel, save];
            for (const closes of [false, true]) {
                dialog.closesOnClickBeside = closes;
                dialog.open();
                tryVerify(() => dialog.opened);
                mouseClick(page, 5, page.height - 5);
                tryCompare(dialog, "visible", !closes);
                compare(answers.count, closes ? 1 : 0);
                dialog.close();
                tryVerify(() => !dialog.visible);
                answers.clear();
            }
        }

        function test_aMouseThatLiesStillMarksNoEntry() {
            mouseMove(page, 40, 10 + remove.y + 25);
            menu.popup(page, 10, 10);
            tryVerify(() => menu.opened);
            wait(50); // the window tells the menu of the mouse with its next frame
            keyClick(Qt.Key_Down);
            verify(rename.highlighted);
            mouseMove(page, 41, 10 + remove.y + 25);
            mouseMove(page, 42, 10 + remove.y + 25);
            tryVerify(() => remove.highlighted);
            menu.close();
        }

        function test_arrowsInAMenu_data() {
            return [{tag: "down", keys: [Qt.Key_Down], entry: 0},
                {tag: "up", keys: [Qt.Key_Up], entry: 2},
                {tag: "up twice", keys: [Qt.Key_Up, Qt.Key_Up], entry: 0},
                {tag: "down beyond the end", keys: [Qt.Key_Down, Qt.Key_Down, Qt.Key_Down], entry: 2}];
        }

        function test_arrowsInAMenu(data) {
            const menu = createTemporaryObject(freshMenu, page);
            menu.popup(page, 10, 10);
            tryVerify(() => menu.opened);
            for (const key of data.keys)
                keyClick(key);
            verify(menu.itemAt(data.entry).activeFocus);
            keyClick(Qt.Key_Escape);
            tryVerify(() => !menu.visible);
        }

        // The focus comes back to the page although a menu lay between it and the dialog.
        function test_menuThatOpensADialog() {
            dialog.actions = [cancel, drop];
            menu.popup(page, 10, 10);
            tryVerify(() => menu.opened);
            keyClick(Qt.Key_Down);
            keyClick(Qt.Key_Down);
            keyClick(Qt.Key_Return);
            compare(removals.count, 1);
            verify(!menu.visible);
            verify(dialog.opened);
            keyClick(Qt.Key_Return);
            compare(answers.count, 1);
        }
    }
}
