#pragma once

#include "ssh/terminal/terminal_style.h"

#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// One place of the grid. A wide character has two: the second is empty and of width 0.
struct TerminalCell
{
    char32_t character = 0; // 0: nothing was written here
    uint16_t accents = 0; // place in TerminalEmulator::accents()
    uint8_t width = 1;
    TerminalStyle style;

    bool operator==(const TerminalCell &) const = default;
};

struct TerminalRow
{
    // What lies behind the last cell is blank. Cells beyond the width of the screen are not shown.
    std::vector<TerminalCell> cells;
    bool goesOn = false; // the line was too long and continues in the next row

    bool operator==(const TerminalRow &) const = default;
};

// A place in the text. Lines are counted from the first that the terminal ever showed, so that a
// place stays with its text while that scrolls.
struct TerminalPlace
{
    int64_t line = 0;
    int column = 0;

    bool operator==(const TerminalPlace &) const = default;
    bool operator<(const TerminalPlace &other) const
    {
        return line != other.line ? line < other.line : column < other.column;
    }
};

// From the first place up to, but without, the second.
struct TerminalRange
{
    TerminalPlace begin;
    TerminalPlace end;

    bool isEmpty() const { return !(begin < end); }
    bool operator==(const TerminalRange &) const = default;
};

// What a program wants to hear of the mouse.
struct MouseReports
{
    // Each includes those before it. Drags are moves with a button held.
    enum Events : uint8_t { None, Presses, Drags, Moves } events = None;
    bool areDecimal = false; // else in single bytes, which end at column 223
};

// What a terminal does with the bytes that programs send: makes them the text, colours and cursor
// of a screen. Whatever comes, it stays within its memory. Not thread-safe.
class TerminalEmulator
{
public:
    static constexpr int defaultScrollback = 3000;

    explicit TerminalEmulator(int columns = 80, int rows = 24, int scrollback = defaultScrollback);

    // Characters and sequences may arrive in pieces.
    void feed(std::string_view bytes);
    // What programs asked the terminal, answered since the last call.
    std::string takeAnswers();
    // A string that never ends would swallow everything that follows. Whoever types sees nothing
    // then, so typing ends it.
    void endLostString();

    void resize(int columns, int rows);
    // For a connection that has ended. Nobody draws the screen of a full-screen program again: it
    // stays in sight, and becomes text like all other, which a smaller window scrolls and not cuts.
    void keepScreen();
    // For a new connection: no mode of the old one is left, and all text is above the cursor. What
    // a full-screen program showed goes into the scrollback.
    void startAnew();

    int columns() const { return m_columns; }
    int rows() const { return m_rows; }

    // Lines firstLine() to screenLine() - 1 have scrolled out; a full-screen program has none.
    int64_t firstLine() const;
    int64_t screenLine() const { return m_dropped + int64_t(m_history.size()); }
    int64_t endLine() const { return screenLine() + m_rows; }
    const TerminalRow &row(int64_t line) const;
    // Changes when the lines are counted anew, as a new width does.
    int layout() const { return m_layout; }
    // Only grows. The characters that stand upon, below or behind another one in the same cell.
    const std::vector<std::u32string> &accents() const { return m_accents; }

    TerminalPlace cursor() const { return {screenLine() + m_cursor.row, m_cursor.column}; }
    bool isFullScreen() const { return m_isAlternate; }
    bool isCursorVisible() const { return m_modes.cursorVisible; }
    bool isInverse() const { return m_modes.inverse; }
    bool hasApplicationCursorKeys() const { return m_modes.applicationCursorKeys; }
    bool hasBracketedPaste() const { return m_modes.bracketedPaste; }
    MouseReports mouseReports() const { return m_modes.mouse; }

private:
    enum class State { Text, Escape, Sequence, String };
    // How the characters of ASCII are shown: in British, "#" is the pound sign, and in Frames small
    // letters are pieces of lines.
    enum class CharacterSet : uint8_t { Ascii, British, Frames };

    struct Modes
    {
        bool insert = false;
        bool newLine = false; // a line feed returns the carriage too
        bool wrap = true;
        bool cursorVisible = true;
        bool inverse = false;
        bool applicationCursorKeys = false;
        bool bracketedPaste = false;
        MouseReports mouse;
    };
    struct Cursor
    {
        int column = 0;
        int row = 0;
        bool waits = false; // behind the last column: only the next character wraps
        bool inRegion = false; // rows are counted from the scroll region
        CharacterSet sets[2] = {CharacterSet::Ascii, CharacterSet::Ascii};
        int characterSet = 0; // the one of the two that is in use
        TerminalStyle style;
    };
    void take(uint8_t byte);
    void takeText(uint8_t byte);
    void takeEscape(uint8_t byte);
    void takeSequence(uint8_t byte);
    void control(uint8_t byte);
    void runEscape(uint8_t final);
    void runSequence(uint8_t final);
    void runPlainSequence(uint8_t final);
    void setMode(int mode, bool on);
    void setPrivateMode(int mode, bool on);
    void setMouseEvents(MouseReports::Events events, bool on);
    void answer(std::string_view text) { m_answers += text; }
    void runCommand(std::string_view end);
    void answerColor(std::string_view name, uint32_t color, std::string_view end);

    void putPlain(const char *text, int count);
    void put(char32_t character);
    void putAt(TerminalRow &row, TerminalCell cell);
    void addAccent(char32_t character);
    static char32_t shownIn(CharacterSet set, char32_t character);
    void repeat(int count);
    void advance(int width);
    void wrap();

    TerminalRow &cursorRow() { return m_screen[size_t(m_cursor.row)]; }
    // Behind the last one while the cursor waits there: nothing on its right is left to change.
    int nextColumn() const { return m_cursor.column + int(m_cursor.waits); }
    TerminalCell blank() const;
    void splitAt(TerminalRow &row, int column) const;
    void extend(TerminalRow &row, int size) const;
    void erase(TerminalRow &row, int from, int to) const;
    void eraseRows(int from, int to);
    void eraseInScreen(int part);
    void eraseInLine(int part);
    void insertCells(int count);
    void deleteCells(int count);

    void lineFeed();
    void reverseLineFeed();
    void scrollUp(int top, int bottom, int count, bool keeps);
    void scrollDown(int top, int bottom, int count);
    void pushIntoHistory(TerminalRow row);
    void clearHistory();

    void moveTo(int column, int row);
    void moveBy(int columns, int rows);
    void goTo(int column, int row); // as programs count, from the region in its mode
    void tabulate(int count);
    void setRegion(int top, int bottom);
    void saveCursor() { m_saved[m_isAlternate] = m_cursor; }
    void restoreCursor();
    void showAlternate(bool alternate);
    void resetModes();
    void resetAll();

    int usedRows(const std::vector<TerminalRow> &screen) const;
    void scrollOut(std::vector<TerminalRow> &screen);
    void resizeHidden(int rows);
    void rewrap(int columns, int rows);

    int m_columns;
    int m_rows;
    const int m_scrollback;

    std::deque<TerminalRow> m_history;
    std::vector<TerminalRow> m_screen;
    std::vector<TerminalRow> m_hidden; // the ordinary screen behind a full-screen program
    bool m_isAlternate = false;
    bool m_isKept = false; // the screen of a full-screen program, by keepScreen()
    int64_t m_dropped = 0; // lines that left the scrollback
    int m_layout = 0;
    std::vector<TerminalCell> m_spare; // the memory of a dropped row, for the next one

    Modes m_modes;
    Cursor m_cursor;
    Cursor m_saved[2]; // of the ordinary and the alternate screen
    int m_top = 0;
    int m_bottom;
    std::vector<bool> m_tabStops;

    std::vector<std::u32string> m_accents{{}};
    std::unordered_map<std::u32string, uint16_t> m_accentPlaces;
    char32_t m_last = 0; // the character that can be repeated

    State m_state = State::Text;
    char32_t m_character = 0; // what is known of an unfinished one
    int m_missingBytes = 0;
    char32_t m_smallest = 0; // what needs as many bytes; a smaller one was written wrongly
    SequenceNumbers m_numbers;
    uint8_t m_prefix = 0;
    uint8_t m_intermediate = 0;
    bool m_isCommand = false; // the string, which a bell may end
    std::string m_command; // its beginning
    bool m_stringHasLines = false;
    std::string m_answers;
};
