import QtQuick
import QtTest
import Korvel.Ui

// Return and Space press whatever can be pressed, once a press.
Item {
    width: 600
    height: 400

    Column {
        AppButton { id: button; text: "R&D" }
        AppIconButton { id: iconButton; iconName: "refresh"; toolTip: "Refresh" }
        AppCard { id: card; interactive: true; AppText { text: "Card" } }
        AppCheckBox { id: checkBox; text: "Box" }
        AppSwitchRow { id: switchRow; title: "Row" }
    }

    SignalSpy { id: clicks; signalName: "clicked" }
    SignalSpy { id: toggles; signalName: "toggleRequested" }

    TestCase {
        name: "Pressing"
        when: windowShown

        function init() {
            failOnWarning(/.?/);
        }

        function test_keys_data() {
            return [
                {tag: "button", control: button},
                {tag: "icon button", control: iconButton},
                {tag: "card", control: card},
                {tag: "check box", control: checkBox},
                {tag: "switch row", control: switchRow}
            ];
        }

        function test_keys(data) {
            clicks.target = data.control;
            clicks.clear();
            data.control.forceActiveFocus(Qt.TabFocusReason);
            keyClick(Qt.Key_Return);
            keyClick(Qt.Key_Enter);
            keyClick(Qt.Key_Space);
            compare(clicks.count, 3);
            mouseClick(data.control);
            compare(clicks.count, 4);
            keyClick(Qt.Key_Return, Qt.ControlModifier);
            compare(clicks.count, 4);

            data.control.busy = true;
            keyClick(Qt.Key_Return);
            mouseClick(data.control);
            data.control.busy = false;
            data.control.visible = false; // which keeps the focus
            keyClick(Qt.Key_Return);
            data.control.visible = true;
            data.control.enabled = false;
            mouseClick(data.control);
            data.control.enabled = true;
            compare(clicks.count, 4);
        }

        function test_aTipIsGoneUntilThePointerComesAgain() {
            mouseMove(iconButton);
            verify(iconButton.wantsTip);
            mouseClick(iconButton);
            verify(!iconButton.wantsTip);
            mouseMove(card);
            mouseMove(iconButton);
            verify(iconButton.wantsTip);
        }

        function test_aSwitchShowsTheStoredValueOnly_data() {
            return [{tag: "check box", control: checkBox}, {tag: "switch row", control: switchRow}];
        }

        function test_aSwitchShowsTheStoredValueOnly(data) {
            toggles.target = data.control;
            toggles.clear();
            mouseClick(data.control);
            compare(toggles.count, 1);
            compare(toggles.signalArguments[0][0], true);
            verify(!data.control.checked);
        }
    }
}
