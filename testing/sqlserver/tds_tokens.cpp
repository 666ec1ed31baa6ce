/*
 * Turns the answers of a TDS server into bytes, appending token after token to one buffer through
 * calls that can be chained. columns() writes the description of a result and keeps the declared
 * types; row() parses those types again to encode its values, so it needs columns() before it.
 * What typeBytes() announces for a type and what plainBytes() and appendValue() write for a value
 * must agree, since a client finds the end of a value only by the announced form. Along the way
 * the buffer's places of rows and of the last end token are kept, which nextRow() and close() use.
 */
#include "tds_tokens.h"

#include <QDate>
#include <QRegularExpression>
#include <QUuid>

#include <cmath>

using namespace Qt::StringLiterals;

// Holds a zero byte, so it must be appended with its length of 5: taken as a C string it would
// stop after three bytes.
static constexpr char collation[] = "\x09\x04\xD0\x00\x34"; // Latin letters, code page 1252

// Takes the lowest size bytes and drops the rest without a check; size may be 8 at most. A
// negative number cast to quint64 comes out in two's complement: -2 in two bytes is FE FF.
void appendNumber(QByteArray &bytes, quint64 number, int size)
{
    for (int i = 0; i < size; ++i)
        bytes.append(char(number >> 8 * i));
}

// Writes two bytes for each QChar, so a letter outside the basic plane takes four. QString::size()
// counts the same units, which is why it can serve as the letter count in front of such text.
QByteArray utf16(const QString &text)
{
    QByteArray bytes;
    for (const QChar letter : text)
        appendNumber(bytes, letter.unicode(), 2);
    return bytes;
}

namespace {
// "decimal(10, 2) NOT NULL" in its parts.
struct Declared
{
    // For "decimal(10, 2) NOT NULL" this gives the name decimal, size 10, scale 2 and not
    // nullable. For "varchar(max)" hasSize is true while size is 0, because "max" is no number, so
    // isMax has to be asked before size is used.
    explicit Declared(const QString &text)
    {
        static const QRegularExpression form(
            u"^\\s*(\\w+)\\s*(?:\\(\\s*(\\w+)\\s*(?:,\\s*(\\d+)\\s*)?\\))?"_s);
        const QRegularExpressionMatch match = form.match(text);
        name = match.captured(1).toLower();
        isMax = match.captured(2).toLower() == "max"_L1;
        size = match.captured(2).toInt();
        hasSize = match.hasCaptured(2);
        scale = match.captured(3).toInt();
        isNullable = !text.contains("NOT NULL"_L1, Qt::CaseInsensitive);
        // A size above 8000 does not fit an ordinary column and is treated like max.
        isMax |= size > 8000;
    }

    // For the time types the number in brackets is the count of fractional digits; "datetime2"
    // alone has 7.
    int digits() const { return hasSize ? size : 7; } // behind the seconds

    QString name;
    bool isMax = false;
    bool hasSize = false;
    int size = 0;
    int scale = 0;
    bool isNullable = true;
};
} // namespace

static bool isOneOf(const QString &name, std::initializer_list<const char *> names)
{
    return std::any_of(names.begin(), names.end(),
                       [&name](const char *one) { return name == QLatin1String(one); });
}

// The width in bytes, or 0 for a type that is no integer, so that callers can use it as a
// condition.
static int intSize(const QString &name)
{
    return name == "tinyint"_L1             ? 1
        : name == "smallint"_L1             ? 2
        : isOneOf(name, {"int", "integer"}) ? 4
        : name == "bigint"_L1               ? 8
                                            : 0;
}

static bool holdsWideText(const Declared &type)
{
    return isOneOf(type.name, {"nvarchar", "nchar", "ntext", "xml", "sysname"});
}

// The old long types carry a four-byte length and, unlike the others, the name of the table they
// come from. The collation belongs to text only: an image with one would shift all that follows.
static void appendLongText(QByteArray &meta, quint8 token, bool isText)
{
    meta.append(char(token));
    appendNumber(meta, 0x7FFFFFFF, 4);
    if (isText)
        meta.append(collation, 5);
    meta.append('\1'); // the table's name has one part
    appendNumber(meta, 1, 2);
    meta.append(utf16(u"t"_s));
}

// The size counts bytes, not letters. 0xFFFF in its place announces a max type, whose values then
// travel in parts, as appendValue() writes them.
static void appendSized(QByteArray &meta, quint8 token, int size, bool isMax, bool isText)
{
    meta.append(char(token));
    appendNumber(meta, isMax ? 0xFFFF : quint64(size), 2);
    if (isText)
        meta.append(collation, 5);
}

// Describes the type as the column tokens need it: a type byte, then whatever length, scale or
// collation that type has. Numbers, bits and datetimes use the forms that carry a length even
// where the column is NOT NULL, so appendValue() can put a length before each of them. Other
// functions read the first two bytes of the result, so their places matter.
static QByteArray typeBytes(const Declared &type)
{
    QByteArray meta;
    const QString &name = type.name;
    const int length = type.hasSize ? type.size : 1;
    if (const int size = intSize(name)) {
        meta.append('\x26').append(char(size));
    } else if (name == "bit"_L1) {
        meta.append('\x68').append('\1');
    } else if (isOneOf(name, {"real", "float"})) {
        // float(24) still takes 4 bytes, float(25) and a bare float take 8.
        const bool isSmall = name == "real"_L1 || (type.hasSize && type.size <= 24);
        meta.append('\x6D').append(isSmall ? '\4' : '\x08');
    } else if (isOneOf(name, {"money", "smallmoney"})) {
        meta.append('\x6E').append(name == "money"_L1 ? '\x08' : '\4');
    } else if (isOneOf(name, {"datetime", "smalldatetime"})) {
        meta.append('\x6F').append(name == "datetime"_L1 ? '\x08' : '\4');
    } else if (isOneOf(name, {"decimal", "numeric"})) {
        // The largest length, the precision and the scale follow the type byte. The length is 17
        // for every precision; the true one stands before each value. Without brackets it is
        // decimal(18, 0).
        meta.append(name == "decimal"_L1 ? '\x6A' : '\x6C')
            .append('\x11')
            .append(char(type.hasSize ? type.size : 18));
        meta.append(char(type.scale));
    } else if (name == "date"_L1) {
        meta.append('\x28');
    } else if (isOneOf(name, {"time", "datetime2", "datetimeoffset"})) {
        meta.append(name == "time"_L1 ? '\x29' : name == "datetime2"_L1 ? '\x2A' : '\x2B');
        meta.append(char(type.digits()));
    } else if (name == "uniqueidentifier"_L1) {
        meta.append('\x24').append('\x10');
    } else if (isOneOf(name, {"varchar", "char"})) {
        appendSized(meta, name == "char"_L1 ? 0xAF : 0xA7, length, type.isMax, true);
    } else if (isOneOf(name, {"varbinary", "binary"})) {
        appendSized(meta, name == "binary"_L1 ? 0xAD : 0xA5, length, type.isMax, false);
    } else if (isOneOf(name, {"timestamp", "rowversion"})) {
        // The same bytes as for binary(8); only the user type that columns() writes tells the two
        // apart.
        appendSized(meta, 0xAD, 8, false, false);
    } else if (name == "xml"_L1) {
        meta.append('\xF1').append('\0');
    } else if (name == "sql_variant"_L1) {
        meta.append('\x62');
        appendNumber(meta, 8009, 4);
    } else if (name == "text"_L1) {
        appendLongText(meta, 0x23, true);
    } else if (name == "ntext"_L1) {
        appendLongText(meta, 0x63, true);
    } else if (name == "image"_L1) {
        appendLongText(meta, 0x22, false);
    } else if (isOneOf(name, {"geometry", "geography", "hierarchyid"})) {
        meta.append('\xF0');
        appendNumber(meta, 0xFFFF, 2);
        // Each of the three names is led by its count of letters in one byte.
        for (const QString &part : {QString(), u"sys"_s, name})
            meta.append(char(part.size())).append(utf16(part));
        appendNumber(meta, 0, 2);
    } else {
        // Takes nvarchar, nchar and sysname, and also any name not listed above. Letters are
        // doubled into bytes: nvarchar(50) announces 100, sysname 256.
        const int letters = name == "sysname"_L1 ? 128 : type.hasSize ? type.size : 4000;
        const bool isFixed = name == "nchar"_L1;
        appendSized(meta, isFixed ? 0xEF : 0xE7, 2 * std::min(letters, 4000),
                    type.isMax || letters > 4000, true);
    }
    return meta;
}

// Writes a sign byte, 1 for positive and 0 for negative, then the number without its point in size
// - 1 bytes. "-12.5" with scale 2 and size 5 becomes 1250, so 00 E2 04 00 00. The text may hold
// only digits, a minus and a point, as an exponent would be read as digits.
static QByteArray decimalBytes(QString digits, int scale, int size)
{
    const bool isNegative = digits.startsWith(QLatin1Char('-'));
    digits.remove(QLatin1Char('-'));
    qsizetype point = digits.indexOf(QLatin1Char('.'));
    if (point < 0)
        point = digits.size();
    // Fills the fraction with zeros up to the scale and cuts what is beyond it, without rounding:
    // "12.345" with scale 2 gives 1234.
    digits
        = digits.left(point) + digits.mid(point + 1).leftJustified(scale, QLatin1Char('0'), true);
    // 64 bits end at 19 digits or so, while a decimal may have 38, which 128 bits can hold.
    unsigned __int128 magnitude = 0;
    for (const QChar digit : digits)
        magnitude = magnitude * 10 + unsigned(digit.digitValue());
    QByteArray bytes(1, isNegative ? '\0' : '\1');
    for (int i = 0; i < size - 1; ++i)
        bytes.append(char(magnitude >> 8 * i));
    return bytes;
}

namespace {
// "2024-03-05 14:07:09.1234567 +02:00" or a part of it.
struct Moment
{
    // Each part may be missing: no date means 1900-01-01, no time means midnight, no offset means
    // 0. Text that does not fit the form at all gives the same defaults and no error.
    explicit Moment(const QString &text)
    {
        static const QRegularExpression form(
            u"^(?:(\\d{4}-\\d\\d-\\d\\d)[ T]?)?"
            "(?:(\\d\\d):(\\d\\d)(?::(\\d\\d)(?:\\.(\\d+))?)?)?(?: ?([+-])(\\d\\d):(\\d\\d))?$"_s);
        const QRegularExpressionMatch match = form.match(text.trimmed());
        const QDate date = QDate::fromString(match.captured(1), Qt::ISODate);
        days = date.isValid() ? QDate(1, 1, 1).daysTo(date) : QDate(1, 1, 1).daysTo({1900, 1, 1});
        const auto number = [&match](int part) { return match.captured(part).toLongLong(); };
        // The fraction is filled or cut to seven digits, so that it counts ticks: ".5" becomes
        // 5000000, half a second.
        ticks = (number(2) * 3600 + number(3) * 60 + number(4)) * 10'000'000
            + match.captured(5).leftJustified(7, QLatin1Char('0'), true).toLongLong();
        offset = int(number(7) * 60 + number(8));
        if (match.captured(6) == "-"_L1)
            offset = -offset;
    }

    qint64 days = 0; // from the year 1
    qint64 ticks = 0; // of 100 ns from midnight
    int offset = 0; // in minutes
};
} // namespace

// Encodes one moment in the layout of its type. The two older types count days from 1900 and put
// them before the time; the newer ones count from the year 1 and put the time first, then the
// date, then the offset. The moment is taken by value because the shift to UTC changes it.
static QByteArray momentBytes(const Declared &type, Moment moment)
{
    QByteArray bytes;
    const qint64 daysOf1900 = QDate(1, 1, 1).daysTo({1900, 1, 1});
    if (type.name == "datetime"_L1) {
        appendNumber(bytes, quint64(moment.days - daysOf1900), 4);
        // The time counts in 1/300 of a second, rounded: 3 ms are 30000 ticks, which gives 0.9 and
        // so 1.
        appendNumber(bytes, quint64(std::llround(double(moment.ticks) * 300 / 1e7)), 4);
        return bytes;
    }
    if (type.name == "smalldatetime"_L1) {
        appendNumber(bytes, quint64(moment.days - daysOf1900), 2);
        // Whole minutes; seconds are dropped, so 14:07:59 becomes 847.
        appendNumber(bytes, quint64(moment.ticks / 600'000'000), 2);
        return bytes;
    }
    const bool hasOffset = type.name == "datetimeoffset"_L1;
    if (hasOffset) { // it travels in UTC
        constexpr qint64 day = 864'000'000'000;
        // 01:00 +02:00 gives -1 hour, which becomes 23:00 of the day before. The day has to be
        // corrected first, as it is judged by the ticks before they are wrapped. A day is added
        // before the remainder because % keeps a negative sign in C++.
        moment.ticks -= qint64(moment.offset) * 600'000'000;
        moment.days += moment.ticks < 0 ? -1 : moment.ticks >= day ? 1 : 0;
        moment.ticks = (moment.ticks + day) % day;
    }
    if (type.name != "date"_L1) {
        const int digits = type.digits();
        // Drops the digits that the type does not keep: with 3 digits, 1234567 ticks become 123.
        // The width follows from the digits too: 3 bytes up to two digits, 4 up to four, 5 beyond.
        const auto units = quint64(double(moment.ticks) / std::pow(10, 7 - digits));
        appendNumber(bytes, digits == 7 ? quint64(moment.ticks) : units,
                     digits < 3       ? 3
                         : digits < 5 ? 4
                                      : 5);
    }
    if (type.name != "time"_L1)
        appendNumber(bytes, quint64(moment.days), 3);
    if (hasOffset)
        appendNumber(bytes, quint64(moment.offset), 2);
    return bytes;
}

// Gives the bytes of a value that is not null, without any length before them; appendValue() and
// appendVariant() add that. The order of the branches matters: numbers and dates are converted by
// their type first, and only then is a byte array taken as it is.
static QByteArray plainBytes(const Declared &type, const QVariant &value)
{
    QByteArray bytes;
    const QString &name = type.name;
    const QString text = value.toString();
    if (const int size = intSize(name)) {
        appendNumber(bytes, quint64(value.toLongLong()), size);
    } else if (name == "bit"_L1) {
        bytes.append(value.toLongLong() ? '\1' : '\0');
    } else if (isOneOf(name, {"real", "float"})) {
        // Asks typeBytes() for the width, so that the value has the size that was announced. The
        // number is copied as it lies in memory, which relies on a host that puts the lowest byte
        // first.
        if (typeBytes(type)[1] == '\4') {
            const float number = text.toFloat();
            bytes.append(reinterpret_cast<const char *>(&number), sizeof number);
        } else {
            const double number = value.toDouble();
            bytes.append(reinterpret_cast<const char *>(&number), sizeof number);
        }
    } else if (isOneOf(name, {"money", "smallmoney"})) {
        // Money is a whole number of ten-thousandths: "1.5" is 15000. A size of 9 is the sign byte
        // and 8 bytes of amount; the sign then moves into the amount as two's complement.
        const QByteArray units = decimalBytes(text, 4, 9);
        quint64 amount = 0;
        memcpy(&amount, units.constData() + 1, sizeof amount);
        if (units[0] == 0)
            amount = 0 - amount;
        // The 8-byte form sends its upper half first, each half with its lowest byte first.
        // smallmoney has the lower half alone.
        if (name == "money"_L1)
            appendNumber(bytes, amount >> 32, 4);
        appendNumber(bytes, amount, 4);
    } else if (isOneOf(name, {"decimal", "numeric"})) {
        const int precision = type.hasSize ? type.size : 18;
        // These sizes include the sign byte, so decimal(10, 2) takes 9.
        const int size = precision < 10 ? 5 : precision < 20 ? 9 : precision < 29 ? 13 : 17;
        // A double turned into text may come with an exponent, which decimalBytes() cannot read,
        // so it is written out in full. This also rounds it to the scale, while a value given as
        // text is cut.
        const bool isNumber = value.typeId() == QMetaType::Double;
        bytes = decimalBytes(isNumber ? QString::number(value.toDouble(), 'f', type.scale) : text,
                             type.scale, size);
    } else if (name == "uniqueidentifier"_L1) {
        const QUuid id = QUuid::fromString(text);
        // The first three groups go lowest byte first, the other eight bytes as they are written:
        // 00112233-4455-6677-8899... starts with 33 22 11 00 55 44 77 66 88 99.
        appendNumber(bytes, id.data1, 4);
        appendNumber(bytes, id.data2, 2);
        appendNumber(bytes, id.data3, 2);
        bytes.append(reinterpret_cast<const char *>(id.data4), 8);
    } else if (name.contains("date"_L1) || name == "time"_L1) {
        bytes = momentBytes(type, Moment(text));
    } else if (value.typeId() == QMetaType::QByteArray) {
        bytes = value.toByteArray();
    } else if (isOneOf(name, {"varchar", "char", "text", "binary", "varbinary", "image"})) {
        bytes = text.toLatin1();
    } else {
        bytes = utf16(text);
    }
    // Types of fixed length are filled up to their declared size: "ab" in an nchar(5) grows from 4
    // to 10 bytes with three wide blanks. binary is filled with zeros. Longer values are not cut.
    const int fixed = name == "nchar"_L1                   ? 2 * type.size
        : isOneOf(name, {"char", "binary"}) && !type.isMax ? type.size
                                                           : 0;
    while (bytes.size() < fixed)
        bytes.append(holdsWideText(type) ? QByteArray(" \0", 2)
                                         : QByteArray(1, name == "char"_L1 ? ' ' : '\0'));
    return bytes;
}

// A variant carries its own type in each value. The text is split at its first blank, so the type
// itself must not contain one.
static void appendVariant(QByteArray &row, const QVariant &value)
{
    if (value.isNull()) {
        appendNumber(row, 0, 4);
        return;
    }
    const QString text = value.toString();
    const Declared type(text.section(QLatin1Char(' '), 0, 0));
    const QByteArray bytes = plainBytes(type, text.section(QLatin1Char(' '), 1));
    QByteArray properties;
    char token = '\x38'; // int
    if (holdsWideText(type) || type.name == "varchar"_L1) {
        token = holdsWideText(type) ? '\xE7' : '\xA7';
        properties = QByteArray(collation, 5);
        appendNumber(properties, 8000, 2);
    }
    // The length also covers the type byte and the count of properties, hence the 2. "int 5" gives
    // 6: the two bytes and four of number. "varchar hello" gives 14, with 7 bytes of properties
    // and 5 letters.
    appendNumber(row, quint64(2 + properties.size() + bytes.size()), 4);
    row.append(token).append(char(properties.size())).append(properties).append(bytes);
}

// Puts before a value the length that its type calls for: a pointer and four bytes for the old
// long types, parts for xml, the CLR types and max, otherwise one or two bytes.
static void appendValue(QByteArray &row, const Declared &type, const QVariant &value)
{
    if (type.name == "sql_variant"_L1)
        return appendVariant(row, value);
    const QByteArray bytes = value.isNull() ? QByteArray() : plainBytes(type, value);
    if (isOneOf(type.name, {"text", "ntext", "image"})) {
        // 0x10 is the length of the pointer, 16 bytes; the 8 bytes of the time follow it without a
        // length.
        row.append(value.isNull() ? '\0' : '\x10');
        if (value.isNull())
            return;
        row.append(24, '\x7'); // a pointer and a time that nobody uses
        appendNumber(row, quint64(bytes.size()), 4);
        row.append(bytes);
        return;
    }
    const quint8 token = quint8(typeBytes(type)[0]);
    const bool isInParts = token == 0xF1 || token == 0xF0 || type.isMax;
    if (isInParts) {
        if (value.isNull()) {
            row.append(8, '\xFF');
            return;
        }
        // First the whole length, then parts that each have their own, then a part of length 0 as
        // the end. 9000 bytes go as 4000, 4000, 1000 and 0; an empty value has the end alone.
        appendNumber(row, quint64(bytes.size()), 8);
        for (qsizetype start = 0; start < bytes.size(); start += 4000) {
            const QByteArray part = bytes.mid(start, 4000);
            appendNumber(row, quint64(part.size()), 4);
            row.append(part);
        }
        appendNumber(row, 0, 4);
        return;
    }
    // Among the types that get here, those from 0xA0 on are the character and binary ones, with
    // two bytes of length; the numbers and dates below have one.
    const int lengthSize = token >= 0xA0 ? 2 : 1;
    if (value.isNull())
        appendNumber(row, lengthSize == 2 ? 0xFFFF : 0, lengthSize);
    else
        appendNumber(row, quint64(bytes.size()), lengthSize);
    row.append(bytes);
}

// Starts a new result: the types of the one before are forgotten, while the places of its rows
// stay, as they refer to the whole buffer.
TdsTokens &TdsTokens::columns(const QStringList &columns)
{
    m_types.clear();
    m_bytes.append('\x81');
    appendNumber(m_bytes, quint64(columns.size()), 2);
    for (const QString &column : columns) {
        // NOT NULL is taken into the type before the name starts: "nvarchar(50) NOT NULL name"
        // gives the name "name". The name is all the rest, blanks and line breaks included.
        static const QRegularExpression parts(u"^(\\w+(?:\\s*\\([^)]*\\))?(?: NOT NULL)?) (.*)$"_s,
                                              QRegularExpression::DotMatchesEverythingOption);
        const QRegularExpressionMatch match = parts.match(column);
        m_types.append(match.captured(1));
        const Declared type(m_types.last());
        const bool isTimestamp = isOneOf(type.name, {"timestamp", "rowversion"});
        // The user type 80 marks a timestamp, which otherwise looks like a binary(8).
        appendNumber(m_bytes, isTimestamp ? 80 : 0, 4);
        appendNumber(m_bytes, type.isNullable, 2);
        m_bytes.append(typeBytes(type));
        const QString name = match.captured(2);
        // The count of letters has one byte, so a name may have up to 255.
        m_bytes.append(char(name.size())).append(utf16(name));
    }
    return *this;
}

// Needs as many values as columns() had columns, in the same order: the row itself has no count,
// so a client would take the following bytes for the missing values.
TdsTokens &TdsTokens::row(const QVariantList &values)
{
    const bool hasNulls = std::any_of(values.begin(), values.end(),
                                      [](const QVariant &one) { return one.isNull(); });
    // Noted before the token is written, so that the place is that of the token itself. The places
    // only grow, which the binary search in nextRow() depends on.
    m_rows.append(m_bytes.size());
    m_bytes.append(hasNulls ? '\xD2' : '\xD1');
    if (hasNulls) {
        // One bit for each column, lowest first: with ten columns there are two bytes, and a null
        // in the last sets the second to 2. A null has no other trace in the row, so the loop
        // below leaves it out.
        QByteArray bits((values.size() + 7) / 8, '\0');
        for (qsizetype i = 0; i < values.size(); ++i) {
            if (values[i].isNull())
                bits[i / 8] = char(bits[i / 8] | 1 << i % 8);
        }
        m_bytes.append(bits);
    }
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (!values[i].isNull())
            appendValue(m_bytes, Declared(m_types[i]), values[i]);
    }
    return *this;
}

// Writes the end token shared by statements, statements in procedures and procedures, and notes
// its place so that close() can change its status later.
void TdsTokens::end(quint8 token, int status, qint64 rows)
{
    m_lastDone = m_bytes.size();
    m_bytes.append(char(token));
    appendNumber(m_bytes, quint64(status), 2);
    appendNumber(m_bytes, 0xC1, 2); // a SELECT
    appendNumber(m_bytes, quint64(rows), 8);
}

// A row that begins exactly at from is found too. With rows at 40 and 60, from 41 leads to 60, and
// from 61 to the end of the buffer.
qsizetype TdsTokens::nextRow(qsizetype from) const
{
    const auto row = std::lower_bound(m_rows.begin(), m_rows.end(), from);
    return row == m_rows.end() ? m_bytes.size() : *row;
}

TdsTokens &TdsTokens::done(int status, qint64 rows)
{
    end(0xFD, status, rows);
    return *this;
}

TdsTokens &TdsTokens::doneInProcedure(int status, qint64 rows)
{
    end(0xFF, status, rows);
    return *this;
}

TdsTokens &TdsTokens::procedureEnd(int status)
{
    m_bytes.append('\x79');
    appendNumber(m_bytes, 0, 4);
    end(0xFE, status, 0);
    return *this;
}

TdsTokens &TdsTokens::close()
{
    // The status follows the token byte with its low byte first, and More lies in that byte, so
    // changing one byte is enough. The other flags stay, and a second call changes nothing.
    if (m_lastDone >= 0)
        m_bytes[m_lastDone + 1] = char(m_bytes[m_lastDone + 1] & ~More);
    else
        done();
    return *this;
}

// The body is built apart because its length in bytes goes before it. That length has two bytes,
// so text and names together must stay below 64 KiB. The text's own length and those of the names
// count letters.
void TdsTokens::message(quint8 token, int number, const QString &text, int severity, int line,
                        const QString &procedure)
{
    QByteArray body;
    appendNumber(body, quint64(number), 4);
    body.append('\1').append(char(severity));
    appendNumber(body, quint64(text.size()), 2);
    body.append(utf16(text));
    for (const QString &name : {u"STANDIN"_s, procedure})
        body.append(char(name.size())).append(utf16(name));
    appendNumber(body, quint64(line), 4);
    m_bytes.append(char(token));
    appendNumber(m_bytes, quint64(body.size()), 2);
    m_bytes.append(body);
}

TdsTokens &TdsTokens::error(int number, const QString &text, int severity, int line,
                            const QString &procedure)
{
    message(0xAA, number, text, severity, line, procedure);
    return *this;
}

// Severity 10 marks a message that is no error.
TdsTokens &TdsTokens::info(int number, const QString &text)
{
    message(0xAB, number, text, 10, 1, {});
    return *this;
}

// The lengths of the values are passed apart from the bytes because their unit depends on the
// kind: letters for text, bytes for binary values. The whole length is in bytes, and its 3 stands
// for the kind and the two lengths: "4096" for both values gives 3 + 8 + 8 = 19.
static void appendChange(QByteArray &bytes, int kind, const QByteArray &now, int nowLength,
                         const QByteArray &before, int beforeLength)
{
    bytes.append('\xE3');
    appendNumber(bytes, quint64(3 + now.size() + before.size()), 2);
    bytes.append(char(kind)).append(char(nowLength)).append(now);
    bytes.append(char(beforeLength)).append(before);
}

TdsTokens &TdsTokens::environment(int kind, const QByteArray &now, const QByteArray &before)
{
    appendChange(m_bytes, kind, now, int(now.size()), before, int(before.size()));
    return *this;
}

TdsTokens &TdsTokens::environment(int kind, const QString &now, const QString &before)
{
    appendChange(m_bytes, kind, utf16(now), int(now.size()), utf16(before), int(before.size()));
    return *this;
}

// Writes no end token, so the caller has to add one with done() or close().
TdsTokens &TdsTokens::loginAccepted()
{
    const QString name = u"Stand-in"_s;
    // Passed as bytes, so its length is announced as 5; the packet size below goes as text and is
    // counted in letters.
    environment(7, QByteArray(collation, 5), QByteArray());
    environment(4, u"4096"_s, u"4096"_s);
    m_bytes.append('\xAD');
    // The 10 are the five bytes before the name, its count of letters and the four bytes behind
    // it. With the 8 letters of the name this makes 26.
    appendNumber(m_bytes, quint64(10 + 2 * name.size()), 2);
    m_bytes.append("\x01\x74\x00\x00\x04", 5);
    m_bytes.append(char(name.size())).append(utf16(name)).append("\x10\x00\x03\xE8", 4);
    return *this;
}

// The bytes are not looked into: nextRow() does not find rows in them, nor close() an end.
TdsTokens &TdsTokens::raw(const QByteArray &bytes)
{
    m_bytes.append(bytes);
    return *this;
}
