import QtQuick
import Korvel.Shell
import Korvel.Ui

// What the program is built with, one card a library.
AppPage {
    id: root

    title: Tr.text("open_source_licenses")

    AppListView {
        id: list

        // A card may be higher than the page, so the keys move the text and not a current card.
        function scroll(distance: real) {
            const lowest = originY + Math.max(0, contentHeight - height);
            contentY = Math.max(originY, Math.min(lowest, contentY + distance));
        }

        anchors.fill: parent
        focus: true
        keyNavigationEnabled: false
        topMargin: Theme.spaceL
        spacing: Theme.spaceL
        model: About.licenses()
        Keys.onPressed: event => {
            const distances = new Map([
                [Qt.Key_Up, -40], [Qt.Key_Down, 40],
                [Qt.Key_PageUp, -height * 0.9], [Qt.Key_PageDown, height * 0.9],
                [Qt.Key_Home, -contentHeight], [Qt.Key_End, contentHeight]
            ]);
            if (!distances.has(event.key))
                return;
            event.accepted = true;
            scroll(distances.get(event.key));
        }

        delegate: Rectangle {
            id: card

            required property var modelData

            x: Theme.spaceL
            width: list.width - 2 * Theme.spaceL
            height: column.height + 2 * Theme.spaceL
            radius: Theme.radiusCard
            color: AppPalette.surface
            border.color: AppPalette.border
            Accessible.role: Accessible.Grouping
            Accessible.name: modelData.name

            Column {
                id: column

                x: Theme.spaceL
                y: Theme.spaceL
                width: parent.width - 2 * Theme.spaceL

                Rectangle {
                    width: name.width + 20
                    height: name.height + 12
                    radius: Theme.radiusChip
                    color: AppPalette.faded(AppPalette.accent, 0.1)
                    border.color: AppPalette.faded(AppPalette.accent, 0.25)

                    AppText {
                        id: name

                        anchors.centerIn: parent
                        text: card.modelData.name
                        size: Theme.fontTitle
                        weight: Font.Bold
                        color: AppPalette.accentInk
                    }
                }
                Item { width: 1; height: Theme.spaceM }
                Rectangle {
                    width: parent.width
                    height: 1
                    color: AppPalette.border
                }
                Item { width: 1; height: Theme.spaceM }

                Repeater {
                    model: card.modelData.paragraphs
                    AppText {
                        required property var modelData

                        width: column.width
                        topPadding: 2
                        bottomPadding: 2
                        leftPadding: Math.min(48, 8 * modelData.level)
                        text: modelData.text
                        size: Theme.fontSmall
                        secondary: true
                        weight: modelData.centred ? Font.Bold : Font.Normal
                        horizontalAlignment: modelData.centred ? Text.AlignHCenter : Text.AlignLeft
                        wrapMode: Text.Wrap
                        lineHeight: 1.4
                    }
                }
            }
        }
        footer: Item { height: Theme.spaceL }
    }
}
