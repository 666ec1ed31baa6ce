/*
 * Knows the column types of each engine and works on type names as text. The fixed lists per
 * engine feed everything that is offered: the choices are their base names, and a type's default
 * parameter is read from the first entry with brackets, so the order of entries matters.
 * columnTypeChoiceFor finds the entry for a type read from a live table, going from exact name to
 * loose family. Other functions take the parameter out of a type or put one in, and the last ones
 * write Oracle's types, from a column's description or from another engine's name.
 */
#include "sql/types.h"

#include "sql/names.h"

#include <QRegularExpression>
#include <QStringBuilder>

#include <algorithm>

using namespace Qt::StringLiterals;

// varchar(255) has to stay ahead of varchar(36), and char likewise, because the first entry with
// brackets gives the default parameter. The list is built at the first call, and callers share it
// by reference.
static const QStringList &mySqlTypes()
{
    static const QStringList types
        = {u"tinyint"_s,        u"smallint"_s,    u"mediumint"_s,     u"int"_s,
           u"integer"_s,        u"bigint"_s,      u"decimal(10,2)"_s, u"numeric(10,2)"_s,
           u"float"_s,          u"double"_s,      u"real"_s,          u"bit(1)"_s,
           u"boolean"_s,        u"char(255)"_s,   u"varchar(255)"_s,  u"tinytext"_s,
           u"text"_s,           u"mediumtext"_s,  u"longtext"_s,      u"binary(255)"_s,
           u"varbinary(255)"_s, u"tinyblob"_s,    u"blob"_s,          u"mediumblob"_s,
           u"longblob"_s,       u"date"_s,        u"time"_s,          u"datetime"_s,
           u"timestamp"_s,      u"year"_s,        u"json"_s,          u"geometry"_s,
           u"point"_s,          u"linestring"_s,  u"polygon"_s,       u"enum('a','b')"_s,
           u"set('a','b')"_s,   u"varchar(36)"_s, u"char(36)"_s};
    return types;
}

// No entry has brackets, so for SQLite no type is said to take a parameter.
static const QStringList &sqliteTypes()
{
    static const QStringList types
        = {u"integer"_s, u"text"_s, u"real"_s, u"blob"_s, u"numeric"_s, u"boolean"_s};
    return types;
}

// The entries with 255 stand before those with max, which makes 255 the default for varchar,
// nvarchar and varbinary.
static const QStringList &sqlServerTypes()
{
    static const QStringList types = {u"tinyint"_s,
                                      u"smallint"_s,
                                      u"int"_s,
                                      u"bigint"_s,
                                      u"decimal(18,2)"_s,
                                      u"numeric(18,2)"_s,
                                      u"float"_s,
                                      u"real"_s,
                                      u"money"_s,
                                      u"smallmoney"_s,
                                      u"bit"_s,
                                      u"char(255)"_s,
                                      u"varchar(255)"_s,
                                      u"varchar(max)"_s,
                                      u"nchar(255)"_s,
                                      u"nvarchar(255)"_s,
                                      u"nvarchar(max)"_s,
                                      u"text"_s,
                                      u"ntext"_s,
                                      u"binary(255)"_s,
                                      u"varbinary(255)"_s,
                                      u"varbinary(max)"_s,
                                      u"image"_s,
                                      u"date"_s,
                                      u"time"_s,
                                      u"datetime"_s,
                                      u"datetime2"_s,
                                      u"datetimeoffset"_s,
                                      u"smalldatetime"_s,
                                      u"uniqueidentifier"_s,
                                      u"xml"_s,
                                      u"geometry"_s,
                                      u"geography"_s,
                                      u"hierarchyid"_s,
                                      u"sql_variant"_s,
                                      u"rowversion"_s};
    return types;
}

// NUMBER(10) comes before NUMBER(10,2) and NUMBER(19), so the default parameter of NUMBER is 10.
// The bare NUMBER ahead of them has no brackets and is passed over in that search.
static const QStringList &oracleTypes()
{
    static const QStringList types = {u"VARCHAR2(255)"_s,
                                      u"VARCHAR2(4000)"_s,
                                      u"NVARCHAR2(255)"_s,
                                      u"CHAR(255)"_s,
                                      u"NCHAR(255)"_s,
                                      u"NUMBER"_s,
                                      u"NUMBER(10)"_s,
                                      u"NUMBER(10,2)"_s,
                                      u"NUMBER(19)"_s,
                                      u"NUMBER(1)"_s,
                                      u"FLOAT"_s,
                                      u"BINARY_FLOAT"_s,
                                      u"BINARY_DOUBLE"_s,
                                      u"INTEGER"_s,
                                      u"CLOB"_s,
                                      u"NCLOB"_s,
                                      u"BLOB"_s,
                                      u"BFILE"_s,
                                      u"DATE"_s,
                                      u"TIMESTAMP"_s,
                                      u"TIMESTAMP(6)"_s,
                                      u"TIMESTAMP WITH TIME ZONE"_s,
                                      u"TIMESTAMP WITH LOCAL TIME ZONE"_s,
                                      u"INTERVAL YEAR TO MONTH"_s,
                                      u"INTERVAL DAY TO SECOND"_s,
                                      u"RAW(16)"_s,
                                      u"RAW(2000)"_s,
                                      u"LONG RAW"_s,
                                      u"LONG"_s,
                                      u"ROWID"_s,
                                      u"UROWID"_s,
                                      u"XMLTYPE"_s,
                                      u"JSON"_s,
                                      u"VARCHAR2(36)"_s};
    return types;
}

// Several spellings of one type stand side by side, such as "character varying" and "varchar", and
// each remains a choice of its own because only equal base names are merged.
static const QStringList &postgresTypes()
{
    static const QStringList types = {u"smallint"_s,
                                      u"integer"_s,
                                      u"bigint"_s,
                                      u"smallserial"_s,
                                      u"serial"_s,
                                      u"bigserial"_s,
                                      u"numeric(10,2)"_s,
                                      u"decimal(10,2)"_s,
                                      u"real"_s,
                                      u"double precision"_s,
                                      u"money"_s,
                                      u"character(255)"_s,
                                      u"character varying(255)"_s,
                                      u"char(255)"_s,
                                      u"varchar(255)"_s,
                                      u"text"_s,
                                      u"bytea"_s,
                                      u"boolean"_s,
                                      u"date"_s,
                                      u"time"_s,
                                      u"time with time zone"_s,
                                      u"timestamp"_s,
                                      u"timestamp with time zone"_s,
                                      u"interval"_s,
                                      u"uuid"_s,
                                      u"json"_s,
                                      u"jsonb"_s,
                                      u"cidr"_s,
                                      u"inet"_s,
                                      u"macaddr"_s,
                                      u"macaddr8"_s,
                                      u"point"_s,
                                      u"line"_s,
                                      u"lseg"_s,
                                      u"box"_s,
                                      u"path"_s,
                                      u"polygon"_s,
                                      u"circle"_s,
                                      u"integer[]"_s,
                                      u"text[]"_s,
                                      u"xml"_s,
                                      u"int4range"_s,
                                      u"int8range"_s,
                                      u"numrange"_s,
                                      u"tsrange"_s,
                                      u"tstzrange"_s,
                                      u"daterange"_s,
                                      u"tsvector"_s,
                                      u"tsquery"_s,
                                      u"bit(1)"_s,
                                      u"bit varying(255)"_s,
                                      u"oid"_s};
    return types;
}

// The two engines akin to Postgres share its list. The switch has no default, so a compiler can
// warn when an engine is added and not handled.
const QStringList &columnTypesForEngine(const Dialect &dialect)
{
    switch (dialect.engine) {
    case EngineId::MySql:
        return mySqlTypes();
    case EngineId::Sqlite:
        return sqliteTypes();
    case EngineId::SqlServer:
        return sqlServerTypes();
    case EngineId::Oracle:
        return oracleTypes();
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        break;
    }
    return postgresTypes();
}

// varchar(255) and varchar(max) both become "varchar". removeDuplicates keeps the first of equal
// names, so the choices stay in the order of the list.
QStringList columnTypeChoices(const Dialect &dialect)
{
    QStringList choices;
    for (const QString &type : columnTypesForEngine(dialect))
        choices += baseTypeName(type);
    choices.removeDuplicates();
    return choices;
}

// Blanks and letter case do not count outside the quotes of an enum's values.
static QString withoutLooks(QStringView type)
{
    QString text;
    // The quote that is open at the moment, or null outside of quotes.
    QChar quote;
    for (const QChar letter : type) {
        // Inside quotes each letter is copied as it is. A doubled quote closes and at once opens
        // again, so 'it''s' comes through whole.
        if (!quote.isNull()) {
            text += letter;
            if (letter == quote)
                quote = {};
            continue;
        }
        // The opening quote is no blank, so the lines below still add it to the text.
        if (letter == u'\'' || letter == u'"')
            quote = letter;
        if (!letter.isSpace())
            text += letter.toLower();
    }
    return text;
}

// Expects what withoutLooks returns, in lower case and without blanks. That is why the table says
// "doubleprecision" and "charactervarying". A name without an alias comes back unchanged.
static QString typeAliasOf(const QString &base)
{
    struct Alias
    {
        QStringView name, type;
    };
    static constexpr Alias aliases[] = {
        {u"integer", u"int"},      {u"int4", u"int"},
        {u"boolean", u"bool"},     {u"doubleprecision", u"double"},
        {u"float8", u"double"},    {u"charactervarying", u"varchar"},
        {u"varchar2", u"varchar"}, {u"number", u"numeric"},
    };
    for (const Alias &alias : aliases) {
        if (base == alias.name)
            return alias.type.toString();
    }
    return base;
}

// Only the name before the first bracket is replaced by its alias, while the rest has to be equal.
// "NUMBER(10)" and "numeric(10)" both become "numeric(10)", but varchar(100) and varchar(255) stay
// apart.
bool typesEquivalent(QStringView one, QStringView other)
{
    const auto plain = [](QStringView type) {
        const QString text = withoutLooks(type);
        const qsizetype bracket = text.indexOf(u'(');
        return bracket < 0 ? typeAliasOf(text)
                           : typeAliasOf(text.first(bracket)) % text.sliced(bracket);
    };
    return plain(one) == plain(other);
}

// Tries four ways from strict to loose and takes the first hit: the name without its parameter,
// the base name without its sign, a synonym, and last the family. A looser way earlier would hide
// the exact entry. If none fits, the result is empty.
QString columnTypeChoiceFor(const Dialect &dialect, QStringView type)
{
    const QStringList choices = columnTypeChoices(dialect);
    // Keeps the words behind the brackets, so "TIMESTAMP(6) WITH TIME ZONE" finds its own choice
    // and not the plain TIMESTAMP.
    const QString whole = withTypeParameter(type, {}); // "TIMESTAMP WITH TIME ZONE"
    // The plus takes both words off "int unsigned zerofill", which leaves "int".
    static const QRegularExpression sign(u"( unsigned| zerofill)+$"_s,
                                         QRegularExpression::CaseInsensitiveOption);
    const QString base = baseTypeName(type).trimmed().remove(sign);
    const QString family = normalizeTypeName(dialect, type);
    // Returns the first choice that matches, in the order of the list, or an empty string, which
    // the steps below read as not found.
    const auto find = [&](auto matches) {
        const auto choice = std::find_if(choices.begin(), choices.end(), matches);
        return choice == choices.end() ? QString() : *choice;
    };
    // Case is ignored because the lists differ in it: Oracle's is in capitals, the others in small
    // letters.
    const auto isNamed = [](const QString &wanted) {
        return [wanted](const QString &name) {
            return name.compare(wanted, Qt::CaseInsensitive) == 0;
        };
    };
    QString choice = find(isNamed(whole));
    if (choice.isEmpty())
        choice = find(isNamed(base));
    // Finds "integer" for the "int4" of Postgres, since both have the alias "int".
    if (choice.isEmpty())
        choice = find([&](const QString &name) { return typesEquivalent(name, base); });
    // On SQLite "DOUBLE PRECISION" normalizes to "real", and so does the choice "real". Of several
    // choices in one family the first in the list wins.
    if (choice.isEmpty())
        choice
            = find([&](const QString &name) { return normalizeTypeName(dialect, name) == family; });
    return choice;
}

static QString parameterisedType(const Dialect &dialect, QStringView baseName)
{
    // The bracket is part of the search, so "char" does not hit "character(255)" and "bit" does
    // not hit "bit varying(255)".
    const QString start = baseName % u'(';
    for (const QString &type : columnTypesForEngine(dialect)) {
        if (type.startsWith(start, Qt::CaseInsensitive))
            return type;
    }
    return {};
}

// Goes by the list and not by what the engine would allow: the Postgres list has "timestamp"
// without brackets, so here it takes none.
bool typeTakesParameter(const Dialect &dialect, QStringView baseName)
{
    return !parameterisedType(dialect, baseName).isEmpty();
}

// Without an entry in brackets the search gives an empty string, and so the parameter is empty
// too.
QString defaultTypeParameter(const Dialect &dialect, QStringView baseName)
{
    return typeParameterOf(parameterisedType(dialect, baseName));
}

// Reads from the first opening to the last closing bracket, so brackets within the values of an
// enum do no harm. Missing brackets, or a closing one that comes first, give an empty string.
QString typeParameterOf(QStringView type)
{
    const qsizetype open = type.indexOf(u'(');
    const qsizetype close = type.lastIndexOf(u')');
    if (open < 0 || close < open)
        return {};
    // Copies the part out of the view, so the result stays valid when the text behind the view is
    // gone, as it is in defaultTypeParameter.
    return type.sliced(open + 1, close - open - 1).trimmed().toString();
}

// Where the words begin that follow a type's parameter: " unsigned", " WITH TIME ZONE".
static qsizetype suffixStart(QStringView type)
{
    // Without any of these words the type's end is the answer. Otherwise the earliest one counts:
    // in "int unsigned zerofill" they begin at 3 and 12, and the result is 3.
    qsizetype start = type.size();
    for (const QStringView suffix :
         {u" unsigned", u" signed", u" zerofill", u" with ", u" without "}) {
        const qsizetype found = type.indexOf(suffix, 0, Qt::CaseInsensitive);
        if (found >= 0)
            start = qMin(start, found);
    }
    return start;
}

// "INTERVAL DAY(2) TO SECOND(6)" has two that no field shows.
static QString plainInterval(QStringView type)
{
    // Matches digits in brackets only and removes each such pair, which turns the example into
    // "INTERVAL DAY TO SECOND".
    static const QRegularExpression number(u"\\(\\d+\\)"_s);
    return type.toString().remove(number);
}

// Replaces what stands in brackets, adds brackets where there are none, or removes them if the
// parameter is blank. The words behind them are kept in all three cases.
QString withTypeParameter(QStringView type, QStringView parameter)
{
    // Comes first because the general way below cuts from the first to the last bracket and would
    // lose the " TO SECOND" between the two numbers.
    if (type.startsWith(u"interval ", Qt::CaseInsensitive) && parameter.isEmpty())
        return plainInterval(type);
    qsizetype open = type.indexOf(u'(');
    // One past the closing bracket, or 0 if there is none. The check below then treats the type as
    // one without brackets and sets both ends to the same place, so that nothing is cut out.
    qsizetype end = type.lastIndexOf(u')') + 1;
    if (open < 0 || end <= open)
        open = end = suffixStart(type);
    const QString brackets
        = parameter.trimmed().isEmpty() ? QString() : u'(' % parameter.toString() % u')';
    // For "decimal(10,2) unsigned" open is 7 and end is 13, so with "12,4" the parts are
    // "decimal", "(12,4)" and " unsigned".
    return type.first(open) % brackets % type.sliced(end);
}

// Expects the name without brackets, as it is compared whole. Blanks around it and letter case do
// not matter, and a name that is in no group gets "Length".
QString typeParameterLabel(QStringView baseName)
{
    static const QStringList withPrecision
        = {u"decimal"_s,   u"numeric"_s, u"number"_s,    u"float"_s,         u"money"_s,
           u"timestamp"_s, u"time"_s,    u"datetime2"_s, u"datetimeoffset"_s};
    const QString name = baseName.trimmed().toString().toLower();
    if (withPrecision.contains(name))
        return u"Precision"_s;
    if (name == u"bit" || name == u"raw")
        return u"Size"_s;
    if (name == u"enum" || name == u"set")
        return u"Values"_s;
    return u"Length"_s;
}

// Maps a type to the name of its family and forgets the parameter on the way: "decimal(12,4)"
// becomes "numeric". The result serves to compare types and does not describe a column exactly.
QString normalizeTypeName(const Dialect &dialect, QStringView type)
{
    const QString text = type.toString().toLower().trimmed();
    const QString base = baseTypeName(text);
    const auto isOneOf = [&](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), base) != names.end();
    };
    // bigint is left out, so it stays a family of its own and is not matched with the smaller
    // integers.
    if (isOneOf({u"integer", u"int4", u"int", u"mediumint", u"smallint", u"tinyint"}))
        return isSqliteType(dialect) ? u"integer"_s : u"int"_s;
    // The 255 is part of a fixed name, not a length that was read: "character varying(9)" gives
    // the same text.
    if (isOneOf({u"character varying", u"nvarchar", u"varchar", u"varchar2"}))
        return u"varchar(255)"_s;
    if (base == u"text")
        return u"text"_s;
    if (isOneOf({u"double", u"double precision", u"float", u"float8", u"real"}))
        return isSqliteType(dialect) ? u"real"_s : u"float"_s;
    // bit counts as a truth value on every engine here, whatever its length.
    if (isOneOf({u"bool", u"boolean", u"bit"}))
        return u"boolean"_s;
    if (isOneOf({u"datetime", u"datetime2", u"timestamp", u"timestamptz"}))
        return u"timestamp"_s;
    if (isOneOf({u"numeric", u"decimal"}))
        return u"numeric"_s;
    // A type of no family keeps its parameter and is only trimmed and put in lower case, so
    // "char(9)" stays "char(9)".
    return text;
}

// Precision and scale may each be missing. Neither gives NUMBER, a precision of 10 with scale 0 or
// none gives NUMBER(10), and 5 with -2 gives NUMBER(5,-2).
static QString oracleNumberText(const OracleColumnType &type)
{
    const int scale = type.scale.value_or(0);
    if (!type.precision && !type.scale)
        return type.name;
    // The star stands for a precision that was not given, and is needed when only a scale is
    // known: scale 0 alone gives NUMBER(*,0).
    const QString precision = type.precision ? QString::number(*type.precision) : u"*"_s;
    // Without its 0 the whole number of any length would take fractions.
    return scale == 0 && type.precision
        ? QString(type.name % u'(' % precision % u')')
        : QString(type.name % u'(' % precision % u',' % QString::number(scale) % u')');
}

// Each type takes its number from another field: characters or bytes for texts, precision for
// FLOAT, bytes for RAW, scale for TIMESTAMP. All other types are written by name alone, even if
// they come with a size, as a CLOB with 4000 bytes does.
QString oracleTypeText(const OracleColumnType &type)
{
    const auto isOneOf = [&type](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), type.name) != names.end();
    };
    // A length that is missing or 0 leaves the bare name, so no empty brackets or "(0)" are
    // written.
    const auto with = [&type](std::optional<int> length, QStringView unit = {}) {
        return length.value_or(0) > 0
            ? QString(type.name % u'(' % QString::number(*length) % unit % u')')
            : type.name;
    };
    // The count of characters goes first if there is one: a column of 80 bytes and 20 characters
    // is written with 20.
    const std::optional<int> length
        = type.characters.value_or(0) > 0 ? type.characters : type.bytes;
    // The word is added only for a column that counts in characters. Otherwise the number stands
    // alone, as in CHAR(3).
    if (isOneOf({u"VARCHAR2", u"CHAR"}))
        return with(length, type.countsCharacters ? QStringView(u" CHAR") : QStringView());
    if (isOneOf({u"NVARCHAR2", u"NCHAR"})) // always in characters, and never with the word
        return with(length);
    if (type.name == u"NUMBER")
        return oracleNumberText(type);
    if (type.name == u"FLOAT")
        return with(type.precision);
    if (type.name == u"RAW")
        return with(type.bytes);
    // The name may hold its digits already, as "TIMESTAMP(3)" does, and is then left as it is.
    // Otherwise withTypeParameter puts them before the words: scale 6 makes "TIMESTAMP(6) WITH
    // TIME ZONE".
    if (type.name.startsWith(u"TIMESTAMP") && !type.name.contains(u'(')
        && type.scale.value_or(0) > 0)
        return withTypeParameter(type.name, QString::number(*type.scale));
    return type.name;
}

// Compares the whole name, brackets included, so apart from varchar a type with a parameter is not
// translated. What is not known here is returned just as it came, like NUMBER(10,2).
QString oracleTypeFor(QStringView type)
{
    const QString name = type.trimmed().toString().toLower();
    const auto isOneOf = [&](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), name) != names.end();
    };
    // 36 is the length of a UUID written as text: 32 hex digits and 4 hyphens.
    if (name == u"uuid")
        return u"VARCHAR2(36)"_s;
    // Oracle demands a length for VARCHAR2, so a name that comes without one gets 255.
    if (isOneOf({u"varchar", u"character varying", u"varchar2", u"nvarchar", u"nvarchar2", u"char",
                 u"nchar"}))
        return u"VARCHAR2(255)"_s;
    // The bracket in the test keeps "varchar2(50)" out, which the replacement would turn into
    // "VARCHAR22(50)". Only the name changes, and "Varchar(50)" keeps its 50.
    if (name.startsWith(u"varchar("))
        return type.toString().replace(u"varchar"_s, u"VARCHAR2"_s, Qt::CaseInsensitive);
    if (isOneOf({u"text", u"json", u"jsonb"}))
        return u"CLOB"_s;
    if (isOneOf({u"boolean", u"bool"}))
        return u"NUMBER(1)"_s;
    if (isOneOf({u"integer", u"int", u"bigint", u"smallint", u"tinyint"}))
        return u"NUMBER(*,0)"_s; // a bare NUMBER takes fractions
    // Here the fractions are wanted, so neither precision nor scale is given.
    if (isOneOf({u"double", u"real", u"float"}))
        return u"NUMBER"_s;
    return type.toString();
}
