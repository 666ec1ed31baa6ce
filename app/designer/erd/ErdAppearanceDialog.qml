import QtQuick
import Korvel.Designer
import Korvel.Ui

// Chooses the colours of diagrams. Nothing changes before they are applied.
ConfirmDialog {
    id: root

    property alias canvasText: form.background
    property alias themeId: form.themeId

    readonly property var canvases: [
        {name: "Default Dark", hex: "#0B0E14"}, {name: "Charcoal", hex: "#121212"},
        {name: "Deep Navy", hex: "#0A192F"}, {name: "Forest Dark", hex: "#022C22"},
        {name: "Monochrome Light", hex: "#F8FAFC"}, {name: "Warm White", hex: "#FAF9F6"}]

    title: "Appearance Settings"
    iconName: "palette"
    maximumWidth: 468
    actions: [{text: "Cancel", role: "dismiss"},
              {text: "Apply Settings", role: "main", enabled: form.errorText === "",
               value: {canvasText: canvasText, themeId: themeId}}]

    Component.onCompleted: field.replaceText(canvasText.replace(/^#/, ""))

    ErdAppearanceForm { id: form }

    component Swatch: Rectangle {
        property color ring

        width: 14
        height: 14
        radius: 7
        border.color: AppPalette.faded(ring, 0.5)
    }

    component ThemeChoice: Pressable {
        id: tile

        required property erdTheme modelData
        readonly property bool chosen: root.themeId === modelData.id

        verticalPadding: Theme.spaceM
        horizontalPadding: Theme.spaceS
        Accessible.role: Accessible.RadioButton
        Accessible.name: label.text
        Accessible.checkable: true
        Accessible.checked: chosen
        onClicked: form.themeId = modelData.id

        contentItem: Item {
            implicitHeight: 18

            Rectangle {
                id: ring

                anchors.verticalCenter: parent.verticalCenter
                width: 16
                height: 16
                radius: 8
                color: "transparent"
                border.width: 1.5
                border.color: tile.chosen ? tile.modelData.accentColor
                    : AppPalette.faded(tile.modelData.mutedColor, 0.5)

                Rectangle {
                    anchors.centerIn: parent
                    visible: tile.chosen
                    width: 8
                    height: 8
                    radius: 4
                    color: tile.modelData.accentColor
                }
            }
            HintedText {
                id: label

                anchors { left: ring.right; leftMargin: Theme.spaceS; right: swatches.left; rightMargin: Theme.spaceXs }
                anchors.verticalCenter: parent.verticalCenter
                text: tile.modelData.name.split(" (")[0]
                size: 11
                weight: tile.chosen ? Font.DemiBold : Font.Normal
                color: tile.modelData.titleColor
                Accessible.ignored: true
            }
            Row {
                id: swatches

                anchors { right: parent.right; verticalCenter: parent.verticalCenter }
                spacing: -4

                Swatch { color: tile.modelData.headerColor; ring: tile.modelData.borderColor }
                Swatch { color: tile.modelData.cardColor; ring: tile.modelData.borderColor }
                Swatch { color: tile.modelData.accentColor; ring: tile.modelData.borderColor }
            }
        }
        background: Rectangle {
            radius: 10
            color: tile.modelData.cardColor
            border.width: tile.chosen ? 2 : 1
            border.color: tile.chosen ? tile.modelData.accentColor : tile.modelData.borderColor

            FocusRing { control: tile; anchors.margins: -3; radius: 12 }
        }
    }

    component CanvasChoice: Pressable {
        id: circle

        required property var modelData
        readonly property bool chosen: root.canvasText.toUpperCase() === modelData.hex

        implicitWidth: 28
        implicitHeight: 28
        Accessible.role: Accessible.RadioButton
        Accessible.name: modelData.name
        Accessible.checkable: true
        Accessible.checked: chosen
        onClicked: {
            form.background = modelData.hex;
            field.replaceText(modelData.hex.slice(1));
        }

        contentItem: AppIcon {
            visible: circle.chosen
            name: "check"
            size: 16
            color: AppPalette.textOn(circle.modelData.hex)
        }
        background: Rectangle {
            radius: 14
            color: circle.modelData.hex
            border.width: circle.chosen ? 2.5 : 1
            border.color: circle.chosen ? AppPalette.accent
                : AppPalette.faded(AppPalette.secondaryText, 0.6) // seen on any dialog

            FocusRing { control: circle; anchors.margins: -4; radius: 18 }
        }
        HoverTip {
            text: circle.modelData.name
            wanted: circle.hovered || circle.visualFocus
        }
    }

    Column {
        width: parent.width
        spacing: Theme.spaceM

        AppText {
            text: "Theme Preset (Table & Lines)"
            weight: Font.DemiBold
        }
        Grid {
            width: parent.width
            columns: 2
            spacing: Theme.spaceS

            Repeater {
                model: form.themes

                ThemeChoice { width: (parent.width - Theme.spaceS) / 2 }
            }
        }
        AppText {
            text: "Canvas Background Color"
            weight: Font.DemiBold
        }
        Rectangle {
            width: parent.width
            height: 40
            radius: Theme.radiusControl
            color: form.canvas
            border.color: AppPalette.border

            AppText {
                anchors.centerIn: parent
                text: "Preview Area"
                color: AppPalette.textOn(parent.color)
            }
        }
        Row {
            spacing: Theme.spaceM

            Repeater {
                model: root.canvases

                CanvasChoice { }
            }
        }
        Row {
            width: parent.width
            spacing: Theme.spaceS

            AppText {
                y: field.labelRoom + (field.boxHeight - height) / 2
                text: "#"
                mono: true
                secondary: true
                Accessible.ignored: true
            }
            AppTextField {
                id: field

                width: parent.width - x
                label: "Custom HEX Color"
                mono: true
                errorText: form.errorText
                onEdited: form.type(text)
            }
        }
    }
}
