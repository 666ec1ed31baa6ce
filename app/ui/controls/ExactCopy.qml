import QtQuick
import Korvel.Ui

// Copies and cuts a text to the letter. The item's own keys turn non-breaking spaces into blanks.
QtObject {
    id: root

    required property TextEdit text
    required property SqlDocument document // that the text belongs to

    function press(event: var): bool {
        const cuts = event.matches(StandardKey.Cut) && !text.readOnly;
        if (text.selectionStart === text.selectionEnd || !(cuts || event.matches(StandardKey.Copy)))
            return false;
        document.copy(text.selectionStart, text.selectionEnd);
        if (cuts)
            text.remove(text.selectionStart, text.selectionEnd);
        return true;
    }
}
