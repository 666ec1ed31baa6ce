#include "sql/row_changes.h"

#include "sql/keyword.h"
#include "sql/literals.h"
#include "sql/names.h"
#include "sql/typed_values.h"

#include <QLocale>
#include <QStringBuilder>

using namespace Qt::StringLiterals;

static bool isNumber(ValueKind kind)
{
    return kind == ValueKind::Int || kind == ValueKind::Double || kind == ValueKind::Decimal;
}

// A number in quotes is read as the column's own type: 19.99 never equals a real, '19.99' does.
static QString postgresCondition(const Dialect &dialect, const RowTarget::KeyColumn &column,
                                 bool isRealKey, const SqlValue &value)
{
    QString literal = sqlValueLiteral(dialect, value);
    if (literal.isEmpty())
        return {};
    if (isNumber(value.kind) && !literal.startsWith(u'\''))
        literal = u'\'' % literal % u'\'';
    const QString name = quoteIdentifier(dialect, column.name);
    // Many types have no "=", or one that takes different values for equal.
    const bool isPlainText = classifyColumnType(dialect, column.type) == ColumnTypeClass::Text
        && !isOneOf(column.type, {"citext"});
    const bool comparesText = !isRealKey && value.kind == ValueKind::Text && !isPlainText;
    const QString compared = comparesText ? QString(u"concat(" % name % u')') : name;
    return compared % u" = " % literal;
}

static QString mySqlCondition(const Dialect &dialect, const RowTarget::KeyColumn &column,
                              bool isRealKey, const SqlValue &value)
{
    const QString literal = sqlValueLiteral(dialect, value);
    if (literal.isEmpty())
        return {};
    const QString name = quoteIdentifier(dialect, column.name);
    // A FLOAT is shown with fewer digits than it is compared with.
    if (isNumber(value.kind)
        && baseTypeName(column.type).startsWith(u"float", Qt::CaseInsensitive)) {
        const double number = value.kind == ValueKind::Double ? value.real : value.bytes.toDouble();
        return u"CONCAT(" % name % u") + 0e0 = "
            % QString::number(number, 'e', QLocale::FloatingPointShortest);
    }
    // As dates the server refuses these, also where it keeps some.
    const bool hasZeros = value.kind == ValueKind::Date || value.kind == ValueKind::DateTime
        ? value.bytes.startsWith("0000-") || value.bytes.left(10).contains("-00")
        : false;
    if (hasZeros)
        return u"CONCAT(" % name % u") = " % literal;
    // In the hour that comes twice when summer ends, two moments have one text, and "=" means the
    // first of them. The range is for the index.
    if (value.kind == ValueKind::DateTime && isOneOf(baseTypeName(column.type), {"timestamp"})) {
        return name % u" BETWEEN TIMESTAMP(" % literal % u") - INTERVAL 2 HOUR AND TIMESTAMP("
            % literal % u") + INTERVAL 2 HOUR AND CONCAT(" % name % u") = " % literal;
    }
    // The plain "=" ignores letter case, but finds its row by the index.
    if (value.kind == ValueKind::Text && !isRealKey) {
        return literal.startsWith(u"_ucs2")
            ? QString(u"BINARY " % name % u" = BINARY " % literal)
            : QString(u"BINARY CONVERT(" % name % u" USING utf8mb4) = " % literal);
    }
    return name % u" = " % literal;
}

// "=" ignores letter case and trailing blanks, and binary values may end in more zeros. It does not
// exist for the old long types, XML and those of the server's extensions.
static QString sqlServerCondition(const Dialect &dialect, const RowTarget::KeyColumn &column,
                                  bool isRealKey, const SqlValue &value)
{
    const QString name = quoteIdentifier(dialect, column.name);
    const QString type = baseTypeName(column.type);
    if (isOneOf(type, {"sql_variant"}))
        return {}; // its type is unknown, and so is what it equals
    QString literal = sqlValueLiteral(dialect, value, column.type);
    if (literal.isEmpty())
        return {};
    // As a float, 0.1 never equals a real.
    if (isNumber(value.kind))
        return name % u" = '" % literal % u'\'';
    if (isRealKey || isOneOf(type, {"uniqueidentifier", "timestamp", "hierarchyid"}))
        return name % u" = " % literal;
    const auto sized = [&](const QString &compared, const QString &wanted) -> QString {
        return compared % u" = " % wanted % u" AND DATALENGTH("
            % compared.section(u" COLLATE "_s, 0, 0) % u") = DATALENGTH(" % wanted % u')';
    };
    if (value.kind == ValueKind::Bytes)
        return sized(u"CAST("_s % name % u" AS varbinary(max))", literal);
    if (value.kind == ValueKind::Text) {
        return sized(u"CAST("_s % name % u" AS nvarchar(max)) COLLATE Latin1_General_100_BIN2",
                     u"CAST("_s % literal % u" AS nvarchar(max))");
    }
    return name % u" = " % literal;
}

static QString condition(const Dialect &dialect, const RowTarget::KeyColumn &column, bool isRealKey,
                         const SqlValue &value)
{
    if (value.kind == ValueKind::Null)
        return quoteIdentifier(dialect, column.name) % u" IS NULL";
    if (isPostgresFamilyType(dialect))
        return postgresCondition(dialect, column, isRealKey, value);
    if (isMySqlType(dialect))
        return mySqlCondition(dialect, column, isRealKey, value);
    if (isSqlServerType(dialect))
        return sqlServerCondition(dialect, column, isRealKey, value);
    const QString literal = sqlValueLiteral(dialect, value, column.type);
    if (literal.isEmpty())
        return {};
    // A text that is no UTF-8 is received as bytes, and no bytes equal a text.
    if (isSqliteType(dialect) && value.kind == ValueKind::Bytes && !value.bytes.isValidUtf8()) {
        return quoteIdentifier(dialect, column.name) % u" IN (" % literal % u", CAST(" % literal
            % u" AS TEXT))";
    }
    const bool comparesLetters
        = isSqliteType(dialect) && !isRealKey && value.kind == ValueKind::Text;
    return quoteIdentifier(dialect, column.name) % u" = " % literal
        % (comparesLetters ? u" COLLATE BINARY"_s : QString());
}

QString keyCondition(const Dialect &dialect, const RowTarget::KeyColumn &column,
                     const SqlValue &value)
{
    return condition(dialect, column, true, value);
}

// SQLite's schemas are its attached files, of which two may have a table of that name.
static QString tableName(const Dialect &dialect, const RowTarget &target)
{
    if (isSqliteType(dialect) && !target.schema.isEmpty()) {
        return quoteIdentifier(dialect, target.schema) % u'.'
            % quoteIdentifier(dialect, target.table);
    }
    return qualifyName(dialect, target.schema, target.table);
}

static QString copyStatement(const Dialect &dialect, const QString &table, const QString &where,
                             const RowTarget &target, const QList<ColumnValue> &values,
                             const QStringList &literals)
{
    QStringList names;
    QStringList sources;
    for (const QString &column : target.copied) {
        const bool hasNewValue = std::any_of(values.begin(), values.end(),
                                             [&](const auto &one) { return one.column == column; });
        if (hasNewValue)
            continue;
        names.append(quoteIdentifier(dialect, column));
        sources.append(names.last());
    }
    for (qsizetype i = 0; i < values.size(); ++i) {
        names.append(quoteIdentifier(dialect, values[i].column));
        sources.append(literals[i]);
    }
    if (names.isEmpty() && isOracleType(dialect)) {
        return u"INSERT INTO " % table % u" (" % quoteIdentifier(dialect, target.key.first().name)
            % u") VALUES (DEFAULT)";
    }
    if (names.isEmpty()) {
        return u"INSERT INTO " % table
            % (isMySqlType(dialect) ? u" () VALUES ()" : u" DEFAULT VALUES");
    }
    return u"INSERT INTO " % table % u" (" % names.join(u", ") % u") SELECT " % sources.join(u", ")
        % u" FROM " % table % u" WHERE " % where;
}

// A typed value. On Oracle and SQL Server the session decides what a plain text means as a date.
static QString literalOf(const Dialect &dialect, const RowTarget &target, const ColumnValue &typed)
{
    const QString type = target.types.value(typed.column);
    const bool isDate = isSqlServerType(dialect) && typed.value.kind == ValueKind::Text
        && classifyColumnType(dialect, type) == ColumnTypeClass::Temporal;
    return sqlValueLiteral(dialect, typed.value,
                           isDate || isOracleType(dialect) ? type : QString());
}

RowStatement rowChangeStatement(const Dialect &dialect, const RowTarget &target,
                                const RowChange &change)
{
    QString where;
    for (qsizetype i = 0; i < target.key.size(); ++i) {
        const QString part
            = condition(dialect, target.key[i], target.hasRealKey, change.key.value(i));
        if (part.isEmpty())
            return {.unwritableColumn = target.key[i].name};
        where += (i > 0 ? u" AND "_s : QString()) % part;
    }
    QStringList literals;
    for (const ColumnValue &one : change.values) {
        literals.append(literalOf(dialect, target, one));
        if (literals.last().isEmpty())
            return {.unwritableColumn = one.column};
    }

    const QString table = tableName(dialect, target);
    switch (change.kind) {
    case RowChange::Delete:
        return {.sql = u"DELETE FROM " % table % u" WHERE " % where};
    case RowChange::Copy:
        return {.sql = copyStatement(dialect, table, where, target, change.values, literals)};
    case RowChange::Update:
        break;
    }
    QStringList assignments;
    for (qsizetype i = 0; i < literals.size(); ++i)
        assignments.append(quoteIdentifier(dialect, change.values[i].column) % u" = "
                           % literals[i]);
    return {.sql = u"UPDATE " % table % u" SET " % assignments.join(u", ") % u" WHERE " % where};
}

// A failed conversion would take back all that the open transaction has changed.
static QString conversionCheck(const Dialect &dialect, const RowTarget &target,
                               const ColumnValue &typed)
{
    const QString type = target.types.value(typed.column);
    const ColumnTypeClass group = classifyColumnType(dialect, type);
    const bool converts = group == ColumnTypeClass::Numeric || group == ColumnTypeClass::Temporal
        || group == ColumnTypeClass::Boolean || group == ColumnTypeClass::Uuid;
    if (typed.value.kind != ValueKind::Text || !converts)
        return {};
    // As money, '1,5' is 15.
    const QString checked = isOneOf(type, {"money", "smallmoney"}) ? u"decimal(19, 4)"_s : type;
    // Databases of an old compatibility level know no TRY_CONVERT.
    return u"TRY_CAST("_s % literalOf(dialect, target, typed) % u" AS " % checked % u") IS NULL";
}

QString countingBatch(const Dialect &dialect, const RowTarget &target, const RowChange &change,
                      const QString &statement)
{
    if (!isSqlServerType(dialect))
        return {};
    QString batch;
    for (const ColumnValue &one : change.values) {
        const QString check = conversionCheck(dialect, target, one);
        if (check.isEmpty())
            continue;
        QString text
            = u"The value for %1 is no %2."_s.arg(one.column, target.types.value(one.column));
        const QString message = textLiteral(dialect, text.replace(u'%', u"%%"_s));
        batch += u"IF "_s % check % u" RAISERROR(" % message % u", 16, 1); ELSE ";
    }
    return batch % statement % u"; SELECT @@ROWCOUNT";
}
