import QtQuick
import Korvel.Ui

// The field for a code of six digits. It acts once for each full code, typed or pasted.
AppTextField {
    id: root

    property string completedCode

    signal completed(code: string)

    function clear() {
        replaceText("");
        completedCode = "";
    }

    implicitWidth: 260
    boxHeight: 52
    fontSize: 22
    fontWeight: Font.Bold
    letterSpacing: 8
    horizontalAlignment: TextInput.AlignHCenter
    placeholderText: "000000"
    placeholderOpacity: 0.5 // else it looks like a code
    inputMethodHints: Qt.ImhDigitsOnly | Qt.ImhNoPredictiveText
    onEdited: {
        // A code is often copied with blanks in it.
        const digits = text.replace(/[^0-9]/g, "").slice(0, 6);
        if (digits !== text)
            replaceText(digits);
        const isNew = digits.length === 6 && digits !== completedCode;
        completedCode = digits.length === 6 ? digits : "";
        if (isNew)
            completed(digits);
    }
}
