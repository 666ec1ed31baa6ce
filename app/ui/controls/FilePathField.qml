import QtQuick
import Korvel.Ui

// A path on this machine: typed, pasted or chosen in the system's dialog. A card below repeats the
// file's name, which a long path hides.
FocusScope {
    id: root

    enum Mode { Open, Save }

    property int mode: FilePathField.Open
    // Without the dot; an empty one stands for files without extension.
    property list<string> extensions
    // Offered by the save dialog while the field is empty.
    property string defaultName
    property string dialogTitle: label
    // Where such files mostly lie; the dialog begins there.
    property string usualFolder
    property alias path: field.text
    // From the system's dialog, which has asked before it names a file that exists.
    property string chosenPath
    property alias label: field.label
    property alias placeholderText: field.placeholderText
    property alias supportingText: field.supportingText
    property alias errorText: field.errorText

    // Every change by the user, also an emptied field.
    signal picked(string path)

    function browse() {
        browser.browse(path);
    }

    function clear() {
        field.replaceText("");
        picked("");
        field.focusText();
    }

    // For a form that writes another kind of file from now on.
    function takeExtension(extension: string) {
        if (cleanPath !== "")
            field.replaceText(browser.withExtension(path, extension));
    }

    readonly property string cleanPath: path.trim()

    implicitWidth: 220
    implicitHeight: field.implicitHeight
        + (cleanPath !== "" ? card.implicitHeight + Theme.spaceS : 0)

    FilePathBrowser {
        id: browser

        saving: root.mode === FilePathField.Save
        title: root.dialogTitle
        extensions: root.extensions
        defaultName: root.defaultName
        usualFolder: root.usualFolder
        onPicked: path => {
            root.chosenPath = path;
            field.replaceText(path);
            root.picked(path);
        }
    }

    AppTextField {
        id: field

        width: parent.width
        focus: true
        placeholderText: Tr.text("browse_or_paste")
        onEdited: root.picked(text)
        trailing: [
            AppIconButton {
                visible: root.cleanPath !== ""
                implicitWidth: 28
                implicitHeight: 28
                iconName: "close"
                toolTip: Tr.text("clear")
                onClicked: root.clear()
            },
            AppIconButton {
                implicitWidth: 28
                implicitHeight: 28
                iconName: "folder_open"
                toolTip: Tr.text("browse")
                onClicked: root.browse()
            }
        ]
    }

    Rectangle {
        id: card

        visible: root.cleanPath !== ""
        y: field.height + Theme.spaceS
        width: parent.width
        implicitHeight: texts.height + 20
        radius: Theme.radiusControl
        color: AppPalette.raisedSurface
        border.color: AppPalette.border

        AppIcon {
            id: icon

            x: Theme.spaceM
            anchors.verticalCenter: parent.verticalCenter
            name: "insert_drive_file"
            size: 18
            color: AppPalette.accentInk
        }
        Column {
            id: texts

            anchors.left: icon.right
            anchors.leftMargin: Theme.spaceS
            anchors.right: parent.right
            anchors.rightMargin: Theme.spaceM
            y: 10

            AppText {
                width: parent.width
                text: browser.fileName(root.cleanPath)
                size: Theme.fontSmall
                weight: Font.DemiBold
            }
            AppText {
                width: parent.width
                text: root.cleanPath
                size: Theme.fontCaption
                secondary: true
                wrapMode: Text.WrapAnywhere
                maximumLineCount: 2
            }
        }
    }
}
