/*
 * Turns the bytes of column values into what a ResultTableBuilder stores. A table gives each type
 * number its kind, name and form for the lookups, while addOracleValue() switches over the same
 * numbers to choose a decoder. Numbers, dates and intervals are written as text into a fixed space
 * on the stack; character data and raw bytes go on as they came. What a decoder refuses is stored
 * as Unread, with the name of its type in place of the value. addWideText() handles UTF-16 text
 * apart from that switch.
 */
#include "engines/oracle/oracle_values.h"

#include "engines/number_text.h"

#include <QStringDecoder>

#include <bit>

using namespace Qt::StringLiterals;

struct OracleType
{
    quint8 number;
    ValueKind kind;
    const char *name;
    OracleForm form = OracleForm::Bytes;
};

// A type added here needs its case in addOracleValue() too, or its values appear there as Unread
// with the type's name.
static constexpr OracleType types[] = {
    {1, ValueKind::Text, "VARCHAR2"},
    {2, ValueKind::Decimal, "NUMBER"},
    {3, ValueKind::Decimal, "NUMBER"},
    {4, ValueKind::Decimal, "NUMBER"},
    {5, ValueKind::Text, "VARCHAR2"},
    {6, ValueKind::Decimal, "NUMBER"},
    {8, ValueKind::Text, "LONG", OracleForm::Long},
    {9, ValueKind::Text, "VARCHAR2"},
    {11, ValueKind::Unread, "ROWID", OracleForm::RowId},
    {12, ValueKind::DateTime, "DATE"},
    {23, ValueKind::Bytes, "RAW"},
    {24, ValueKind::Bytes, "LONG RAW", OracleForm::Long},
    {96, ValueKind::Text, "CHAR"},
    {100, ValueKind::Double, "BINARY_FLOAT"},
    {101, ValueKind::Double, "BINARY_DOUBLE"},
    {102, ValueKind::Unread, "CURSOR", OracleForm::Cursor},
    {109, ValueKind::Unread, "OBJECT", OracleForm::Object},
    {111, ValueKind::Unread, "REF"},
    {112, ValueKind::Unread, "CLOB", OracleForm::Lob},
    {113, ValueKind::Unread, "BLOB", OracleForm::Lob},
    {114, ValueKind::Unread, "BFILE", OracleForm::File},
    {119, ValueKind::Unread, "JSON", OracleForm::Document},
    {127, ValueKind::Unread, "VECTOR", OracleForm::Document},
    {180, ValueKind::DateTime, "TIMESTAMP"},
    {181, ValueKind::DateTime, "TIMESTAMP WITH TIME ZONE"},
    {182, ValueKind::Text, "INTERVAL YEAR TO MONTH"},
    {183, ValueKind::Text, "INTERVAL DAY TO SECOND"},
    {208, ValueKind::Unread, "UROWID", OracleForm::AnyRowId},
    {231, ValueKind::DateTime, "TIMESTAMP WITH LOCAL TIME ZONE"},
    {252, ValueKind::Unread, "BOOLEAN"},
};

static OracleType typeOf(quint8 number)
{
    const auto type = std::find_if(std::begin(types), std::end(types),
                                   [number](const OracleType &t) { return t.number == number; });
    // A number that the table lacks still gives a column, of kind Unread, rather than an error.
    return type == std::end(types) ? OracleType{number, ValueKind::Unread, "UNKNOWN"} : *type;
}

ResultColumn oracleColumn(const QString &name, quint8 type, bool isNational)
{
    const OracleType known = typeOf(type);
    // For national character sets: VARCHAR2 becomes NVARCHAR2.
    const QString prefix = isNational ? u"N"_s : QString();
    return {.name = name, .typeName = prefix + QLatin1String(known.name), .kind = known.kind};
}

OracleForm oracleForm(quint8 type)
{
    return typeOf(type).form;
}

bool isUnreadType(quint8 type)
{
    return typeOf(type).kind == ValueKind::Unread;
}

// Neither this nor numberAt() checks the range, so the callers must know the size first.
static quint8 byteAt(std::string_view bytes, size_t place)
{
    return quint8(bytes[place]);
}

static quint32 numberAt(std::string_view bytes, size_t place)
{
    return quint32(byteAt(bytes, place)) << 24 | quint32(byteAt(bytes, place + 1)) << 16
        | quint32(byteAt(bytes, place + 2)) << 8 | byteAt(bytes, place + 3);
}

// Writes characters into a space that is large enough for every value.
class Characters
{
public:
    void add(char character) { *m_end++ = character; }
    void add(quint64 number, int digits) // with zeros in front
    {
        // The largest quint64 has 20 digits. They are found from the last to the first and then
        // added in reverse; add(7, 2) gives "07".
        char reversed[20];
        int count = 0;
        for (; number > 0 || count < digits; number /= 10)
            reversed[count++] = char('0' + number % 10);
        while (count > 0)
            add(reversed[--count]);
    }
    void addFraction(quint32 nanoseconds) // as many digits as it needs
    {
        if (nanoseconds == 0)
            return;
        // Nine digits stand for the full nanoseconds, and each zero cut from the end takes one
        // away: 1,000,000 loses six and is written as 1 in three digits, ".001".
        int digits = 9;
        for (; nanoseconds % 10 == 0; nanoseconds /= 10)
            --digits;
        add('.');
        add(nanoseconds, digits);
    }
    std::string_view text() const { return {m_space, size_t(m_end - m_space)}; }

private:
    // add() does not check the space. The longest number has a whole of -64: a sign, "0.", 128
    // zeros and 40 digits, 171 characters in all.
    char m_space[192];
    // Points into the object itself, so a copy would go on writing into the first one. Pass it by
    // reference.
    char *m_end = m_space;
};

// The digits to the base of 100, and how many of them stand before the point.
struct Number
{
    quint8 digits[20];
    int count = 0;
    int whole = 0;
    bool isNegative = false;
};

// The first byte holds the sign and the exponent, each further one a digit to the base of 100. C2
// 02 18 2E gives a whole of 2 and the digits 1, 23 and 45, which is 123.45. For negative numbers
// the exponent is inverted and the digits count down from 101: 3E 60 66 has a whole of 1 and the
// digit 5, which is -5.
static bool readNumber(std::string_view bytes, Number &number)
{
    constexpr quint8 negativeEnd = 102;
    const quint8 exponent = byteAt(bytes, 0);
    number.isNegative = !(exponent & 0x80);
    number.whole = (number.isNegative ? quint8(~exponent) : exponent) - 192;
    for (size_t i = 1; i < bytes.size(); ++i) {
        const quint8 byte = byteAt(bytes, i);
        // This closing byte is no digit; anywhere but at the end it would give -1 and be refused
        // below.
        if (number.isNegative && byte == negativeEnd && i + 1 == bytes.size())
            break;
        const int digit = number.isNegative ? 101 - byte : byte - 1;
        if (digit < 0 || digit > 99 || number.count == int(std::size(number.digits)))
            return false;
        number.digits[number.count++] = quint8(digit);
    }
    return number.count > 0;
}

static bool writeNumber(std::string_view bytes, Characters &out)
{
    constexpr std::string_view zero = "\x80";
    if (bytes == zero) {
        out.add('0');
        return true;
    }
    Number number;
    if (!readNumber(bytes, number))
        return false;
    if (number.isNegative)
        out.add('-');
    // The first pair is written without a leading zero, and places beyond the stored digits are
    // filled up: the digit 1 with a whole of 4 gives 1000000.
    for (int i = 0; i < number.whole; ++i)
        out.add(i < number.count ? number.digits[i] : 0, i == 0 ? 1 : 2);
    if (number.whole <= 0)
        out.add('0');
    if (number.whole >= number.count)
        return true;
    out.add('.');
    // A negative whole stands for pairs of zeros behind the point: the digit 5 with a whole of -1
    // gives 0.0005.
    for (int i = number.whole; i < 0; ++i)
        out.add(0, 2);
    for (int i = std::max(number.whole, 0); i < number.count; ++i) {
        const quint8 digit = number.digits[i];
        // Cuts the last zero of the fraction, so the digits 1 and 50 with a whole of 1 give 1.5
        // and not 1.50.
        const bool endsInZero = i + 1 == number.count && digit % 10 == 0;
        out.add(endsInZero ? digit / 10 : digit, endsInZero ? 1 : 2);
    }
    return true;
}

struct Moment
{
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    quint32 nanoseconds = 0;

    // Negative values count too: writeMoment() takes 1 from the bytes of the time, so a byte of 0
    // arrives here as -1.
    bool isValid() const
    {
        return month >= 1 && month <= 12 && day >= 1 && day <= 31 && hour >= 0 && hour < 24
            && minute >= 0 && minute < 60 && second >= 0 && second < 60
            && nanoseconds < 1'000'000'000;
    }

    // Over the days of a calendar that begins its years in March, so that a leap day is the last.
    void addMinutes(int minutes)
    {
        const int time = hour * 60 + minute + minutes;
        // Rounds down for times before midnight as well: -30 minutes give -1 day, and with it
        // 23:30.
        const int days = time >= 0 ? time / 1440 : -((1439 - time) / 1440);
        hour = (time - days * 1440) / 60;
        minute = (time - days * 1440) % 60;
        if (days == 0)
            return;
        // January and February belong to the year before in this calendar. An era is 400 years or
        // 146097 days, after which the leap years repeat.
        const int shifted = month > 2 ? year : year - 1;
        const int era = (shifted >= 0 ? shifted : shifted - 399) / 400;
        const int yearOfEra = shifted - era * 400;
        // The term with 153 gives the days before a month counted from March, so 1 April is day
        // 31.
        const int dayOfYear = (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 + day - 1;
        qint64 total = qint64(era) * 146097 + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100
            + dayOfYear + days;
        const qint64 newEra = (total >= 0 ? total : total - 146096) / 146097;
        const int rest = int(total - newEra * 146097);
        // Takes the leap days out before dividing by 365. For 29 February 2024 at 23:30 plus 60
        // minutes, the rest is 8766, the year of the era 24 and the day of the year 0, which is 1
        // March 2024.
        const int newYearOfEra = (rest - rest / 1460 + rest / 36524 - rest / 146096) / 365;
        const int newDayOfYear
            = rest - (365 * newYearOfEra + newYearOfEra / 4 - newYearOfEra / 100);
        const int shiftedMonth = (5 * newDayOfYear + 2) / 153;
        day = newDayOfYear - (153 * shiftedMonth + 2) / 5 + 1;
        month = shiftedMonth < 10 ? shiftedMonth + 3 : shiftedMonth - 9;
        year = newYearOfEra + int(newEra) * 400 + (month <= 2 ? 1 : 0);
    }

    void write(Characters &out) const
    {
        if (year < 0)
            out.add('-');
        out.add(quint64(std::abs(year)), 4);
        out.add('-');
        out.add(quint64(month), 2);
        out.add('-');
        out.add(quint64(day), 2);
        out.add(' ');
        out.add(quint64(hour), 2);
        out.add(':');
        out.add(quint64(minute), 2);
        out.add(':');
        out.add(quint64(second), 2);
        out.addFraction(nanoseconds);
    }
};

static bool writeMoment(std::string_view bytes, bool hasZone, Characters &out)
{
    constexpr size_t dateSize = 7;
    constexpr size_t fractionSize = 11;
    constexpr size_t zoneSize = 13;
    const bool isKnownSize = hasZone ? bytes.size() == zoneSize
                                     : bytes.size() == dateSize || bytes.size() == fractionSize;
    if (!isKnownSize)
        return false;
    // The century and the year are each stored with 100 added: 120 and 124 give 12000 + 124 -
    // 10100 = 2024. Hour, minute and second are stored with 1 added.
    Moment moment{.year = byteAt(bytes, 0) * 100 + byteAt(bytes, 1) - 10100,
                  .month = byteAt(bytes, 2),
                  .day = byteAt(bytes, 3),
                  .hour = byteAt(bytes, 4) - 1,
                  .minute = byteAt(bytes, 5) - 1,
                  .second = byteAt(bytes, 6) - 1,
                  .nanoseconds = bytes.size() >= fractionSize ? numberAt(bytes, dateSize) : 0};
    if (!moment.isValid())
        return false;
    if (!hasZone) {
        moment.write(out);
        return true;
    }
    constexpr quint8 namedZone = 0x80; // its offset is not known here, so the time stays in UTC
    const bool isNamed = byteAt(bytes, 11) & namedZone;
    // The hours of the zone are stored with 20 added and the minutes with 60: 25 and 90 give 330
    // minutes, +05:30; 12 and 60 give -480, -08:00.
    const int minutes = isNamed ? 0 : (byteAt(bytes, 11) - 20) * 60 + byteAt(bytes, 12) - 60;
    if (std::abs(minutes) >= 24 * 60)
        return false;
    // The bytes hold the time in UTC, so 12:00 with +05:30 is written as 17:30.
    moment.addMinutes(minutes);
    moment.write(out);
    // The sign comes from the total, since the hours alone would lose it at -00:30.
    out.add(minutes < 0 ? '-' : '+');
    out.add(quint64(std::abs(minutes) / 60), 2);
    out.add(':');
    out.add(quint64(std::abs(minutes) % 60), 2);
    return true;
}

// All parts of an interval bear its sign.
static bool writeInterval(std::string_view bytes, bool hasDays, Characters &out)
{
    // Four bytes of days, three of time and four of nanoseconds make 11; four bytes of years and
    // one of months make 5.
    if (bytes.size() != (hasDays ? 11 : 5))
        return false;
    constexpr qint64 middle = 0x80000000;
    const qint64 first = numberAt(bytes, 0) - middle;
    int parts[3]{};
    const int count = hasDays ? 3 : 1;
    // Collected from all parts, because the leading one may be 0: minus five seconds shows its
    // sign only in the seconds. It is written once, in front, and the parts follow without theirs.
    bool isNegative = first < 0;
    for (int i = 0; i < count; ++i) {
        // Stored with 60 added. The bytes 80 00 00 01 3E are one year and two months, written as
        // "+01-02".
        parts[i] = byteAt(bytes, size_t(4 + i)) - 60;
        isNegative |= parts[i] < 0;
    }
    const qint64 nanoseconds = hasDays ? numberAt(bytes, 7) - middle : 0;
    isNegative |= nanoseconds < 0;
    if (std::abs(nanoseconds) >= 1'000'000'000)
        return false;
    out.add(isNegative ? '-' : '+');
    out.add(quint64(std::abs(first)), 2);
    for (int i = 0; i < count; ++i) {
        out.add(!hasDays ? '-' : i == 0 ? ' ' : ':');
        out.add(quint64(std::abs(parts[i])), 2);
    }
    out.addFraction(quint32(std::abs(nanoseconds)));
    return true;
}

// The first bit is set for what is not negative; all others are inverted where it is not.
template <typename Bits> static Bits plainBits(Bits bits)
{
    // For a single, 1.0 arrives as BF800000 and loses the first bit to give 3F800000; -1.0 arrives
    // as 407FFFFF and is inverted to BF800000.
    constexpr Bits sign = Bits(1) << (sizeof(Bits) * 8 - 1);
    return bits & sign ? bits ^ sign : ~bits;
}

static bool readDouble(std::string_view bytes, bool isSingle, double &number)
{
    if (bytes.size() != (isSingle ? 4 : 8))
        return false;
    if (!isSingle) {
        const quint64 bits = quint64(numberAt(bytes, 0)) << 32 | numberAt(bytes, 4);
        number = std::bit_cast<double>(plainBits(bits));
        return true;
    }
    number = widened(std::bit_cast<float>(plainBits(numberAt(bytes, 0))));
    return true;
}

void addOracleValue(ResultTableBuilder &rows, int column, quint8 type, std::string_view bytes)
{
    // No bytes mean NULL for every type. The decoders rely on this check, as readNumber() reads
    // the first byte without asking for the size.
    if (bytes.empty()) {
        rows.addNull(column);
        return;
    }
    Characters text;
    // Changes only when a decoder succeeds, so text from one that gave up halfway is not stored.
    ValueKind kind = ValueKind::Unread;
    switch (type) {
    case 1:
    case 5:
    case 8:
    case 9:
    case 96:
        rows.addBytes(column, ValueKind::Text, bytes);
        return;
    case 23:
    case 24:
        rows.addBytes(column, ValueKind::Bytes, bytes);
        return;
    case 100:
    case 101:
        if (double number = 0; readDouble(bytes, type == 100, number)) {
            rows.addDouble(column, number);
            return;
        }
        break;
    case 2:
    case 3:
    case 4:
    case 6:
        if (writeNumber(bytes, text))
            kind = ValueKind::Decimal;
        break;
    case 12:
    case 180:
    case 181:
    case 231:
        if (writeMoment(bytes, type == 181, text))
            kind = ValueKind::DateTime;
        break;
    case 182:
    case 183:
        if (writeInterval(bytes, type == 183, text))
            kind = ValueKind::Text;
        break;
    default:
        break;
    }
    rows.addBytes(column, kind, kind == ValueKind::Unread ? typeOf(type).name : text.text());
}

void addWideText(ResultTableBuilder &rows, int column, std::string_view bytes)
{
    if (bytes.empty()) {
        rows.addNull(column);
        return;
    }
    // The byte order is fixed here, and the flag keeps a byte order mark at the start as part of
    // the text.
    QStringDecoder decoder(QStringDecoder::Utf16BE, QStringDecoder::Flag::ConvertInitialBom);
    const QString text = decoder(QByteArrayView(bytes.data(), qsizetype(bytes.size())));
    const QByteArray utf8 = text.toUtf8();
    // The view points into utf8, which has to live until the call returns.
    rows.addBytes(column, ValueKind::Text, {utf8.constData(), size_t(utf8.size())});
}
