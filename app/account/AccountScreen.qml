import QtQuick
import Korvel.Account
import Korvel.Store
import Korvel.Ui

// The page of the user's account: who it is, how it is guarded, and the ways out of it.
FocusScope {
    id: root

    readonly property bool isSignedIn: AuthSessionController.isSignedIn
    readonly property bool isWide: width >= 800

    EmptyStatePanel {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 2 * Theme.spaceXl)
        visible: !AuthSessionController.hasBackend
        iconName: "person"
        title: Tr.text("account_none_title")
        description: Tr.text("account_none_desc")
    }

    // "Just now" is soon over, and the page is kept for the next visit.
    Timer {
        interval: 60000
        repeat: true
        triggeredOnStart: true
        running: root.visible
        onTriggered: AuthSessionController.lastSyncChanged()
    }
    AccountActions { id: actions }
    TwoFactor {
        id: twoFactor

        function loadIfSignedIn() {
            if (root.isSignedIn)
                loadMfaFactors();
        }
        Component.onCompleted: loadIfSignedIn()
    }
    onIsSignedInChanged: twoFactor.loadIfSignedIn() // perhaps another user than the last one

    AppScrollView {
        anchors.fill: parent
        visible: AuthSessionController.hasBackend

        Item {
            width: parent.width
            implicitHeight: (root.isWide ? Math.max(profile.height, cards.height) : cards.y + cards.height)
                + Theme.spaceXl

            ProfileCard {
                id: profile

                x: Theme.spaceXl
                width: root.isWide ? 320 : parent.width - 2 * Theme.spaceXl
            }
            Column {
                id: cards

                x: root.isWide ? profile.x + profile.width + Theme.spaceXl : Theme.spaceXl
                y: root.isWide ? 0 : profile.height + Theme.spaceXl
                width: Math.min(root.isWide ? 656 : 1000, parent.width - x - Theme.spaceXl)
                spacing: Theme.spaceL

                AccountCardFrame {
                    width: parent.width
                    visible: root.isSignedIn
                    iconName: "shield"
                    title: Tr.text("account_security")

                    FormNote {
                        width: parent.width
                        visible: AuthSessionController.provider !== ""
                        text: Tr.text("oauth_notice", {provider: AuthSessionController.provider})
                    }
                    AccountSettingRow {
                        iconName: "mail"
                        title: Tr.text("email_address")
                        value: AuthSessionController.email
                        actionText: AuthSessionController.provider !== "" ? "" : Tr.text("change")
                        onClicked: DialogService.show(Qt.resolvedUrl("ChangeEmailDialog.qml"))
                    }
                }
                AccountCardFrame {
                    width: parent.width
                    visible: root.isSignedIn
                    iconName: "security"
                    title: Tr.text("two_factor_auth")

                    AppSpinner {
                        anchors.horizontalCenter: parent.horizontalCenter
                        visible: twoFactor.busy
                        size: 24
                    }
                    RetryNote {
                        width: parent.width
                        visible: !twoFactor.busy && text !== ""
                        text: twoFactor.errorText
                        onRetryWanted: twoFactor.loadMfaFactors()
                    }
                    AccountSettingRow {
                        readonly property bool isOn: twoFactor.state === TwoFactor.On

                        visible: !twoFactor.busy && twoFactor.state !== TwoFactor.Unknown
                        iconName: "phonelink_lock"
                        title: Tr.text("status")
                        value: Tr.text(isOn ? "enabled" : "disabled")
                        actionText: Tr.text(isOn ? "disable" : "enable")
                        destructive: isOn
                        onClicked: {
                            if (isOn)
                                twoFactor.disableTwoFactor();
                            else
                                twoFactor.enableTwoFactor();
                        }
                    }
                    AccountSettingRow {
                        visible: !twoFactor.busy && twoFactor.state === TwoFactor.On
                        iconName: "qr_code_scanner"
                        title: Tr.text("method")
                        value: Tr.text("totp_app")
                    }
                }
                AccountCardFrame {
                    width: parent.width
                    visible: root.isSignedIn
                    iconName: "devices"
                    title: Tr.text("session_management")

                    AppButton {
                        width: parent.width
                        implicitHeight: 48
                        iconName: "phonelink_setup"
                        text: Tr.text("manage_active_devices")
                        onClicked: PageStack.show(Qt.resolvedUrl("DeviceSessionsScreen.qml"))
                    }
                }
                AccountCardFrame {
                    id: statistics

                    width: parent.width
                    iconName: "bar_chart"
                    title: Tr.text("statistics")

                    Repeater {
                        model: [
                            {label: Tr.text("total_workspaces"), value: AuthSessionController.workspaceCount},
                            {label: Tr.text("saved_queries"),
                                value: StoreStatus.isOpen ? QueryHistoryNotifier.savedQueryCount : 0},
                            {label: Tr.text("last_sync"), value: AuthSessionController.lastSync}
                        ]

                        Item {
                            id: row

                            required property var modelData

                            width: parent?.width ?? 0
                            height: 24

                            AppText {
                                anchors.verticalCenter: parent.verticalCenter
                                text: row.modelData.label
                                secondary: true
                            }
                            AppText {
                                anchors.right: parent.right
                                anchors.verticalCenter: parent.verticalCenter
                                text: row.modelData.value
                                weight: Font.Bold
                            }
                        }
                    }
                }
                AccountCardFrame {
                    width: parent.width
                    visible: terms.visible || privacy.visible
                    iconName: "gavel"
                    title: Tr.text("legal_privacy")

                    AccountLinkRow {
                        id: terms

                        visible: AuthSessionController.termsAddress !== ""
                        text: Tr.text("terms_conditions")
                        onClicked: ExternalLinks.openExternalUrl(AuthSessionController.termsAddress)
                    }
                    AccountLinkRow {
                        id: privacy

                        visible: AuthSessionController.privacyAddress !== ""
                        text: Tr.text("privacy_policy")
                        onClicked: ExternalLinks.openExternalUrl(AuthSessionController.privacyAddress)
                    }
                }
                AccountCardFrame {
                    width: parent.width
                    visible: root.isSignedIn
                    iconName: "manage_accounts"
                    title: "Account"

                    AccountLinkRow {
                        text: Tr.text("sign_out")
                        color: AppPalette.dangerInk
                        enabled: !actions.busy
                        onClicked: actions.logOutAndErase()
                    }
                    AccountLinkRow {
                        text: "Request Account Deletion"
                        color: AppPalette.secondaryText
                        enabled: !actions.busy
                        onClicked: actions.requestAccountDeletion()
                    }
                    FormNote {
                        width: parent.width
                        visible: text !== ""
                        text: actions.errorText
                        iconName: "error"
                        tone: AppPalette.danger
                        Accessible.role: Accessible.AlertMessage
                        Accessible.name: text
                    }
                }
            }
        }
    }
}
