import QtQuick
import Korvel.Support
import Korvel.Ui

// A short word on a tint of its colour. The letters keep the colour of texts, which can be read in
// every theme.
Rectangle {
    id: root

    property alias text: label.text
    property string tone
    property string iconName
    property real strength: 0.15

    implicitWidth: row.width + 2 * Theme.spaceS
    implicitHeight: row.height + 4
    radius: Theme.radiusChip
    color: AppPalette.faded(Tones.color(tone), strength)
    border.color: AppPalette.faded(Tones.color(tone), 0.5)

    Row {
        id: row

        anchors.centerIn: parent
        spacing: Theme.spaceXs

        AppIcon {
            anchors.verticalCenter: parent.verticalCenter
            visible: name !== ""
            name: root.iconName
            size: 14
            color: Tones.color(root.tone)
        }
        AppText {
            id: label

            size: Theme.fontCaption
            weight: Font.Bold
        }
    }
}
