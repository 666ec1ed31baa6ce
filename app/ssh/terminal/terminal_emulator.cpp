/*
 * Turns the bytes of a shell into a screen of styled cells, with a history of the rows that
 * scrolled out at its top. feed() sends runs of printable ASCII straight to putPlain() and the
 * rest through take(), a state machine for text, escapes, sequences and strings whose state lasts
 * from one call to the next. Replies to a program's questions gather until takeAnswers() fetches
 * them. A row holds only the cells that were needed so far, and m_dropped counts the rows that
 * left the history, so that a line keeps its number while others scroll away.
 */
#include "ssh/terminal/terminal_emulator.h"

#include <algorithm>
#include <cstdio>
#include <cwchar>
#include <utility>

#include <locale.h>
#ifdef __APPLE__
#include <xlocale.h>
#endif

static constexpr int mostColumns = 1000;
static constexpr int mostRows = 1000;
static constexpr size_t mostAccents = 8; // in one cell
static constexpr size_t longestCommand = 16; // of those that are known here

// The widths of characters depend on the locale of the thread, which may know ASCII alone.
class WideCharacters
{
public:
    // uselocale() changes the calling thread alone and returns what was set before, which the
    // destructor puts back.
    WideCharacters()
        : m_before(uselocale(locale()))
    { }
    ~WideCharacters() { uselocale(m_before); }
    WideCharacters(const WideCharacters &) = delete;
    WideCharacters &operator=(const WideCharacters &) = delete;

private:
    static locale_t locale()
    {
        // Made once and kept for the life of the program, since a thread may be using it at any
        // time.
        static const locale_t made = [] {
            for (const char *name : {"C.UTF-8", "en_US.UTF-8"}) {
                if (const locale_t found = newlocale(LC_CTYPE_MASK, name, nullptr))
                    return found;
            }
            return locale_t(nullptr); // leaves the thread's own
        }();
        return made;
    }

    const locale_t m_before;
};

// Negative for what has no place on the screen.
static int widthOf(char32_t character)
{
    // Decided without the locale: controls such as 0x9b give -1, and letters such as 0xe9 give 1.
    if (character < 0x300)
        return character < 0x20 || (character >= 0x7f && character < 0xa0) ? -1 : 1;
    const int width = wcwidth(wchar_t(character));
    // A character that the locale doesn't know still takes one cell instead of vanishing.
    return width < 0 ? 1 : width;
}

static bool isPlain(char byte)
{
    return byte >= 0x20 && byte < 0x7f;
}

// Two columns are the least, so that a wide character fits into a row after a wrap. The same
// limits hold in resize().
TerminalEmulator::TerminalEmulator(int columns, int rows, int scrollback)
    : m_columns(std::clamp(columns, 2, mostColumns))
    , m_rows(std::clamp(rows, 1, mostRows))
    , m_scrollback(scrollback)
    , m_screen(size_t(m_rows))
    , m_bottom(m_rows - 1)
{
    resetAll();
}

void TerminalEmulator::feed(std::string_view bytes)
{
    const WideCharacters wideCharacters;
    const char *at = bytes.data();
    const char *const end = at + bytes.size();
    while (at != end) {
        // The fast path needs a state in which a byte can only be text. In the midst of a sequence
        // or of a UTF-8 character even a letter has to go through take().
        if (m_state != State::Text || m_missingBytes > 0 || !isPlain(*at)) {
            take(uint8_t(*at++));
            continue;
        }
        const char *const begin = at;
        while (at != end && isPlain(*at))
            ++at;
        putPlain(begin, int(at - begin));
    }
}

std::string TerminalEmulator::takeAnswers()
{
    return std::exchange(m_answers, {});
}

// A line feed within a string is taken as the sign that its end was lost. A string without one is
// left to go on.
void TerminalEmulator::endLostString()
{
    if (m_state == State::String && m_stringHasLines)
        m_state = State::Text;
}

void TerminalEmulator::take(uint8_t byte)
{
    enum { Bell = 0x07, LineFeed = 0x0a, Cancel = 0x18, Substitute = 0x1a, Escape = 0x1b };

    // An escape counts in each state. A character that it interrupts is finished as a replacement.
    // The text of a string is kept, because a backslash may follow, and takeEscape() then runs the
    // command.
    if (byte == Escape) {
        // Also the first half of what ends a string.
        if (m_missingBytes > 0)
            takeText(byte);
        if (m_state != State::String)
            m_command.clear();
        m_state = State::Escape;
        m_intermediate = 0;
        return;
    }
    // Gives up whatever was begun, be it a sequence, a string or half a character, and shows
    // nothing for it.
    if (byte == Cancel || byte == Substitute) {
        m_state = State::Text;
        m_missingBytes = 0;
        return;
    }
    if (m_state == State::String) {
        m_stringHasLines |= byte == LineFeed;
        if (!m_isCommand)
            return;
        // The bell ends commands only. In the other kinds of string it is skipped above like the
        // rest of their content.
        if (byte == Bell) {
            m_state = State::Text;
            return runCommand("\007");
        }
        // Bounds the memory for a string without an end. Up to 17 bytes are kept, more than any
        // command compared in runCommand() has, so a cut one can't be mistaken for a known one.
        if (m_command.size() <= longestCommand)
            m_command += char(byte);
        return;
    }
    if (m_state == State::Text)
        return takeText(byte);
    // Programs may control the cursor in the midst of a sequence.
    if (byte < 0x20)
        return control(byte);
    if (byte == 0x7f)
        return;
    // No sequence contains such a byte, so the sequence is dropped and the byte begins a
    // character.
    if (byte > 0x7f) {
        m_state = State::Text;
        return takeText(byte);
    }
    if (m_state == State::Escape)
        takeEscape(byte);
    else
        takeSequence(byte);
}

// UTF-8, with one replacement for each piece that is none.
void TerminalEmulator::takeText(uint8_t byte)
{
    constexpr char32_t replacement = 0xfffd;

    if (m_missingBytes > 0) {
        // Each further byte adds six bits. For E2 82 AC the first byte leaves 0x2, the second
        // makes it 0x82 and the third 0x20ac, the euro sign.
        if ((byte & 0xc0) == 0x80) {
            m_character = m_character << 6 | (byte & 0x3f);
            if (--m_missingBytes > 0)
                return;
            // m_smallest refuses characters written with more bytes than they need: E0 80 AF would
            // give 0x2f, which is below 0x800. Surrogates and values above 0x10ffff are refused
            // too.
            const bool isValid = m_character >= m_smallest && m_character <= 0x10ffff
                && (m_character < 0xd800 || m_character > 0xdfff);
            return put(isValid ? m_character : replacement);
        }
        // The byte does not continue the character. The broken one becomes a replacement, and the
        // byte is then read afresh below, except for an escape, which take() handles itself.
        m_missingBytes = 0;
        put(replacement);
        if (byte == 0x1b)
            return;
    }
    if (byte < 0x20)
        return control(byte);
    if (byte < 0x7f)
        return put(byte);
    if (byte == 0x7f)
        return;
    // Bytes from 0x80 to 0xbf only continue a character, 0xc0 and 0xc1 could only begin an
    // overlong one, and those above 0xf4 lead beyond Unicode.
    if (byte < 0xc2 || byte > 0xf4)
        return put(replacement);
    // The first byte tells how many follow, and the mask keeps its payload: 0x1f, 0x0f or 0x07 for
    // one, two or three further bytes.
    m_missingBytes = byte >= 0xf0 ? 3 : byte >= 0xe0 ? 2 : 1;
    m_character = byte & (0x3f >> m_missingBytes);
    m_smallest = m_missingBytes == 3 ? 0x10000 : m_missingBytes == 2 ? 0x800 : 0x80;
}

void TerminalEmulator::control(uint8_t byte)
{
    switch (byte) {
    case '\b':
        return moveTo(m_cursor.column - 1, m_cursor.row);
    case '\t':
        return tabulate(1);
    case '\n':
    case '\v':
    case '\f':
        lineFeed();
        // Without this mode a line feed keeps the column, and programs send a carriage return as
        // well.
        if (m_modes.newLine)
            m_cursor.column = 0;
        return;
    case '\r':
        return moveTo(0, m_cursor.row);
    case 0x0e:
        m_cursor.characterSet = 1;
        return;
    case 0x0f:
        m_cursor.characterSet = 0;
        return;
    }
}

void TerminalEmulator::takeEscape(uint8_t byte)
{
    // A second intermediate byte makes 0xff, which none of the comparisons match, so that the
    // whole escape is read to its end and ignored.
    if (byte < 0x30) {
        m_intermediate = m_intermediate == 0 ? byte : 0xff;
        return;
    }
    m_state = State::Text;
    if (m_intermediate != 0)
        return runEscape(byte);
    switch (byte) {
    case '[':
        m_state = State::Sequence;
        m_numbers = {};
        m_prefix = 0;
        return;
    case ']':
    case 'P':
    case 'X':
    case '^':
    case '_':
    case 'k':
        m_state = State::String;
        // Only the strings begun by "]" are gathered as commands. The others are read to their end
        // and forgotten.
        m_isCommand = byte == ']';
        m_command.clear();
        m_stringHasLines = false;
        return;
    case '\\':
        return runCommand("\033\\");
    }
    runEscape(byte);
}

// Programs choose colours that can be read on the ground. They are answered in the form of their
// question, since some know one end alone.
void TerminalEmulator::runCommand(std::string_view end)
{
    const std::string command = std::exchange(m_command, {});
    const bool asksForBoth = command == "10;?;?";
    // In inverse mode the two colours are exchanged on the screen, so the answers are exchanged as
    // well.
    const auto [text, ground] = m_modes.inverse ? std::pair(ordinaryGround, ordinaryText)
                                                : std::pair(ordinaryText, ordinaryGround);
    if (asksForBoth || command == "10;?")
        answerColor("10", text, end);
    if (asksForBoth || command == "11;?")
        answerColor("11", ground, end);
}

void TerminalEmulator::answerColor(std::string_view name, uint32_t color, std::string_view end)
{
    char value[24];
    // Widens eight bits to sixteen by doubling the byte: 0x1e becomes 0x1e1e and 0xff becomes
    // 0xffff. Four digits are therefore enough, and the text takes 20 of the 24 bytes with its
    // final zero.
    const auto part = [color](int shift) { return (color >> shift & 0xff) * 0x101; };
    std::snprintf(value, sizeof(value), ";rgb:%04x/%04x/%04x", part(16), part(8), part(0));
    answer("\033]");
    answer(name);
    answer(value);
    answer(end);
}

void TerminalEmulator::runEscape(uint8_t final)
{
    if (m_intermediate == '(' || m_intermediate == ')') {
        // A set that is not known here is shown as ASCII: the one before it may turn words into
        // frames.
        m_cursor.sets[m_intermediate == ')'] = final == '0' ? CharacterSet::Frames
            : final == 'A'                                  ? CharacterSet::British
                                                            : CharacterSet::Ascii;
        return;
    }
    // Fills the screen with "E" at its full width, and lifts the scroll region.
    if (m_intermediate == '#' && final == '8') {
        setRegion(0, m_rows - 1);
        TerminalCell cell;
        cell.character = 'E';
        for (TerminalRow &row : m_screen)
            row = {std::vector(size_t(m_columns), cell), false};
        return moveTo(0, 0);
    }
    if (m_intermediate != 0)
        return;
    switch (final) {
    case '7':
        return saveCursor();
    case '8':
        return restoreCursor();
    case 'D':
        return lineFeed();
    case 'E':
        lineFeed();
        return moveTo(0, m_cursor.row);
    case 'H':
        m_tabStops[size_t(m_cursor.column)] = true;
        return;
    case 'M':
        return reverseLineFeed();
    case 'c':
        return resetAll();
    }
}

void TerminalEmulator::takeSequence(uint8_t byte)
{
    // The final byte. The state is left before the sequence runs, so what follows is text again.
    if (byte >= 0x40) {
        m_state = State::Text;
        return runSequence(byte);
    }
    if (byte < 0x30) {
        m_intermediate = m_intermediate == 0 ? byte : 0xff;
        return;
    }
    if (byte >= 0x3c) {
        m_prefix = byte;
        return;
    }
    SequenceNumbers &all = m_numbers;
    // The count stays 0 for a sequence without numbers. The first digit or separator opens the
    // first number, so "38;5" ends with a count of 2 and the values 38 and 5.
    if (all.count == 0)
        all.count = 1;
    if (byte >= 0x3a) {
        // Further ones are read and forgotten.
        if (all.count <= SequenceNumbers::most)
            ++all.count;
        // A colon ties a number to the one before it, a semicolon begins an independent one.
        if (all.count <= SequenceNumbers::most)
            all.belongs[all.count - 1] = byte == ':';
        return;
    }
    // The count stops at one above the most, and digits that arrive then are not stored.
    // runSequence() takes that extra one off again.
    if (all.count <= SequenceNumbers::most) {
        int &value = all.values[all.count - 1];
        // The limit keeps long runs of digits from overflowing: 9999 followed by a 9 gives 99999
        // and is cut to 9999 again. Sums with columns and rows stay small as well.
        value = std::min(value * 10 + byte - '0', 9999);
    }
}

void TerminalEmulator::runSequence(uint8_t final)
{
    m_numbers.count = std::min(m_numbers.count, SequenceNumbers::most);
    const int first = m_numbers.value(0, 0);
    if (m_intermediate != 0) {
        if (m_intermediate == '!' && final == 'p')
            resetModes();
        return;
    }
    if (m_prefix == '?' && (final == 'h' || final == 'l')) {
        for (int i = 0; i < m_numbers.count; ++i)
            setPrivateMode(m_numbers.values[i], final == 'h');
    } else if (m_prefix == '>' && final == 'c' && first == 0) {
        answer("\033[>0;0;0c");
    } else if (m_prefix == 0) {
        runPlainSequence(final);
    }
}

void TerminalEmulator::runPlainSequence(uint8_t final)
{
    const int first = m_numbers.value(0, 0);
    // For moves and counts a missing number or 0 means 1. Sequences in which 0 has a meaning of
    // its own look at first instead.
    const int count = std::max(first, 1);
    switch (final) {
    case '@':
        return insertCells(count);
    case 'A':
        return moveBy(0, -count);
    case 'B':
    case 'e':
        return moveBy(0, count);
    case 'C':
    case 'a':
        return moveBy(count, 0);
    case 'D':
        return moveBy(-count, 0);
    case 'E':
        moveBy(0, count);
        return moveTo(0, m_cursor.row);
    case 'F':
        moveBy(0, -count);
        return moveTo(0, m_cursor.row);
    case 'G':
    case '`':
        return moveTo(count - 1, m_cursor.row);
    case 'H':
    case 'f':
        // The sequence names the row first and counts from 1: "5;10" becomes column 9 and row 4.
        return goTo(m_numbers.value(1, 1) - 1, count - 1);
    case 'I':
        return tabulate(count);
    case 'J':
        return eraseInScreen(first);
    case 'K':
        return eraseInLine(first);
    case 'L':
        // Lines are inserted and deleted only within the scroll region, and only the rows from the
        // cursor to its bottom move.
        if (m_cursor.row >= m_top && m_cursor.row <= m_bottom) {
            scrollDown(m_cursor.row, m_bottom, count);
            moveTo(0, m_cursor.row);
        }
        return;
    case 'M':
        if (m_cursor.row >= m_top && m_cursor.row <= m_bottom) {
            // Deleted lines are not kept in the history, unlike those that scroll out.
            scrollUp(m_cursor.row, m_bottom, count, false);
            moveTo(0, m_cursor.row);
        }
        return;
    case 'P':
        return deleteCells(count);
    case 'S':
        return scrollUp(m_top, m_bottom, count, true);
    case 'T':
        // With more numbers it is about the mouse.
        if (m_numbers.count <= 1)
            scrollDown(m_top, m_bottom, count);
        return;
    case 'X':
        return erase(cursorRow(), nextColumn(), std::min(m_cursor.column + count, m_columns));
    case 'Z':
        return tabulate(-count);
    case 'b':
        return repeat(count);
    case 'c':
        if (first == 0)
            answer("\033[?1;2c");
        return;
    case 'd':
        return goTo(m_cursor.column, count - 1);
    case 'g':
        if (first == 0)
            m_tabStops[size_t(m_cursor.column)] = false;
        else if (first == 3)
            m_tabStops.assign(m_tabStops.size(), false);
        return;
    case 'h':
    case 'l':
        for (int i = 0; i < m_numbers.count; ++i)
            setMode(m_numbers.values[i], final == 'h');
        return;
    case 'm':
        return changeStyle(m_cursor.style, m_numbers);
    case 'n':
        if (first == 5)
            answer("\033[0n");
        else if (first == 6) {
            // Rows are reported as goTo() takes them, counted from the region's top in that mode:
            // with the top at 2, row 4 is reported as 3.
            const int top = m_cursor.inRegion ? m_top : 0;
            answer("\033[" + std::to_string(m_cursor.row - top + 1) + ';'
                   + std::to_string(m_cursor.column + 1) + 'R');
        }
        return;
    case 'r': {
        // "2;10" gives the rows 1 to 9. A region needs at least two rows, and a request for less
        // changes nothing. After a change the cursor goes home.
        const int top = count - 1;
        const int bottom = std::min(m_numbers.value(1, m_rows), m_rows) - 1;
        if (top < bottom) {
            setRegion(top, bottom);
            goTo(0, 0);
        }
        return;
    }
    case 's':
        return saveCursor();
    case 'u':
        return restoreCursor();
    }
}

void TerminalEmulator::setMode(int mode, bool on)
{
    if (mode == 4)
        m_modes.insert = on;
    else if (mode == 20)
        m_modes.newLine = on;
}

void TerminalEmulator::setPrivateMode(int mode, bool on)
{
    switch (mode) {
    case 1:
        m_modes.applicationCursorKeys = on;
        return;
    case 5:
        m_modes.inverse = on;
        return;
    case 6:
        m_cursor.inRegion = on;
        return goTo(0, 0);
    case 7:
        m_modes.wrap = on;
        // The cursor can wait for a wrap only while wrapping is on.
        m_cursor.waits = m_cursor.waits && on;
        return;
    case 25:
        m_modes.cursorVisible = on;
        return;
    case 47:
    case 1047:
        return showAlternate(on);
    case 1048:
        return on ? saveCursor() : restoreCursor();
    case 1049:
        // Saved before the switch, because each screen has a saved cursor of its own. Asking twice
        // for the alternate screen must not save again or clear it.
        if (on && !m_isAlternate)
            saveCursor();
        if (on != m_isAlternate) {
            showAlternate(on);
            if (!on)
                restoreCursor();
        }
        return;
    case 1000:
        return setMouseEvents(MouseReports::Presses, on);
    case 1002:
        return setMouseEvents(MouseReports::Drags, on);
    case 1003:
        return setMouseEvents(MouseReports::Moves, on);
    case 1006:
        m_modes.mouse.areDecimal = on;
        return;
    case 2004:
        m_modes.bracketedPaste = on;
        return;
    }
}

void TerminalEmulator::setMouseEvents(MouseReports::Events events, bool on)
{
    // Switching any of the three off ends the reports, whichever of them was on.
    m_modes.mouse.events = on ? events : MouseReports::None;
}

char32_t TerminalEmulator::shownIn(CharacterSet set, char32_t character)
{
    // In place of "`" to "~".
    static constexpr char32_t frames[] = U"◆▒␉␌␍␊°±␤␋┘┐┌└┼⎺⎻─⎼⎽├┤┴┬│≤≥π≠£·";
    switch (set) {
    case CharacterSet::British:
        return character == '#' ? U'£' : character;
    case CharacterSet::Frames:
        // The table follows the order of ASCII from "`": "q" has the index 17 and gives a
        // horizontal line, "x" has 24 and gives a vertical one.
        return character >= '`' && character <= '~' ? frames[character - '`']
            : character == '_'                      ? U' '
                                                    : character;
    case CharacterSet::Ascii:
        break;
    }
    return character;
}

void TerminalEmulator::putPlain(const char *text, int count)
{
    // Remembered as it was sent, before the character set is applied, since repeat() passes it to
    // put(), which applies the set.
    if (count > 0)
        m_last = char32_t(text[count - 1]);
    // The loop below overwrites cells with unchanged ASCII of width 1. Inserting and translating
    // are left to put().
    if (m_modes.insert || m_cursor.sets[m_cursor.characterSet] != CharacterSet::Ascii) {
        for (int i = 0; i < count; ++i)
            put(char32_t(text[i]));
        return;
    }
    TerminalCell cell;
    cell.style = m_cursor.style;
    while (count > 0) {
        // A run of 5 at column 78 of 80 writes 2 cells and leaves the cursor waiting. The next
        // round wraps and writes the other 3. The row is looked up after the wrap, which may have
        // moved the cursor or the rows.
        if (m_cursor.waits)
            wrap();
        // Without wrapping, all that does not fit lands in the last column.
        const int fitting = std::min(count, m_columns - m_cursor.column);
        TerminalRow &row = cursorRow();
        const int end = m_cursor.column + fitting;
        // Both borders are split before writing, or half of an overwritten wide character would
        // stay.
        splitAt(row, m_cursor.column);
        splitAt(row, end);
        extend(row, end);
        TerminalCell *to = row.cells.data() + m_cursor.column;
        for (int i = 0; i < fitting; ++i) {
            cell.character = char32_t(text[i]);
            to[i] = cell;
        }
        advance(fitting);
        text += fitting;
        count -= fitting;
    }
}

void TerminalEmulator::put(char32_t character)
{
    const int width = widthOf(character);
    if (width < 0)
        return;
    // Takes no cell of its own and is not remembered for repeat().
    if (width == 0)
        return addAccent(character);
    m_last = character;
    if (m_cursor.waits)
        wrap();
    if (m_cursor.column + width > m_columns) {
        // Half a character is none, and what stands in its place stays.
        if (!m_modes.wrap)
            return;
        wrap();
    }
    TerminalCell cell;
    cell.character = shownIn(m_cursor.sets[m_cursor.characterSet], character);
    cell.width = uint8_t(width);
    cell.style = m_cursor.style;
    // Makes room only after the wraps above, since insertCells() does nothing while the cursor
    // waits.
    if (m_modes.insert)
        insertCells(width);
    putAt(cursorRow(), cell);
    advance(width);
}

void TerminalEmulator::putAt(TerminalRow &row, TerminalCell cell)
{
    const int column = m_cursor.column;
    const int width = cell.width;
    splitAt(row, column);
    splitAt(row, column + width);
    extend(row, column + width);
    row.cells[size_t(column)] = cell;
    // The second cell of a wide character has the width 0 and no character. splitAt(), addAccent()
    // and appendWrapped() recognise the pair by it.
    if (width == 2) {
        cell.character = 0;
        cell.width = 0;
        row.cells[size_t(column) + 1] = cell;
    }
}

void TerminalEmulator::addAccent(char32_t character)
{
    auto &cells = cursorRow().cells;
    // The accent belongs to the character before the cursor. While the cursor waits, it still
    // stands on that character in the last column. From the second half of a wide one the next
    // step goes back to the first.
    int column = m_cursor.waits ? m_cursor.column : m_cursor.column - 1;
    if (column > 0 && column < int(cells.size()) && cells[size_t(column)].width == 0)
        --column;
    if (column < 0 || column >= int(cells.size()) || cells[size_t(column)].character == 0)
        return;
    TerminalCell &cell = cells[size_t(column)];
    if (m_accents[cell.accents].size() == mostAccents)
        return;
    // A cell keeps only a 16-bit place in m_accents. The whole combination is looked up, so cells
    // with equal accents share an entry.
    std::u32string all = m_accents[cell.accents] + character;
    const auto known = m_accentPlaces.find(all);
    if (known != m_accentPlaces.end()) {
        // With 65536 entries the numbers are used up, and a new combination is left out. The cell
        // keeps the accents that it had.
        cell.accents = known->second;
    } else if (m_accents.size() <= UINT16_MAX) {
        cell.accents = uint16_t(m_accents.size());
        m_accentPlaces.emplace(all, cell.accents);
        m_accents.push_back(std::move(all));
    }
}

// Only within the row, as those use it who save bytes with it.
void TerminalEmulator::repeat(int count)
{
    const char32_t character = m_last;
    if (character == 0 || m_cursor.waits)
        return;
    count = std::min(count, m_columns - m_cursor.column);
    for (int i = 0; i < count; ++i)
        put(character);
}

void TerminalEmulator::advance(int width)
{
    m_cursor.column += width;
    if (m_cursor.column < m_columns)
        return;
    // The wrap is put off until another character comes, so a line that just fills the row causes
    // no empty one. Column 79 of 80 plus 1 gives 80: the cursor stays at 79 and waits.
    m_cursor.column = m_columns - 1;
    m_cursor.waits = m_modes.wrap;
}

void TerminalEmulator::wrap()
{
    TerminalRow &row = cursorRow();
    // After a resize a row may be longer than the screen is wide. The hidden rest must not appear
    // in the midst of the joined line.
    if (int(row.cells.size()) > m_columns)
        row.cells.resize(size_t(m_columns));
    // Marked before lineFeed(), which may push this very row into the history. rewrap() joins rows
    // by this mark.
    row.goesOn = true;
    m_cursor.column = 0;
    lineFeed();
}

TerminalCell TerminalEmulator::blank() const
{
    TerminalCell cell;
    // What is erased takes the cursor's ground colour and nothing else of its style.
    cell.style.ground = m_cursor.style.ground;
    return cell;
}

// A wide character of which only one half would stay goes altogether.
void TerminalEmulator::splitAt(TerminalRow &row, int column) const
{
    // A width of 0 at this column means that the border runs through a wide character. Both halves
    // then become empty cells of width 1.
    if (column <= 0 || column >= int(row.cells.size()) || row.cells[size_t(column)].width != 0)
        return;
    for (TerminalCell *cell : {&row.cells[size_t(column) - 1], &row.cells[size_t(column)]}) {
        cell->character = 0;
        cell->accents = 0;
        cell->width = 1;
    }
}

void TerminalEmulator::extend(TerminalRow &row, int size) const
{
    // Only lengthens, because cells beyond the end of a row count as empty.
    if (int(row.cells.size()) < size)
        row.cells.resize(size_t(size));
}

void TerminalEmulator::erase(TerminalRow &row, int from, int to) const
{
    if (from >= to)
        return;
    splitAt(row, from);
    splitAt(row, to);
    const bool isColored = m_cursor.style.ground.kind != TerminalColor::Ordinary;
    // Erasing to the right edge shortens the row instead of filling it, and ends its link to the
    // next row. From column 10 on, at most 10 cells remain. A coloured ground has to be stored, so
    // the row is then filled up again.
    if (to >= m_columns) {
        row.goesOn = false;
        row.cells.resize(std::min(row.cells.size(), size_t(from)));
        if (!isColored)
            return;
    }
    if (isColored)
        extend(row, to);
    // Without a colour, cells beyond the row's end are empty already and need no storage.
    const int end = std::min(to, int(row.cells.size()));
    if (from < end)
        std::fill(row.cells.begin() + from, row.cells.begin() + end, blank());
}

void TerminalEmulator::eraseRows(int from, int to)
{
    for (int i = from; i < to; ++i)
        erase(m_screen[size_t(i)], 0, m_columns);
}

void TerminalEmulator::eraseInScreen(int part)
{
    switch (part) {
    case 0:
        // From the cursor to the end, while part 1 runs from the start up to and including the
        // cursor's cell. Part 3 clears the history and leaves the screen alone.
        erase(cursorRow(), nextColumn(), m_columns);
        return eraseRows(m_cursor.row + 1, m_rows);
    case 1:
        eraseRows(0, m_cursor.row);
        return erase(cursorRow(), 0, m_cursor.column + 1);
    case 2:
        return eraseRows(0, m_rows);
    case 3:
        return clearHistory();
    }
}

void TerminalEmulator::eraseInLine(int part)
{
    if (part == 0)
        erase(cursorRow(), nextColumn(), m_columns);
    else if (part == 1)
        erase(cursorRow(), 0, m_cursor.column + 1);
    else if (part == 2)
        erase(cursorRow(), 0, m_columns);
}

void TerminalEmulator::insertCells(int count)
{
    if (m_cursor.waits)
        return;
    TerminalRow &row = cursorRow();
    const int column = m_cursor.column;
    count = std::min(count, m_columns - column);
    splitAt(row, column);
    splitAt(row, m_columns - count);
    // Behind the end of a row there is nothing to shift, so only a coloured ground needs cells
    // there.
    if (column < int(row.cells.size()) || m_cursor.style.ground.kind != TerminalColor::Ordinary) {
        extend(row, column);
        // Cut before inserting, so that the row doesn't outgrow the screen: 5 cells at column 10
        // of 80 leave at most 75, and then 5 are added.
        row.cells.resize(std::min(row.cells.size(), size_t(m_columns - count)));
        row.cells.insert(row.cells.begin() + column, size_t(count), blank());
    }
}

void TerminalEmulator::deleteCells(int count)
{
    if (m_cursor.waits)
        return;
    TerminalRow &row = cursorRow();
    const int column = m_cursor.column;
    count = std::min(count, m_columns - column);
    splitAt(row, column);
    splitAt(row, column + count);
    // Cells hidden beyond the right edge would otherwise slide into view.
    if (int(row.cells.size()) > m_columns)
        row.cells.resize(size_t(m_columns));
    const int end = std::min(column + count, int(row.cells.size()));
    if (column < end)
        row.cells.erase(row.cells.begin() + column, row.cells.begin() + end);
    // The cells freed at the right take the ground colour, and the row no longer goes on in the
    // next.
    erase(row, m_columns - count, m_columns);
}

void TerminalEmulator::lineFeed()
{
    m_cursor.waits = false;
    // Only the region's last row scrolls. Below the region the cursor moves down and stops at the
    // last row of the screen.
    if (m_cursor.row == m_bottom)
        scrollUp(m_top, m_bottom, 1, true);
    else
        m_cursor.row = std::min(m_cursor.row + 1, m_rows - 1);
}

void TerminalEmulator::reverseLineFeed()
{
    m_cursor.waits = false;
    if (m_cursor.row == m_top)
        scrollDown(m_top, m_bottom, 1);
    else
        m_cursor.row = std::max(m_cursor.row - 1, 0);
}

void TerminalEmulator::scrollUp(int top, int bottom, int count, bool keeps)
{
    count = std::min(count, bottom - top + 1);
    const auto first = m_screen.begin() + top;
    const auto last = m_screen.begin() + bottom + 1;
    // The row above the region stays while its successor changes, so the two are no longer one
    // line.
    if (top > 0)
        m_screen[size_t(top) - 1].goesOn = false;
    // History is made only of rows that leave at the very top of the main screen. Those of the
    // alternate screen, or of a region that begins lower, are lost.
    if (keeps && top == 0 && !m_isAlternate) {
        for (int i = 0; i < count; ++i)
            pushIntoHistory(std::move(m_screen[size_t(i)]));
    }
    // The rows that left come round to the bottom, where they are emptied and used again.
    std::rotate(first, first + count, last);
    for (auto row = last - count; row != last; ++row) {
        // A row that was moved into the history has lost its storage. It takes over that of the
        // oldest row dropped there, which saves an allocation for each line of a flood.
        if (row->cells.capacity() == 0)
            row->cells.swap(m_spare);
        row->cells.clear();
        row->goesOn = false;
        erase(*row, 0, m_columns);
    }
}

void TerminalEmulator::scrollDown(int top, int bottom, int count)
{
    count = std::min(count, bottom - top + 1);
    const auto first = m_screen.begin() + top;
    const auto last = m_screen.begin() + bottom + 1;
    if (top > 0)
        m_screen[size_t(top) - 1].goesOn = false;
    // The rows pushed out at the bottom come round to the top and are erased there.
    std::rotate(first, last - count, last);
    (last - 1)->goesOn = false;
    for (auto row = first; row != first + count; ++row)
        erase(*row, 0, m_columns);
}

void TerminalEmulator::pushIntoHistory(TerminalRow row)
{
    if (int(m_history.size()) >= m_scrollback) {
        // With no scrollback the row is dropped at once, but still counted, so that the line
        // numbers go on.
        if (m_history.empty()) {
            ++m_dropped;
            return;
        }
        m_spare = std::move(m_history.front().cells);
        m_history.pop_front();
        ++m_dropped;
    }
    // Thousands of rows would each keep what their longest forerunner needed.
    if (row.cells.capacity() > row.cells.size() + row.cells.size() / 4 + 8)
        row.cells.shrink_to_fit();
    m_history.push_back(std::move(row));
}

void TerminalEmulator::clearHistory()
{
    // Cleared rows count as dropped, so the lines on the screen keep their numbers.
    m_dropped += int64_t(m_history.size());
    m_history.clear();
}

void TerminalEmulator::moveTo(int column, int row)
{
    // Any explicit move ends the waiting for a wrap, even one to the same place.
    m_cursor.waits = false;
    m_cursor.column = std::clamp(column, 0, m_columns - 1);
    m_cursor.row = std::clamp(row, 0, m_rows - 1);
}

// Moves stop at the scroll region's border, unless they begin outside.
void TerminalEmulator::moveBy(int columns, int rows)
{
    // In a region from 5 to 10, moving up 9 from row 7 ends at 5. From row 3, above the region, it
    // ends at 0.
    int row = m_cursor.row + rows;
    if (rows < 0 && m_cursor.row >= m_top)
        row = std::max(row, m_top);
    if (rows > 0 && m_cursor.row <= m_bottom)
        row = std::min(row, m_bottom);
    moveTo(m_cursor.column + columns, row);
}

void TerminalEmulator::goTo(int column, int row)
{
    // In this mode rows count from the region's top, and the cursor can't be sent below its
    // bottom.
    if (m_cursor.inRegion)
        row = std::min(row + m_top, m_bottom);
    moveTo(column, row);
}

void TerminalEmulator::tabulate(int count)
{
    if (m_cursor.waits && count > 0)
        return;
    const int step = count < 0 ? -1 : 1;
    int column = m_cursor.column;
    // Each round goes on to the next stop or the edge of the row. With stops at every eighth
    // column, 2 steps from column 3 lead to 8 and then 16. A negative count goes left.
    for (; count != 0; count -= step) {
        column += step;
        while (column > 0 && column < m_columns - 1 && !m_tabStops[size_t(column)])
            column += step;
        if (column <= 0 || column >= m_columns - 1)
            break;
    }
    moveTo(column, m_cursor.row);
}

void TerminalEmulator::setRegion(int top, int bottom)
{
    m_top = top;
    m_bottom = bottom;
}

void TerminalEmulator::restoreCursor()
{
    m_cursor = m_saved[m_isAlternate];
    // moveTo() ends the waiting, so it is worked out before and put back after. It holds only in
    // the last column.
    const bool waits = m_cursor.waits && m_cursor.column == m_columns - 1;
    moveTo(m_cursor.column, m_cursor.row);
    m_cursor.waits = waits;
}

void TerminalEmulator::showAlternate(bool alternate)
{
    if (alternate == m_isAlternate)
        return;
    m_isAlternate = alternate;
    if (alternate) {
        // The main screen is set aside whole and comes back unchanged. The alternate one begins
        // empty each time, in the current ground colour.
        m_hidden = std::move(m_screen);
        m_screen.assign(size_t(m_rows), {});
        eraseRows(0, m_rows);
    } else {
        m_screen = std::move(m_hidden);
        m_hidden.clear();
    }
}

void TerminalEmulator::resetModes()
{
    // Leaves the text and the cursor's place alone, but forgets the saved cursors of both screens.
    m_modes = {};
    m_cursor.waits = false;
    m_cursor.inRegion = false;
    m_cursor.sets[0] = m_cursor.sets[1] = CharacterSet::Ascii;
    m_cursor.characterSet = 0;
    m_cursor.style = {};
    m_saved[0] = m_saved[1] = {};
    setRegion(0, m_rows - 1);
}

void TerminalEmulator::resetAll()
{
    // The order matters: the main screen has to be back before it is erased, and the style has to
    // be reset first, or the rows would be filled with the last ground colour. The history stays.
    showAlternate(false);
    resetModes();
    m_tabStops.assign(size_t(m_columns), false);
    for (size_t i = 0; i < m_tabStops.size(); i += 8)
        m_tabStops[i] = true;
    m_last = 0;
    eraseRows(0, m_rows);
    moveTo(0, 0);
}

int TerminalEmulator::usedRows(const std::vector<TerminalRow> &screen) const
{
    // Counts down to the last row that has cells. Empty rows above it are included, and so are
    // rows that hold only coloured blanks.
    int used = int(screen.size());
    while (used > 0 && screen[size_t(used) - 1].cells.empty())
        --used;
    return used;
}

void TerminalEmulator::scrollOut(std::vector<TerminalRow> &screen)
{
    const int used = usedRows(screen);
    for (int i = 0; i < used; ++i)
        pushIntoHistory(std::move(screen[size_t(i)]));
    screen.assign(size_t(m_rows), {});
}

void TerminalEmulator::keepScreen()
{
    if (m_isAlternate) {
        // The hidden main screen moves into the history, and the last picture of the full-screen
        // program stays as the main screen. m_isKept lets startAnew() scroll that picture out
        // later.
        scrollOut(m_hidden);
        m_hidden.clear();
        m_isAlternate = false;
        m_isKept = true;
        ++m_layout;
    }
    m_modes.mouse = {};
    // The cursor goes to the last used row or stays below it, so what is written next doesn't land
    // in the midst of the old text.
    moveTo(0, std::max(m_cursor.row, usedRows(m_screen) - 1));
}

void TerminalEmulator::startAnew()
{
    keepScreen();
    if (std::exchange(m_isKept, false)) {
        scrollOut(m_screen); // the new shell may begin with a clean screen
        moveTo(0, 0);
    }
    const Cursor place = m_cursor;
    resetModes();
    moveTo(place.column, place.row);
    // Half a sequence or character and answers not yet fetched belong to the shell before, and
    // must not mix with the new one.
    m_state = State::Text;
    m_missingBytes = 0;
    m_answers.clear();
}

void TerminalEmulator::resize(int columns, int rows)
{
    columns = std::clamp(columns, 2, mostColumns);
    rows = std::clamp(rows, 1, mostRows);
    if (columns == m_columns && rows == m_rows)
        return;

    // Stops are only added, so those set by a program survive a narrower screen, and each column
    // has an entry.
    for (size_t i = m_tabStops.size(); i < size_t(columns); ++i)
        m_tabStops.push_back(i % 8 == 0);
    if (m_isAlternate) {
        resizeHidden(rows);
        // The program draws its screen again, from the top.
        m_screen.resize(size_t(rows));
        m_columns = columns;
        m_rows = rows;
    } else {
        rewrap(columns, rows);
    }
    setRegion(0, m_rows - 1);
    for (Cursor *cursor : {&m_cursor, &m_saved[0], &m_saved[1]}) {
        // Whoever waited behind the text stays behind it.
        const int next = cursor->column + int(cursor->waits);
        // A cursor waiting at column 79 of 80 has 80 as its next column. At a width of 100 it
        // moves to 80 and waits no more, at an unchanged width it stays at 79 and waits, and at 60
        // it is held at 59.
        cursor->waits = cursor->waits && next == m_columns;
        cursor->column = std::min(next, m_columns - 1);
        cursor->row = std::clamp(cursor->row, 0, m_rows - 1);
    }
}

// Behind a full-screen program nothing is wrapped, since the cursor comes back to its old row. Only
// as many rows scroll out as the smaller screen has no place for.
void TerminalEmulator::resizeHidden(int rows)
{
    // The saved cursor's row counts as used even when it is empty. With 24 used rows and room for
    // 20, the top 4 leave, and a cursor saved in row 23 moves to 19.
    const int used = std::max(usedRows(m_hidden), m_saved[0].row + 1);
    const int leaving = std::clamp(used - rows, 0, int(m_hidden.size()));
    for (int i = 0; i < leaving; ++i)
        pushIntoHistory(std::move(m_hidden[size_t(i)]));
    m_hidden.erase(m_hidden.begin(), m_hidden.begin() + leaving);
    m_hidden.resize(size_t(rows));
    m_saved[0].row -= leaving;
}

// Adds the line of these rows, as many of them as it needs.
static void appendWrapped(std::deque<TerminalRow> &to, std::deque<TerminalRow> &from, size_t begin,
                          size_t end, size_t columns)
{
    // A single row that fits is moved without copying its cells.
    if (end == begin + 1 && from[begin].cells.size() <= columns) {
        to.push_back(std::move(from[begin]));
        return;
    }
    std::vector<TerminalCell> line;
    for (size_t i = begin; i < end; ++i)
        line.insert(line.end(), from[i].cells.begin(), from[i].cells.end());
    const auto isBlank = [](const TerminalCell &cell) {
        return (cell.character == 0 || cell.character == U' ') && cell.width == 1
            && cell.style == TerminalStyle();
    };
    // Blanks at the end would only make additional rows. Those that fit into the first row stay.
    while (line.size() > columns && isBlank(line.back()))
        line.pop_back();
    for (size_t at = 0; at < line.size() || at == 0;) {
        size_t next = std::min(at + columns, line.size());
        // A width of 0 here means that the cut would part a wide character, which then goes to the
        // next row as a whole.
        if (next < line.size() && line[next].width == 0)
            --next;
        // 200 cells at 80 columns become rows of 80, 80 and 40, of which the first two go on.
        to.push_back({{line.begin() + std::ptrdiff_t(at), line.begin() + std::ptrdiff_t(next)},
                      next < line.size()});
        // True for an empty line, which still gets its one row.
        if (next == at)
            break;
        at = next;
    }
}

void TerminalEmulator::rewrap(int columns, int rows)
{
    // The rows down to the cursor are included even if they are empty, since its place has to be
    // found again.
    const int used = std::max(usedRows(m_screen), m_cursor.row + 1);
    const bool touchesBottom = used == m_rows;
    const size_t top = m_history.size();
    // History and screen are treated as one list, so the cursor's row comes behind all rows of the
    // history.
    const size_t cursor = top + size_t(m_cursor.row);
    std::deque<TerminalRow> old = std::move(m_history);
    for (int i = 0; i < used; ++i)
        old.push_back(std::move(m_screen[size_t(i)]));

    std::deque<TerminalRow> lines;
    size_t newTop = 0;
    size_t newCursor = 0;
    if (columns == m_columns) {
        lines = std::move(old);
        newTop = top;
        newCursor = cursor;
    } else {
        ++m_layout;
        for (size_t begin = 0; begin < old.size();) {
            size_t end = begin + 1;
            // Rows that go on form one line together, even where it begins in the history and ends
            // on the screen.
            while (end < old.size() && old[end - 1].goesOn)
                ++end;
            if (top >= begin && top < end) {
                size_t before = 0;
                for (size_t i = begin; i < top; ++i)
                    before += old[i].cells.size();
                // When the old top lies within a line, the cells before it tell the new row: 160
                // cells at 100 columns put it one row below the line's start.
                newTop = lines.size() + before / size_t(columns);
            }
            if (cursor >= begin && cursor < end) {
                // Shells draw the line of the cursor again, in the rows that it had.
                if (top >= begin && top < end)
                    newTop = lines.size() + top - begin;
                newCursor = lines.size() + cursor - begin;
                for (size_t i = begin; i < end; ++i)
                    lines.push_back(std::move(old[i]));
            } else {
                appendWrapped(lines, old, begin, end, size_t(columns));
            }
            begin = end;
        }
    }

    const size_t overhang = lines.size() > size_t(rows) ? lines.size() - size_t(rows) : 0;
    // A full screen stays tied to the last line: 100 rows in a height of 30 begin at 70, and a
    // higher screen brings rows back from the history. A screen with free space keeps its top as
    // long as the rest fits.
    newTop = touchesBottom ? overhang : std::max(newTop, overhang);
    // The cursor must not end above the screen. Together with the overhang this keeps its new row
    // between 0 and rows - 1.
    newTop = std::min(newTop, newCursor);
    m_columns = columns;
    m_rows = rows;
    m_cursor.row = int(newCursor - newTop);
    m_screen.assign(size_t(rows), {});
    for (size_t i = newTop; i < std::min(lines.size(), newTop + size_t(rows)); ++i)
        m_screen[i - newTop] = std::move(lines[i]);
    // What lies above the new top is the history now. The loop below cuts it to the scrollback and
    // counts what it drops.
    lines.resize(newTop);
    m_history = std::move(lines);
    while (int(m_history.size()) > m_scrollback) {
        m_history.pop_front();
        ++m_dropped;
    }
}

int64_t TerminalEmulator::firstLine() const
{
    // While the alternate screen is shown, the history can't be scrolled to.
    return m_isAlternate ? screenLine() : m_dropped;
}

const TerminalRow &TerminalEmulator::row(int64_t line) const
{
    static const TerminalRow none;
    if (line < m_dropped || line >= endLine())
        return none;
    return line < screenLine() ? m_history[size_t(line - m_dropped)]
                               : m_screen[size_t(line - screenLine())];
}
