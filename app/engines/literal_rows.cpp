/*
 * Takes the rows of an INSERT or REPLACE apart by moving one pointer, m_place, through the
 * statement. The constructor puts it behind VALUES; each next() then reads one bracketed row into
 * m_values, whose size the first row fixes. Texts are views into the statement, or into
 * m_unescaped where doubled quotes had to be undone. Anything but a plain literal gives Other.
 */
#include "engines/literal_rows.h"

#include "sql/blanks.h"
#include "sql/code_reader.h"

#include <charconv>

LiteralRows::LiteralRows(const Dialect &dialect, QByteArrayView statement)
    : m_isPostgres(isPostgresFamilyType(dialect))
{
    CodeReader<char> code(dialect, unitsOf(statement));
    // An early return leaves m_place and m_end null, so that next() finds no bracket and answers
    // Other.
    if (!code.next() || !isOneOf(code.keyword(), {"INSERT", "REPLACE"}))
        return;
    do {
        if (!code.next() || code.keyword() == "SELECT")
            return;
    } while (code.keyword() != "VALUES");
    m_head = statement.first(code.end());
    m_place = m_head.end();
    m_end = statement.end();
}

char LiteralRows::skipBlanks()
{
    while (m_place < m_end && isBlank(*m_place))
        ++m_place;
    return m_place < m_end ? *m_place : '\0';
}

bool LiteralRows::take(char mark)
{
    if (skipBlanks() != mark)
        return false;
    ++m_place;
    return true;
}

LiteralRows::Found LiteralRows::next()
{
    const bool isFirst = m_values.empty();
    if (!isFirst && !take(',')) {
        take(';');
        // A zero byte in the statement looks like the end to skipBlanks(), so the place is
        // compared too.
        return skipBlanks() == '\0' && m_place == m_end ? End : Other;
    }
    if (!take('('))
        return Other;
    m_rowStart = m_place - 1;
    size_t column = 0;
    do {
        if (isFirst)
            m_values.emplace_back();
        if (column == m_values.size() || !readValue(column))
            return Other;
        ++column;
    } while (take(','));
    // After (1, 2) a row (3) stops here, and (3, 4, 5) at the test of its third column.
    return column == m_values.size() && take(')') ? Row : Other;
}

bool LiteralRows::readValue(size_t column)
{
    const char first = skipBlanks();
    if (first == '\'') {
        if (!readText(column))
            return false;
        if (m_isPostgres)
            skipCast();
        return true;
    }
    CellView &value = m_values[column];
    const std::string_view rest(m_place, size_t(m_end - m_place));
    if (rest.starts_with("NULL") || rest.starts_with("null")) {
        value = {};
        m_place += 4;
        return true; // a longer word has no comma behind this
    }
    // Neither true nor false begins with a character of a number, so readNumber() leaves m_place
    // where readTruth() needs it.
    return readNumber(value) || (m_isPostgres && readTruth(value));
}

bool LiteralRows::readTruth(CellView &value)
{
    const std::string_view rest(m_place, size_t(m_end - m_place));
    const bool isTrue = rest.starts_with("true");
    if (!isTrue && !rest.starts_with("false"))
        return false;
    value = {.kind = ValueKind::Bool, .integer = isTrue};
    m_place += isTrue ? 4 : 5;
    return true;
}

// '\x00ff'::bytea
void LiteralRows::skipCast()
{
    const std::string_view rest(m_place, size_t(m_end - m_place));
    if (!rest.starts_with("::"))
        return;
    m_place += 2;
    // Only a plain lower-case word is passed: in '1'::numeric(5,2) the bracket remains, and the
    // row becomes Other.
    while (m_place < m_end && ((*m_place >= 'a' && *m_place <= 'z') || *m_place == '_'))
        ++m_place;
}

bool LiteralRows::readText(size_t column)
{
    const char *start = ++m_place;
    std::string *unescaped = nullptr;
    for (;;) {
        const auto *quote
            = static_cast<const char *>(std::memchr(m_place, '\'', size_t(m_end - m_place)));
        if (!quote)
            return false;
        m_place = quote + 1;
        const bool isDoubled = m_place < m_end && *m_place == '\'';
        if (isDoubled || unescaped) {
            if (!unescaped) {
                // A deque that grows at its end leaves its strings in place, so views of earlier
                // columns stay valid.
                m_unescaped.resize(m_values.size());
                unescaped = &m_unescaped[column];
                unescaped->clear();
            }
            // For 'it''s' this appends it' with the first of the two quotes, then s at the closing
            // one.
            unescaped->append(start, isDoubled ? m_place : quote);
        }
        if (!isDoubled) {
            const std::string_view plain(start, size_t(quote - start));
            m_values[column] = {.kind = ValueKind::Text,
                                .bytes = unescaped ? std::string_view(*unescaped) : plain};
            return true;
        }
        start = ++m_place;
    }
}

bool LiteralRows::readNumber(CellView &value)
{
    // std::from_chars() reads a minus sign but no plus.
    take('+');
    const char *start = m_place;
    const auto isPart = [](char sign) {
        return (sign >= '0' && sign <= '9') || sign == '.' || sign == '-' || sign == '+'
            || sign == 'e' || sign == 'E';
    };
    while (m_place < m_end && isPart(*m_place))
        ++m_place;
    qint64 number = 0;
    const auto [rest, error] = std::from_chars(start, m_place, number);
    if (error == std::errc() && rest == m_place) {
        value = {.kind = ValueKind::Int, .integer = number};
        return true;
    }
    bool isNumber = false;
    const double real = QByteArrayView(start, m_place).toDouble(&isNumber);
    value = {.kind = ValueKind::Double, .real = real};
    return isNumber;
}
