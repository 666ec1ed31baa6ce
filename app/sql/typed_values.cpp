/*
 * Turns text that a user typed into SQL or into a value, led by the type of the column.
 * classifyColumnType sorts type names into a few classes, and nearly all else here branches on the
 * class. From there insertValueLiteral writes a finished literal for a new row, while
 * typedCellValue returns a value whose kind also depends on what the cell held before. Both leave
 * a number bare only if the whole text has the form of one, and otherwise fall back to text in
 * most cases. The presets and hints for a column follow from the same classes.
 */
#include "sql/typed_values.h"

#include "sql/keyword.h"
#include "sql/literals.h"
#include "sql/names.h"

#include <QHash>
#include <QRegularExpression>

#include <cctype>

using namespace Qt::StringLiterals;

// Looks up the first word of the base name in lower case, so "int unsigned" is found as "int" and
// "timestamp without time zone" as "timestamp". A name that is not in the table gives Other, the
// enum's zero value, which QHash returns for a missing key.
ColumnTypeClass classifyColumnType(const Dialect &dialect, QStringView type)
{
    // Filled once, at the first call. Names have to be single words in lower case, or the lookup
    // below cannot find them.
    static const QHash<QString, ColumnTypeClass> classes = [] {
        QHash<QString, ColumnTypeClass> all;
        // Splits at each blank. The literals of a group are joined by the compiler, so every line
        // but a group's last needs its closing blank: without it "serial" and "smallserial" would
        // become one name.
        const auto add = [&all](ColumnTypeClass group, const char *names) {
            for (const QString &name : QString::fromLatin1(names).split(u' '))
                all.insert(name, group);
        };
        add(ColumnTypeClass::Numeric,
            "int integer tinyint smallint mediumint bigint int2 int4 int8 unsigned serial "
            "smallserial bigserial serial2 serial4 serial8 numeric decimal dec fixed number float "
            "float4 float8 double real money smallmoney binary_float binary_double year oid");
        add(ColumnTypeClass::Boolean, "bool boolean");
        add(ColumnTypeClass::Bits, "bit varbit");
        add(ColumnTypeClass::Temporal,
            "date time timetz timestamp timestamptz datetime datetime2 smalldatetime "
            "datetimeoffset");
        add(ColumnTypeClass::Text,
            "char character varchar varchar2 nchar nvarchar nvarchar2 bpchar \"char\" text "
            "tinytext mediumtext longtext ntext clob nclob string citext name national long");
        add(ColumnTypeClass::Uuid, "uuid uniqueidentifier");
        add(ColumnTypeClass::Bytes,
            "bytea blob tinyblob mediumblob longblob binary varbinary image raw rowversion");
        return all;
    }();
    // Has to come before the lookup: the values of "integer[]" are texts such as {1}, not numbers.
    if (type.endsWith(u"[]"))
        return ColumnTypeClass::Other;
    const QString name = baseTypeName(type.trimmed()).toLower();
    // By its first word alone it would be found as "long", which is Text.
    if (name == u"long raw")
        return ColumnTypeClass::Bytes;
    // The bit of SQL Server is its truth value. Elsewhere bit stays a string of bits.
    const ColumnTypeClass group = classes.value(name.section(u' ', 0, 0));
    return group == ColumnTypeClass::Bits && isSqlServerType(dialect) ? ColumnTypeClass::Boolean
                                                                      : group;
}

// True on MySQL alone, so the point of Postgres is not taken for bytes and can be typed as (1,2).
bool isGeometryType(const Dialect &dialect, QStringView type)
{
    return isMySqlType(dialect)
        && isOneOf(baseTypeName(type).toLower(),
                   {"geometry", "point", "linestring", "polygon", "multipoint", "multilinestring",
                    "multipolygon", "geometrycollection", "geomcollection"});
}

// Outside the Postgres family the MySQL pattern is used for every dialect, so a caller has to know
// that it fits. typedCellValue asks only for MySQL.
bool takesEmptyText(const Dialect &dialect, const QString &type)
{
    // Any set matches, but an enum only if '' is one of its values. The lookbehind wants a bracket
    // or comma before the two quotes, so enum('a','') matches and the doubled quote in
    // enum('it''s') does not.
    static const QRegularExpression mySql(u"^(set\\b|enum\\(.*(?<=[(,])''[,)])"_s,
                                          QRegularExpression::CaseInsensitiveOption
                                              | QRegularExpression::DotMatchesEverythingOption);
    // The type may carry a schema, as in "public.hstore", and has to be in lower case. "bit
    // varying" matches with or without a length.
    static const QRegularExpression postgres(
        u"^(.+\\.)?(tsvector|tsquery|hstore|ltree|bit varying(\\(\\d+\\))?)$"_s);
    return (isPostgresFamilyType(dialect) ? postgres : mySql).match(type).hasMatch();
}

static std::optional<SqlValue> bytesFromHex(const QString &text)
{
    // "0x" alone is valid and gives no bytes at all, which is not the same as nothing returned.
    const QByteArray hex = text.trimmed().toLatin1();
    // By hand: a pattern gives up on long texts.
    const auto isDigit = [](char letter) { return std::isxdigit(uchar(letter)) != 0; };
    // These checks have to come before fromHex, which skips characters that are not hex digits and
    // would quietly return other bytes than were typed.
    if (hex.left(2).toLower() != "0x" || hex.size() % 2 != 0
        || !std::all_of(hex.begin() + 2, hex.end(), isDigit))
        return std::nullopt;
    return SqlValue{.kind = ValueKind::Bytes, .bytes = QByteArray::fromHex(hex.mid(2))};
}

// Takes "12", "-3", "12.", ".5" and "1e5", but not "1,5" or an empty text. The pattern is anchored
// because callers pass a match on without quotes, so nothing may stand beside the number.
static bool isNumber(const QString &text)
{
    static const QRegularExpression form(
        QRegularExpression::anchoredPattern(u"[+-]?(\\d+\\.?\\d*|\\.\\d+)([eE][+-]?\\d+)?"_s));
    return form.match(text).hasMatch();
}

// The checks run in a fixed order: an emptied cell, then bytes, then numbers, and text for
// whatever is left. Only the bytes can fail and return nothing.
std::optional<SqlValue> typedCellValue(const Dialect &dialect, QStringView columnType,
                                       ValueKind before, const QString &text)
{
    const ColumnTypeClass group = classifyColumnType(dialect, columnType);
    const bool hasNumber
        = before == ValueKind::Int || before == ValueKind::Double || before == ValueKind::Decimal;
    // A SQLite column holds what it likes, so the value that was there tells more than the type.
    const bool holdsText = isSqliteType(dialect) && before != ValueKind::Null
        ? before == ValueKind::Text
        : group == ColumnTypeClass::Text
            || (isMySqlType(dialect) && takesEmptyText(dialect, columnType.toString()));
    // Tested before the bytes, so emptying a blob that held bytes gives NULL and is not refused
    // for its missing "0x". Blanks alone are not empty and go on.
    if (text.isEmpty())
        return SqlValue{.kind = holdsText ? ValueKind::Text : ValueKind::Null};
    // Bytes that were there decide by themselves. The column type is asked only if the cell was
    // NULL, so a blob column whose cell held text still takes text.
    if (before == ValueKind::Bytes
        || (before == ValueKind::Null
            && (group == ColumnTypeClass::Bytes || isGeometryType(dialect, columnType))))
        return bytesFromHex(text);
    // In quotes these would be stored as text, or as the bits of its letters.
    const bool needsNumber = (isSqliteType(dialect) && hasNumber)
        || (isMySqlType(dialect) && group == ColumnTypeClass::Bits);
    // A Decimal carries the digits as they were typed, so 0.10 is not rounded on a way through a
    // double. Text that is no number goes on to be stored as text.
    if (needsNumber && isNumber(text.trimmed()))
        return SqlValue{.kind = ValueKind::Decimal, .bytes = text.trimmed().toLatin1()};
    return SqlValue{.kind = ValueKind::Text, .bytes = text.toUtf8()};
}

// Leaves quoting and escaping to sqlValueLiteral, which knows the dialect. The type is needed
// where the literal depends on it, as with dates on Oracle.
static QString quotedText(const Dialect &dialect, const QString &text, QStringView type = {})
{
    return sqlValueLiteral(dialect, {.kind = ValueKind::Text, .bytes = text.toUtf8()}, type);
}

// Expects trimmed text. No result means neither true nor false, as for "yes", and differs from
// false.
static std::optional<bool> truthOf(const QString &text)
{
    const QString word = text.toLower();
    if (word == u"true" || word == u"1")
        return true;
    if (word == u"false" || word == u"0")
        return false;
    return std::nullopt;
}

// The order of the checks decides: raw SQL first, then the empty text, then types that keep the
// text as typed, and only after them the word NULL, truth values, numbers and bytes.
QString insertValueLiteral(const Dialect &dialect, const QString &text, QStringView columnType,
                           bool isRaw)
{
    const QString trimmed = text.trimmed();
    if (isRaw)
        return trimmed.isEmpty() ? u"NULL"_s : trimmed;
    // Looks at the untrimmed text, so two blanks stay two blanks in a text column. For numbers,
    // dates and the like the later check of the trimmed text makes them NULL.
    if (text.isEmpty())
        return u"NULL"_s;
    const ColumnTypeClass group = classifyColumnType(dialect, columnType);
    // A surname may be "Null", and blanks may be meant.
    if (group == ColumnTypeClass::Text || group == ColumnTypeClass::Other)
        return quotedText(dialect, text, isOracleType(dialect) ? columnType : QStringView());
    if (trimmed.isEmpty() || trimmed.compare(u"NULL", Qt::CaseInsensitive) == 0)
        return u"NULL"_s;

    const std::optional<bool> truth = truthOf(trimmed);
    if (group == ColumnTypeClass::Boolean && truth)
        return booleanLiteral(dialect, *truth);
    // Lets "true" be typed for number columns that serve as flags: tinyint(1) on MySQL and
    // NUMBER(1) on Oracle both get 1.
    if (group == ColumnTypeClass::Numeric && truth)
        return *truth ? u"1"_s : u"0"_s;
    // Postgres is left out for bits: there 101 typed into bit(3) means three bits, not the number,
    // and needs its quotes.
    const bool takesNumber = group == ColumnTypeClass::Numeric
        || (group == ColumnTypeClass::Bits && isMySqlType(dialect));
    if (takesNumber && isNumber(trimmed))
        return trimmed;
    if (group == ColumnTypeClass::Bytes) {
        // Text that is no hex is not refused as in typedCellValue but goes on to be quoted.
        if (const std::optional<SqlValue> bytes = bytesFromHex(trimmed))
            return sqlValueLiteral(dialect, *bytes);
    }
    // SQL Server reads '1,5' as 15, unless it is told what number it has to be.
    if (isSqlServerType(dialect) && group == ColumnTypeClass::Numeric && trimmed.contains(u','))
        return u"CAST(%1 AS decimal(19, 4))"_s.arg(quotedText(dialect, trimmed));
    // Whether it fits is for the server to judge. On some its session decides what a text means as
    // a date, so the statement says it.
    return quotedText(dialect, trimmed, columnType);
}

// The fitting presets come first and Default and Null close every list. An Oracle DATE gets
// ServerDate, CurrentTimestamp, Default and Null. A boolean column gets the last two alone.
QList<ValuePreset> presetChoices(const Dialect &dialect, QStringView columnType)
{
    QList<ValuePreset> choices;
    // Oracle gets both, its own preset ahead of the general one. Other engines get only the
    // second.
    const auto add = [&](ValuePreset ofOracle, ValuePreset ofAll) {
        if (isOracleType(dialect))
            choices.append(ofOracle);
        choices.append(ofAll);
    };
    switch (classifyColumnType(dialect, columnType)) {
    case ColumnTypeClass::Text:
    case ColumnTypeClass::Uuid:
    case ColumnTypeClass::Bytes:
        add(ValuePreset::ServerUuid, ValuePreset::Uuid);
        break;
    case ColumnTypeClass::Numeric:
        add(ValuePreset::NextNumber, ValuePreset::RandomInt);
        break;
    case ColumnTypeClass::Temporal:
        add(ValuePreset::ServerDate, ValuePreset::CurrentTimestamp);
        break;
    default:
        break;
    }
    return choices << ValuePreset::Default << ValuePreset::Null;
}

QString presetLabel(const Dialect &dialect, ValuePreset preset)
{
    switch (preset) {
    case ValuePreset::ServerUuid:
        return u"SYS_GUID() (Oracle UUID)"_s;
    case ValuePreset::NextNumber:
        return u"Sequence NEXTVAL"_s;
    case ValuePreset::ServerDate:
        return u"SYSDATE (Oracle Date)"_s;
    case ValuePreset::Uuid:
        return u"Generate UUID v4"_s;
    case ValuePreset::RandomInt:
        return u"Random ID/Int"_s;
    case ValuePreset::CurrentTimestamp:
        return u"CURRENT_TIMESTAMP"_s;
    case ValuePreset::Default:
        // SQLite knows no DEFAULT keyword among the values of an INSERT, so the label does not
        // promise one.
        return isSqliteType(dialect) ? u"Use column default"_s : u"DEFAULT keyword"_s;
    case ValuePreset::Null:
        return u"NULL keyword"_s;
    }
    return {};
}

QString rawSqlHint(const Dialect &dialect, QStringView columnType)
{
    const ColumnTypeClass group = classifyColumnType(dialect, columnType);
    const char *example = group == ColumnTypeClass::Temporal ? "CURRENT_TIMESTAMP" : nullptr;
    // Oracle replaces the general example altogether. Classes without an example end with a null
    // pointer and get the hint that has none.
    if (isOracleType(dialect)) {
        example = group == ColumnTypeClass::Temporal                            ? "SYSDATE"
            : group == ColumnTypeClass::Numeric                                 ? "seq.NEXTVAL"
            : group == ColumnTypeClass::Text || group == ColumnTypeClass::Bytes ? "SYS_GUID()"
                                                                                : nullptr;
    }
    return example ? u"Enter raw SQL (e.g. %1)"_s.arg(QLatin1String(example))
                   : u"Enter raw SQL expression"_s;
}
