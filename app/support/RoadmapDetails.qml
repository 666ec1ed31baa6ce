import QtQuick
import Korvel.Support
import Korvel.Ui

// All that the roadmap tells of one feature.
FocusScope {
    id: root

    readonly property var item: SupportCenterState.roadmapItem

    DetailHeader {
        id: header

        width: parent.width
        title: "Feature Details"
        iconName: root.item.iconName ?? ""
        iconColor: Tones.color(root.item.tone ?? "")
    }
    AppScrollView {
        anchors.top: header.bottom
        anchors.bottom: parent.bottom
        width: parent.width

        Item {
            width: parent.width
            implicitHeight: column.height + 2 * Theme.spaceXl

            Column {
                id: column

                x: Theme.spaceXl
                y: Theme.spaceXl
                width: parent.width - 2 * x
                spacing: Theme.spaceL

                Item {
                    width: parent.width
                    height: status.height

                    ToneBadge {
                        text: root.item.label ?? ""
                        tone: root.item.tone ?? ""
                        strength: 0.1
                    }
                    ToneBadge {
                        id: status

                        anchors.right: parent.right
                        text: root.item.statusText ?? ""
                        tone: root.item.statusTone ?? ""
                    }
                }
                AppText {
                    width: parent.width
                    text: root.item.title ?? ""
                    size: 22
                    weight: Font.Bold
                    wrapMode: Text.Wrap
                    Accessible.role: Accessible.Heading
                }
                AppText {
                    width: parent.width
                    visible: text !== ""
                    text: root.item.description ?? ""
                    wrapMode: Text.Wrap
                    lineHeight: 1.4
                }
                Rectangle {
                    width: parent.width
                    height: 1
                    visible: release.visible
                    color: AppPalette.border
                }
                Row {
                    id: release

                    visible: Boolean(root.item.targetVersion)
                    spacing: Theme.spaceS

                    AppIcon {
                        name: "event"
                        color: AppPalette.accentInk
                    }
                    AppText {
                        text: "Target Release Version: " + (root.item.targetVersion ?? "")
                        weight: Font.Bold
                    }
                }
            }
        }
    }
}
