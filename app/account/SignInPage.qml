import QtQuick
import Korvel.Account
import Korvel.Ui

// Signs a user in, or registers one: the same steps.
AppPage {
    id: root

    function requestClose() {
        if (signIn.step === SignIn.Email && !signIn.busy)
            finished(undefined);
        else
            signIn.startAnew();
    }

    title: "Account Authorization"

    SignIn {
        id: signIn

        onCodeSent: SnackBar.show(step === SignIn.Email ? "A verification code has been sent to your email!"
            : "Verification code resent successfully!")
        onDone: {
            SnackBar.show(step === SignIn.SecondFactor ? "Two-factor verification successful!"
                : "Verification successful! You are signed in.", SnackBar.Success);
            root.finished(true);
        }
    }

    AppScrollView {
        anchors.fill: parent

        Item {
            width: parent.width
            implicitHeight: Math.max(root.height - 56, card.height + 2 * Theme.spaceXl)

            Rectangle {
                id: card

                anchors.centerIn: parent
                width: Math.min(880, parent.width - 2 * Theme.spaceXl)
                height: Math.max(features.implicitHeight, stepArea.height + 2 * Theme.spaceXxl)
                radius: 16
                color: AppPalette.surface
                border.color: AppPalette.border

                SignInFeaturePanel {
                    id: features

                    x: 1
                    y: 1
                    width: (parent.width - 3) * 11 / 24
                    height: parent.height - 2
                    radius: 15
                }
                Rectangle {
                    x: features.width + 1
                    width: 1
                    height: parent.height
                    color: AppPalette.border
                }
                Loader {
                    id: stepArea

                    anchors.verticalCenter: parent.verticalCenter
                    x: features.width + 2 + Theme.spaceXxl
                    width: parent.width - x - Theme.spaceXxl
                    focus: true
                    sourceComponent: [emailStep, mailedStep, factorStep, devicesStep][signIn.step]
                    onLoaded: {
                        appearing.restart();
                        item.takeFocus();
                    }

                    NumberAnimation {
                        id: appearing

                        target: stepArea
                        property: "opacity"
                        from: 0
                        to: 1
                        duration: 300
                    }
                }
            }
        }
    }

    component Heading: AppText {
        width: parent?.width ?? 0
        horizontalAlignment: Text.AlignHCenter
        size: 22
        weight: Font.Bold
        wrapMode: Text.Wrap
        Accessible.role: Accessible.Heading
    }
    component Explanation: AppText {
        width: parent?.width ?? 0
        horizontalAlignment: Text.AlignHCenter
        secondary: true
        wrapMode: Text.Wrap
        lineHeight: 1.4
    }
    component Problem: FormNote {
        width: parent?.width ?? 0
        visible: text !== ""
        text: signIn.errorText
        iconName: "error"
        tone: AppPalette.danger
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text
    }

    Component {
        id: emailStep

        Column {
            function takeFocus() {
                address.forceActiveFocus(Qt.TabFocusReason);
            }

            spacing: Theme.spaceL

            AppText {
                width: parent.width
                text: "Sign In or Register"
                size: 24
                weight: Font.Bold
                wrapMode: Text.Wrap
                Accessible.role: Accessible.Heading
            }
            AppText {
                width: parent.width
                text: "Enter your email to receive a 6-digit OTP code to access Cloud Sync."
                secondary: true
                wrapMode: Text.Wrap
                lineHeight: 1.4
            }
            Problem { }
            AppTextField {
                id: address

                width: parent.width
                focus: true
                label: "Email Address"
                errorText: signIn.emailError
                inputMethodHints: Qt.ImhEmailCharactersOnly | Qt.ImhNoPredictiveText
                Component.onCompleted: replaceText(signIn.email)
                onAccepted: signIn.sendCode(text)
            }
            AppButton {
                width: parent.width
                implicitHeight: 48
                kind: AppButton.Filled
                text: "Send Verification Code"
                busy: signIn.busy
                onClicked: signIn.sendCode(address.text)
            }
            Column {
                readonly property string terms: AuthSessionController.termsAddress
                readonly property string privacy: AuthSessionController.privacyAddress

                width: parent.width
                visible: terms !== "" || privacy !== ""

                AppText {
                    width: parent.width
                    horizontalAlignment: Text.AlignHCenter
                    text: "By signing in or registering, you agree to our"
                    size: 12
                    secondary: true
                    wrapMode: Text.Wrap
                }
                Row {
                    anchors.horizontalCenter: parent.horizontalCenter

                    AppButton {
                        visible: parent.parent.terms !== ""
                        dense: true
                        kind: AppButton.Plain
                        text: "Terms & Conditions"
                        onClicked: ExternalLinks.openExternalUrl(AuthSessionController.termsAddress)
                    }
                    AppButton {
                        visible: parent.parent.privacy !== ""
                        dense: true
                        kind: AppButton.Plain
                        text: "Privacy Policy"
                        onClicked: ExternalLinks.openExternalUrl(AuthSessionController.privacyAddress)
                    }
                }
            }
        }
    }

    component CodeStep: Column {
        id: codeStep

        required property bool isMailed

        function takeFocus() {
            entry.takeFocus();
        }

        spacing: Theme.spaceL

        AppIcon {
            anchors.horizontalCenter: parent.horizontalCenter
            name: codeStep.isMailed ? "mark_email_read" : "security"
            size: 40
            color: AppPalette.accentInk
        }
        Heading { text: codeStep.isMailed ? "Enter Verification Code" : "Two-Factor Verification" }
        Explanation {
            text: codeStep.isMailed ? "We sent a 6-digit verification code to:\n" + signIn.email
                : "Enter the 6-digit code from your authenticator app to complete sign in:"
        }
        OneTimeCode {
            id: entry

            width: parent.width
            form: signIn
            mailed: codeStep.isMailed
            resendText: secondsLeft === 0 ? "Resend Code" : "Resend in " + secondsLeft + "s"
            onCompleted: code => signIn.submitCode(code)
            onResendWanted: signIn.resendCode()
        }
        Explanation {
            visible: codeStep.isMailed
            text: "Didn't receive the email? Please check your Spam or Promotions folder."
            size: Theme.fontSmall
            font.italic: true
        }
        AppButton {
            anchors.horizontalCenter: parent.horizontalCenter
            kind: AppButton.Plain
            iconName: "arrow_back"
            text: codeStep.isMailed ? "Back to Register" : "Back to Sign In"
            onClicked: signIn.startAnew()
        }
    }
    Component {
        id: mailedStep

        CodeStep { isMailed: true }
    }
    Component {
        id: factorStep

        CodeStep { isMailed: false }
    }

    Component {
        id: devicesStep

        Column {
            function takeFocus() {
                back.forceActiveFocus(Qt.TabFocusReason);
            }

            spacing: Theme.spaceL

            AppIcon {
                anchors.horizontalCenter: parent.horizontalCenter
                name: "devices"
                size: 40
                color: AppPalette.accentInk
            }
            Explanation {
                text: "Maximum limit of 5 devices reached for this account. Please sign out other devices first."
            }
            Problem { }
            Column {
                width: parent.width

                Repeater {
                    model: signIn.devices

                    DeviceRow {
                        required property var modelData

                        width: parent?.width ?? 0
                        device: modelData
                        enabled: !signIn.busy
                        onEndWanted: signIn.endDevice(modelData.id)
                    }
                }
            }
            AppButton {
                id: back

                anchors.horizontalCenter: parent.horizontalCenter
                kind: AppButton.Plain
                iconName: "arrow_back"
                text: "Back to Sign In"
                onClicked: signIn.startAnew()
            }
        }
    }
}
