pragma Singleton
import QtQml
import Korvel.Ui

// The texts of the user's language; bindings that use them follow a change of language.
QtObject {
    function text(key: string, values: var): string {
        // Read first, so that the binding that calls this depends on the language.
        const language = Translator.languageCode;
        return Translator.translate(key, values ?? {});
    }
}
