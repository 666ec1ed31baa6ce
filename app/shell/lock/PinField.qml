import QtQuick
import Korvel.Ui

// Four hidden digits.
AppTextField {
    width: parent?.width ?? 0
    secret: true
    typingLimit: 4
    inputMethodHints: Qt.ImhDigitsOnly | Qt.ImhNoPredictiveText
}
