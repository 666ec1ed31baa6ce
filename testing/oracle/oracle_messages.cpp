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
    byte(size | (value < 0 ? 0x80 : 0));
    return fixed(digits, size);
}

OracleWriter &OracleWriter::string(const QByteArray &bytes)
{
    constexpr qsizetype longestInOnePiece = 252;
    constexpr qsizetype longestChunk = 0xFFFF;
    if (bytes.size() <= longestInOnePiece)
        return byte(int(bytes.size())).raw(bytes);
    byte(254);
    for (qsizetype start = 0; start < bytes.size(); start += longestChunk) {
        const QByteArray chunk = bytes.mid(start, longestChunk);
        number(chunk.size()).raw(chunk);
    }
    return byte(0);
}

OracleWriter &OracleWriter::counted(const QByteArray &bytes)
{
    number(bytes.size());
    return bytes.isEmpty() ? *this : string(bytes);
}

OracleWriter &OracleWriter::pair(const QByteArray &key, const QByteArray &value, quint32 flags)
{
    return number(key.size()).string(key).counted(value).number(flags);
}

OracleWriter &OracleWriter::raw(const QByteArray &bytes)
{
    m_bytes.append(bytes);
    return *this;
}

int oracleTypeNumber(const QString &declared)
{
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
        {"ROWID", 11},
    };
    const QString type = declared.toUpper();
    if (type.startsWith("TIMESTAMP"_L1)) {
        if (type.contains("LOCAL"_L1))
            return 231;
        return type.contains("ZONE"_L1) ? 181 : 180;
    }
    for (const auto &[name, number] : types) {
        if (type.startsWith(QLatin1String(name)))
            return number;
    }
    return 1;
}

bool isNationalType(const QString &declared)
{
    return declared.startsWith("NCHAR"_L1, Qt::CaseInsensitive)
        || declared.startsWith("NVARCHAR2"_L1, Qt::CaseInsensitive);
}

QByteArray wideText(const QString &text)
{
    OracleWriter letters;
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
    int point = int(match.captured(2).size()) + match.captured(4).toInt();
    while (digits.startsWith('0')) {
        digits.remove(0, 1);
        --point;
    }
    while (digits.endsWith('0'))
        digits.chop(1);
    if (digits.isEmpty())
        return QByteArray(1, char(0x80));
    if (point % 2 != 0) {
        digits.prepend('0');
        ++point;
    }
    if (digits.size() % 2 != 0)
        digits.append('0');
    const int exponent = 0xC0 + point / 2;
    QByteArray value(1, char(isNegative ? ~exponent : exponent));
    constexpr qsizetype mostBytes = 21;
    for (qsizetype i = 0; i < digits.size() && value.size() < mostBytes; i += 2) {
        const int digit = (digits[i] - '0') * 10 + digits[i + 1] - '0';
        value.append(char(isNegative ? 101 - digit : digit + 1));
    }
    if (isNegative && value.size() < mostBytes)
        value.append(char(102));
    return value;
}

static QByteArray nanosecondsOf(const QString &fraction)
{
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
    QDateTime time(QDate(part(1), part(2), part(3)), QTime(part(4), part(5), part(6)), Qt::UTC);
    const int sign = match.captured(8) == "-"_L1 ? -1 : 1;
    if (type == 181)
        time = time.addSecs(-sign * (part(9) * 3600 + part(10) * 60));
    const int year = time.date().year();
    OracleWriter value;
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
    constexpr Bits sign = Bits(1) << (8 * sizeof bits - 1);
    bits = bits & sign ? ~bits : bits | sign;
    return OracleWriter().fixed(bits, sizeof bits).bytes();
}

QByteArray oracleValue(int type, const QVariant &value)
{
    if (value.isNull())
        return {};
    if (value.typeId() == QMetaType::QByteArray)
        return value.toByteArray();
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

OracleMessages &OracleMessages::describe(const QList<OracleColumn> &columns)
{
    m_writer.byte(16).string("described").number(4000).number(columns.size());
    if (!columns.isEmpty())
        m_writer.byte(0x33);
    for (qsizetype i = 0; i < columns.size(); ++i) {
        // Every second column has all that may be there.
        const bool isFull = i % 2 == 1;
        const auto optional = [isFull](const char *text) { return isFull ? text : ""; };
        const QByteArray name = columns[i].name.toUtf8();
        m_writer.byte(oracleTypeNumber(columns[i].type)).byte(0x80).byte(38).byte(0x81);
        m_writer.number(4000).number(0).number(0x1'0000'0010).counted(optional("object"));
        const bool isNational = isNationalType(columns[i].type);
        m_writer.number(1).number(isNational ? 2000 : 873).byte(isNational ? 2 : 1).number(1000);
        if (m_fieldVersion >= 8)
            m_writer.number(0x3FFE);
        m_writer.byte(1).byte(int(name.size())).counted(name);
        m_writer.counted(optional("SCHEMA")).counted(optional("TYPE")).number(i + 1).number(0);
        if (m_fieldVersion >= 17)
            m_writer.counted(optional("DOMAINS")).counted(optional("DOMAIN"));
        if (m_fieldVersion >= 20) {
            m_writer.number(isFull ? 1 : 0);
            if (isFull) {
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

OracleMessages &OracleMessages::rowHeader(const QByteArray &sentColumns)
{
    m_writer.byte(6).byte(2).number(1).number(300).number(50).number(0);
    m_writer.counted(sentColumns).counted({});
    return *this;
}

OracleMessages &OracleMessages::row(const QByteArrayList &values, const QByteArrayList &before,
                                    bool isFirst)
{
    QByteArray sent((values.size() + 7) / 8, '\0');
    int count = 0;
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (before.isEmpty() || before[i] != values[i]) {
            sent[i / 8] = char(sent[i / 8] | 1 << i % 8);
            ++count;
        }
    }
    const bool repeats = count < values.size();
    if (isFirst)
        rowHeader(repeats ? sent : QByteArray());
    else if (repeats)
        m_writer.byte(21).number(count).raw(sent);
    m_writer.byte(7);
    for (qsizetype i = 0; i < values.size(); ++i) {
        if (sent[i / 8] & 1 << i % 8)
            m_writer.string(values[i]);
    }
    return *this;
}

OracleMessages &OracleMessages::end(const End &end)
{
    const bool hasFailed = end.error != 0 && end.error != 1403;
    m_writer.byte(4).number(1).number(7).number(end.rows & 0x7FFFFFFF).number(end.error & 0xFFFF);
    m_writer.number(0).number(0).number(end.cursor).number(end.place);
    m_writer.raw(QByteArray(6, char(3)));
    m_writer.number(73000).number(4).byte(0).number(300).number(12); // a row's address
    m_writer.number(0).byte(1).byte(2).number(0).number(1).counted(hasFailed ? "details" : "");
    if (hasFailed) {
        m_writer.number(2).byte(254).number(2).number(1).number(2).number(300).byte(0);
        m_writer.number(1).byte(1).number(70000);
        m_writer.number(1).byte(1).number(4).string("more").byte(0).byte(0);
    } else {
        m_writer.number(0).number(0).number(0);
    }
    m_writer.number(end.error);
    if (m_fieldVersion >= 8)
        m_writer.number(end.rows);
    if (m_fieldVersion >= 14)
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
    m_writer.byte(15).number(number).number(text.size()).number(0);
    if (!text.isEmpty())
        m_writer.string(text);
    return *this;
}

OracleMessages &OracleMessages::serverNote(const QByteArray &text)
{
    m_writer.byte(23).byte(4).counted(text);
    return *this;
}
