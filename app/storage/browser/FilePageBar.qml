import QtQuick
import QtQuick.Templates as T
import Korvel.Storage
import Korvel.Ui

// Goes through the pages of a large folder.
Rectangle {
    id: root

    required property FileBrowserState browser

    readonly property var pageLabels: browser.pageLabels
    readonly property int lastPage: pageLabels.length - 1
    readonly property bool isFirst: browser.pageIndex <= 0
    readonly property bool isLast: browser.pageIndex >= lastPage

    Component.onCompleted: SnackBar.stayAbove(root)

    implicitWidth: row.width + 2 * Theme.spaceS
    implicitHeight: 48
    radius: Theme.radiusCard
    color: AppPalette.raisedSurface
    border.color: AppPalette.border

    Row {
        id: row

        anchors.centerIn: parent

        AppIconButton {
            iconName: "first_page"
            toolTip: "First Page"
            enabled: !root.isFirst
            onClicked: root.browser.pageIndex = 0
        }
        AppIconButton {
            iconName: "chevron_left"
            toolTip: "Previous Page"
            enabled: !root.isFirst
            onClicked: root.browser.pageIndex -= 1
        }
        AppComboBox {
            anchors.verticalCenter: parent.verticalCenter
            width: 150
            enabled: root.lastPage > 0
            placeholderText: "Page"
            model: root.pageLabels.map((label, page) => ({text: label, value: page}))
            currentValue: root.browser.pageIndex
            onChosen: page => root.browser.pageIndex = page
        }
        AppText {
            anchors.verticalCenter: parent.verticalCenter
            leftPadding: Theme.spaceS
            rightPadding: Theme.spaceS
            text: "of " + root.browser.visibleCount
            size: Theme.fontSmall
            secondary: true
        }
        AppIconButton {
            iconName: "chevron_right"
            toolTip: "Next Page"
            enabled: !root.isLast
            onClicked: root.browser.pageIndex += 1
        }
        AppIconButton {
            iconName: "last_page"
            toolTip: "Last Page"
            enabled: !root.isLast
            onClicked: root.browser.pageIndex = root.lastPage
        }
        AppIconButton {
            id: settings

            iconName: "tune"
            toolTip: "Pagination Settings"
            onClicked: sizes.openBelow(settings)
        }
    }

    AppMenu {
        id: sizes

        AppMenuItem {
            text: "Items per page"
            enabled: false
        }
        Instantiator {
            model: [25, 50, 100, 200, 500]
            onObjectAdded: (index, item) => sizes.insertItem(index + 1, item)
            onObjectRemoved: (index, item) => sizes.removeItem(item)
            delegate: AppMenuItem {
                required property int modelData
                readonly property bool isChosen: modelData === root.browser.pageSize

                text: modelData + " items"
                iconName: isChosen ? "check" : ""
                font.bold: isChosen
                onTriggered: root.browser.pageSize = modelData
            }
        }
    }
}
