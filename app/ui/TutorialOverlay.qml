import QtQuick
import QtQuick.Templates as T
import Korvel.Ui

// A guided tour over the whole window: darkens all but the control that a step is about, and says
// what that does. It is answered with true when the user has reached its end or skips it.
T.Popup {
    id: root

    property var steps: [] // see GuidedTours
    property int current: 0
    readonly property var step: steps[current] ?? {}
    readonly property bool isLast: current >= steps.length - 1

    signal answered(var value)

    function finish() { answered(true); }
    function next() {
        if (isLast)
            finish();
        else
            ++current;
    }
    function back() {
        if (current > 0)
            --current;
        if (current === 0)
            nextButton.forceActiveFocus(Qt.TabFocusReason); // this button goes
    }

    // Later: what a new size moves has its place only then.
    function findTarget() { Qt.callLater(() => surface.target = GuidedTours.placeOf(step.target, surface)); }

    parent: T.Overlay.overlay
    width: parent?.width ?? 0
    height: parent?.height ?? 0
    modal: true
    focus: true
    closePolicy: T.Popup.NoAutoClose
    onCurrentChanged: findTarget()
    onWidthChanged: findTarget()
    onHeightChanged: findTarget()
    onOpened: {
        findTarget();
        nextButton.forceActiveFocus(Qt.TabFocusReason);
    }

    T.Overlay.modal: Item { }

    contentItem: FocusScope {
        id: surface

        property rect target
        readonly property bool isFound: target.width > 0 && target.height > 0
        readonly property rect hole: isFound
            ? Qt.rect(target.x - 8, target.y - 8, target.width + 16, target.height + 16) : Qt.rect(0, 0, 0, 0)

        focus: true
        Keys.onEscapePressed: root.finish()
        Accessible.role: Accessible.Dialog
        Accessible.name: root.step.title ?? ""
        Accessible.description: root.step.description ?? ""

        TutorialHighlightPainter {
            id: shade

            anchors.fill: parent
            hole: surface.hole
        }

        // A glow of frames: neither blur nor effects draw anything without a graphics card.
        Item {
            id: glow

            property real pulse

            x: surface.hole.x
            y: surface.hole.y
            width: surface.hole.width
            height: surface.hole.height
            visible: surface.isFound
            opacity: 0.7 + 0.3 * Math.sin(Math.PI * pulse)

            SequentialAnimation on pulse {
                loops: Animation.Infinite
                running: root.visible

                NumberAnimation { to: 1; duration: 1500 }
                NumberAnimation { to: 0; duration: 1500 }
            }

            Repeater {
                model: 6

                Rectangle {
                    required property int index
                    readonly property real distance: index * (1 + glow.pulse)

                    anchors.fill: parent
                    anchors.margins: -distance
                    radius: shade.radius + distance
                    color: "transparent"
                    border.width: 2.5
                    border.color: AppPalette.faded(AppPalette.accent, index === 0 ? 1 : 0.35 / index)
                }
            }
        }

        Rectangle {
            id: card

            readonly property bool isBelow: surface.isFound && surface.target.y < 0.45 * surface.height

            anchors.horizontalCenter: parent.horizontalCenter
            y: !surface.isFound ? (parent.height - height) / 2 : isBelow ? parent.height - height - 24 : 24
            width: Math.min(400, parent.width - 32)
            height: texts.height + 40
            radius: 20
            color: AppPalette.faded(AppPalette.surface, 0.95)
            border.width: 1.2
            border.color: AppPalette.border
            clip: true

            Behavior on height {
                enabled: root.opened
                NumberAnimation {
                    duration: 300
                    easing.type: Easing.BezierSpline
                    easing.bezierCurve: [0.42, 0, 0.58, 1, 1, 1]
                }
            }

            Column {
                id: texts

                x: 20
                y: 20
                width: parent.width - 40
                spacing: Theme.spaceM

                Item {
                    width: parent.width
                    height: skip.height

                    Rectangle {
                        anchors.verticalCenter: parent.verticalCenter
                        width: counter.implicitWidth + 2 * Theme.spaceS
                        height: counter.implicitHeight + 2 * Theme.spaceXs
                        radius: 8
                        color: AppPalette.faded(AppPalette.accent, 0.12)
                        border.color: AppPalette.faded(AppPalette.accent, 0.25)

                        AppText {
                            id: counter

                            anchors.centerIn: parent
                            text: "Step %1 of %2".arg(root.current + 1).arg(root.steps.length)
                            size: Theme.fontCaption
                            weight: Font.Bold
                            font.letterSpacing: 0.5
                            color: AppPalette.accentInk
                        }
                    }
                    AppButton {
                        id: skip

                        anchors.right: parent.right
                        kind: AppButton.Plain
                        dense: true
                        text: "Skip Tutorial"
                        onClicked: root.finish()
                    }
                }
                AppText {
                    width: parent.width
                    text: root.step.title ?? ""
                    size: Theme.fontHeading
                    weight: Font.Bold
                    wrapMode: Text.Wrap
                    Accessible.role: Accessible.Heading
                }
                AppText {
                    width: parent.width
                    text: root.step.description ?? ""
                    size: Theme.fontSmall
                    lineHeight: 1.45
                    secondary: true
                    wrapMode: Text.Wrap
                }
                Row {
                    anchors.right: parent.right
                    topPadding: Theme.spaceXs
                    spacing: Theme.spaceS

                    AppButton {
                        visible: root.current > 0
                        kind: AppButton.Plain
                        text: "Back"
                        onClicked: root.back()
                    }
                    AppButton {
                        id: nextButton

                        kind: AppButton.Filled
                        text: root.isLast ? "Finish" : "Next"
                        onClicked: root.next()
                    }
                }
            }
        }
    }
}
