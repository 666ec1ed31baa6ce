import QtQuick
import Korvel.Ui

// A button with a text. A page has one filled one: its main action.
Pressable {
    id: root

    enum Kind { Filled, Outlined, Plain, Danger }

    property string text
    property string iconName
    property int kind: AppButton.Outlined

    readonly property bool hasLead: busy || iconName !== ""
    readonly property color inkColor: {
        if (!enabled)
            return AppPalette.secondaryText;
        switch (kind) {
        case AppButton.Filled: return AppPalette.onAccent;
        case AppButton.Plain: return AppPalette.accent;
        case AppButton.Danger: return AppPalette.danger;
        default: return AppPalette.primaryText;
        }
    }

    implicitHeight: Theme.controlHeight
    leftPadding: hasLead ? Theme.spaceM : Theme.spaceL
    rightPadding: Theme.spaceL
    opacity: enabled ? 1 : 0.7
    Accessible.name: text

    contentItem: Item {
        implicitWidth: (root.hasLead ? lead.width + Theme.spaceS : 0) + label.implicitWidth
        implicitHeight: label.implicitHeight

        Row {
            anchors.centerIn: parent
            spacing: Theme.spaceS

            Item {
                id: lead

                anchors.verticalCenter: parent.verticalCenter
                visible: root.hasLead
                width: 18
                height: 18

                AppIcon {
                    visible: !root.busy
                    name: root.iconName
                    size: 18
                    color: root.kind === AppButton.Outlined ? AppPalette.secondaryText : root.inkColor
                }
                Loader {
                    active: root.busy
                    sourceComponent: AppSpinner { size: 18; color: root.inkColor }
                }
            }
            AppText {
                id: label

                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth,
                    root.availableWidth - (root.hasLead ? lead.width + Theme.spaceS : 0))
                text: root.text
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
        border.color: AppPalette.border

        FocusRing { control: root; apart: root.kind === AppButton.Filled }
    }
}
