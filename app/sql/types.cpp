#include "sql/types.h"

#include "sql/names.h"

#include <QRegularExpression>
#include <QStringBuilder>

#include <algorithm>

static const QStringList &mySqlTypes()
{
    static const QStringList types
        = {u"tinyint"_qs,        u"smallint"_qs,    u"mediumint"_qs,     u"int"_qs,
           u"integer"_qs,        u"bigint"_qs,      u"decimal(10,2)"_qs, u"numeric(10,2)"_qs,
           u"float"_qs,          u"double"_qs,      u"real"_qs,          u"bit(1)"_qs,
           u"boolean"_qs,        u"char(255)"_qs,   u"varchar(255)"_qs,  u"tinytext"_qs,
           u"text"_qs,           u"mediumtext"_qs,  u"longtext"_qs,      u"binary(255)"_qs,
           u"varbinary(255)"_qs, u"tinyblob"_qs,    u"blob"_qs,          u"mediumblob"_qs,
           u"longblob"_qs,       u"date"_qs,        u"time"_qs,          u"datetime"_qs,
           u"timestamp"_qs,      u"year"_qs,        u"json"_qs,          u"geometry"_qs,
           u"point"_qs,          u"linestring"_qs,  u"polygon"_qs,       u"enum('a','b')"_qs,
           u"set('a','b')"_qs,   u"varchar(36)"_qs, u"char(36)"_qs};
    return types;
}

static const QStringList &sqliteTypes()
{
    static const QStringList types
        = {u"integer"_qs, u"text"_qs, u"real"_qs, u"blob"_qs, u"numeric"_qs, u"boolean"_qs};
    return types;
}

static const QStringList &sqlServerTypes()
{
    static const QStringList types = {u"tinyint"_qs,
                                      u"smallint"_qs,
                                      u"int"_qs,
                                      u"bigint"_qs,
                                      u"decimal(18,2)"_qs,
                                      u"numeric(18,2)"_qs,
                                      u"float"_qs,
                                      u"real"_qs,
                                      u"money"_qs,
                                      u"smallmoney"_qs,
                                      u"bit"_qs,
                                      u"char(255)"_qs,
                                      u"varchar(255)"_qs,
                                      u"varchar(max)"_qs,
                                      u"nchar(255)"_qs,
                                      u"nvarchar(255)"_qs,
                                      u"nvarchar(max)"_qs,
                                      u"text"_qs,
                                      u"ntext"_qs,
                                      u"binary(255)"_qs,
                                      u"varbinary(255)"_qs,
                                      u"varbinary(max)"_qs,
                                      u"image"_qs,
                                      u"date"_qs,
                                      u"time"_qs,
                                      u"datetime"_qs,
                                      u"datetime2"_qs,
                                      u"datetimeoffset"_qs,
                                      u"smalldatetime"_qs,
                                      u"uniqueidentifier"_qs,
                                      u"xml"_qs,
                                      u"geometry"_qs,
                                      u"geography"_qs,
                                      u"hierarchyid"_qs,
                                      u"sql_variant"_qs,
                                      u"rowversion"_qs};
    return types;
}

static const QStringList &oracleTypes()
{
    static const QStringList types = {u"VARCHAR2(255)"_qs,
                                      u"VARCHAR2(4000)"_qs,
                                      u"NVARCHAR2(255)"_qs,
                                      u"CHAR(255)"_qs,
                                      u"NCHAR(255)"_qs,
                                      u"NUMBER"_qs,
                                      u"NUMBER(10)"_qs,
                                      u"NUMBER(10,2)"_qs,
                                      u"NUMBER(19)"_qs,
                                      u"NUMBER(1)"_qs,
                                      u"FLOAT"_qs,
                                      u"BINARY_FLOAT"_qs,
                                      u"BINARY_DOUBLE"_qs,
                                      u"INTEGER"_qs,
                                      u"CLOB"_qs,
                                      u"NCLOB"_qs,
                                      u"BLOB"_qs,
                                      u"BFILE"_qs,
                                      u"DATE"_qs,
                                      u"TIMESTAMP"_qs,
                                      u"TIMESTAMP(6)"_qs,
                                      u"TIMESTAMP WITH TIME ZONE"_qs,
                                      u"TIMESTAMP WITH LOCAL TIME ZONE"_qs,
                                      u"INTERVAL YEAR TO MONTH"_qs,
                                      u"INTERVAL DAY TO SECOND"_qs,
                                      u"RAW(16)"_qs,
                                      u"RAW(2000)"_qs,
                                      u"LONG RAW"_qs,
                                      u"LONG"_qs,
                                      u"ROWID"_qs,
                                      u"UROWID"_qs,
                                      u"XMLTYPE"_qs,
                                      u"JSON"_qs,
                                      u"VARCHAR2(36)"_qs};
    return types;
}

static const QStringList &postgresTypes()
{
    static const QStringList types = {u"smallint"_qs,
                                      u"integer"_qs,
                                      u"bigint"_qs,
                                      u"smallserial"_qs,
                                      u"serial"_qs,
                                      u"bigserial"_qs,
                                      u"numeric(10,2)"_qs,
                                      u"decimal(10,2)"_qs,
                                      u"real"_qs,
                                      u"double precision"_qs,
                                      u"money"_qs,
                                      u"character(255)"_qs,
                                      u"character varying(255)"_qs,
                                      u"char(255)"_qs,
                                      u"varchar(255)"_qs,
                                      u"text"_qs,
                                      u"bytea"_qs,
                                      u"boolean"_qs,
                                      u"date"_qs,
                                      u"time"_qs,
                                      u"time with time zone"_qs,
                                      u"timestamp"_qs,
                                      u"timestamp with time zone"_qs,
                                      u"interval"_qs,
                                      u"uuid"_qs,
                                      u"json"_qs,
                                      u"jsonb"_qs,
                                      u"cidr"_qs,
                                      u"inet"_qs,
                                      u"macaddr"_qs,
                                      u"macaddr8"_qs,
                                      u"point"_qs,
                                      u"line"_qs,
                                      u"lseg"_qs,
                                      u"box"_qs,
                                      u"path"_qs,
                                      u"polygon"_qs,
                                      u"circle"_qs,
                                      u"integer[]"_qs,
                                      u"text[]"_qs,
                                      u"xml"_qs,
                                      u"int4range"_qs,
                                      u"int8range"_qs,
                                      u"numrange"_qs,
                                      u"tsrange"_qs,
                                      u"tstzrange"_qs,
                                      u"daterange"_qs,
                                      u"tsvector"_qs,
                                      u"tsquery"_qs,
                                      u"bit(1)"_qs,
                                      u"bit varying(255)"_qs,
                                      u"oid"_qs};
    return types;
}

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
    QChar quote;
    for (const QChar letter : type) {
        if (!quote.isNull()) {
            text += letter;
            if (letter == quote)
                quote = {};
            continue;
        }
        if (letter == u'\'' || letter == u'"')
            quote = letter;
        if (!letter.isSpace())
            text += letter.toLower();
    }
    return text;
}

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

QString columnTypeChoiceFor(const Dialect &dialect, QStringView type)
{
    const QStringList choices = columnTypeChoices(dialect);
    const QString whole = withTypeParameter(type, {}); // "TIMESTAMP WITH TIME ZONE"
    const QString base = baseTypeName(type).trimmed();
    const QString family = normalizeTypeName(dialect, type);
    const auto find = [&](auto matches) {
        const auto choice = std::find_if(choices.begin(), choices.end(), matches);
        return choice == choices.end() ? QString() : *choice;
    };
    const auto isNamed = [](const QString &wanted) {
        return [wanted](const QString &name) {
            return name.compare(wanted, Qt::CaseInsensitive) == 0;
        };
    };
    QString choice = find(isNamed(whole));
    if (choice.isEmpty())
        choice = find(isNamed(base));
    if (choice.isEmpty())
        choice = find([&](const QString &name) { return typesEquivalent(name, base); });
    if (choice.isEmpty())
        choice
            = find([&](const QString &name) { return normalizeTypeName(dialect, name) == family; });
    return choice;
}

static QString parameterisedType(const Dialect &dialect, QStringView baseName)
{
    const QString start = baseName % u'(';
    for (const QString &type : columnTypesForEngine(dialect)) {
        if (type.startsWith(start, Qt::CaseInsensitive))
            return type;
    }
    return {};
}

bool typeTakesParameter(const Dialect &dialect, QStringView baseName)
{
    return !parameterisedType(dialect, baseName).isEmpty();
}

QString defaultTypeParameter(const Dialect &dialect, QStringView baseName)
{
    return typeParameterOf(parameterisedType(dialect, baseName));
}

QString typeParameterOf(QStringView type)
{
    const qsizetype open = type.indexOf(u'(');
    const qsizetype close = type.lastIndexOf(u')');
    if (open < 0 || close < open)
        return {};
    return type.sliced(open + 1, close - open - 1).trimmed().toString();
}

// Where the words begin that follow a type's parameter: " unsigned", " WITH TIME ZONE".
static qsizetype suffixStart(QStringView type)
{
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
    static const QRegularExpression number(u"\\(\\d+\\)"_qs);
    return type.toString().remove(number);
}

QString withTypeParameter(QStringView type, QStringView parameter)
{
    if (type.startsWith(u"interval ", Qt::CaseInsensitive) && parameter.isEmpty())
        return plainInterval(type);
    qsizetype open = type.indexOf(u'(');
    qsizetype end = type.lastIndexOf(u')') + 1;
    if (open < 0 || end <= open)
        open = end = suffixStart(type);
    const QString brackets
        = parameter.trimmed().isEmpty() ? QString() : u'(' % parameter.toString() % u')';
    return type.first(open) % brackets % type.sliced(end);
}

QString typeParameterLabel(QStringView baseName)
{
    static const QStringList withPrecision
        = {u"decimal"_qs,   u"numeric"_qs, u"number"_qs,    u"float"_qs,         u"money"_qs,
           u"timestamp"_qs, u"time"_qs,    u"datetime2"_qs, u"datetimeoffset"_qs};
    const QString name = baseName.trimmed().toString().toLower();
    if (withPrecision.contains(name))
        return u"Precision"_qs;
    if (name == u"bit" || name == u"raw")
        return u"Size"_qs;
    if (name == u"enum" || name == u"set")
        return u"Values"_qs;
    return u"Length"_qs;
}

QString normalizeTypeName(const Dialect &dialect, QStringView type)
{
    const QString text = type.toString().toLower().trimmed();
    const QString base = baseTypeName(text);
    const auto isOneOf = [&](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), base) != names.end();
    };
    if (isOneOf({u"integer", u"int4", u"int", u"mediumint", u"smallint", u"tinyint"}))
        return isSqliteType(dialect) ? u"integer"_qs : u"int"_qs;
    if (isOneOf({u"character varying", u"nvarchar", u"varchar", u"varchar2"}))
        return u"varchar(255)"_qs;
    if (base == u"text")
        return u"text"_qs;
    if (isOneOf({u"double", u"double precision", u"float", u"float8", u"real"}))
        return isSqliteType(dialect) ? u"real"_qs : u"float"_qs;
    if (isOneOf({u"bool", u"boolean", u"bit"}))
        return u"boolean"_qs;
    if (isOneOf({u"datetime", u"datetime2", u"timestamp", u"timestamptz"}))
        return u"timestamp"_qs;
    if (isOneOf({u"numeric", u"decimal"}))
        return u"numeric"_qs;
    return text;
}

static QString oracleNumberText(const OracleColumnType &type)
{
    const int scale = type.scale.value_or(0);
    if (!type.precision && !type.scale)
        return type.name;
    const QString precision = type.precision ? QString::number(*type.precision) : u"*"_qs;
    // Without its 0 the whole number of any length would take fractions.
    return scale == 0 && type.precision
        ? QString(type.name % u'(' % precision % u')')
        : QString(type.name % u'(' % precision % u',' % QString::number(scale) % u')');
}

QString oracleTypeText(const OracleColumnType &type)
{
    const auto isOneOf = [&type](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), type.name) != names.end();
    };
    const auto with = [&type](std::optional<int> length, QStringView unit = {}) {
        return length.value_or(0) > 0
            ? QString(type.name % u'(' % QString::number(*length) % unit % u')')
            : type.name;
    };
    const std::optional<int> length
        = type.characters.value_or(0) > 0 ? type.characters : type.bytes;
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
    if (type.name.startsWith(u"TIMESTAMP") && !type.name.contains(u'(')
        && type.scale.value_or(0) > 0)
        return withTypeParameter(type.name, QString::number(*type.scale));
    return type.name;
}

QString oracleTypeFor(QStringView type)
{
    const QString name = type.trimmed().toString().toLower();
    const auto isOneOf = [&](std::initializer_list<QStringView> names) {
        return std::find(names.begin(), names.end(), name) != names.end();
    };
    if (name == u"uuid")
        return u"VARCHAR2(36)"_qs;
    if (isOneOf({u"varchar", u"character varying", u"varchar2", u"nvarchar", u"nvarchar2", u"char",
                 u"nchar"}))
        return u"VARCHAR2(255)"_qs;
    if (name.startsWith(u"varchar("))
        return type.toString().replace(u"varchar"_qs, u"VARCHAR2"_qs, Qt::CaseInsensitive);
    if (isOneOf({u"text", u"json", u"jsonb"}))
        return u"CLOB"_qs;
    if (isOneOf({u"boolean", u"bool"}))
        return u"NUMBER(1)"_qs;
    if (isOneOf({u"integer", u"int", u"bigint", u"smallint", u"tinyint"}))
        return u"NUMBER(*,0)"_qs; // a bare NUMBER takes fractions
    if (isOneOf({u"double", u"real", u"float"}))
        return u"NUMBER"_qs;
    return type.toString();
}
