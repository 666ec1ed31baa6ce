import QtQuick
import Korvel.Account
import Korvel.Support
import Korvel.Ui

// One ticket, its conversation, and the line for a reply.
FocusScope {
    id: root

    readonly property var thread: SupportCenterState.thread
    readonly property var ticket: thread?.ticket ?? ({})
    readonly property var messages: thread?.messages ?? []
    readonly property bool isFinished: ticket.isFinished ?? false
    property bool headerExpanded: false

    onThreadChanged: {
        headerExpanded = false;
        scroll.followsEnd = true;
    }

    DetailHeader {
        id: header

        width: parent.width
        title: "Ticket Discussion"

        AppButton {
            visible: !root.isFinished
            dense: true
            kind: AppButton.Outlined
            iconName: "check_circle"
            tone: "#69F0AE"
            text: "Resolve"
            busy: root.thread?.isResolving ?? false
            onClicked: root.thread.confirmResolve()
        }
    }

    AppCard {
        id: card

        anchors.top: header.bottom
        anchors.topMargin: Theme.spaceM
        x: Theme.spaceL
        width: parent.width - 2 * x
        padding: Theme.spaceM
        interactive: true
        Accessible.name: root.ticket.title ?? ""
        Accessible.description: status.text
        onClicked: root.headerExpanded = !root.headerExpanded

        Column {
            width: parent.width
            spacing: Theme.spaceXs

            Item {
                width: parent.width
                height: status.height

                Rectangle {
                    id: dot

                    anchors.verticalCenter: parent.verticalCenter
                    width: 8
                    height: 8
                    radius: 4
                    color: root.ticket.statusText === "RESOLVED" ? AppPalette.accent : "#FFD740"
                }
                AppText {
                    id: status

                    anchors.left: dot.right
                    anchors.leftMargin: 6
                    text: "STATUS: " + (root.ticket.statusText ?? "")
                    size: Theme.fontSmall
                    weight: Font.Bold
                }
                AppText {
                    anchors.right: parent.right
                    text: root.ticket.submitted ?? ""
                    size: Theme.fontSmall
                    secondary: true
                }
            }
            Item {
                width: parent.width
                height: title.height

                AppText {
                    id: title

                    width: parent.width - arrow.width
                    text: root.ticket.title ?? ""
                    size: Theme.fontTitle
                    weight: Font.Bold
                    wrapMode: Text.Wrap
                    maximumLineCount: root.headerExpanded ? 10 : 1
                }
                AppIcon {
                    id: arrow

                    anchors.right: parent.right
                    name: root.headerExpanded ? "expand_less" : "expand_more"
                }
            }
            AppScrollView {
                width: parent.width
                height: Math.min(details.implicitHeight, root.height * 0.35)
                visible: root.headerExpanded
                focus: false

                Column {
                    id: details

                    width: parent.width
                    spacing: Theme.spaceS

                    AppText {
                        width: parent.width
                        visible: text !== ""
                        text: root.ticket.description ?? ""
                        secondary: true
                        wrapMode: Text.Wrap
                    }
                    Loader {
                        active: root.headerExpanded
                        sourceComponent: AttachmentPreview {
                            attachment: root.ticket.attachment ?? ({})
                        }
                    }
                }
            }
        }
    }

    AppScrollView {
        id: scroll

        // A thread that stands at its end stays there when messages and pictures come.
        property bool followsEnd: true
        readonly property real end: Math.max(0, contentItem.contentHeight - contentItem.height)

        function scrollToEnd() {
            followsEnd = true;
            delay.restart();
        }
        function moveBy(distance: real) {
            contentItem.contentY = Math.max(0, Math.min(end, contentItem.contentY + distance));
        }

        anchors.top: card.bottom
        anchors.topMargin: Theme.spaceM
        anchors.bottom: bottom.top
        x: Theme.spaceL
        width: parent.width - x // its bar lies beside the messages
        focus: false
        onEndChanged: {
            if (followsEnd)
                scrollToEnd();
        }

        Column {
            width: scroll.width - scroll.x

            Repeater {
                // By number: what is read again keeps its bubbles and their pictures.
                model: root.messages.length

                MessageBubble {
                    required property int index

                    width: parent?.width ?? 0
                    message: root.messages[index] ?? ({})
                }
            }
        }
    }
    Connections {
        target: scroll.contentItem
        function onContentYChanged() {
            if (!toEnd.running && !delay.running)
                scroll.followsEnd = scroll.contentItem.contentY >= scroll.end - 8;
        }
    }
    Timer {
        id: delay

        interval: 100
        onTriggered: toEnd.restart()
    }
    NumberAnimation {
        id: toEnd

        target: scroll.contentItem
        property: "contentY"
        to: scroll.end
        duration: 300
        easing.type: Easing.BezierSpline
        easing.bezierCurve: [0, 0, 0.58, 1, 1, 1]
    }

    Item {
        anchors.fill: scroll
        anchors.rightMargin: scroll.x
        visible: root.messages.length === 0

        AppSpinner {
            anchors.centerIn: parent
            visible: root.thread?.isLoading ?? false
            size: 32
        }
        AppText {
            anchors.centerIn: parent
            width: parent.width
            visible: !(root.thread?.isLoading ?? false) && problem.text === ""
            horizontalAlignment: Text.AlignHCenter
            text: "No replies yet. Type a message below to start."
            secondary: true
            wrapMode: Text.Wrap
        }
        RetryNote {
            id: problem

            anchors.centerIn: parent
            width: parent.width
            visible: text !== "" && !(root.thread?.isLoading ?? false)
            text: root.thread?.errorText ?? ""
            buttonText: "Retry"
            onRetryWanted: root.thread.loadThread()
        }
    }

    Item {
        id: bottom

        anchors.bottom: parent.bottom
        width: parent.width
        height: (root.isFinished ? 48 : composer.height + 2 * Theme.spaceM)

        Rectangle {
            width: parent.width
            height: 1
            color: AppPalette.border
        }
        AppText {
            anchors.centerIn: parent
            visible: root.isFinished
            text: "This discussion has been resolved/closed."
            secondary: true
            font.italic: true
        }
        Column {
            id: composer

            x: Theme.spaceL
            y: Theme.spaceM
            width: parent.width - 2 * x
            visible: !root.isFinished
            spacing: Theme.spaceS

            Row {
                visible: (root.thread?.attachment.name ?? "") !== ""
                width: parent.width
                spacing: Theme.spaceS

                AppIcon {
                    anchors.verticalCenter: parent.verticalCenter
                    name: root.thread?.attachment.isImage ? "image" : "description"
                    color: AppPalette.accentInk
                }
                Column {
                    anchors.verticalCenter: parent.verticalCenter
                    width: parent.width - 100

                    AppText {
                        width: parent.width
                        text: root.thread?.attachment.name ?? ""
                        size: Theme.fontSmall
                    }
                    AppText {
                        width: parent.width
                        text: root.thread?.isSending ? "Uploading attachment..."
                            : "Anyone who has the link can open the file."
                        size: Theme.fontCaption
                        secondary: true
                    }
                }
                AppSpinner {
                    anchors.verticalCenter: parent.verticalCenter
                    visible: root.thread?.isSending ?? false
                    size: 16
                }
                AppIconButton {
                    implicitWidth: 28
                    implicitHeight: 28
                    iconName: "close"
                    toolTip: "Remove attachment"
                    onClicked: root.thread.attachment.remove()
                }
            }
            Row {
                width: parent.width
                spacing: Theme.spaceXs

                AppIconButton {
                    id: attach

                    visible: SupportCenterState.canAttach
                    enabled: !(root.thread?.isSending ?? false)
                    iconName: "attach_file"
                    toolTip: "Attach file"
                    onClicked: root.thread.attachment.pick()
                }
                AppTextField {
                    width: parent.width - send.width - parent.spacing
                        - (attach.visible ? attach.width + parent.spacing : 0)
                    focus: true
                    placeholderText: "Type your message..."
                    text: root.thread?.draft ?? ""
                    onEdited: root.thread.draft = text
                    onAccepted: send.press()
                    Keys.onPressed: event => {
                        const distances = {[Qt.Key_Up]: -60, [Qt.Key_Down]: 60,
                            [Qt.Key_PageUp]: -scroll.height, [Qt.Key_PageDown]: scroll.height};
                        if (distances[event.key] === undefined)
                            return;
                        event.accepted = true;
                        scroll.moveBy(distances[event.key]);
                    }
                }
                AppIconButton {
                    id: send

                    enabled: !(root.thread?.isSending ?? false)
                    iconName: "send"
                    color: AppPalette.accentInk
                    toolTip: "Send"
                    onClicked: {
                        scroll.followsEnd = true;
                        root.thread.sendMessage();
                    }
                }
            }
        }
    }
}
