/*
 * Appends cell values to a buffer as JSON or as SQL literals, mostly without a string of their
 * own. For JSON the kind of the cell decides whether its text stands bare, in quotes or as null.
 * For SQL appendPlainLiteral() writes the common cases and returns false for the rest, at times
 * after it has begun to write. A caller therefore has to note the length of the buffer and cut it
 * back before it writes such a value another way.
 */
#include "grid/written_values.h"

#include "engines/cell_text.h"

#include <charconv>
#include <cmath>

void appendJsonText(std::string &buffer, std::string_view text)
{
    static constexpr char digits[] = "0123456789abcdef";
    buffer += '"';
    for (const char letter : text) {
        if (letter == '"' || letter == '\\') {
            buffer += '\\';
            buffer += letter;
        } else if (letter == '\n') {
            buffer += "\\n";
        } else if (quint8(letter) < 0x20) {
            buffer += "\\u00";
            buffer += digits[quint8(letter) >> 4];
            buffer += digits[quint8(letter) & 15];
        } else {
            buffer += letter;
        }
    }
    buffer += '"';
}

// Digits as they are: a double would round them. "NaN" and "Infinity" of a decimal are no numbers,
// and leading zeros none that JSON knows.
static bool isJsonNumber(std::string_view text)
{
    if (text.starts_with('-'))
        text.remove_prefix(1);
    const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
    // Judges a decimal's text by its ends and a leading zero: "-0.5" and "1e5" pass, while "007",
    // ".5" and "5." do not.
    return !text.empty() && isDigit(text.front()) && isDigit(text.back())
        && !(text.size() > 1 && text[0] == '0' && isDigit(text[1]));
}

void appendJsonValue(std::string &buffer, const CellView &cell, std::string &space)
{
    const std::string_view text = cellText(cell, space);
    switch (cell.kind) {
    case ValueKind::Null:
        buffer += "null";
        return;
    case ValueKind::Bool:
    case ValueKind::Int:
        buffer += text;
        return;
    case ValueKind::Double:
        // JSON has no word for infinity or NaN.
        buffer += std::isfinite(cell.real) ? text : "null";
        return;
    case ValueKind::Decimal:
        // "12.50" goes in as it is, and "-Infinity" as null. What is left, such as "007", becomes
        // a string and so keeps its digits.
        if (isJsonNumber(text))
            buffer += text;
        else if (text == "NaN" || text.find("Inf") != std::string_view::npos)
            buffer += "null";
        else
            appendJsonText(buffer, text);
        return;
    default:
        appendJsonText(buffer, text);
    }
}

static void appendHex(std::string &buffer, std::string_view bytes)
{
    static constexpr char digits[] = "0123456789abcdef";
    for (const char byte : bytes) {
        buffer += digits[quint8(byte) >> 4];
        buffer += digits[quint8(byte) & 15];
    }
}

// Numbers as sqlValueLiteral() writes them, where their own digits will do.
static bool appendPlainDouble(std::string &buffer, const Dialect &dialect, double value)
{
    const double size = std::fabs(value);
    // Negated as a whole, so that NaN, which fails both comparisons, is refused too. Zero and the
    // infinities are out of range as well.
    if (!(size >= 1e-4 && size < 1e15))
        return false;
    char digits[40];
    const char *const end
        = std::to_chars(digits, std::end(digits), value, std::chars_format::fixed).ptr;
    const char *const point = std::find(static_cast<const char *>(digits), end, '.');
    // Sign and point count among the 15 characters. For SQLite at most four digits may follow the
    // point: 0.1234 passes, 0.12345 does not.
    if (end - digits > 15 || (isSqliteType(dialect) && end - point > 5))
        return false;
    buffer.append(digits, size_t(end - digits));
    // Without a fraction, 3 would be read as an integer literal.
    if (point == end)
        buffer += ".0";
    return true;
}

static bool appendPlainDecimal(std::string &buffer, std::string_view text)
{
    const std::string_view digits = text.substr(text.starts_with('-') ? 1 : 0);
    // The second test refuses what isJsonNumber() lets pass: an exponent as in "1e5", and the
    // second sign of "--5".
    const bool isPlain
        = isJsonNumber(digits) && std::all_of(digits.begin(), digits.end(), [](char letter) {
              return (letter >= '0' && letter <= '9') || letter == '.';
          });
    if (isPlain)
        buffer += text;
    return isPlain;
}

// The first sign that a literal cannot hold as it is.
static size_t findMark(std::string_view text, bool hasEscapes)
{
    if (!hasEscapes)
        return text.find('\'');
    const auto mark = std::find_if(text.begin(), text.end(), [](char letter) {
        return letter == '\'' || letter == '\\' || letter == '\r';
    });
    return mark == text.end() ? text.npos : size_t(mark - text.begin());
}

bool appendPlainLiteral(std::string &buffer, const Dialect &dialect, const CellView &cell,
                        std::string &space)
{
    if (isSqlServerType(dialect) || isOracleType(dialect))
        return false;
    switch (cell.kind) {
    case ValueKind::Null:
        buffer += "NULL";
        return true;
    case ValueKind::Int:
        buffer += cellText(cell, space);
        return true;
    case ValueKind::Bytes:
        buffer += isPostgresFamilyType(dialect) ? "'\\x" : "X'";
        appendHex(buffer, cell.bytes);
        buffer += isPostgresFamilyType(dialect) ? "'::bytea" : "'";
        // Where backslashes escape, Postgres would take the \x within the quotes for an escape.
        // The literal is already in the buffer by then.
        return !dialect.backslashEscapes || !isPostgresFamilyType(dialect);
    case ValueKind::Double:
        return appendPlainDouble(buffer, dialect, cell.real);
    case ValueKind::Decimal:
        return appendPlainDecimal(buffer, cell.bytes);
    case ValueKind::Text:
    case ValueKind::Date:
    case ValueKind::Time:
    case ValueKind::DateTime:
        break;
    default:
        return false;
    }
    std::string_view text = cell.bytes;
    // Checked before anything is written: a zero byte or broken UTF-8 cannot stand in a quoted
    // text.
    if (text.find('\0') != text.npos
        || !QUtf8StringView(text.data(), qsizetype(text.size())).isValidUtf8())
        return false;
    // The client of SQLite drops a return in front of a line feed.
    if (isSqliteType(dialect) && text.find('\r') != text.npos) {
        buffer += "CAST(X'";
        appendHex(buffer, text);
        buffer += "' AS TEXT)";
        return true;
    }
    buffer += '\'';
    // Each round copies the text up to the next mark and writes the mark twice, so it's becomes
    // 'it''s'. With backslash escapes, a\b becomes a\\b in the same way. A return cannot be
    // doubled, so it ends the attempt with the part before it written.
    for (;;) {
        const size_t mark = findMark(text, dialect.backslashEscapes);
        buffer += text.substr(0, mark);
        if (mark == text.npos)
            break;
        if (text[mark] == '\r')
            return false;
        buffer.append(2, text[mark]);
        text.remove_prefix(mark + 1);
    }
    buffer += '\'';
    return true;
}
