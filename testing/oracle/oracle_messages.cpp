/*
 * Writes what an Oracle server sends, as bytes. OracleWriter appends the basic forms, such as
 * numbers with a size and strings with a length. oracleValue turns a value into the binary form of
 * its type, and oracleCell wraps that in the way a row carries it. OracleMessages puts whole
 * messages behind one another in one writer, and its methods return the object so that calls can
 * be chained. m_isOlder and m_fieldVersion choose between layouts; they have to fit the reader, as
 * the fields carry no marks of their own.
 */
#include "oracle_messages.h"

#include <QDateTime>
#include <QRegularExpression>
#include <QTimeZone>
#include <QtEndian>

#include <cstring>

using namespace Qt::StringLiterals;

OracleWriter &OracleWriter::byte(int value)
{
    m_bytes.append(char(value));
    return *this;
}

OracleWriter &OracleWriter::fixed(quint64 value, int size)
{
    // The highest byte goes first. A size of 0 writes nothing, which number relies on for zero.
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
        m_bytes.append(char(value >> shift));
    return *this;
}

OracleWriter &OracleWriter::number(qint64 value)
{
    const quint64 digits = value < 0 ? quint64(-value) : quint64(value);
    const int size = digits == 0 ? 0
        : digits <= 0xFF         ? 1
        : digits <= 0xFFFF       ? 2
        : digits <= 0xFFFFFFFF   ? 4
                                 : 8;
    // The size comes first, with its top bit set for a negative number, then the digits without a
    // sign: 300 is 02 01 2C, -127 is 81 7F and 0 is a single 00.
    byte(size | (value < 0 ? 0x80 : 0));
    return fixed(digits, size);
}

OracleWriter &OracleWriter::string(const QByteArray &bytes)
{
    constexpr qsizetype longestInOnePiece = 252;
    constexpr qsizetype longestChunk = 0x7FFF;
    if (bytes.size() <= longestInOnePiece)
        return byte(int(bytes.size())).raw(bytes);
    // Longer text goes in chunks, each with its own length, up to a chunk of length 0. 70000 bytes
    // make chunks of 32767, 32767 and 4466. The byte 254 cannot be taken for a length, as those
    // end at 252.
    byte(254);
    for (qsizetype start = 0; start < bytes.size(); start += longestChunk) {
        const QByteArray chunk = bytes.mid(start, longestChunk);
        number(chunk.size()).raw(chunk);
    }
    return byte(0);
}

OracleWriter &OracleWriter::counted(const QByteArray &bytes)
{
    // The length stands here twice, as a number and again in the string: abc is 01 03 03 61 62 63.
    // Empty bytes are only one 00.
    number(bytes.size());
    return bytes.isEmpty() ? *this : string(bytes);
}

OracleWriter &OracleWriter::pair(const QByteArray &key, const QByteArray &value, quint32 flags)
{
    // The key is not written by counted: an empty key still gets the 00 of its string, so it takes
    // two bytes.
    return number(key.size()).string(key).counted(value).number(flags);
}

OracleWriter &OracleWriter::raw(const QByteArray &bytes)
{
    m_bytes.append(bytes);
    return *this;
}

int oracleTypeNumber(const QString &declared)
{
    // The first name that the type starts with wins, so longer names have to stand before their
    // beginnings: INTERVAL YEAR before INTERVAL, INTERVAL before INT, and LONG RAW before LONG.
    static constexpr std::pair<const char *, int> types[] = {
        {"INTERVAL_YEAR", 182},
        {"INTERVAL YEAR", 182},
        {"INTERVAL", 183},
        {"NUMBER", 2},
        {"INT", 2},
        {"FLOAT", 2},
        {"DECIMAL", 2},
        {"NUMERIC", 2},
        {"SMALLINT", 2},
        {"DATE", 12},
        {"RAW", 23},
        {"LONG RAW", 24},
        {"LONG", 8},
        {"CHAR", 96},
        {"NCHAR", 96},
        {"BINARY_FLOAT", 100},
        {"BINARY_DOUBLE", 101},
        {"CLOB", 112},
        {"NCLOB", 112},
        {"BLOB", 113},
        {"BFILE", 114},
        {"ROWID", 11},
        {"UROWID", 208},
        {"XMLTYPE", 109},
        {"JSON", 119},
        {"VECTOR", 127},
        {"BOOLEAN", 252},
    };
    const QString type = declared.toUpper();
    if (type.startsWith("TIMESTAMP"_L1)) {
        // Asked first, as WITH LOCAL TIME ZONE holds the word ZONE too.
        if (type.contains("LOCAL"_L1))
            return 231;
        return type.contains("ZONE"_L1) ? 181 : 180;
    }
    for (const auto &[name, number] : types) {
        if (type.startsWith(QLatin1String(name)))
            return number;
    }
    // Whatever is not in the list counts as text of variable length, VARCHAR2 and NVARCHAR2 among
    // them.
    return 1;
}

int oracleColumnSize(const QString &declared)
{
    static const QRegularExpression length(u"\\(\\s*(\\d+)"_s);
    switch (oracleTypeNumber(declared)) {
    case 1:
    case 23:
    case 96: {
        const QRegularExpressionMatch match = length.match(declared);
        // The size is in bytes, and national text has two for each letter: NVARCHAR2(20) has 40.
        // Without a length 4000 is taken.
        return (match.hasMatch() ? match.captured(1).toInt() : 4000)
            * (isNationalType(declared) ? 2 : 1);
    }
    case 2:
        return 22;
    case 8:
    case 24:
    case 208:
        return 0;
    case 11:
        return 10;
    case 12:
        return 7;
    case 100:
        return 4;
    case 101:
        return 8;
    case 181:
        return 13;
    case 182:
        return 5;
    case 180:
    case 183:
    case 231:
        return 11;
    case 252:
        return 1;
    default:
        return 4000;
    }
}

bool isNationalType(const QString &declared)
{
    return declared.startsWith("NCHAR"_L1, Qt::CaseInsensitive)
        || declared.startsWith("NCLOB"_L1, Qt::CaseInsensitive)
        || declared.startsWith("NVARCHAR2"_L1, Qt::CaseInsensitive);
}

QByteArray wideText(const QString &text)
{
    OracleWriter letters;
    // UTF-16 with the high byte first; a letter beyond 0xFFFF comes as two halves and takes four
    // bytes.
    for (const QChar letter : text)
        letters.fixed(letter.unicode(), 2);
    return letters.bytes();
}

static QByteArray numberValue(const QString &text)
{
    static const QRegularExpression form(u"^([+-]?)(\\d*)\\.?(\\d*)(?:[eE]([+-]?\\d+))?$"_s);
    const QRegularExpressionMatch match = form.match(text.trimmed());
    if (!match.hasMatch())
        qFatal("No number: %s", qPrintable(text));
    const bool isNegative = match.captured(1) == "-"_L1;
    QByteArray digits = (match.captured(2) + match.captured(3)).toLatin1();
    // The point is counted from the first digit and may end up below 0. Each zero taken off the
    // front moves it, while zeros at the end do not: 100 leaves the digit 1 with the point at 3.
    int point = int(match.captured(2).size()) + match.captured(4).toInt();
    while (digits.startsWith('0')) {
        digits.remove(0, 1);
        --point;
    }
    while (digits.endsWith('0'))
        digits.chop(1);
    if (digits.isEmpty())
        return QByteArray(1, char(0x80));
    // Digits go in pairs, so the point must fall between two of them. 123.4 has its point at 3 and
    // becomes 01 23 40 with the point at 4, which gives C2 02 18 29. 0.05 comes to 05 with the
    // point at 0, which gives C0 06.
    if (point % 2 != 0) {
        digits.prepend('0');
        ++point;
    }
    if (digits.size() % 2 != 0)
        digits.append('0');
    const int exponent = 0xC0 + point / 2;
    QByteArray value(1, char(isNegative ? ~exponent : exponent));
    // With the exponent there are at most 20 pairs; further digits are cut off, not rounded.
    constexpr qsizetype mostBytes = 21;
    for (qsizetype i = 0; i < digits.size() && value.size() < mostBytes; i += 2) {
        const int digit = (digits[i] - '0') * 10 + digits[i + 1] - '0';
        value.append(char(isNegative ? 101 - digit : digit + 1));
    }
    // A negative number ends with 102, which keeps the order of the bytes that of the numbers; at
    // full length there is no room for it. -5 is 3E 60 66.
    if (isNegative && value.size() < mostBytes)
        value.append(char(102));
    return value;
}

static QByteArray nanosecondsOf(const QString &fraction)
{
    // Filled up on the right, as it is a fraction: 5 becomes 500000000. Digits beyond nine are cut
    // off.
    return OracleWriter()
        .fixed(fraction.leftJustified(9, QLatin1Char('0'), true).toUInt(), 4)
        .bytes();
}

static QByteArray timeValue(int type, const QString &text)
{
    static const QRegularExpression form(
        u"^(\\d+)-(\\d+)-(\\d+)(?:[ T](\\d+):(\\d+)(?::(\\d+)(?:\\.(\\d+))?)?)?"
        "(?:\\s*([+-])(\\d+):(\\d+))?$"_s);
    const QRegularExpressionMatch match = form.match(text.trimmed());
    if (!match.hasMatch())
        qFatal("No time: %s", qPrintable(text));
    const auto part = [&match](int number) { return match.captured(number).toInt(); };
    // Parts that are not given count as 0, so a date alone means midnight.
    QDateTime time(QDate(part(1), part(2), part(3)), QTime(part(4), part(5), part(6)), Qt::UTC);
    const int sign = match.captured(8) == "-"_L1 ? -1 : 1;
    // Here the time is sent in UTC, with the zone behind it: 12:00 at +02:00 goes out as 10:00
    // with the zone bytes 22 and 60. Moving the time may change the date, so this comes before any
    // part is written.
    if (type == 181)
        time = time.addSecs(-sign * (part(9) * 3600 + part(10) * 60));
    const int year = time.date().year();
    OracleWriter value;
    // The year is split in two bytes with 100 added to each: 2024 is 120 and 124. Hours, minutes
    // and seconds have 1 added.
    value.byte(year / 100 + 100).byte(year % 100 + 100);
    value.byte(time.date().month()).byte(time.date().day());
    value.byte(time.time().hour() + 1)
        .byte(time.time().minute() + 1)
        .byte(time.time().second() + 1);
    if (type == 181) {
        value.raw(nanosecondsOf(match.captured(7)));
        value.byte(20 + sign * part(9)).byte(60 + sign * part(10));
    } else if (type != 12 && part(7) != 0) { // without a fraction the server sends none
        value.raw(nanosecondsOf(match.captured(7)));
    }
    return value.bytes();
}

static QByteArray intervalValue(int type, const QString &text)
{
    static const QRegularExpression years(u"^([+-]?)(\\d+)-(\\d+)$"_s);
    static const QRegularExpression days(u"^([+-]?)(\\d+) (\\d+):(\\d+):(\\d+)(?:\\.(\\d+))?$"_s);
    const QRegularExpressionMatch match = (type == 182 ? years : days).match(text.trimmed());
    if (!match.hasMatch())
        qFatal("No interval: %s", qPrintable(text));
    const int sign = match.captured(1) == "-"_L1 ? -1 : 1;
    const auto part = [&](int number) { return sign * match.captured(number).toInt(); };
    // Each part is stored as a distance from a middle, so that negative ones need no sign: 1-6 is
    // 80000001 and 66, and -1-6 is 7FFFFFFF and 54. The sign in front counts for each part.
    constexpr qint64 middle = 0x80000000;
    OracleWriter value;
    value.fixed(quint64(middle + part(2)), 4).byte(60 + part(3));
    if (type == 182)
        return value.bytes();
    const int nanoseconds
        = match.captured(6).leftJustified(9, QLatin1Char('0'), true).toInt() * sign;
    value.byte(60 + part(4)).byte(60 + part(5)).fixed(quint64(middle + nanoseconds), 4);
    return value.bytes();
}

template <class Bits, class Real> static QByteArray realValue(Real real)
{
    Bits bits = 0;
    std::memcpy(&bits, &real, sizeof bits);
    // Turned so that the bytes sort like the numbers: 1.0 as a float goes from 3F800000 to
    // BF800000, and -1.0 from BF800000 to 407FFFFF. Bits has to be as wide as Real.
    constexpr Bits sign = Bits(1) << (8 * sizeof bits - 1);
    bits = bits & sign ? ~bits : bits | sign;
    return OracleWriter().fixed(bits, sizeof bits).bytes();
}

QByteArray oracleValue(int type, const QVariant &value)
{
    if (value.isNull())
        return {};
    // Bytes are taken as already in the form of the type, whatever that is.
    if (value.typeId() == QMetaType::QByteArray)
        return value.toByteArray();
    // The shortest text that gives the same double again, so 0.1 is sent as 0.1 and not with the
    // digits of its binary form.
    const QString text = value.typeId() == QMetaType::Double
        ? QString::number(value.toDouble(), 'g', QLocale::FloatingPointShortest)
        : value.toString();
    if (text.isEmpty())
        return {};
    switch (type) {
    case 2:
        return numberValue(text);
    case 12:
    case 180:
    case 181:
    case 231:
        return timeValue(type, text);
    case 100:
        return realValue<quint32>(text.toFloat());
    case 101:
        return realValue<quint64>(text.toDouble());
    case 182:
    case 183:
        return intervalValue(type, text);
    default:
        return text.toUtf8();
    }
}

bool isOracleLob(int type)
{
    return type == 112 || type == 113 || type == 119 || type == 127;
}

static constexpr qsizetype locatorHead = 40;

static QByteArray locatorOf(const QByteArray &value, bool isText)
{
    // The value itself travels behind a head of fixed length, so oracleLobValue can cut it out of
    // the locator again and nothing has to be stored for it. A locator must therefore be at least
    // as long as the head.
    QByteArray locator(locatorHead, '\0');
    locator[6] = char(isText ? 0x80 : 0); // the text is not in UTF-8
    return locator + value;
}

QByteArray oracleLobValue(const QByteArray &locator)
{
    return locator.sliced(locatorHead);
}

// The parts of a row's address.
static void writeAddress(OracleWriter &out)
{
    out.number(73000).number(4).byte(0).number(300).number(12);
}

static void writeObject(OracleWriter &out, const QByteArray &text)
{
    const QByteArray data = text.isEmpty() ? QByteArray()
                                           : QByteArray::fromHex("8401FE00000000"
                                                                 "01"
                                                                 "00000004")
            + text; // XML as a text
    out.counted(QByteArray(36, 't')).counted(text.isEmpty() ? "" : "object").counted({});
    out.number(1).number(data.size()).number(1);
    if (!data.isEmpty())
        out.string(data);
}

QByteArray oracleCell(const OracleColumn &column, const QVariant &value, const OracleCellForm &form)
{
    const int own = oracleTypeNumber(column.type);
    // The type asked for counts unless it is 0, with two exceptions below.
    int type = form.type == 0 ? own : form.type;
    if (own == 11 || own == 208) // row ids keep their form, whatever the client asks for
        type = own;
    else if (isOracleLob(own) && !isOracleLob(type)) // whole, and so without a limit
        type = own == 112 || own == 119 ? 8 : 24;
    // A CLOB sent by locator is wide, but the same column sent whole as type 8 is in UTF-8, unless
    // it is national.
    const bool isWide = isNationalType(column.type) || type == 112;
    const QByteArray bytes = isWide ? wideText(value.toString()) : oracleValue(own, value);
    const bool isNull = bytes.isEmpty();
    OracleWriter cell;
    switch (type) {
    case 8:
    case 24:
        // Two numbers follow the value here. For a null they are -1 and 1405, Oracle's error for a
        // fetched null.
        cell.string(bytes).number(isNull ? -1 : 0).number(isNull ? 1405 : 0);
        return cell.bytes();
    case 208:
        cell.byte(isNull ? 0 : 1);
        // The bytes 1 and 13 are what number writes for a length of 13; string then adds its own.
        if (!isNull)
            cell.byte(13).string(QByteArray::fromHex("0100011D2800040000012C000C"));
        return cell.bytes();
    default:
        break;
    }
    // A column that is described with size 0 has no bytes in the row at all, not even a length for
    // a null.
    if (oracleColumnSize(column.type) == 0)
        return {};
    switch (type) {
    case 11:
        cell.byte(isNull ? 0 : 13);
        if (!isNull)
            writeAddress(cell);
        break;
    case 109:
        writeObject(cell, bytes);
        break;
    case 112:
    case 113:
    case 114:
    case 119:
    case 127: {
        if (isNull) {
            cell.number(0);
            break;
        }
        const QByteArray locator = locatorOf(bytes, type == 112);
        // The size of a text is in letters, of other values in bytes: abc has 6 bytes, a size of 3
        // and a locator of 46 bytes. The types 119 and 127 bring their data along as well, before
        // the locator.
        cell.number(locator.size());
        if (form.hasSize && type != 114)
            cell.number(type == 112 ? bytes.size() / 2 : bytes.size()).number(8060);
        if (form.hasSize && (type == 119 || type == 127))
            cell.string(bytes);
        cell.string(locator);
        break;
    }
    default:
        cell.string(bytes);
    }
    return cell.bytes();
}

OracleMessages &OracleMessages::describe(const QList<OracleColumn> &columns)
{
    m_writer.byte(16).string("described");
    return this->columns(columns);
}

OracleMessages &OracleMessages::columns(const QList<OracleColumn> &columns)
{
    m_writer.number(4000).number(columns.size());
    if (!columns.isEmpty())
        m_writer.byte(0x33);
    for (qsizetype i = 0; i < columns.size(); ++i) {
        // Every second column has all that may be there.
        const bool isFull = i % 2 == 1;
        const auto optional = [isFull](const char *text) { return isFull ? text : ""; };
        const QByteArray name = columns[i].name.toUtf8();
        const int type = oracleTypeNumber(columns[i].type);
        const bool isXml = type == 109;
        m_writer.byte(type).byte(0x80).byte(38);
        // Both branches write -127: the older form as a number with a size, 81 7F, the other as
        // one signed byte, 81.
        if (m_isOlder && QList<int>{2, 180, 181, 183, 231}.contains(type))
            m_writer.number(-127);
        else
            m_writer.byte(0x81);
        m_writer.number(oracleColumnSize(columns[i].type)).number(0).number(0x1000'0010);
        m_writer.counted(isXml ? "the number of it" : optional("object"));
        const bool isNational = isNationalType(columns[i].type);
        const bool isText = QList<int>{1, 8, 96, 112}.contains(type);
        m_writer.number(1).number(isNational ? 2000 : isText ? 873 : 0);
        m_writer.byte(isNational ? 2 : isText ? 1 : 0).number(1000);
        // Fields of later versions are written only from their version on. A reader of an earlier
        // one would take them for the beginning of what follows.
        if (m_fieldVersion >= 8)
            m_writer.number(0x3FFE);
        m_writer.byte(1).byte(int(name.size())).counted(name);
        m_writer.counted(isXml ? "SYS" : optional("SCHEMA"));
        m_writer.counted(isXml ? "XMLTYPE" : optional("TYPE")).number(i + 1).number(0);
        if (m_fieldVersion >= 17)
            m_writer.counted(optional("DOMAINS")).counted(optional("DOMAIN"));
        if (m_fieldVersion >= 20) {
            m_writer.number(isFull ? 1 : 0);
            if (isFull) {
                // Two entries, the second with an empty value, so that a reader meets both cases.
                m_writer.byte(1).number(2).byte(1);
                m_writer.number(4).string("unit").counted("metre").number(0);
                m_writer.number(6).string("hidden").counted("").number(0);
                m_writer.number(0);
            }
        }
        if (m_fieldVersion >= 24)
            m_writer.number(300).byte(2).byte(1);
    }
    m_writer.counted("\x78\x7A\x0C\x1F\x18\x3C\x3C");
    m_writer.number(1).number(0).number(70000).number(2).counted({});
    return *this;
}

OracleMessages &OracleMessages::returned(const QByteArrayList &cells)
{
    constexpr int out = 16;
    constexpr int in = 32;
    m_writer.byte(11)
        .byte(1)
        .number(cells.size())
        .number(0)
        .number(1)
        .number(0)
        .number(0)
        .number(0);
    // A cell that is null, not just empty, marks a bind that only goes in. Each bind has its
    // direction here, but only those that come out have a value below: a null and a cell X give 32
    // and 16, then X.
    for (const QByteArray &cell : cells)
        m_writer.byte(cell.isNull() ? in : out);
    m_writer.byte(7);
    for (const QByteArray &cell : cells) {
        if (!cell.isNull())
            m_writer.raw(cell).number(0); // it was not too long
    }
    return *this;
}

OracleMessages &OracleMessages::rowHeader(const QByteArray &sentColumns)
{
    m_writer.byte(6).byte(2).number(1).number(300).number(50).number(0);
    m_writer.counted(sentColumns).counted({});
    return *this;
}

OracleMessages &OracleMessages::row(const QByteArrayList &values, const QByteArrayList &before,
                                    bool isFirst)
{
    // One bit for each column, the lowest first: with columns 0 and 2 of three changed the byte is
    // 5. Columns that are the same as before are left out, so before has to be the row the reader
    // got last, with as many cells, or empty to send all.
    QByteArray sent((values.size() + 7) / 8, '\0');
    int count = 0;
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (before.isEmpty() || before[i] != values[i]) {
            sent[i / 8] = char(sent[i / 8] | 1 << i % 8);
            ++count;
        }
    }
    const bool repeats = count < values.size();
    // The first row has its bits in the header, where empty bits mean that all columns are sent.
    // Later rows get a message 21 of their own, and only when something repeats.
    if (isFirst)
        rowHeader(repeats ? sent : QByteArray());
    else if (repeats)
        m_writer.byte(21).number(count).raw(sent);
    m_writer.byte(7);
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (sent[i / 8] & 1 << i % 8)
            m_writer.raw(values[i]);
    }
    return *this;
}

OracleMessages &OracleMessages::end(const End &end)
{
    constexpr int isOver = 1;
    constexpr int isInTransaction = 2;
    // 1403 says that there are no more rows. It is sent as an error with its message, but without
    // the details of a failure.
    const bool hasFailed = end.error != 0 && end.error != 1403;
    m_writer.byte(4).number(isOver | (end.isInTransaction ? isInTransaction : 0)).number(7);
    // Short forms of both numbers; the whole ones follow further down. An error of 70000 would be
    // 4464 here.
    m_writer.number(end.rows & 0x7FFFFFFF).number(end.error & 0xFFFF);
    m_writer.number(0).number(0).number(end.cursor);
    m_writer.number(m_isOlder ? std::max(end.place, 0) : end.place);
    const int flags = m_isOlder ? 0 : 3; // which older drivers take for the size of a number
    m_writer.byte(3).byte(3).byte(flags).byte(flags).byte(3).byte(3);
    writeAddress(m_writer);
    m_writer.number(0).byte(1).byte(2).number(0).number(1).counted(hasFailed ? "details" : "");
    m_writer.number(0).number(0).number(0); // errors of a batch
    m_writer.number(end.error).number(end.rows);
    if (m_fieldVersion >= 14 && !m_isOlder)
        m_writer.number(3).number(0xFFFFFFFF);
    if (end.error != 0)
        m_writer.string(end.message.toUtf8() + '\n');
    return *this;
}

OracleMessages &OracleMessages::status()
{
    m_writer.byte(9).number(1).number(7);
    return *this;
}

OracleMessages &OracleMessages::warning(int number, const QByteArray &text)
{
    // The length is sent even for an empty text, with no string behind it then. Older readers take
    // the text right after the numbers, others expect a string with a length of its own.
    m_writer.byte(15).number(number).number(text.size()).number(0);
    if (m_isOlder)
        m_writer.raw(text);
    else if (!text.isEmpty())
        m_writer.string(text);
    return *this;
}

OracleMessages &OracleMessages::serverNotes()
{
    const auto note = [this](int kind) -> OracleWriter & { return m_writer.byte(23).byte(kind); };
    const auto settings = [this] {
        // Two entries, one with a value and one without, to match the 2 that is written before
        // each call.
        for (const char *value : {"AL32UTF8", ""})
            m_writer.counted("AUTH_NLS").counted(value).number(300);
    };
    note(1);
    note(2).number(4).string("4711");
    note(3);
    note(4).number(0).byte(0).number(2).byte(1);
    settings();
    m_writer.number(0).number(70000).number(300);
    note(5).number(0).byte(0).number(2).byte(1);
    settings();
    m_writer.number(1);
    if (m_isOlder) // the two next without a length of their own
        note(7).number(3).raw("abc");
    else
        note(7).counted(QByteArray(60, 't'));
    note(8).number(0).byte(0).number(70000).number(0).byte(1);
    // 300 bytes are more than string puts in one piece, so the newer form also tries a reader on
    // chunks.
    m_writer.number(300);
    if (m_isOlder)
        m_writer.raw(QByteArray(300, 'r'));
    else
        m_writer.string(QByteArray(300, 'r'));
    note(9).number(0).byte(0);
    // The large number needs all eight bytes, the longest form that number writes.
    if (m_fieldVersion >= 16 && !m_isOlder)
        note(10).number(0).byte(0).number(1).number(1LL << 40).number(7);
    return *this;
}
