import QtQuick
import Korvel.Ui

// A button with a text. A page has one filled one: its main action.
Pressable {
    id: root

    enum Kind { Filled, Outlined, Plain, Danger }

    property string text
    property string iconName
    property int kind: AppButton.Outlined
    // For bars above a panel.
    property bool dense: false
    // Where there is no room for the label, a tool tip says it.
    property bool iconOnly: false
    // Icon and border say what the button does, where the letters would be hard to read.
    property color tone: "transparent"

    readonly property bool hasLead: busy || iconName !== ""
    readonly property bool toned: enabled && tone.a > 0
    readonly property color toneInk: AppPalette.isDark ? tone : AppPalette.iconInk(tone)
    readonly property int leadSize: dense ? 16 : 18
    readonly property int gap: dense ? 6 : Theme.spaceS
    readonly property color inkColor: {
        if (!enabled)
            return AppPalette.secondaryText;
        switch (kind) {
        case AppButton.Filled: return AppPalette.onAccent;
        case AppButton.Plain: return AppPalette.accentInk;
        case AppButton.Danger: return AppPalette.dangerInk;
        default: return AppPalette.primaryText;
        }
    }

    implicitHeight: dense ? 32 : Theme.controlHeight
    leftPadding: iconOnly ? (implicitHeight - leadSize) / 2
        : dense || hasLead ? Theme.spaceM : Theme.spaceL
    rightPadding: iconOnly ? leftPadding : dense ? Theme.spaceM : Theme.spaceL
    opacity: enabled ? 1 : 0.7
    Accessible.name: text

    contentItem: Item {
        implicitWidth: root.iconOnly ? lead.width
            : (root.hasLead ? lead.width + root.gap : 0) + label.implicitWidth
        implicitHeight: label.implicitHeight

        Row {
            anchors.centerIn: parent
            spacing: root.gap

            Item {
                id: lead

                anchors.verticalCenter: parent.verticalCenter
                visible: root.hasLead
                width: root.leadSize
                height: root.leadSize

                AppIcon {
                    visible: !root.busy
                    name: root.iconName
                    size: root.leadSize
                    color: root.toned ? root.toneInk
                        : root.kind === AppButton.Outlined ? AppPalette.secondaryText : root.inkColor
                }
                Loader {
                    active: root.busy
                    sourceComponent: AppSpinner { size: root.leadSize; color: root.inkColor }
                }
            }
            AppText {
                id: label

                anchors.verticalCenter: parent.verticalCenter
                visible: !root.iconOnly
                width: Math.min(implicitWidth,
                    root.availableWidth - (root.hasLead ? lead.width + root.gap : 0))
                text: root.text
                Accessible.ignored: true
                size: root.dense ? Theme.fontSmall : Theme.fontBody
                weight: Font.DemiBold
                color: root.inkColor
            }
        }
    }

    background: Rectangle {
        radius: Theme.radiusControl
        color: {
            if (!root.enabled)
                return root.kind === AppButton.Filled || root.kind === AppButton.Danger
                    ? AppPalette.pressTint : "transparent";
            switch (root.kind) {
            case AppButton.Filled: return Qt.tint(AppPalette.accent, root.stateTint);
            case AppButton.Danger: return Qt.tint(AppPalette.faded(AppPalette.danger, 0.15), root.stateTint);
            default: return root.stateTint;
            }
        }
        border.width: root.kind === AppButton.Outlined ? 1 : 0
        border.color: root.toned ? AppPalette.faded(root.tone, 0.5) : AppPalette.border

        FocusRing { control: root; apart: root.kind === AppButton.Filled }
    }

    HoverTip {
        text: root.iconOnly ? root.text : ""
        wanted: root.wantsTip
    }
}
