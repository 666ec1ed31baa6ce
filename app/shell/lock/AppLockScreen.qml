import QtQuick
import QtQuick.Templates as T
import Korvel.Shell
import Korvel.Ui

// Covers the whole window with a PIN pad and takes all input, from the keyboard too.
Item {
    T.Popup {
        id: root

        property string enteredPin: ""
        property bool pinError: false
        property bool isUnknown: false
        // Something below waits for an answer.
        property bool hasQuestion: false

        readonly property string line: isUnknown ? "The secure key store does not answer"
            : pinError ? "Incorrect PIN, try again"
            : hasQuestion ? "Unlock to answer a question" : "Please verify your identity"

        function appendDigit(digit: string) {
            if (enteredPin.length >= 4)
                return;
            enteredPin += digit;
            pinError = false;
            isUnknown = false;
            if (enteredPin.length === 4)
                SecurityProvider.submitPin(enteredPin);
        }
        function deleteLastDigit() {
            if (enteredPin === "")
                return;
            enteredPin = enteredPin.slice(0, -1);
            pinError = false;
        }

        parent: T.Overlay.overlay
        visible: SecurityProvider.isCovering
        width: parent?.width ?? 0
        height: parent?.height ?? 0
        z: 3000000 // above all dialogs, whenever they open
        modal: true
        focus: true
        closePolicy: T.Popup.NoAutoClose
        onAboutToShow: {
            enteredPin = "";
            pinError = false;
            isUnknown = false;
            hasQuestion = false;
            // They lie above everything.
            SnackBar.setSuspended(true);
        }
        onClosed: SnackBar.setSuspended(false)

        T.Overlay.modal: Item { }

        background: Rectangle { color: AppPalette.background }

        FocusReturn { target: root }
        Connections {
            target: SecurityProvider
            function onPinRefused(isUnknown: bool) {
                root.enteredPin = "";
                root.pinError = !isUnknown;
                root.isUnknown = isUnknown;
                shake.restart();
            }
        }
        Connections {
            target: DialogService
            function onOpened() { root.hasQuestion = true; }
        }

        contentItem: FocusScope {
            id: pad

            // A prompt of the system belongs to a window that is looked at.
            readonly property bool mayOffer: root.opened && Window.active && SecurityProvider.biometricsAvailable

            focus: true
            onMayOfferChanged: {
                if (mayOffer)
                    SecurityProvider.offerBiometrics();
            }
            // Else the shortcuts of what lies below would hear the keys first.
            Keys.onShortcutOverride: event => event.accepted = true
            Keys.onPressed: event => {
                event.accepted = true;
                if (event.isAutoRepeat)
                    return;
                if (event.key === Qt.Key_Backspace)
                    root.deleteLastDigit();
                else if (/^[0-9]$/.test(event.text))
                    root.appendDigit(event.text);
            }
            Keys.onReleased: event => event.accepted = true
            Accessible.role: Accessible.Dialog
            Accessible.name: "Enter Security PIN"

            LockShield {
                cover: pad
                raised: root.opened
            }

            component PadKey: Pressable {
                id: key

                property string digit
                property string iconName

                width: 72
                height: 72
                focusPolicy: Qt.NoFocus
                Accessible.name: digit

                contentItem: Item {
                    AppText {
                        anchors.centerIn: parent
                        visible: key.iconName === ""
                        text: key.digit
                        size: 26
                        weight: Font.Bold
                        Accessible.ignored: true
                    }
                    AppIcon {
                        anchors.centerIn: parent
                        name: key.iconName
                        size: 26
                        color: AppPalette.primaryText
                    }
                }
                background: Rectangle {
                    radius: width / 2
                    color: Qt.tint(AppPalette.faded(AppPalette.surface, 0.2), key.stateTint)
                    border.width: 1.5
                    border.color: AppPalette.faded(AppPalette.border, 0.5)
                }
            }

            MouseArea {
                anchors.fill: parent
                acceptedButtons: Qt.AllButtons
                hoverEnabled: true
                onWheel: wheel => wheel.accepted = true
            }

            Column {
                id: column

                // How much of the shake is over.
                property real shaking: 1
                readonly property bool goesRight: shaking < 0.2 || (shaking > 0.4 && shaking < 0.6) || shaking > 0.8

                anchors.centerIn: parent
                anchors.horizontalCenterOffset: shaking === 1 ? 0 : 15 * shaking * (goesRight ? 1 : -1)
                spacing: Theme.spaceM

                AppLogo { anchors.horizontalCenter: parent.horizontalCenter }
                AppText {
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: "Enter Security PIN"
                    size: Theme.fontHeading
                    weight: Font.Bold
                    Accessible.role: Accessible.Heading
                }
                AppText {
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: root.line
                    color: root.pinError || root.isUnknown ? AppPalette.dangerInk : AppPalette.secondaryText
                    Accessible.role: Accessible.AlertMessage
                }
                Row {
                    anchors.horizontalCenter: parent.horizontalCenter
                    topPadding: Theme.spaceM
                    bottomPadding: Theme.spaceM
                    spacing: 24

                    Repeater {
                        model: 4

                        Rectangle {
                            required property int index

                            width: 16
                            height: 16
                            radius: 8
                            color: root.pinError ? AppPalette.danger
                                : index < root.enteredPin.length ? AppPalette.accent : AppPalette.border
                        }
                    }
                }
                Grid {
                    anchors.horizontalCenter: parent.horizontalCenter
                    columns: 3
                    spacing: Theme.spaceL

                    Repeater {
                        model: ["1", "2", "3", "4", "5", "6", "7", "8", "9"]

                        PadKey {
                            required property string modelData

                            digit: modelData
                            onClicked: root.appendDigit(digit)
                        }
                    }
                    Loader {
                        width: 72
                        height: 72
                        active: SecurityProvider.biometricsEnabled && SecurityProvider.biometricsAvailable
                        sourceComponent: PadKey {
                            iconName: "fingerprint"
                            Accessible.name: "Use biometrics"
                            onClicked: SecurityProvider.tryBiometrics()
                        }
                    }
                    PadKey {
                        digit: "0"
                        onClicked: root.appendDigit(digit)
                    }
                    PadKey {
                        iconName: "backspace"
                        Accessible.name: "Delete last digit"
                        onClicked: root.deleteLastDigit()
                    }
                }
            }

            NumberAnimation {
                id: shake

                target: column
                property: "shaking"
                from: 0
                to: 1
                duration: 400
            }
        }
    }
}
