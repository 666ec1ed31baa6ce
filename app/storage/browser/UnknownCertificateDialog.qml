import QtQuick
import Korvel.Ui

// Asks about a server's certificate that nobody vouches for. It answers true to trust it.
ConfirmDialog {
    id: root

    property string name
    property string endDate
    property string sha256
    property bool isChanged: false
    property string problem

    component Detail: Column {
        id: detail

        property string label
        property string value

        width: parent.width
        spacing: Theme.spaceXs

        AppText {
            text: detail.label
            size: Theme.fontSmall
            secondary: true
        }
        AppText {
            width: parent.width
            text: detail.value
            mono: true
            size: Theme.fontSmall
            wrapMode: Text.WrapAnywhere
        }
    }

    iconName: "gpp_maybe"
    title: "Unknown Certificate"
    titleColor: isChanged ? AppPalette.dangerInk : AppPalette.primaryText
    text: isChanged
        ? "The server shows another certificate than before. Somebody may stand between you and the server."
        : problem + " Compare it with what the server's administrator tells you."
    actions: [
        {text: Tr.text("cancel"), role: "dismiss"},
        {text: "Trust and Save", value: true, role: "destructive"}
    ]

    Column {
        width: parent.width
        spacing: Theme.spaceM

        Detail { label: "Name"; value: root.name }
        Detail { label: "Valid until"; value: root.endDate }
        Detail { label: "SHA-256"; value: root.sha256 }
    }
}
