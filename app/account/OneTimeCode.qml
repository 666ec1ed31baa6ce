import QtQuick
import Korvel.Account
import Korvel.Ui

// The entry of a code of six digits, with what went wrong and, for a mailed one, the way to another.
Column {
    id: root

    required property AccountForm form
    property string label
    // An authenticator makes its codes itself.
    property bool mailed: true
    // Pages that speak English only have their own.
    property string resendText: secondsLeft === 0 ? Tr.text("resend_code")
        : Tr.text("resend_in", {seconds: secondsLeft})

    readonly property alias code: field.text
    property real resendAt: 0
    property int secondsLeft: 0

    signal completed(code: string)
    signal resendWanted()

    function countDown() {
        secondsLeft = Math.max(0, Math.ceil((resendAt - Date.now()) / 1000));
    }
    function waitForMail() {
        resendAt = Date.now() + 120000;
        countDown();
    }
    function takeFocus() {
        field.forceActiveFocus(Qt.TabFocusReason);
    }

    spacing: Theme.spaceM
    Component.onCompleted: {
        if (mailed)
            waitForMail();
    }

    Connections {
        target: root.form
        function onCodeSent() { root.waitForMail(); }
        function onFailed(isUnanswered: bool) {
            field.clear();
            root.takeFocus();
            // The lost answer may have spent the code.
            if (isUnanswered) {
                root.resendAt = 0;
                root.countDown();
            }
        }
    }
    Timer {
        interval: 1000
        repeat: true
        running: root.secondsLeft > 0
        onTriggered: root.countDown()
    }

    FormNote {
        width: parent.width
        visible: root.form.errorText !== ""
        text: root.form.errorText
        iconName: "error"
        tone: AppPalette.danger
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text
    }
    CodeDigitsField {
        id: field

        anchors.horizontalCenter: parent.horizontalCenter
        width: Math.min(parent.width, 260)
        focus: true
        readOnly: root.form.busy
        label: root.label
        spokenName: label || Tr.text("otp_validator")
        onEdited: root.form.clearError()
        onCompleted: code => root.completed(code)
    }
    AppButton {
        anchors.horizontalCenter: parent.horizontalCenter
        visible: root.mailed
        kind: AppButton.Plain
        iconName: "refresh"
        enabled: root.secondsLeft === 0 && !root.form.busy
        text: root.resendText
        onClicked: root.resendWanted()
    }
}
