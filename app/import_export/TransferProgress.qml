import QtQuick
import Korvel.ImportExport
import Korvel.Ui

// How far a run is, what it has done so far, and how it ended.
Column {
    id: root

    required property TransferJob job

    visible: job ? job.running || job.logSize > 0 : false
    spacing: Theme.spaceM

    FormNote {
        visible: root.job?.running ?? false
        width: parent.width
        text: Tr.text("warning_do_not_close_page")
        iconName: "warning"
        tone: AppPalette.amber
    }

    DialogSection {
        width: parent.width
        title: "Progress Log"

        Rectangle {
            id: bar

            visible: root.job?.running ?? false
            width: parent.width
            height: 6
            radius: height / 2
            color: AppPalette.raisedSurface
            Accessible.role: Accessible.ProgressBar
            Accessible.name: root.job?.progressText ?? ""

            Rectangle {
                width: Math.max(0, root.job?.fraction ?? 0) * parent.width
                height: parent.height
                radius: height / 2
                color: AppPalette.accent
            }
        }
        AppText {
            visible: root.job?.running ?? false
            width: parent.width
            text: root.job?.progressText ?? ""
            size: Theme.fontSmall
            elide: Text.ElideRight
        }
        AppText {
            visible: !root.job?.running && text !== ""
            width: parent.width
            text: root.job?.endText ?? ""
            wrapMode: Text.Wrap
            weight: Font.DemiBold
            color: root.job?.hasFailed ? AppPalette.dangerInk : AppPalette.primaryText
        }
        Rectangle {
            width: parent.width
            height: 180
            radius: Theme.radiusControl
            color: AppPalette.raisedSurface
            border.color: list.activeFocus ? AppPalette.accent : AppPalette.border

            AppListView {
                id: list

                // Follows the newest line until the user looks at older ones.
                property bool follows: true

                anchors.fill: parent
                anchors.margins: Theme.spaceS
                model: root.job?.log ?? null
                Accessible.name: "Progress Log"
                onMovementEnded: follows = atYEnd
                onCurrentIndexChanged: follows = currentIndex < 0 || currentIndex === count - 1
                onCountChanged: {
                    if (follows)
                        Qt.callLater(positionViewAtEnd);
                }

                delegate: AppText {
                    required property string display

                    width: ListView.view.width - Theme.spaceM
                    text: display
                    size: Theme.fontSmall
                    font.family: Theme.monoFont
                    wrapMode: Text.Wrap
                    Accessible.role: Accessible.ListItem
                    Accessible.name: display
                }
            }
        }
    }
}
