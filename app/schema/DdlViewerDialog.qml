import QtQuick
import Korvel.Schema
import Korvel.Sessions
import Korvel.Ui

// The script that brings an object back, to read, to copy or to go on with in the editor.
AppPage {
    id: root

    required property DatabaseSession session
    property string database
    property string schema
    required property string kind
    required property string name
    property string routineType

    readonly property string what: `${kind.toLowerCase()} "${name}"`
    readonly property string engine: session ? session.engineName : ""
    readonly property bool isLoaded: !viewer.loading && viewer.errorText === ""

    function copy() {
        viewer.copyAll();
        SnackBar.show("DDL copied to clipboard", SnackBar.Success);
    }
    function openInEditor() {
        viewer.openInEditor();
        finished(undefined);
    }

    title: "Generate DDL - " + kind
    actions: [
        AppIconButton {
            visible: root.isLoaded
            iconName: "content_copy"
            toolTip: "Copy DDL"
            onClicked: root.copy()
        },
        AppIconButton {
            visible: root.isLoaded
            enabled: !viewer.isCut
            iconName: "open_in_new"
            toolTip: "Open in Editor"
            onClicked: root.openInEditor()
        }
    ]
    Component.onCompleted: viewer.load()

    DdlViewer {
        id: viewer

        session: root.session
        database: root.database
        schema: root.schema
        kind: root.kind
        name: root.name
        routineType: root.routineType
        onLoaded: shownText => {
            script.replaceText(shownText);
            editor.focusText();
        }
    }
    SqlDocument { id: script }

    Item {
        id: sheet

        anchors.horizontalCenter: parent.horizontalCenter
        width: Math.min(parent.width, 850)
        height: parent.height

        Column {
            anchors.centerIn: parent
            width: parent.width - 2 * Theme.spaceXl
            visible: viewer.loading
            spacing: 6

            AppSpinner {
                anchors.horizontalCenter: parent.horizontalCenter
                size: 32
            }
            Item { width: 1; height: Theme.spaceS }
            AppText {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
                text: `Generating DDL for ${root.what}...`
                size: 15
                weight: Font.DemiBold
            }
            AppText {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
                text: "Fetching metadata, child schemas, and tables from "
                    + root.engine.toUpperCase() + "..."
                size: Theme.fontSmall
                secondary: true
            }
        }

        Column {
            anchors.centerIn: parent
            width: parent.width - 2 * Theme.spaceXl
            visible: viewer.errorText !== ""
            spacing: Theme.spaceS

            AppIcon {
                anchors.horizontalCenter: parent.horizontalCenter
                name: "error_outline"
                size: 48
                color: AppPalette.dangerInk
            }
            AppText {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                text: "Failed to load DDL"
                size: Theme.fontTitle
                weight: Font.Bold
            }
            AppText {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                wrapMode: Text.Wrap
                text: viewer.errorText
            }
            Item { width: 1; height: Theme.spaceS }
            AppButton {
                anchors.horizontalCenter: parent.horizontalCenter
                text: "Retry"
                iconName: "refresh"
                onClicked: viewer.load()
            }
        }

        Column {
            id: notes

            x: Theme.spaceL
            y: Theme.spaceM
            width: parent.width - 2 * Theme.spaceL
            visible: root.isLoaded
            spacing: Theme.spaceS

            FormNote {
                width: parent.width
                text: `DDL auto-generated for ${root.what} using ${root.engine.toUpperCase()} rules.`
            }
            FormNote {
                width: parent.width
                visible: viewer.isCut
                text: "Only the beginning is shown, and the text is too long for the editor. "
                    + "\"Copy to Clipboard\" takes all of it."
            }
            // Any number of lines may be missing: the list scrolls, the script keeps its place.
            Rectangle {
                width: parent.width
                height: Math.min(missing.implicitHeight + 2 * Theme.spaceM, 120)
                visible: viewer.missing !== ""
                radius: Theme.radiusControl
                color: AppPalette.faded(AppPalette.amber, 0.08)
                border.color: AppPalette.faded(AppPalette.amber, 0.25)

                AppIcon {
                    x: Theme.spaceM
                    y: Theme.spaceM
                    name: "warning"
                    size: 16
                    color: AppPalette.amber
                }
                AppScrollView {
                    anchors { fill: parent; leftMargin: 16 + Theme.spaceM + Theme.spaceS; margins: Theme.spaceM }

                    AppText {
                        id: missing

                        width: parent.width
                        text: "This script does not bring back:\n" + viewer.missing
                        size: Theme.fontSmall
                        wrapMode: Text.Wrap
                    }
                }
            }
        }
        SqlTextEditor {
            id: editor

            anchors {
                top: notes.bottom
                topMargin: Theme.spaceM
                bottom: buttons.top
                bottomMargin: Theme.spaceL
                left: parent.left
                right: parent.right
            }
            visible: root.isLoaded
            document: script
            readOnly: true
            showTopBorder: true
        }
        Row {
            id: buttons

            x: Theme.spaceL
            width: parent.width - 2 * Theme.spaceL
            anchors.bottom: parent.bottom
            anchors.bottomMargin: Theme.spaceL
            visible: root.isLoaded
            spacing: Theme.spaceM

            AppButton {
                width: (parent.width - parent.spacing) / 2
                text: "Copy to Clipboard"
                iconName: "content_copy"
                onClicked: root.copy()
            }
            AppButton {
                width: (parent.width - parent.spacing) / 2
                text: "Open in Editor"
                iconName: "open_in_new"
                kind: AppButton.Filled
                enabled: !viewer.isCut
                onClicked: root.openInEditor()
            }
        }
    }
}
