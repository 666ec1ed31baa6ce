import QtQuick
import Korvel.Designer
import Korvel.Ui

// Asks what of a diagram goes into a file, and into which kind of file.
ConfirmDialog {
    id: root

    required property string baseName
    required property int tableCount
    required property int shownCount
    // As an image: a large diagram has to be made smaller.
    required property bool isEntireReadable
    required property bool isSelectionReadable

    property string format: "pdf"
    property bool exportEntire: true

    title: "Export ERD Options"
    iconName: "picture_as_pdf"
    maximumWidth: 448
    actions: [{text: "Cancel", role: "dismiss"},
              {text: "Export...", role: "main", enabled: exportEntire || shownCount > 0,
               value: {format: format, exportEntire: exportEntire}}]

    component RangeChoice: Pressable {
        id: choice

        property string text
        property string explanation
        property bool chosen: false

        width: parent ? parent.width : 0
        padding: Theme.spaceM
        Accessible.role: Accessible.RadioButton
        Accessible.name: text
        Accessible.description: explanation
        Accessible.checkable: true
        Accessible.checked: chosen

        contentItem: Item {
            implicitHeight: texts.height

            Rectangle {
                id: ring

                y: 2
                width: 16
                height: 16
                radius: 8
                color: "transparent"
                border.width: 1.5
                border.color: choice.chosen ? AppPalette.accent : AppPalette.secondaryText

                Rectangle {
                    anchors.centerIn: parent
                    visible: choice.chosen
                    width: 8
                    height: 8
                    radius: 4
                    color: AppPalette.accent
                }
            }
            Column {
                id: texts

                anchors { left: ring.right; leftMargin: Theme.spaceM; right: parent.right }
                spacing: 2

                AppText {
                    width: parent.width
                    text: choice.text
                    weight: Font.DemiBold
                    Accessible.ignored: true
                }
                AppText {
                    width: parent.width
                    wrapMode: Text.Wrap
                    text: choice.explanation
                    size: Theme.fontSmall
                    secondary: true
                    Accessible.ignored: true
                }
            }
        }
        background: Rectangle {
            radius: Theme.radiusControl
            color: choice.stateTint
            border.color: choice.chosen ? AppPalette.accent : AppPalette.border

            FocusRing { control: choice }
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppText {
            width: parent.width
            wrapMode: Text.Wrap
            text: `Select export options for ${root.baseName}:`
            secondary: true
        }
        AppComboBox {
            width: parent.width
            label: "Export Format"
            model: [{text: "PDF Document (.pdf)", value: "pdf"},
                    {text: "PNG Image (.png)", value: "png"},
                    {text: "JPEG Image (.jpg)", value: "jpg"}]
            currentValue: root.format
            onChosen: value => root.format = value
        }
        FormNote {
            width: parent.width
            visible: root.format === "png"
            text: "PNG exports are generated with a transparent background."
        }
        FormNote {
            width: parent.width
            visible: root.format !== "pdf"
                && !(root.exportEntire ? root.isEntireReadable : root.isSelectionReadable)
            iconName: "warning"
            tone: AppPalette.amber
            text: "Letters will be too small to read in this image. A PDF stays sharp."
        }
        AppText {
            text: "Export Range"
            size: Theme.fontSmall
            weight: Font.Medium
            secondary: true
        }
        RangeChoice {
            text: "Export Entire Diagram"
            explanation: root.tableCount === 1 ? "Include the only table"
                : `Include all ${root.tableCount} tables and relationships`
            chosen: root.exportEntire
            onClicked: root.exportEntire = true
        }
        RangeChoice {
            text: "Export Selected Tables Only"
            explanation: "Choose specific tables to include in the diagram export"
            chosen: !root.exportEntire
            onClicked: root.exportEntire = false
        }
        FormNote {
            width: parent.width
            visible: !root.exportEntire
            text: `${root.shownCount} of ${root.tableCount} ${root.tableCount === 1 ? "table" : "tables"} `
                + "selected on the diagram canvas will be exported."
        }
    }
}
