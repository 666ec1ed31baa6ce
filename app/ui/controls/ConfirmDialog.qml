import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// The frame of every question, warning and small form above the page. It is answered once: with
// the value of the pressed action, or with undefined when it is dismissed.
T.Popup {
    id: root

    property string title
    property string text
    property string iconName
    property string badge // the typeKey of an EngineBadge, in place of the icon
    // Warnings have a title in another colour.
    property color titleColor: AppPalette.primaryText
    // A list of {text, value, role, enabled?, busy?}; role is "dismiss", "plain", "main" or
    // "destructive".
    property var actions: []
    property real maximumWidth: 440
    // Where nothing runs and nothing that was typed would be lost.
    property bool closesOnClickBeside: false
    // While something runs, Escape asks to end that and the dialog stays.
    property bool busy: false
    // Escape asks before what was typed is gone, and a press beside the dialog does nothing.
    property bool hasUnsavedEntries: false
    property bool isSaving: false // see AppPage
    // While a page lies above the dialog, that is neither seen nor in the way.
    property bool isAside: false
    default property alias content: slot.data

    property bool isAnswered: false
    // The field of the content that asked for the focus; undefined until the first opening.
    property var firstField

    signal answered(var value)
    signal cancelWanted()

    // Ends the dialog with an answer.
    function answer(value: var) {
        if (!isAnswered) {
            isAnswered = true;
            answered(value);
        }
        close();
    }

    // An action was pressed. Forms that check or send first replace this and answer when done.
    function choose(value: var) {
        answer(value);
    }

    function buttonOf(role: string): Item {
        for (let i = 0; i < buttons.count; ++i) {
            if (buttons.itemAt(i).role === role)
                return buttons.itemAt(i);
        }
        return null;
    }

    function focusedField(): Item {
        const now = DialogService.focusedItem(contentItem);
        for (let above = now; above; above = above.parent) {
            if (above === slot)
                return now;
        }
        return null;
    }

    function focusFirst() {
        if (firstField === undefined)
            firstField = focusedField();
        const safe = buttonOf("destructive") ? buttonOf("dismiss") : buttonOf("main");
        const first = firstField ?? safe ?? buttonOf("dismiss") ?? buttonOf("plain") ?? contentItem;
        first.forceActiveFocus(Qt.TabFocusReason);
    }

    parent: T.Overlay.overlay
    // An open popup takes all clicks on its place, also when it cannot be seen.
    x: isAside ? -2 * width : Math.round(((parent ? parent.width : 0) - width) / 2)
    y: Math.round(((parent ? parent.height : 0) - height) / 2)
    width: Math.min(maximumWidth, (parent ? parent.width : maximumWidth) - 2 * Theme.spaceXl)
    implicitHeight: contentItem.implicitHeight + topPadding + bottomPadding
    padding: Theme.spaceXl
    modal: !isAside
    focus: true
    enabled: !isAside
    closePolicy: isAside || busy || hasUnsavedEntries ? T.Popup.NoAutoClose
        : T.Popup.CloseOnEscape | (closesOnClickBeside ? T.Popup.CloseOnPressOutside : 0)

    T.Overlay.modal: Rectangle {
        color: Qt.rgba(0, 0, 0, 0.5)
    }

    Component.onCompleted: UnsavedForms.watch(root)
    onAboutToShow: isAnswered = false
    onOpened: focusFirst()
    onClosed: {
        if (!isAnswered) {
            isAnswered = true;
            answered(undefined);
        }
    }

    FocusReturn { target: root }

    background: Rectangle {
        color: AppPalette.surface
        radius: 16
        border.color: AppPalette.border
    }

    contentItem: FocusScope {
        focus: true
        implicitHeight: heading.height + (body.height > 0 ? body.height + Theme.spaceL : 0)
            + row.room

        Accessible.role: Accessible.Dialog
        Accessible.name: root.title
        Accessible.description: root.text

        // Return in a field of the dialog presses the main action, never one that destroys.
        Keys.onPressed: event => {
            body.scrollBy(event); // a button has the focus while a long text is read
            if (event.key === Qt.Key_Escape && root.busy) {
                event.accepted = true;
                root.cancelWanted();
            } else if (event.key === Qt.Key_Escape && root.hasUnsavedEntries) {
                event.accepted = true;
                UnsavedForms.leave(root, () => root.answer(undefined));
            }
            if (event.key !== Qt.Key_Return && event.key !== Qt.Key_Enter)
                return;
            event.accepted = true;
            const main = root.buttonOf("main");
            if (main && !event.isAutoRepeat)
                main.press();
        }

        AppIcon {
            id: icon

            y: (heading.font.pixelSize * 1.25 - height) / 2
            visible: name !== ""
            name: root.iconName
            size: 22
            color: root.titleColor === AppPalette.primaryText ? AppPalette.accentInk : root.titleColor
        }
        Loader {
            y: (heading.font.pixelSize * 1.25 - height) / 2
            active: root.badge !== ""
            sourceComponent: EngineBadge { iconSize: 20; typeKey: root.badge }
        }
        AppText {
            id: heading

            x: root.iconName !== "" || root.badge !== "" ? icon.width + Theme.spaceS : 0
            width: parent.width - x
            text: root.title
            color: root.titleColor
            size: Theme.fontHeading
            weight: Font.Bold
            wrapMode: Text.Wrap
            Accessible.role: Accessible.Heading
        }

        AppScrollView {
            id: body

            readonly property real room: (root.parent ? root.parent.height : 600)
                - 2 * Theme.spaceXl - 2 * root.padding - heading.height - Theme.spaceL - row.room

            y: heading.height + Theme.spaceL
            width: parent.width + Theme.spaceM // its bar lies beside the content
            height: Math.min(column.implicitHeight, room)

            Column {
                id: column

                width: body.parent.width
                spacing: Theme.spaceL

                AppText {
                    visible: text !== ""
                    width: parent.width
                    text: root.text
                    secondary: true
                    wrapMode: Text.Wrap
                    lineHeight: 1.4
                }
                ContentSlot {
                    id: slot

                    width: parent.width
                    height: implicitHeight
                }
            }
        }

        Grid {
            id: row

            readonly property bool fits: {
                let wanted = -spacing;
                for (let i = 0; i < buttons.count; ++i)
                    wanted += buttons.itemAt(i).implicitWidth + spacing;
                return wanted <= parent.width;
            }

            readonly property real room: buttons.count > 0 ? height + Theme.spaceXl : 0

            anchors.right: parent.right
            anchors.bottom: parent.bottom
            columns: fits ? buttons.count : 1
            spacing: Theme.spaceM
            horizontalItemAlignment: Grid.AlignRight

            Repeater {
                id: buttons

                // By number: a new list with a changed entry keeps the buttons and their focus.
                model: root.actions.length

                AppButton {
                    required property int index
                    readonly property var action: root.actions[index] ?? {}
                    readonly property string role: action.role ?? "plain"

                    text: action.text ?? ""
                    enabled: action.enabled ?? true
                    busy: action.busy ?? false
                    kind: role === "main" ? AppButton.Filled : role === "destructive"
                        ? AppButton.Danger : role === "dismiss" ? AppButton.Plain : AppButton.Outlined
                    onClicked: root.choose(action.value)
                }
            }
        }
    }
}
