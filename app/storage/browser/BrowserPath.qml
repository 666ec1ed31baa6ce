import QtQuick
import Korvel.Storage
import Korvel.Ui

// Where the shown folder lies, and the way back.
Item {
    id: root

    required property FileBrowserState browser

    readonly property var segments: browser.segments
    readonly property bool isAtRoot: segments.length === 0

    implicitHeight: 40

    component Crumb: Pressable {
        id: crumb

        property string text
        property bool isBold: false
        property bool isShown: false

        implicitHeight: 28
        leftPadding: Theme.spaceS
        rightPadding: Theme.spaceS
        interactive: !isShown
        Accessible.name: text

        contentItem: AppText {
            verticalAlignment: Text.AlignVCenter
            text: crumb.text
            size: Theme.fontSmall
            weight: crumb.isBold ? Font.Bold : Font.Normal
            color: crumb.isShown ? AppPalette.primaryText : AppPalette.accentInk
            Accessible.ignored: true
        }
        background: Rectangle {
            radius: Theme.radiusChip
            color: crumb.isShown ? "transparent" : crumb.stateTint

            FocusRing { control: crumb; radius: Theme.radiusChip }
        }
    }

    AppText {
        x: Theme.spaceXl
        anchors.verticalCenter: parent.verticalCenter
        visible: root.isAtRoot
        text: "Root Directory"
        size: Theme.fontSmall
        weight: Font.Bold
    }
    AppIconButton {
        id: up

        x: Theme.spaceM
        anchors.verticalCenter: parent.verticalCenter
        visible: !root.isAtRoot
        implicitHeight: 32
        iconName: "arrow_upward"
        iconSize: 18
        toolTip: "Parent Folder"
        onClicked: root.browser.goToParent()
    }
    Flickable {
        id: flick

        anchors.left: up.right
        anchors.right: parent.right
        anchors.rightMargin: Theme.spaceL
        height: parent.height
        visible: !root.isAtRoot
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        contentWidth: crumbs.width
        // The shown folder stands at the end.
        onContentWidthChanged: contentX = Math.max(0, contentWidth - width)

        Row {
            id: crumbs

            anchors.verticalCenter: parent.verticalCenter

            Crumb {
                text: "Root"
                isBold: true
                onClicked: root.browser.navigateToSegment(0)
            }
            Repeater {
                model: root.segments.length

                Row {
                    id: entry

                    required property int index

                    AppIcon {
                        anchors.verticalCenter: parent.verticalCenter
                        name: "chevron_right"
                        size: 16
                    }
                    Crumb {
                        text: root.segments[entry.index] ?? ""
                        isShown: entry.index === root.segments.length - 1
                        isBold: isShown
                        onClicked: root.browser.navigateToSegment(entry.index + 1)
                    }
                }
            }
        }
    }
}
