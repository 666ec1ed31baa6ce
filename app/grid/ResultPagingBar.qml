import QtQuick
import Korvel.Grid
import Korvel.Ui

// Turns the pages of a result.
Rectangle {
    id: root

    required property ResultModel model

    Component.onCompleted: SnackBar.stayAbove(root)

    implicitWidth: row.width + 2 * Theme.spaceM
    implicitHeight: 36
    radius: height / 2
    color: AppPalette.surface
    border.color: AppPalette.border

    MouseArea { anchors.fill: parent } // else a press beside a button opens the row beneath

    component Turn: AppIconButton {
        property int page

        implicitWidth: 28
        implicitHeight: 28
        iconSize: 18
        onClicked: {
            const hasKeyboard = visualFocus;
            root.model.page = page;
            if (hasKeyboard && !enabled) // there is no further page
                pages.forceActiveFocus(Qt.TabFocusReason);
        }
    }

    Row {
        id: row

        anchors.centerIn: parent
        spacing: Theme.spaceXs

        Turn {
            iconName: "first_page"
            toolTip: "First Page"
            page: 0
            enabled: root.model.page > 0
        }
        Turn {
            iconName: "chevron_left"
            toolTip: "Previous Page"
            page: root.model.page - 1
            enabled: root.model.page > 0
        }
        AppComboBox {
            id: pages

            anchors.verticalCenter: parent.verticalCenter
            // As wide as the longest range, which is the last one: fewer digits leave room.
            implicitWidth: Math.max(118, Math.ceil(longest.advanceWidth) + 54)
            boxHeight: 28
            enabled: root.model.pageCount > 1
            placeholderText: root.model.pageText(0)
            spokenName: "Page"
            model: {
                const entries = [];
                for (let page = 0; page < root.model.pageCount; ++page)
                    entries.push({text: root.model.pageText(page), value: page});
                return entries;
            }
            currentValue: root.model.page
            onChosen: value => root.model.page = value
        }
        AppText {
            anchors.verticalCenter: parent.verticalCenter
            text: "of " + root.model.shownCount
            size: Theme.fontSmall
            secondary: true
        }
        Turn {
            iconName: "chevron_right"
            toolTip: "Next Page"
            page: root.model.page + 1
            enabled: root.model.page < root.model.pageCount - 1
        }
        Turn {
            iconName: "last_page"
            toolTip: "Last Page"
            page: root.model.pageCount - 1
            enabled: root.model.page < root.model.pageCount - 1
        }
        AppIconButton {
            id: settings

            implicitWidth: 28
            implicitHeight: 28
            iconName: "tune"
            toolTip: "Pagination Settings"
            onClicked: menu.openBelow(settings)
        }
    }

    TextMetrics {
        id: longest

        font.family: Theme.uiFont
        font.pixelSize: Theme.fontBody
        text: {
            root.model.shownCount;
            return root.model.pageText(root.model.pageCount - 1);
        }
    }

    AppMenu {
        id: menu

        AppMenuItem {
            text: "Rows per page"
            enabled: false
        }
        Repeater {
            model: [100, 200, 500, 1000]
            delegate: AppMenuItem {
                required property int modelData

                text: modelData + " rows"
                iconName: root.model.rowsPerPage === modelData ? "check" : ""
                onTriggered: root.model.rowsPerPage = modelData
            }
        }
    }
}
