/*
 * Turns values into SQL literals for the engine at hand. sqlValueLiteral() chooses by the kind of
 * value: dates and times are taken apart into a Moment and written in a form that fits engine and
 * column type, and texts are first tried as what the column holds. Texts that need no such form
 * end in utf8Literal() and mostly in quoted(). An empty result means that there is no literal for
 * the value, unlike '' for an empty text, so callers have to tell the two apart. The functions
 * share no state.
 */
#include "sql/literals.h"

#include "sql/names.h"
#include "sql/typed_values.h"

#include <QLocale>
#include <QRegularExpression>
#include <QStringBuilder>
#include <QStringDecoder>

#include <cmath>

using namespace Qt::StringLiterals;

static QString quoted(const Dialect &dialect, QStringView text)
{
    QString literal;
    literal.reserve(text.size() + 2);
    literal += u'\'';
    for (const QChar letter : text) {
        if (letter == u'\r' && dialect.backslashEscapes) {
            literal += u"\\r"; // clients that read a script drop it in front of a line feed
            continue;
        }
        // Doubles the sign: it's becomes 'it''s'. A backslash is doubled only where the dialect
        // gives it a meaning; elsewhere that would put a second one into the value.
        if (letter == u'\'' || (letter == u'\\' && dialect.backslashEscapes))
            literal += letter;
        literal += letter;
    }
    literal += u'\'';
    return literal;
}

static QString hexDigits(QByteArrayView bytes)
{
    return QString::fromLatin1(QByteArray::fromRawData(bytes.data(), bytes.size()).toHex());
}

// None of them ends within a letter.
static QList<QStringView> piecesOf(QStringView text, qsizetype longest)
{
    QList<QStringView> pieces;
    while (!text.isEmpty()) {
        qsizetype length = qMin(longest, text.size());
        // A cut between the halves of a surrogate pair moves the first half to the next piece.
        // `longest` must therefore be at least 2, or a pair would give a piece of length 0 and the
        // loop would not end.
        if (length < text.size() && text[length - 1].isHighSurrogate())
            --length;
        pieces += text.first(length);
        text = text.sliced(length);
    }
    return pieces;
}

// Oracle takes at most 4,000 bytes in one literal, and a character has up to four of them.
static QString oracleLongText(const Dialect &dialect, QStringView text)
{
    QStringList literals;
    // Each piece becomes a CLOB of its own, because || between plain literals gives a VARCHAR2,
    // which is bound to its length limit. A text of 2,500 characters makes three pieces.
    for (const QStringView piece : piecesOf(text, 1000))
        literals += u"TO_CLOB(" % quoted(dialect, piece) % u')';
    return literals.join(u" || ");
}

static bool isAscii(const QString &text)
{
    return std::all_of(text.cbegin(), text.cend(),
                       [](QChar letter) { return letter.unicode() < 0x80; });
}

// SQL Server drops a backslash and the line break behind it from a text, so the two never stand
// side by side. Without the cast the joined text would end after 8,000 bytes.
static QString sqlServerText(const Dialect &dialect, const QString &text)
{
    const bool ascii = isAscii(text);
    // Without the N the server converts the literal to a code page and loses the letters that this
    // lacks.
    const QString prefix = ascii ? QString() : u"N"_s;
    QStringList pieces;
    qsizetype start = 0;
    for (qsizetype i = 1; i < text.size(); ++i) {
        // The cut falls between the two: the backslash ends one piece, and the line break begins
        // the next.
        const bool continuesLine = text[i - 1] == u'\\' && (text[i] == u'\n' || text[i] == u'\r');
        if (!continuesLine)
            continue;
        pieces += prefix % quoted(dialect, QStringView(text).sliced(start, i - start));
        start = i;
    }
    pieces += prefix % quoted(dialect, QStringView(text).sliced(start));
    if (pieces.size() == 1)
        return pieces.first();
    const QString type = ascii ? u"varchar(max)"_s : u"nvarchar(max)"_s;
    // Casting the first piece is enough: + works from the left, and each sum takes over the max
    // type.
    pieces.first() = u"CAST(" % pieces.first() % u" AS " % type % u')';
    return u'(' % pieces.join(u" + ") % u')';
}

// fromUtf8() takes a byte-order mark for none of the text.
static QString wholeText(const QByteArray &utf8)
{
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom);
    return decoder(utf8);
}

// A text of UCS-2 can hold half a character pair, which is no UTF-8 although it is written like it.
// Two bytes for each character; empty for anything else.
static QByteArray ucs2Bytes(const QByteArray &text)
{
    QByteArray bytes;
    for (qsizetype at = 0; at < text.size();) {
        const auto byte = [&](qsizetype offset) { return uint(uchar(text[at + offset])); };
        // The lead byte tells the length: 110xxxxx means two bytes, 1110xxxx three. Letters of
        // four bytes lie beyond UCS-2 and give 0 like stray bytes, which ends in an empty result.
        const int length = byte(0) < 0x80 ? 1 : byte(0) >> 5 == 6 ? 2 : byte(0) >> 4 == 14 ? 3 : 0;
        if (length == 0 || at + length > text.size())
            return {};
        // The mask leaves the payload of the lead byte, 0x1f for two bytes and 0x0f for three. ED
        // A0 80 gives 0xD, then 0x360, then 0xD800, which is half a pair.
        uint letter = length == 1 ? byte(0) : byte(0) & (0x7f >> length);
        for (int offset = 1; offset < length; ++offset) {
            if (byte(offset) >> 6 != 2)
                return {};
            letter = letter << 6 | (byte(offset) & 0x3f);
        }
        bytes.append(char(letter >> 8)).append(char(letter & 0xff));
        at += length;
    }
    return bytes;
}

static QString utf8Literal(const Dialect &dialect, const QByteArray &utf8)
{
    const bool hasZero = utf8.contains('\0');
    // The cast from a blob keeps the bytes as they are, also zeros and those that are no UTF-8.
    if (isSqliteType(dialect) && (hasZero || !utf8.isValidUtf8()))
        return u"CAST(X'" % hexDigits(utf8) % u"' AS TEXT)";
    if (isMySqlType(dialect) && !utf8.isValidUtf8()) {
        const QByteArray ucs2 = ucs2Bytes(utf8);
        // As a literal of utf8mb4 it would be an error.
        return ucs2.isEmpty() ? QString(u"CONVERT(X'" % hexDigits(utf8) % u"' USING utf8mb4)")
                              : QString(u"_ucs2 X'" % hexDigits(ucs2) % u'\'');
    }
    // SQLite and MySQL have returned by now. The other engines get no literal for such bytes, nor
    // for a text with a zero further down.
    if (!utf8.isValidUtf8())
        return {};
    if (isMySqlType(dialect) && hasZero)
        return u"_utf8mb4 X'" % hexDigits(utf8) % u'\'';
    if (hasZero)
        return {};

    const QString text = wholeText(utf8);
    if (isSqlServerType(dialect))
        return sqlServerText(dialect, text);
    // The size is that of the UTF-8 bytes, not of the characters: 2,500 letters of two bytes each
    // already need the long form.
    if (isOracleType(dialect) && utf8.size() > 4000)
        return oracleLongText(dialect, text);
    return quoted(dialect, text);
}

static QString bytesLiteral(const Dialect &dialect, const QByteArray &bytes)
{
    switch (dialect.engine) {
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        // Goes through quoted() so that the backslash is doubled where the dialect treats it as an
        // escape.
        return quoted(dialect, QString(u"\\x" % hexDigits(bytes))) % u"::bytea";
    case EngineId::MySql:
    case EngineId::Sqlite:
        return u"X'" % hexDigits(bytes) % u'\'';
    case EngineId::SqlServer:
        return u"0x" % hexDigits(bytes);
    case EngineId::Oracle:
        break;
    }
    // Each byte takes two hex digits, so 2,000 bytes fill the 4,000 that one literal can hold.
    // Longer values give an empty result.
    constexpr qsizetype longestRaw = 2000;
    return bytes.size() > longestRaw ? QString() : u"HEXTORAW('" % hexDigits(bytes) % u"')";
}

static QString notFiniteLiteral(const Dialect &dialect, double value)
{
    const bool nan = std::isnan(value);
    const QString sign = !nan && value < 0 ? u"-"_s : QString();
    if (isPostgresFamilyType(dialect))
        return u'\'' % sign % (nan ? u"NaN'" : u"Infinity'");
    // SQLite stores no NaN. 9e999 is beyond the range of a double and is read as infinity.
    if (isSqliteType(dialect))
        return nan ? u"NULL"_s : sign % u"9e999";
    if (isOracleType(dialect))
        return sign % (nan ? u"BINARY_DOUBLE_NAN" : u"BINARY_DOUBLE_INFINITY");
    return {};
}

// SQLite reads 57.675732 as a neighbour of the double that it stands for: it rounds twice. With 19
// digits, and far from the smallest numbers, the second rounding has nothing to change. Newer
// versions read the largest ones as infinity then.
static QString sqliteDigits(double value)
{
    constexpr double smallest = 1e-280;
    constexpr double largest = 1e300;
    // A power of two changes only the exponent, so the scaling loses no digit. 1e-300 is written
    // as about 2.58e-180 divided by 2.58e120, and SQLite does the division.
    constexpr double factor = 0x1p400;
    const auto digits = [](double number) { return QString::number(number, 'e', 18); };
    if (std::abs(value) < smallest)
        return u'(' % digits(value * factor) % u'/' % digits(factor) % u')';
    if (std::abs(value) > largest)
        return u'(' % digits(value / factor) % u'*' % digits(factor) % u')';
    return digits(value);
}

// The shortest digits that read back as the same double. More than 15 of them need an exponent:
// without one they are a decimal number, which servers turn into a double with a loss.
static QString doubleLiteral(const Dialect &dialect, double value)
{
    if (!std::isfinite(value))
        return notFiniteLiteral(dialect, value);
    if (value == 0 && std::signbit(value) && isPostgresFamilyType(dialect))
        return u"'-0'"_s; // as a number it would lose its sign
    if (value == 0 && std::signbit(value) && isMySqlType(dialect))
        return u"-0e0"_s; // likewise as a decimal number

    const double size = std::abs(value);
    const bool isPlain = size == 0 || (size >= 1e-4 && size < 1e15);
    QString digits = QString::number(value, isPlain ? 'f' : 'e', QLocale::FloatingPointShortest);
    const qsizetype point = digits.indexOf(u'.');
    // Up to four digits behind the point stay short: 0.25 passes, while 57.675732 has six and goes
    // to sqliteDigits().
    if (isSqliteType(dialect) && (!isPlain || (point >= 0 && digits.size() - point > 5)))
        return sqliteDigits(value);
    // The length includes sign and point, so the exponent may come a little early, with the same
    // value. 0.30000000000000004 becomes 3.0000000000000004e-01. A whole number such as 5 becomes
    // 5.0, or it would be read as an integer.
    if (isPlain && digits.size() > 15)
        digits = QString::number(value, 'e', QLocale::FloatingPointShortest);
    else if (isPlain && point < 0)
        digits += u".0";

    // The range of Oracle's decimal numbers ends far before that of a double.
    if (isOracleType(dialect) && size > 0 && (size >= 1e125 || size < 1e-129))
        digits += u'd';
    return digits;
}

static QString decimalLiteral(const Dialect &dialect, const QByteArray &digits)
{
    static const QRegularExpression number(
        QRegularExpression::anchoredPattern(u"[+-]?(\\d+\\.?\\d*|\\.\\d+)([eE][+-]?\\d+)?"_s));
    const QString text = QString::fromLatin1(digits);
    // Goes out without quotes, since the pattern covers the whole text and lets only signs,
    // digits, a point and an exponent through. The digits are not converted, so none are lost.
    if (number.match(text).hasMatch())
        return text;
    if (text == u"NaN")
        return notFiniteLiteral(dialect, qQNaN());
    if (text == u"Infinity" || text == u"-Infinity")
        return notFiniteLiteral(dialect, text.startsWith(u'-') ? -qInf() : qInf());
    return utf8Literal(dialect, digits);
}

namespace {
struct Moment
{
    QString date;
    QString time; // empty for a date alone
    QString fraction; // its digits
    QString offset; // "+02:00"
};
} // namespace

static std::optional<Moment> momentOf(QStringView text, QStringView columnType)
{
    // Takes a date alone or with a time, then a fraction and Z, +02, +0200 or +02:00. Only the
    // form is checked, so month 13 passes; a year of five digits or a trailing BC does not.
    static const QRegularExpression form(QRegularExpression::anchoredPattern(
        u"(\\d{4}-\\d{2}-\\d{2})"
        "(?:[ T](\\d{2}:\\d{2}:\\d{2})(?:\\.(\\d+))?(?: ?(?:(Z)|([+-]\\d{2})(?::?(\\d{2}))?))?)?"_s));
    const QRegularExpressionMatch match = form.match(text.toString());
    if (!match.hasMatch())
        return std::nullopt;
    Moment moment{match.captured(1), match.captured(2), match.captured(3), {}};
    // Z is dropped for a known type without a zone, while a written offset stays for every type.
    // +02 is completed to +02:00.
    const bool keepsOffset = columnType.isEmpty()
        || columnType.contains(u"time zone", Qt::CaseInsensitive)
        || columnType.contains(u"datetimeoffset", Qt::CaseInsensitive);
    if (match.hasCaptured(5))
        moment.offset
            = match.captured(5) % u':' % (match.hasCaptured(6) ? match.captured(6) : u"00"_s);
    else if (match.hasCaptured(4) && keepsOffset)
        moment.offset = u"+00:00"_s;
    return moment;
}

static QString oracleMoment(const Moment &moment, QStringView columnType)
{
    if (moment.time.isEmpty())
        return u"TO_DATE('" % moment.date % u"', 'YYYY-MM-DD')";
    const QString text = moment.date % u' ' % moment.time;
    // A DATE holds neither fraction nor zone, so both are left out even if the value has them.
    const bool wholeSeconds = columnType.compare(u"DATE", Qt::CaseInsensitive) == 0;
    if (wholeSeconds || (moment.fraction.isEmpty() && moment.offset.isEmpty()))
        return u"TO_DATE('" % text % u"', 'YYYY-MM-DD HH24:MI:SS')";
    constexpr qsizetype mostDigits = 9;
    const QString fraction = moment.fraction.isEmpty()
        ? QString()
        : u'.' % moment.fraction.first(qMin(mostDigits, moment.fraction.size()));
    // Text and form must match piece by piece, so FF appears only together with a fraction.
    const QString fractionForm = fraction.isEmpty() ? QString() : u".FF"_s;
    if (moment.offset.isEmpty())
        return u"TO_TIMESTAMP('" % text % fraction % u"', 'YYYY-MM-DD HH24:MI:SS" % fractionForm
            % u"')";
    return u"TO_TIMESTAMP_TZ('" % text % fraction % u' ' % moment.offset
        % u"', 'YYYY-MM-DD HH24:MI:SS" % fractionForm % u" TZH:TZM')";
}

// SQL Server refuses a time with more digits behind the second than the column's type has.
static QString cutFraction(QString time, QStringView columnType)
{
    const QString base = baseTypeName(columnType).toLower();
    // Of 10:00:00.123456789 a datetime keeps .123, a smalldatetime loses the point as well, and
    // any other type keeps seven digits. They are cut, not rounded, and an offset behind them
    // stays.
    const qsizetype digits = base == u"datetime" ? 3 : base == u"smalldatetime" ? 0 : 7;
    const qsizetype point = time.indexOf(u'.');
    if (point < 0)
        return time;
    qsizetype end = point + 1;
    while (end < time.size() && time[end] >= u'0' && time[end] <= u'9')
        ++end;
    const qsizetype cut = digits == 0 ? point : qMin(end, point + 1 + digits);
    return time.remove(cut, end - cut);
}

// With a T, and without the hyphens of a date alone, no login reads March as May: the older types
// take the order of day and month from the login's language.
static QString sqlServerMoment(const Moment &moment, QStringView columnType)
{
    QString text = moment.date;
    const QString base = baseTypeName(columnType).toLower();
    // An unknown type counts as older, because old and new types alike read 20240503 as the third
    // of May.
    const bool isOlder = base.isEmpty() || base == u"datetime" || base == u"smalldatetime";
    if (moment.time.isEmpty() && isOlder)
        text.remove(u'-');
    if (!moment.time.isEmpty())
        text += u'T' % moment.time;
    if (!moment.fraction.isEmpty())
        text += u'.' % moment.fraction;
    text += moment.offset;
    return u'\'' % cutFraction(text, columnType) % u'\'';
}

// A typed date, year first, in any of the ways in which the older types would take March for May.
static QString withPlainDate(const QString &typed)
{
    // The \2 asks for the same separator twice. 2024-5-3 14:30 becomes 20240503 14:30, with month
    // and day filled up to two digits; what does not fit the form is returned unchanged.
    static const QRegularExpression form(
        u"^(\\d{4})([-/.])(\\d{1,2})\\2(\\d{1,2})(?:$|[T ]\\s*(?=\\d))"_s);
    const QRegularExpressionMatch match = form.match(typed);
    if (!match.hasMatch())
        return typed;
    const QString time = typed.sliced(match.capturedLength());
    return match.captured(1) % match.captured(3).rightJustified(2, u'0')
        % match.captured(4).rightJustified(2, u'0') % (time.isEmpty() ? QString() : u' ' % time);
}

static QString timeLiteral(const Dialect &dialect, const SqlValue &value, QStringView columnType)
{
    const QString text = QString::fromUtf8(value.bytes);
    const bool hasDate = value.kind != ValueKind::Time;
    if (isSqlServerType(dialect)) {
        const auto moment = hasDate ? momentOf(text, columnType) : std::nullopt;
        return moment ? sqlServerMoment(*moment, columnType)
                      : quoted(dialect, cutFraction(text, columnType));
    }
    if (isOracleType(dialect) && hasDate) {
        // A form that momentOf() cannot take apart gives no literal, because Oracle would read a
        // plain text by the session's date format.
        const auto moment = momentOf(text, columnType);
        return moment ? oracleMoment(*moment, columnType) : QString();
    }
    return utf8Literal(dialect, value.bytes);
}

static bool holdsText(QStringView sqlServerType)
{
    const QString base = baseTypeName(sqlServerType).toLower();
    return base.contains(u"char") || base.contains(u"text") || base == u"xml" || base == u"json"
        || base == u"uniqueidentifier" || base == u"sql_variant";
}

static bool holdsTime(const Dialect &dialect, QStringView columnType)
{
    const QString type = columnType.toString().toLower();
    if (isSqlServerType(dialect))
        return type.contains(u"date") || type.contains(u"time");
    return isOracleType(dialect) && (type == u"date" || type.startsWith(u"timestamp"));
}

// All statements pass through the database's character set, which may lack letters that its
// national types can hold.
static QString oracleNationalText(QStringView text)
{
    constexpr qsizetype pieceLength = 800; // five bytes each
    constexpr qsizetype longestShortText = 2000;
    // An NVARCHAR2 ends at 4,000 bytes, two for each UTF-16 unit, so longer texts are joined as
    // NCLOBs. Otherwise a bare bracket takes the place of the function and keeps the join below
    // balanced.
    const QStringView conversion = text.size() > longestShortText ? u"TO_NCLOB(" : u"(";
    QStringList literals;
    for (const QStringView piece : piecesOf(text, pieceLength)) {
        QString plain;
        for (const QChar letter : piece) {
            // The halves of a surrogate pair are escaped one after the other, and UNISTR puts them
            // together again. A plain backslash is doubled because it starts an escape there.
            if (letter.unicode() >= 0x80)
                plain += u'\\' % QString::number(letter.unicode(), 16).rightJustified(4, u'0');
            else
                plain += letter == u'\\' ? u"\\\\"_s : QString(letter);
        }
        literals += u"UNISTR(" % quoted({EngineId::Oracle}, plain) % u')';
    }
    if (literals.size() == 1)
        return literals.first();
    return conversion % literals.join(QString(u") || " % conversion)) % u')';
}

// What a plain text means as a number or an interval depends on the session's decimal point, which
// the server's country sets.
static QString oracleTypedText(const Dialect &dialect, const QByteArray &utf8, QStringView type)
{
    static const QRegularExpression interval(
        QRegularExpression::anchoredPattern(u"\\+?(-?\\d+ \\d+:\\d+:\\d+\\.\\d+)"_s));
    const QString base = baseTypeName(type).toLower();
    if (classifyColumnType(dialect, type) == ColumnTypeClass::Numeric) {
        const QByteArray digits = utf8.trimmed();
        bool isNumber = false;
        const double number = digits.toDouble(&isNumber);
        if (isNumber)
            return base.startsWith(u"binary_") ? doubleLiteral(dialect, number)
                                               : decimalLiteral(dialect, digits);
    } else if (base.startsWith(u"interval day")) {
        const auto match = interval.match(QString::fromUtf8(utf8.trimmed()));
        // The captured part leaves out a leading plus: +05 03:00:00.5 gives INTERVAL '05
        // 03:00:00.5'.
        if (match.hasMatch())
            return u"INTERVAL '" % match.captured(1) % u"' DAY(9) TO SECOND(9)";
    } else if (base == u"nchar" || base == u"nvarchar2" || base == u"nclob") {
        // Plain ASCII needs no UNISTR. Bytes that are no UTF-8 or hold a zero are left to
        // utf8Literal(), which gives an empty result for them.
        if (utf8.isValidUtf8() && !utf8.contains('\0') && !isAscii(wholeText(utf8)))
            return oracleNationalText(wholeText(utf8));
    }
    return utf8Literal(dialect, utf8);
}

// Imported and typed cells are texts also where the column holds something else.
static QString typedTextLiteral(const Dialect &dialect, const QByteArray &utf8,
                                QStringView columnType)
{
    // SQL Server would turn a blank text into 0 or 1900-01-01 in many such columns. With an
    // unknown type the text stays.
    if (isSqlServerType(dialect) && !columnType.isEmpty() && !holdsText(columnType)
        && utf8.trimmed().isEmpty())
        return typedNullLiteral(columnType);
    if (holdsTime(dialect, columnType)) {
        const QString typed = QString::fromUtf8(utf8.trimmed());
        if (const auto moment = momentOf(typed, columnType))
            return isOracleType(dialect) ? oracleMoment(*moment, columnType)
                                         : sqlServerMoment(*moment, columnType);
        // Forms that momentOf() refuses, such as 2024/5/3, still get their date rewritten. For
        // Oracle they fall through and stay texts.
        if (isSqlServerType(dialect))
            return utf8Literal(dialect, withPlainDate(typed).toUtf8());
    }
    return isOracleType(dialect) ? oracleTypedText(dialect, utf8, columnType)
                                 : utf8Literal(dialect, utf8);
}

QString sqlValueLiteral(const Dialect &dialect, const SqlValue &value, QStringView columnType)
{
    switch (value.kind) {
    case ValueKind::Null:
        // With a known column type the NULL is cast to it, because a bare one does not carry that
        // type.
        return isSqlServerType(dialect) ? typedNullLiteral(columnType) : u"NULL"_s;
    case ValueKind::Bool:
        return booleanLiteral(dialect, value.integer != 0);
    case ValueKind::Int:
        return QString::number(value.integer);
    case ValueKind::Double:
        return doubleLiteral(dialect, value.real);
    case ValueKind::Decimal:
        return decimalLiteral(dialect, value.bytes);
    case ValueKind::Text:
        return typedTextLiteral(dialect, value.bytes, columnType);
    case ValueKind::Bytes:
        return bytesLiteral(dialect, value.bytes);
    case ValueKind::Date:
    case ValueKind::Time:
    case ValueKind::DateTime:
        return timeLiteral(dialect, value, columnType);
    case ValueKind::Unread:
        break;
    }
    return {};
}

QString textLiteral(const Dialect &dialect, const QString &text)
{
    // Without a column type, a text that looks like a date stays a text.
    return sqlValueLiteral(dialect, {.kind = ValueKind::Text, .bytes = text.toUtf8()});
}

QString textLiterals(const Dialect &dialect, const QStringList &texts)
{
    QStringList literals;
    for (const QString &text : texts)
        literals.append(textLiteral(dialect, text));
    return literals.join(u", ");
}

QString isAnyOf(const Dialect &dialect, const QString &column, const QStringList &texts)
{
    constexpr qsizetype longestList = 1000;
    QStringList lists;
    // The first round runs even without texts, so that lists.first() exists. 2,500 texts give
    // lists of 1,000, 1,000 and 500, because older Oracle servers take no more in one.
    for (qsizetype start = 0; start == 0 || start < texts.size(); start += longestList) {
        // One call of arg() fills both places, so a %2 within the column's name is not replaced in
        // turn. The column goes in as it is and has to be quoted already.
        lists.append(
            u"%1 IN (%2)"_s.arg(column, textLiterals(dialect, texts.mid(start, longestList))));
    }
    // The brackets keep the ORs together when the condition is combined with AND.
    return lists.size() == 1 ? lists.first()
                             : QLatin1Char('(') + lists.join(u" OR ") + QLatin1Char(')');
}

QString booleanLiteral(const Dialect &dialect, bool value)
{
    if (isPostgresFamilyType(dialect) || isSqliteType(dialect))
        return value ? u"TRUE"_s : u"FALSE"_s;
    return value ? u"1"_s : u"0"_s;
}

QString typedNullLiteral(QStringView columnType)
{
    if (columnType.isEmpty())
        return u"NULL"_s;
    if (columnType.contains(u'('))
        return u"CAST(NULL AS " % columnType % u')';
    QString type = columnType.toString().toLower();
    // Without a length, CAST would take these two as 30 characters long.
    if (type == u"varchar" || type == u"nvarchar")
        type += u"(255)";
    return u"CAST(NULL AS " % type % u')';
}

QString formatSqlServerColumnType(const SqlServerColumnType &column)
{
    const QString type = column.dataType.toLower();
    const auto isOneOf = [&](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), type) != names.end();
    };
    const auto with = [&](qint64 parameter) -> QString {
        return type % u'(' % QString::number(parameter) % u')';
    };

    if (isOneOf({u"varchar", u"nvarchar", u"char", u"nchar", u"binary", u"varbinary"})) {
        // A length of -1 stands for max; none at all leaves the bare name.
        if (column.maximumLength == -1)
            return type % u"(max)";
        return column.maximumLength ? with(*column.maximumLength) : type;
    }
    if (isOneOf({u"decimal", u"numeric"}) && column.numericPrecision) {
        return type % u'(' % QString::number(*column.numericPrecision) % u", "
            % QString::number(column.numericScale.value_or(0)) % u')';
    }
    // 7 is the server's default and is left out. A missing value counts as 7, so the optional is
    // read only when it holds something; float below does the same with 53.
    if (isOneOf({u"datetime2", u"datetimeoffset", u"time"})
        && column.datetimePrecision.value_or(7) != 7)
        return with(*column.datetimePrecision);
    if (type == u"float" && column.numericPrecision.value_or(53) != 53)
        return with(*column.numericPrecision);
    return type;
}
