/*
 * Turns a key press or a pasted text into the bytes that a terminal sends. mapTerminalKey() drops
 * shortcuts first, then asks namedKey() for the keys with sequences of their own, which sequence()
 * spells out with the held modifiers; other keys become fixed bytes or the text of their event.
 * pastedText() stands apart and filters before it adds brackets. Nothing is kept between calls, so
 * the caller passes the current modes each time.
 */
#include "ssh/terminal/terminal_keys.h"

#include <QKeyEvent>

#include <optional>

using namespace Qt::StringLiterals;

// On macOS Option writes characters.
#ifdef Q_OS_MACOS
static constexpr Qt::KeyboardModifier commandKey = Qt::ControlModifier;
static constexpr bool altIsEscape = false;
#else
// Being zero, it makes the test in mapTerminalKey() fail for every key.
static constexpr Qt::KeyboardModifier commandKey = Qt::NoModifier; // there is none
static constexpr bool altIsEscape = true;
#endif

// Keys that send "\033[", a letter, or a number and "~".
struct NamedKey
{
    int number; // 0: the key has a letter
    char letter;
    bool hasModes; // "\033O" and the letter, always or in the mode of the cursor keys
};

static std::optional<NamedKey> namedKey(int key, bool hasApplicationCursorKeys)
{
    switch (key) {
    case Qt::Key_Up:
        return NamedKey{0, 'A', hasApplicationCursorKeys};
    case Qt::Key_Down:
        return NamedKey{0, 'B', hasApplicationCursorKeys};
    case Qt::Key_Right:
        return NamedKey{0, 'C', hasApplicationCursorKeys};
    case Qt::Key_Left:
        return NamedKey{0, 'D', hasApplicationCursorKeys};
    case Qt::Key_End:
        return NamedKey{0, 'F', hasApplicationCursorKeys};
    case Qt::Key_Home:
        return NamedKey{0, 'H', hasApplicationCursorKeys};
    case Qt::Key_Insert:
        return NamedKey{2, '~', false};
    case Qt::Key_Delete:
        return NamedKey{3, '~', false};
    case Qt::Key_PageUp:
        return NamedKey{5, '~', false};
    case Qt::Key_PageDown:
        return NamedKey{6, '~', false};
    case Qt::Key_F1:
        // F1 to F4 have this form in either mode of the cursor keys, but only with no modifier
        // held: F1 is "\033OP", Shift+F1 "\033[1;2P".
        return NamedKey{0, 'P', true};
    case Qt::Key_F2:
        return NamedKey{0, 'Q', true};
    case Qt::Key_F3:
        return NamedKey{0, 'R', true};
    case Qt::Key_F4:
        return NamedKey{0, 'S', true};
    case Qt::Key_F5:
        // The numbers leave out 16 and 22, so they can't be counted up from the key.
        return NamedKey{15, '~', false};
    case Qt::Key_F6:
        return NamedKey{17, '~', false};
    case Qt::Key_F7:
        return NamedKey{18, '~', false};
    case Qt::Key_F8:
        return NamedKey{19, '~', false};
    case Qt::Key_F9:
        return NamedKey{20, '~', false};
    case Qt::Key_F10:
        return NamedKey{21, '~', false};
    case Qt::Key_F11:
        return NamedKey{23, '~', false};
    case Qt::Key_F12:
        return NamedKey{24, '~', false};
    }
    return std::nullopt;
}

static QByteArray sequence(const NamedKey &key, Qt::KeyboardModifiers modifiers)
{
    // One bit for each modifier, sent plus 1: Control+Shift is 5 and goes out as 6.
    const int held = (modifiers & Qt::ShiftModifier ? 1 : 0) + (modifiers & Qt::AltModifier ? 2 : 0)
        + (modifiers & controlKey ? 4 : 0);
    if (held == 0 && key.hasModes)
        return QByteArray("\033O") + key.letter;
    QByteArray bytes("\033[");
    // The modifiers are the second number, so a key with a letter needs a 1 before them:
    // Control+Up is "\033[1;5A", Control+Delete "\033[3;5~", Delete alone "\033[3~".
    if (key.number != 0)
        bytes += QByteArray::number(key.number);
    else if (held != 0)
        bytes += '1';
    if (held != 0)
        bytes += ';' + QByteArray::number(1 + held);
    return bytes + key.letter;
}

QByteArray mapTerminalKey(const QKeyEvent &event, bool hasApplicationCursorKeys)
{
    const Qt::KeyboardModifiers modifiers = event.modifiers();
    if (modifiers & commandKey)
        return {}; // a shortcut of the program, though its event has a text
    if (const auto key = namedKey(event.key(), hasApplicationCursorKeys))
        return sequence(*key, modifiers);

    QByteArray bytes;
    switch (event.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        bytes = "\r";
        break;
    case Qt::Key_Backspace:
        bytes = "\177";
        break;
    case Qt::Key_Tab:
        bytes = modifiers & Qt::ShiftModifier ? "\033[Z" : "\t";
        break;
    case Qt::Key_Backtab:
        bytes = "\033[Z";
        break;
    case Qt::Key_Escape:
        bytes = "\033";
        break;
    default:
        // With Control it holds the code already, in every keyboard layout.
        bytes = event.text().toUtf8();
    }
    // Alt+x becomes "\033x". Named keys have returned above with Alt in their number, and a key
    // without text stays empty instead of sending a lone escape.
    if (altIsEscape && modifiers & Qt::AltModifier && !bytes.isEmpty())
        bytes.prepend('\033');
    return bytes;
}

QByteArray pastedText(const QString &text, bool isBracketed)
{
    QString kept = text;
    // Pairs go first, or each would become two returns: "a\r\nb\nc" gives "a\rb\rc".
    kept.replace("\r\n"_L1, "\r"_L1).replace(u'\n', u'\r');
    // "\033[201~" in the text would end the brackets early.
    kept.removeIf([](QChar character) {
        return character.category() == QChar::Other_Control && character != u'\r'
            && character != u'\t';
    });
    if (!isBracketed)
        return kept.toUtf8();
    return "\033[200~" + kept.toUtf8() + "\033[201~";
}
