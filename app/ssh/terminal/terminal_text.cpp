/*
 * Turns cells of the terminal into UTF-8 text and finds the whole line or the word around a place.
 * Ranges end before their end column, and lines count from firstLine() up to, but without,
 * endLine(). A row that goes on forms one line with the next, so textIn puts no break there and
 * lineAt and wordAt reach across. The ranges of these two can be given to textIn as they are.
 */
#include "ssh/terminal/terminal_text.h"

#include <algorithm>

static void appendUtf8(std::string &to, char32_t character)
{
    const auto add = [&to](char32_t byte) { to += char(byte); };
    if (character < 0x80) {
        add(character);
    } else if (character < 0x800) {
        add(0xc0 | character >> 6);
        add(0x80 | (character & 0x3f));
    } else if (character < 0x10000) {
        // U+20AC, for example, becomes e2 82 ac.
        add(0xe0 | character >> 12);
        add(0x80 | (character >> 6 & 0x3f));
        add(0x80 | (character & 0x3f));
    } else {
        add(0xf0 | character >> 18);
        add(0x80 | (character >> 12 & 0x3f));
        add(0x80 | (character >> 6 & 0x3f));
        add(0x80 | (character & 0x3f));
    }
}

std::string textIn(const TerminalEmulator &terminal, const TerminalRange &range)
{
    std::string text;
    size_t lineStart = 0;
    // Lines that the terminal does not have are left out; if none remain, the text is empty.
    const int64_t last = std::min(range.end.line, terminal.endLine() - 1);
    for (int64_t line = std::max(range.begin.line, terminal.firstLine()); line <= last; ++line) {
        const TerminalRow &from = terminal.row(line);
        // The begin column counts only on the begin line itself. If that line is gone, the text
        // starts at column 0 of the first one left.
        size_t column = line == range.begin.line ? size_t(std::max(range.begin.column, 0)) : 0;
        const size_t end = line == range.end.line
            ? std::min(size_t(std::max(range.end.column, 0)), from.cells.size())
            : from.cells.size();
        for (; column < end; ++column) {
            const TerminalCell &cell = from.cells[column];
            // The second half of a wide character, whose text came with the first.
            if (cell.width == 0)
                continue;
            appendUtf8(text, cell.character == 0 ? U' ' : cell.character);
            for (const char32_t accent : terminal.accents()[cell.accents])
                appendUtf8(text, accent);
        }
        // Spaces at the end of such a row stand in the middle of the line and are kept.
        if (from.goesOn && line < last)
            continue;
        // Drops the blanks that fill up a line. The bound at lineStart also keeps back() away from
        // an empty string.
        while (text.size() > lineStart && text.back() == ' ')
            text.pop_back();
        if (line < last) {
            text += '\n';
            lineStart = text.size();
        }
    }
    return text;
}

std::string textOfRow(const TerminalEmulator &terminal, int64_t line)
{
    return textIn(terminal, {{line, 0}, {line, terminal.columns()}});
}

TerminalRange lineAt(const TerminalEmulator &terminal, TerminalPlace place)
{
    TerminalRange range{{place.line, 0}, {place.line, terminal.columns()}};
    // If rows 7 and 8 go on, any place in rows 7 to 9 gives the range from 7 to 9.
    while (range.begin.line > terminal.firstLine() && terminal.row(range.begin.line - 1).goesOn)
        --range.begin.line;
    while (range.end.line + 1 < terminal.endLine() && terminal.row(range.end.line).goesOn)
        ++range.end.line;
    return range;
}

// Paths and addresses are words too.
static bool isInWord(char32_t character)
{
    // Everything beyond ASCII counts, so accented and Chinese letters stay in the word.
    return character > 0x7f || (character >= '0' && character <= '9')
        || (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z')
        || (character != 0
            && std::u32string_view(U"-_./~:@%+#?&=").find(character) != std::u32string_view::npos);
}

TerminalRange wordAt(const TerminalEmulator &terminal, TerminalPlace place)
{
    const auto belongs = [&terminal](TerminalPlace at) {
        const auto &cells = terminal.row(at.line).cells;
        if (at.column < 0 || at.column >= int(cells.size()))
            return false;
        const TerminalCell &cell = cells[size_t(at.column)];
        // The second half of a wide character belongs to the word, or the search would stop in the
        // middle of it.
        return cell.width == 0 || isInWord(cell.character);
    };
    // A place outside any word gives just its own cell. Its line must exist, since the row is read
    // unchecked.
    TerminalRange range{place, {place.line, place.column + 1}};
    if (!belongs(place))
        return range;
    for (;;) {
        // Column -1 either becomes the last cell of a row before that goes on, or fails in belongs
        // and ends the search.
        TerminalPlace before{range.begin.line, range.begin.column - 1};
        if (before.column < 0 && before.line > terminal.firstLine()
            && terminal.row(before.line - 1).goesOn)
            before = {before.line - 1, int(terminal.row(before.line - 1).cells.size()) - 1};
        if (!belongs(before))
            break;
        range.begin = before;
    }
    for (;;) {
        // The end lies one behind the word, so it is itself the next cell to test, or column 0 of
        // the next row where this one goes on.
        TerminalPlace next = range.end;
        if (next.column >= int(terminal.row(next.line).cells.size())
            && terminal.row(next.line).goesOn)
            next = {next.line + 1, 0};
        if (!belongs(next))
            break;
        range.end = {next.line, next.column + 1};
    }
    return range;
}
