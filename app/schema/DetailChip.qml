import QtQuick
import Korvel.Ui

// One fact of what a confirmation is about: "Database: shop".
Rectangle {
    id: root

    property string iconName
    property string label // empty: the value stands alone
    property string value

    implicitWidth: Math.min(240, row.implicitWidth + 20)
    implicitHeight: row.implicitHeight + 12
    radius: 8
    color: AppPalette.raisedSurface
    border.width: 0.6
    border.color: AppPalette.border

    Row {
        id: row

        x: 10
        y: 6

        AppIcon {
            id: icon

            anchors.verticalCenter: parent.verticalCenter
            name: root.iconName
            size: 14
            color: AppPalette.secondaryText
        }
        Item { width: 6; height: 1 }
        AppText {
            id: name

            visible: text !== ""
            text: root.label === "" ? "" : root.label + ": "
            size: 11
            weight: Font.Medium
            secondary: true
        }
        HintedText {
            width: Math.min(implicitWidth, 240 - 20 - icon.width - 6 - (name.visible ? name.width : 0))
            text: root.value.replace(/\s+/g, " ")
            size: 11
            weight: Font.DemiBold
        }
    }
}
