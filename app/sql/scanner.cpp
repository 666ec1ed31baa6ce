/*
 * Cuts SQL into tokens and tells where a piece of a script ends. The text may arrive in parts:
 * next() answers More when later units must decide, keeps its place in m_position and m_open, and
 * goes on when called again with longer text; drop() shifts all places once the front is cut off.
 * begin() recognises what stands at m_position, a finish function finds its end, and judge() feeds
 * the piece rules and sets the ending. A step that returns false must leave a state from which it
 * can be tried again.
 */
#include "sql/scanner.h"

#include "sql/keyword.h"
#include "sql/sqlcmd.h"
#include "sql/sqlplus.h"

// Plain char can be signed: the UTF-8 byte 0xC3 is then -61, would pass for ASCII and would index
// in front of m_matters.
template <class Unit> static bool isAscii(Unit unit)
{
    return std::make_unsigned_t<Unit>(unit) < 128;
}

// Units outside ASCII count as letters, so the bytes of a UTF-8 character or the halves of a
// surrogate pair stay in one word.
template <class Unit> static bool beginsWord(Unit unit)
{
    return (unit >= 'a' && unit <= 'z') || (unit >= 'A' && unit <= 'Z') || unit == '_'
        || !isAscii(unit);
}

template <class Unit>
SqlScanner<Unit>::SqlScanner(const Dialect &dialect, Reading reading)
    : m_dialect(dialect)
    , m_isPostgres(isPostgresFamilyType(dialect))
    , m_skips(reading == Reading::Pieces)
    , m_readsSqlPlus(isOracleType(dialect) && reading != Reading::Everything)
    , m_rules(dialect)
{
    // When next() skips, it stops only at these units. One that is missing here is passed over
    // together with the text or comment it opens, and a ";" inside that could end the piece.
    lookFor("'\"-/;");
    if (m_isPostgres)
        lookFor("$()\\");
    else if (isMySqlType(dialect))
        lookFor("`#*\\");
    else if (isSqliteType(dialect))
        lookFor("`[");
    else if (isSqlServerType(dialect))
        lookFor("[()gG:!"); // GO, and commands of sqlcmd
    else if (isOracleType(dialect))
        lookFor("wW"); // WITH FUNCTION
}

template <class Unit> void SqlScanner<Unit>::lookFor(std::string_view marks)
{
    for (const char mark : marks) {
        if (isAscii(mark))
            m_matters[mark] = true;
    }
}

// Needs the text as it was before the cut, because isFirstOnLine() still reads the dropped units.
// m_lineStart may become negative: no position equals it then, so a line cut in its middle does
// not pass for a new one.
template <class Unit> void SqlScanner<Unit>::drop(Text text, qsizetype count)
{
    m_lineStart = isFirstOnLine(text, count) ? 0 : m_lineStart - count;
    m_position -= count;
    m_start -= count;
    m_floor = std::max(m_floor - count, qsizetype(0));
    m_ahead -= count;
}

// The loop is there because begin() may return true with m_open still Nothing, after stepping over
// one unit inside a skipped word.
template <class Unit> auto SqlScanner<Unit>::next(Text text, bool last, SqlToken &token) -> Step
{
    const qsizetype size = text.size();
    while (m_open == Open::Nothing) {
        // Words must be read while the rules wait for one, behind USE, and behind a ";" that ended
        // no piece, where DELIMITER may follow.
        const bool isPlain = m_useWords == 0 && !m_isBehindSemicolon && !m_rules.readsWords();
        if (m_skips && m_begun && isPlain) {
            qsizetype position = m_position; // a local one lives in a register
            while (position < size && !(isAscii(text[position]) && m_matters[text[position]]))
                ++position;
            m_position = position;
        } else {
            // m_floor is how far back one may look for skipped units. Nothing is skipped here, so
            // what stands before belongs to finished tokens.
            m_floor = m_position;
        }
        if (m_position == size)
            return last ? Step::End : Step::More;
        if (!begin(text, last))
            return Step::More;
    }
    if (!finish(text, last))
        return Step::More;
    m_open = Open::Nothing;
    m_floor = m_position;
    token = {m_kind, m_start, m_position - m_start};
    judge(text);
    return Step::Token;
}

// True when the next units are there or when no more will come. In the second case at() gives 0
// past the end, so callers can compare without another check.
template <class Unit> bool SqlScanner<Unit>::has(Text text, qsizetype count, bool last) const
{
    return last || qsizetype(text.size()) - m_position >= count;
}

template <class Unit> Unit SqlScanner<Unit>::at(Text text, qsizetype offset) const
{
    const size_t place = m_position + offset;
    return place < text.size() ? text[place] : Unit(0);
}

template <class Unit> bool SqlScanner<Unit>::isWordUnit(Unit unit) const
{
    if (beginsWord(unit) || isDigit(unit))
        return true;
    switch (m_dialect.engine) {
    case EngineId::SqlServer:
        return unit == '$' || unit == '#' || unit == '@';
    case EngineId::Oracle:
        return unit == '$' || unit == '#';
    default:
        return unit == '$';
    }
}

// Position 0 begins a line only if m_lineStart says so, since drop() may have cut the line in its
// middle.
template <class Unit> bool SqlScanner<Unit>::isFirstOnLine(Text text, qsizetype position) const
{
    for (; position != m_lineStart; --position) {
        if (position == 0)
            return false;
        const Unit before = text[position - 1];
        if (isLineBreak(before))
            return true;
        if (!isBlank(before))
            return false;
    }
    return true;
}

// m_ahead starts level with m_position. The finish functions use it to look further on without
// taking units into the token, or to remember where the opening mark ended.
template <class Unit> void SqlScanner<Unit>::become(Open open, TokenKind kind, qsizetype length)
{
    m_open = open;
    m_kind = kind;
    m_position += length;
    m_ahead = m_position;
}

// False asks for more text and leaves m_position where it was. The order counts: data and foreign
// code come first, and the delimiter comes before quotes and comments, so that "//" or "$$" can
// serve as one.
template <class Unit> bool SqlScanner<Unit>::begin(Text text, bool last)
{
    m_start = m_position;
    m_isDelimiter = false;
    m_isUnclosed = false;
    m_isForClient = false;
    m_isClientMark = false;
    if (m_data) {
        becomeData(text);
        return true;
    }
    if (m_rules.holdsForeignCode() && beginForeignCode(text))
        return true;
    const Unit unit = text[m_position];
    // With no delimiter set, m_delimiterStart is 0. A zero unit in the text gets here too, and
    // isAtDelimiter() answers false.
    if (unit == m_delimiterStart) {
        const std::optional<bool> isAtEnd = isAtDelimiter(text, last);
        if (!isAtEnd)
            return false;
        if (*isAtEnd) {
            m_isDelimiter = true;
            become(Open::Whole, TokenKind::Mark, m_delimiter.size());
            return true;
        }
    }
    if (isBlank(unit)) {
        become(Open::Space, TokenKind::Space, 0);
        return true;
    }
    if (isDigit(unit)) {
        become(Open::Number, TokenKind::Number, 1);
        return true;
    }
    // Before a piece begins, a byte order mark or a blank outside ASCII is space; in UTF-8 it can
    // take three bytes. Later such units count as letters.
    if (!isAscii(unit) && !m_begun) {
        if (!has(text, 3, last))
            return false;
        const Text rest = text.substr(m_position);
        if (firstCharacter(rest) == byteOrderMark || blankLength(rest) > 0) {
            become(Open::Space, TokenKind::Space, 0);
            return true;
        }
    }
    if (beginsWord(unit)) {
        // For SQL Server the skipping also stops at the "g" of "flag". The unit before it belongs
        // to a word, so no GO begins here, and next() goes on one unit further.
        if (m_position > m_floor && isWordUnit(text[m_position - 1])) {
            ++m_position; // inside a word that was skipped
            return true;
        }
        become(Open::Word, TokenKind::Word, 1);
        return true;
    }
    switch (unit) {
    case '\'':
    case '"':
    case '`':
    case '[':
        return beginQuotes(text, last);
    case '-':
    case '#':
    case '/':
    case '*':
        return beginComment(text, last);
    case '$':
        if (!m_isPostgres && !m_rules.takesDollarText())
            break;
        // In "a$b$c" the dollars belong to the name and open no text.
        if (m_position > m_floor && isWordUnit(text[m_position - 1]))
            ++m_position; // inside a name
        else
            become(Open::DollarTag, TokenKind::Text, 1);
        return true;
    case '\\':
        // Between statements and first on its line, the backslash opens a whole client line.
        // Elsewhere it stays a single mark, flagged by m_isClientMark.
        if (m_isPostgres && !m_begun && isFirstOnLine(text, m_position)) {
            become(Open::Line, TokenKind::ClientLine, 1);
            return true;
        }
        if (!has(text, 2, last))
            return false;
        // "\N" is the NULL of MySQL.
        m_isClientMark = m_isPostgres || (isMySqlType(m_dialect) && at(text, 1) != 'N');
        break;
    case '@': // runs another file, "!" a program
    case '!':
    case ':':
        if (!has(text, 2, last))
            return false;
        if (!isSqlcmdLine(text) && (!m_readsSqlPlus || m_begun || unit == ':'))
            break;
        become(Open::Line, TokenKind::ClientLine, 1);
        return true;
    default:
        break;
    }
    become(Open::Whole, TokenKind::Mark, 1);
    return true;
}

// sqlcmd takes these wherever they stand. No code of SQL Server has a line that begins so.
template <class Unit> bool SqlScanner<Unit>::isSqlcmdLine(Text text) const
{
    const Unit next = at(text, 1);
    const bool isCommand = text[m_position] == ':' ? beginsWord(next) : next == '!';
    return isCommand && isSqlServerType(m_dialect) && isFirstOnLine(text, m_position);
}

// None when more text must tell.
template <class Unit>
std::optional<bool> SqlScanner<Unit>::isSqlPlusLine(Text text, bool last,
                                                    std::string_view word) const
{
    if (!m_readsSqlPlus || m_begun || !isSqlPlusCommand(word))
        return false;
    if (word != "SET")
        return true;
    // SET begins commands of SQL*Plus as well as statements, so the word behind it decides. If
    // that word touches the end of the text, it may be incomplete.
    const size_t size = text.size();
    size_t start = m_position;
    while (start < size && isBlank(text[start]))
        ++start;
    size_t end = start;
    while (end < size && isWordUnit(text[end]))
        ++end;
    if (end == size && !last)
        return {};
    return !isSqlBehindSet(Keyword(text.substr(start, end - start)));
}

// Quotes and comments of another language are none of ours. False where its end may stand.
template <class Unit> bool SqlScanner<Unit>::beginForeignCode(Text text)
{
    // Takes everything up to a "/" that is first on its line, or else all the text at hand. Code
    // that arrives in parts therefore gives several text tokens.
    const qsizetype size = text.size();
    qsizetype end = m_position;
    while (end < size && !(text[end] == '/' && isFirstOnLine(text, end)))
        ++end;
    while (end > m_position
           && isBlank(text[end - 1])) // the space in front of the end is none of it
        --end;
    if (end == m_position)
        return false;
    become(Open::Whole, TokenKind::Text, end - m_position);
    return true;
}

template <class Unit>
std::optional<bool> SqlScanner<Unit>::isAtDelimiter(Text text, bool last) const
{
    if (m_delimiter.empty() || m_executable)
        return false;
    const qsizetype length = m_delimiter.size();
    if (!has(text, length + 1, last))
        return {};
    if (text.substr(m_position, length) != m_delimiter)
        return false;
    if (length == 1 && m_delimiter.front() == '/' && at(text, 1) == '*')
        return false;
    // The client would even cut "category" at "go". No script that works there asks for that.
    const bool isWord = isAscii(m_delimiter.front()) && beginsWord(m_delimiter.front());
    return !isWord || !isWordUnit(at(text, length));
}

// What follows the line of a COPY ... FROM STDIN.
template <class Unit> void SqlScanner<Unit>::becomeData(Text text)
{
    // The first token is the space through the line break. At the next call the unit before is
    // that "\n", so the loop stops at once and the rest becomes one client token, whatever quotes
    // it holds.
    qsizetype end = m_position;
    while (end < qsizetype(text.size()) && isBlank(text[end]) && text[end - 1] != '\n')
        ++end;
    if (end > m_position)
        become(Open::Whole, TokenKind::Space, end - m_position);
    else
        become(Open::Whole, TokenKind::ClientLine, text.size() - m_position);
}

template <class Unit> bool SqlScanner<Unit>::beginQuotes(Text text, bool last)
{
    const Unit quote = text[m_position];
    if (quote == '\'') {
        // Skipping has passed over a prefix, so it is looked up in front of the quote. Three units
        // are enough: the longest prefix, NQ, has two, and a third shows that the "n" in "bin'"
        // ends a longer word.
        qsizetype from = m_position;
        while (from > m_floor && m_position - from < 3 && isWordUnit(text[from - 1]))
            --from;
        return beginText(text, last, Keyword(text.substr(from, m_position - from)));
    }
    const bool isQuote = quote == '"'
        || (quote == '`' && (isMySqlType(m_dialect) || isSqliteType(m_dialect)))
        || (quote == '[' && (isSqlServerType(m_dialect) || isSqliteType(m_dialect)));
    if (!isQuote) {
        become(Open::Whole, TokenKind::Mark, 1);
        return true;
    }
    m_quote = quote == '[' ? Unit(']') : quote;
    // SQL Server writes a "]" within a name as "]]"; in SQLite the first "]" ends the name.
    m_doubles = quote != '[' || isSqlServerType(m_dialect);
    if (quote == '"' && isMySqlType(m_dialect) && !m_dialect.ansiQuotes)
        become(m_dialect.backslashEscapes ? Open::Escapes : Open::Quotes, TokenKind::Text, 1);
    else
        become(Open::Quotes, TokenKind::QuotedName, 1);
    return true;
}

template <class Unit> bool SqlScanner<Unit>::isTextPrefix(std::string_view word) const
{
    if (word == "E")
        return m_isPostgres;
    if (word == "Q" || word == "NQ")
        return isOracleType(m_dialect);
    return word == "N" || word == "X" || word == "B";
}

template <class Unit>
bool SqlScanner<Unit>::beginText(Text text, bool last, std::string_view prefix)
{
    m_quote = '\'';
    m_doubles = true;
    // Oracle's own quotes: "q'[it's]'" ends at "]'" and "q'!it's!'" at "!'". The closer is the
    // character behind the first quote, mirrored if it is a bracket, and a quote.
    if (isTextPrefix(prefix) && prefix.back() == 'Q') {
        if (!has(text, 2, last))
            return false;
        const qsizetype length = at(text, 1) == 0 ? 0 : characterLength(at(text, 1));
        if (!has(text, 1 + length, last))
            return false;
        m_closer = text.substr(m_position + 1, length);
        static constexpr std::string_view opening = "([{<";
        for (size_t i = 0; i < opening.size(); ++i) {
            if (at(text, 1) == Unit(opening[i]))
                m_closer = Unit(")]}>"[i]);
        }
        m_closer += Unit('\'');
        become(Open::Closer, TokenKind::Text,
               std::min(1 + length, qsizetype(text.size()) - m_position));
        return true;
    }
    const bool escapes = m_dialect.backslashEscapes || (prefix == "E" && m_isPostgres)
        || (prefix == "B" && isCockroachType(m_dialect));
    become(escapes ? Open::Escapes : Open::Quotes, TokenKind::Text, 1);
    return true;
}

template <class Unit> bool SqlScanner<Unit>::beginComment(Text text, bool last)
{
    const bool isMySql = isMySqlType(m_dialect);
    const Unit unit = text[m_position];
    // Between two statements the client of SQLite passes over such lines.
    m_isForClient
        = unit == '#' && isSqliteType(m_dialect) && !m_begun && isFirstOnLine(text, m_position);
    if (m_isForClient || (unit == '#' && isMySql)) {
        become(Open::LineComment, TokenKind::Comment, 1);
        return true;
    }
    if (!has(text, isMySql ? 3 : 2, last))
        return false;
    const Unit second = at(text, 1);
    if (unit == '-' && second == '-') {
        const bool atEnd = m_position + 2 >= qsizetype(text.size());
        // In MySQL "5--3" is a subtraction: without a blank behind them the two signs stay marks.
        const bool isComment = !isMySql || atEnd || isBlank(at(text, 2));
        // Where a statement could begin, the client of MySQL passes over "--old" and "-----" too.
        m_isForClient = !isComment && !m_begun && !m_executable;
        if (isComment || m_isForClient) {
            become(Open::LineComment, TokenKind::Comment, 2);
            return true;
        }
    }
    if (unit == '*' && second == '/' && m_executable) {
        m_executable = false;
        become(Open::Whole, TokenKind::Mark, 2);
        return true;
    }
    if (unit == '/' && second == '*') {
        if (isMySql && (at(text, 2) == '!' || at(text, 2) == 'M')) {
            if (!has(text, 10, last))
                return false;
            qsizetype length = at(text, 2) == 'M' ? 4 : 3;
            // Binary logs tell the client its encoding so.
            const bool isForClient = at(text, length) == '\\' && at(text, length + 1) == 'C';
            if (at(text, length - 1) == '!' && !isForClient) {
                std::string version;
                for (; isDigit(at(text, length)) && version.size() < 6; ++length)
                    version += char(at(text, length));
                // Servers run what is for their own version or an older one: never this.
                if (version != "999999") {
                    m_executable = true;
                    become(Open::Whole, TokenKind::Mark, length);
                    return true;
                }
            }
        }
        m_depth = 1;
        become(Open::BlockComment, TokenKind::Comment, 2);
        return true;
    }
    // finishLone() finds out whether the rest of the line is blank, which makes this "/" a command
    // of the client.
    const bool isLone = unit == '/' && isOracleType(m_dialect) && isFirstOnLine(text, m_position);
    become(isLone ? Open::Lone : Open::Whole, TokenKind::Mark, 1);
    return true;
}

// Goes on with the open token, possibly some calls after begin(). The functions below keep their
// progress in m_position and m_ahead, so a long text is not read again from its start.
template <class Unit> bool SqlScanner<Unit>::finish(Text text, bool last)
{
    switch (m_open) {
    case Open::Space:
        return finishSpace(text, last);
    case Open::Word:
        return finishWord(text, last);
    case Open::Number:
        return finishNumber(text, last);
    case Open::Quotes:
        return finishQuotes(text, last);
    case Open::Escapes:
        return finishEscapes(text, last);
    case Open::DollarTag:
        return finishDollarTag(text, last);
    case Open::Closer:
        return finishCloser(text, last);
    case Open::LineComment:
        return finishLineComment(text, last);
    case Open::BlockComment:
        return finishBlockComment(text, last);
    case Open::Line:
        return finishLine(text, last);
    case Open::Lone:
        return finishLone(text, last);
    case Open::Nothing:
    case Open::Whole:
        break;
    }
    return true;
}

template <class Unit> bool SqlScanner<Unit>::finishSpace(Text text, bool last)
{
    const qsizetype size = text.size();
    for (;;) {
        while (m_position < size && isBlank(text[m_position]))
            ++m_position;
        // The end of the text at hand ends the space as well, so one run of blanks may come as two
        // tokens.
        if (m_position == size || m_begun || isAscii(text[m_position]))
            return true;
        if (!has(text, 3, last))
            return false;
        const Text rest = text.substr(m_position);
        const bool isMark = firstCharacter(rest) == byteOrderMark;
        const qsizetype length = isMark ? characterLength(rest.front()) : blankLength(rest);
        if (length == 0)
            return true;
        // The byte order mark takes no place on the line: a command right behind it still counts
        // as first.
        if (isMark && isFirstOnLine(text, m_position))
            m_lineStart = m_position + length;
        m_position += length;
    }
}

template <class Unit> bool SqlScanner<Unit>::finishWord(Text text, bool last)
{
    const qsizetype size = text.size();
    for (; m_position < size && isWordUnit(text[m_position]); ++m_position) {
        // "$" is a word unit, so with the delimiter "$$" the word in "END$$" has to be cut in
        // front of it. No answer yet means that more text is needed.
        if (text[m_position] != m_delimiterStart)
            continue;
        if (const std::optional<bool> isAtEnd = isAtDelimiter(text, last); isAtEnd != false)
            return isAtEnd.has_value();
    }
    if (m_position == size && !last)
        return false;
    const Keyword word(text.substr(m_start, m_position - m_start));
    // Prefix and text form one token, as m_start stays at the prefix. If beginText() lacks units,
    // the word is still open and is tried again.
    if (at(text, 0) == '\'' && isTextPrefix(word))
        return beginText(text, last, word) && finish(text, last);
    const std::optional<bool> isForSqlPlus = isSqlPlusLine(text, last, word);
    if (!isForSqlPlus)
        return false;
    if (*isForSqlPlus) {
        become(Open::Line, TokenKind::ClientLine, 0);
        return finish(text, last);
    }
    // Behind a ";" that the rules did not take for an end, DELIMITER is still a command of the
    // client.
    if (isMySqlType(m_dialect) && word == "DELIMITER" && (!m_begun || m_isBehindSemicolon)
        && (m_position == size || isBlank(text[m_position]))) {
        become(Open::Line, TokenKind::ClientLine, 0);
        return finish(text, last);
    }
    // Starts as the plain word GO; finishLone() turns it into a client line if the rest of the
    // line allows that.
    if (isSqlServerType(m_dialect) && word == "GO" && isFirstOnLine(text, m_start)) {
        become(Open::Lone, TokenKind::Word, 0);
        return finish(text, last);
    }
    return true;
}

template <class Unit> bool SqlScanner<Unit>::finishNumber(Text text, bool last)
{
    const qsizetype size = text.size();
    for (; m_position < size; ++m_position) {
        const Unit unit = text[m_position];
        if (unit == m_delimiterStart) {
            if (const std::optional<bool> isAtEnd = isAtDelimiter(text, last); isAtEnd != false)
                return isAtEnd.has_value();
        }
        if (isWordUnit(unit))
            continue;
        if (unit != '.' && unit != '-' && unit != '+')
            return true;
        if (!has(text, 2, last))
            return false;
        const Unit before = text[m_position - 1] | 0x20;
        const bool isHex = (text[m_start + 1] | 0x20) == 'x';
        // "1.5" and "1e-5" are one number each, but "0x1e-5" is a subtraction, and "1..2" keeps
        // its points as marks.
        const bool goesOn = isDigit(at(text, 1)) && (unit == '.' || (before == 'e' && !isHex));
        if (!goesOn)
            return true;
    }
    return last;
}

template <class Unit> bool SqlScanner<Unit>::finishQuotes(Text text, bool last)
{
    for (;;) {
        const size_t end = text.find(m_quote, m_position);
        if (end == text.npos) {
            m_position = text.size();
            return last;
        }
        m_position = end;
        // A quote at the end of the text at hand may be the first half of a doubled one, as in
        // 'it''s'. m_position stays on it until the next unit is known.
        if (m_doubles && !has(text, 2, last))
            return false;
        if (!m_doubles || at(text, 1) != m_quote) {
            ++m_position;
            return true;
        }
        m_position += 2;
    }
}

template <class Unit> bool SqlScanner<Unit>::finishEscapes(Text text, bool last)
{
    const qsizetype size = text.size();
    for (;;) {
        qsizetype position = m_position;
        while (position < size && text[position] != '\\' && text[position] != m_quote)
            ++position;
        m_position = position;
        if (m_position == size)
            return last;
        if (!has(text, 2, last))
            return false;
        if (text[m_position] == m_quote && at(text, 1) != m_quote) {
            ++m_position;
            return true;
        }
        // Passes over a pair: a backslash with whatever follows it, or two quotes. A backslash at
        // the very end has no second unit, hence the limit.
        m_position = std::min(m_position + 2, size);
    }
}

template <class Unit> bool SqlScanner<Unit>::finishDollarTag(Text text, bool last)
{
    const qsizetype size = text.size();
    // A digit cannot come first in a tag, so in "$1" the "$" becomes a mark; m_position still
    // stands right behind it.
    while (m_ahead < size
           && (beginsWord(text[m_ahead]) || (isDigit(text[m_ahead]) && m_ahead > m_position)))
        ++m_ahead;
    if (m_ahead == size && !last)
        return false;
    if (m_ahead == size || text[m_ahead] != '$') {
        m_kind = TokenKind::Mark;
        return true;
    }
    // The tag with both dollars is also the closer. For "$fn$" at 0, m_position is 1 and m_ahead
    // 3: the closer has 4 units and the content begins at 4.
    m_closer = text.substr(m_start, m_ahead + 1 - m_start);
    become(Open::Closer, TokenKind::Text, m_ahead + 1 - m_position);
    return finish(text, last);
}

template <class Unit> bool SqlScanner<Unit>::finishCloser(Text text, bool last)
{
    const size_t end = text.find(m_closer, m_position);
    if (end != text.npos) {
        m_position = end + m_closer.size();
        return true;
    }
    // Its first part may stand at the end.
    const qsizetype size = text.size();
    // With a closer of 4 units and 100 at hand, the next search starts at 97, as three units can
    // be its beginning. It does not go back before m_position, where the opening would be taken
    // for the closer.
    m_position = last ? size : std::max(m_position, size - qsizetype(m_closer.size()) + 1);
    return last;
}

template <class Unit> bool SqlScanner<Unit>::finishLineComment(Text text, bool last)
{
    const qsizetype size = text.size();
    while (m_position < size && text[m_position] != '\n'
           && !(m_isPostgres && text[m_position] == '\r'))
        ++m_position;
    if (m_position == size)
        return last;
    // The "\r" of a "\r\n" is left to the space that follows. An earlier call may have passed it
    // already, so it is given back here.
    if (text[m_position] == '\n' && m_position > m_ahead && text[m_position - 1] == '\r')
        --m_position;
    return true;
}

template <class Unit> bool SqlScanner<Unit>::finishBlockComment(Text text, bool last)
{
    const bool nests = m_isPostgres || isSqlServerType(m_dialect);
    for (;;) {
        const size_t slash = text.find(Unit('/'), m_position);
        if (slash == text.npos) {
            m_position = text.size();
            m_isUnclosed = last;
            return last;
        }
        m_position = slash;
        // m_ahead keeps the "*" of one mark from being read as part of the next.
        if (m_position > m_ahead && text[m_position - 1] == '*') {
            m_ahead = ++m_position;
            if (--m_depth == 0)
                return true;
            continue;
        }
        if (nests && !has(text, 2, last))
            return false;
        if (nests && at(text, 1) == '*') {
            ++m_depth;
            m_position += 2;
            m_ahead = m_position;
        } else {
            ++m_position;
        }
    }
}

template <class Unit> bool SqlScanner<Unit>::finishLine(Text text, bool last)
{
    const qsizetype size = text.size();
    for (;;) {
        while (m_position < size && !isLineBreak(text[m_position]))
            ++m_position;
        // SQL*Plus reads on behind a "-" at the end of the line.
        if (m_position == size || !isOracleType(m_dialect) || text[m_position - 1] != '-')
            break;
        // The "\n" of a "\r\n" may still be to come. Passing the "\r" alone would let that "\n"
        // end the continued line.
        if (!has(text, 2, last))
            return false;
        m_position += text[m_position] == '\r' && at(text, 1) == '\n' ? 2 : 1;
    }
    if (m_position == size && !last)
        return false;
    // In MySQL only DELIMITER opens such a line. m_ahead still stands behind that word, so the
    // whole argument is read even if the line came in parts.
    if (isMySqlType(m_dialect))
        readDelimiter(text.substr(m_ahead, m_position - m_ahead));
    return true;
}

// The argument ends at a blank, or in quotes at the closing quote, where a doubled one stands for
// itself: "// x" gives "//", and "'a''b'" gives "a'b".
template <class Unit> void SqlScanner<Unit>::readDelimiter(Text line)
{
    while (!line.empty() && isBlank(line.front()))
        line.remove_prefix(1);
    const bool isQuoted = !line.empty() && (line[0] == '"' || line[0] == '\'' || line[0] == '`');
    const Unit quote = isQuoted ? line[0] : Unit(0);
    std::basic_string<Unit> delimiter;
    for (size_t i = isQuoted ? 1 : 0; i < line.size(); ++i) {
        if (isQuoted ? line[i] == quote : isBlank(line[i])) {
            const bool isDoubled = isQuoted && i + 1 < line.size() && line[i + 1] == quote;
            if (!isDoubled)
                break;
            ++i;
        }
        delimiter += line[i];
    }
    if (!delimiter.empty() && delimiter.find(Unit('\\')) == delimiter.npos)
        setDelimiter(delimiter); // else the client keeps the old one too
}

template <class Unit> void SqlScanner<Unit>::setDelimiter(const std::basic_string<Unit> &delimiter)
{
    // ";" is stored as the empty delimiter and left to the piece rules, which know of bodies.
    // Another delimiter ends the piece without asking them. It must not be empty, as front() is
    // read.
    const bool isPlain = delimiter.size() == 1 && delimiter.front() == ';';
    m_delimiter = isPlain ? std::basic_string<Unit>() : delimiter;
    m_delimiterStart = isPlain ? Unit(0) : delimiter.front();
    // Skipping has to stop where the delimiter may begin. m_matters holds ASCII only, so with
    // another first unit nothing is skipped from here on.
    if (isAscii(delimiter.front()))
        m_matters[delimiter.front()] = true;
    else
        m_skips = false;
}

// Whether the text between GO and a digit leaves room for a count.
template <class Unit> static bool endsBeforeCount(std::basic_string_view<Unit> text)
{
    // Called for each digit: in "GO 10" it gets " " and then " 1", which both fit. In "GO 5 3" the
    // "3" gets " 5 ", where a blank follows a digit, so it is no count.
    const auto digits = std::find_if_not(text.begin(), text.end(), isBlank<Unit>);
    return std::all_of(digits, text.end(), isDigit<Unit>);
}

// Behind GO its client passes over comments, and over a ";" that many write there.
template <class Unit> bool SqlScanner<Unit>::finishLone(Text text, bool last)
{
    const bool isGo = isSqlServerType(m_dialect);
    const qsizetype size = text.size();
    const auto isRefused
        = [&] { return isGo && runsOfBatch(text.substr(m_start, m_ahead - m_start)) == 0; };
    // m_position stays right behind the "/" or GO while m_ahead reads on, so an early return
    // leaves the short token, a mark or a word. An open block comment may run across line breaks.
    while (m_ahead < size && (m_depth > 0 || !isLineBreak(text[m_ahead]))) {
        const Unit unit = text[m_ahead];
        const bool isCount = isGo && m_depth == 0 && isDigit(unit)
            && endsBeforeCount(text.substr(m_position, m_ahead - m_position));
        if (isCount || (m_depth == 0 && (isBlank(unit) || (isGo && unit == ';')))) {
            ++m_ahead;
            continue;
        }
        // With something else on its line, the "/" is an ordinary mark.
        if (!isGo)
            return true;
        if (m_ahead + 1 == size && !last)
            return false;
        const Unit second = m_ahead + 1 < size ? text[m_ahead + 1] : Unit(0);
        if (m_depth == 0 && unit == '-' && second == '-') {
            if (isRefused())
                return true;
            // become() counts from m_position, so this is moved up first. m_start still stands at
            // GO, and the comment becomes part of the client line.
            m_position = m_ahead;
            become(Open::LineComment, TokenKind::ClientLine, 2);
            return finish(text, last);
        }
        const bool opens = unit == '/' && second == '*';
        const bool closes = m_depth > 0 && unit == '*' && second == '/';
        if (m_depth == 0 && !opens)
            return true;
        m_depth += opens ? 1 : closes ? -1 : 0;
        m_ahead += opens || closes ? 2 : 1;
    }
    // More text may still bring a count or a comment. If none will come and a block comment is
    // open, GO remains a word.
    if (m_ahead == size && (!last || m_depth > 0))
        return last;
    if (isRefused())
        return true;
    m_kind = TokenKind::ClientLine;
    m_position = m_ahead;
    // Blanks at the end stay out of the token; the "/" or GO itself stops the loop.
    while (isBlank(text[m_position - 1]))
        --m_position;
    return true;
}

template <class Unit> void SqlScanner<Unit>::judge(Text text)
{
    m_ending = Ending::None;
    m_endsText = m_kind == TokenKind::ClientLine;
    m_readElse = false;
    // Space and comments leave the flag as it is, so DELIMITER is found behind them too.
    if (m_kind != TokenKind::Space && m_kind != TokenKind::Comment)
        m_isBehindSemicolon = text[m_start] == ';' && m_delimiter.empty();
    switch (m_kind) {
    case TokenKind::Space:
        // In MySQL a line break ends "USE name" without a ";". m_useWords is 1 behind USE and 2
        // behind the name; another word or a mark sets it back to 0.
        if (m_useWords == 2
            && text.substr(m_start, m_position - m_start).find(Unit('\n')) != Text::npos) {
            m_endsText = true;
            endPiece(Ending::Before);
        }
        return;
    case TokenKind::Comment:
        if (m_isForClient)
            endPiece(Ending::Behind);
        return;
    case TokenKind::ClientLine:
        endPiece(Ending::Before);
        return;
    case TokenKind::Word: {
        const Keyword word(text.substr(m_start, m_position - m_start));
        const bool isUse = isMySqlType(m_dialect) && !m_begun && word == "USE";
        m_useWords = isUse ? 1 : m_useWords == 1 ? 2 : 0;
        m_begun = true;
        m_readElse = isSqlServerType(m_dialect) && word == "ELSE";
        // WITH reaches the rules even when they ask for no more words: in Oracle a function with
        // semicolons of its own may follow.
        if (m_rules.readsWords() || (isOracleType(m_dialect) && word == "WITH"))
            m_rules.word(word);
        return;
    }
    case TokenKind::Mark:
        break;
    default:
        m_useWords = m_useWords == 1 ? 2 : 0; // a name in quotes
        m_begun = true;
        m_rules.other();
        return;
    }
    m_useWords = 0;

    const Unit mark = text[m_start];
    // The rules may let a ";" end a piece even while another delimiter is set; m_endsText stays
    // false then.
    const bool ends = m_isDelimiter || (mark == ';' && !m_executable && m_rules.endsAtSemicolon());
    if (ends) {
        // In SQL Server the ";" stays with the statement it ends. Elsewhere, or when no piece has
        // begun, the mark is left out.
        const bool belongs = isSqlServerType(m_dialect) && m_begun;
        m_endsText = m_isDelimiter || (m_delimiter.empty() && !isSqlServerType(m_dialect));
        endPiece(belongs ? Ending::Behind : Ending::Before);
        return;
    }
    m_begun = true;
    if (m_position - m_start == 1) // the marks of executable comments are no code themselves
        m_rules.mark(isAscii(mark) ? char(mark) : ' ');
}

template <class Unit> void SqlScanner<Unit>::endPiece(Ending ending)
{
    m_ending = ending;
    // Has to be asked before restart(), which begins the rules anew. The delimiter is not reset,
    // as it holds for the pieces that follow.
    m_data = m_rules.copiesFromStdin();
    m_rules.restart();
    m_begun = false;
    m_executable = false;
}

// The templates are defined in this source file, so another unit type needs its own line here to
// link.
template class SqlScanner<char16_t>;
template class SqlScanner<char>;
