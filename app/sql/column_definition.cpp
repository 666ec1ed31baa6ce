/*
 * Writes the parts of a table's SQL that describe one column or one foreign key, in the words of
 * each engine. buildColumnDefinition() joins the clauses in order and asks canAutoIncrement(),
 * uuidDefaultExpression() and defaultClause() what the engine takes for the type. defaultClause()
 * reads the expression token by token to see whether it needs parentheses. foreignKeyClause() puts
 * the key's own columns before referencesClause(). Nothing is kept between calls: each result
 * depends on the arguments alone.
 */
#include "sql/column_definition.h"

#include "sql/code_reader.h"
#include "sql/keyword.h"
#include "sql/names.h"
#include "sql/typed_values.h"
#include "sql/types.h"

#include <QStringBuilder>

using namespace Qt::StringLiterals;

// "int" of "INT(11) unsigned"; the length that MariaDB tells of each integer makes no difference.
static QString plainTypeName(const QString &type)
{
    const QString name = baseTypeName(type).trimmed().toLower();
    // Only "int" loses what follows it: "int unsigned" becomes "int", but "bigint unsigned" stays
    // whole, which is why isUnsignedLess() cuts the endings itself.
    return name.section(u' ', 0, 0) == u"int" ? u"int"_s : name;
}

static bool isUnsignedLess(const QString &type, std::initializer_list<const char *> names)
{
    QString name = plainTypeName(type);
    // The order counts, as ZEROFILL stands last: "bigint unsigned zerofill" loses " zerofill",
    // then " unsigned", and leaves "bigint".
    for (const QStringView ending : {u" zerofill", u" unsigned", u" signed"}) {
        if (name.endsWith(ending))
            name.chop(ending.size());
    }
    return isOneOf(name, names);
}

bool canAutoIncrement(const Dialect &dialect, const QString &type)
{
    switch (dialect.engine) {
    case EngineId::Sqlite:
        // The whole type has to match: SQLite numbers rows through INTEGER PRIMARY KEY, and "int"
        // does not do the same.
        return isOneOf(type.trimmed().toLower(), {"integer"});
    case EngineId::MySql:
        return isUnsignedLess(type,
                              {"int", "integer", "bigint", "smallint", "mediumint", "tinyint"});
    case EngineId::SqlServer:
        return isOneOf(plainTypeName(type), {"int", "bigint", "smallint", "tinyint"});
    case EngineId::Oracle:
        return type.contains(u"number", Qt::CaseInsensitive)
            || isOneOf(plainTypeName(type), {"int", "integer"});
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        break;
    }
    return isOneOf(plainTypeName(type), {"int", "integer", "bigint", "smallint"});
}

bool canGenerateUuid(const Dialect &dialect, const QString &type)
{
    const QString name = type.trimmed().toLower();
    switch (dialect.engine) {
    case EngineId::Sqlite:
        return false;
    case EngineId::MySql:
        return isOneOf(name, {"uuid", "varchar(36)", "char(36)"});
    case EngineId::SqlServer:
        return name == u"uniqueidentifier";
    case EngineId::Oracle:
        return name == u"uuid" || name.contains(u"varchar2(36)") || name.contains(u"varchar(36)")
            || name.contains(u"raw(16)");
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        break;
    }
    return name == u"uuid";
}

QString uuidDefaultExpression(const Dialect &dialect)
{
    switch (dialect.engine) {
    case EngineId::Sqlite:
        return {};
    case EngineId::MySql:
        // MySQL takes a function as a default only in parentheses, and buildColumnDefinition()
        // writes this text without asking defaultClause().
        return u"(uuid())"_s;
    case EngineId::SqlServer:
        return u"newid()"_s;
    case EngineId::Oracle:
        return u"LOWER(RAWTOHEX(SYS_GUID()))"_s;
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        break;
    }
    return u"gen_random_uuid()"_s;
}

QStringList onDeleteActions(const Dialect &dialect)
{
    QStringList actions{u"NO ACTION"_s, u"CASCADE"_s, u"SET NULL"_s};
    if (isOracleType(dialect))
        return actions;
    if (!isSqlServerType(dialect))
        actions << u"RESTRICT"_s;
    if (!isMySqlType(dialect)) // takes SET DEFAULT and forgets it
        actions << u"SET DEFAULT"_s;
    return actions;
}

// A value, a single word, or what stands in parentheses already.
static bool isPlainDefault(const Dialect &dialect, const QString &expression)
{
    CodeReader<char16_t> code(dialect, unitsOf(expression));
    if (!code.next())
        return true;
    if (code.isMark('-') || code.isMark('+')) {
        // A sign may stand before one number and nothing more: "-5" is plain, "-5 + 1" is not.
        const bool isNumber = code.next() && code.kind() == TokenKind::Number;
        return isNumber && !code.next();
    }
    const bool isMoment = isMySqlType(dialect)
        && isOneOf(code.keyword(), {"CURRENT_TIMESTAMP", "NOW", "LOCALTIME", "LOCALTIMESTAMP"});
    const bool isFunction = isMySqlType(dialect)
        && isOneOf(code.keyword(),
                   {"CURRENT_DATE", "CURRENT_TIME", "CURRENT_USER", "UTC_DATE", "UTC_TIME",
                    "UTC_TIMESTAMP"});
    if (isFunction)
        return false;
    // A MySQL character set before a text, as in _utf8mb4'abc', belongs to the value.
    const bool isCharacterSet = code.kind() == TokenKind::Word && code.text().starts_with(u'_');
    int depth = code.isMark('(') ? 1 : 0;
    const bool isBracketed = depth > 0;
    // Whatever follows at depth 0 makes it an expression. "(1) + 2" opens to depth 1, is back at 0
    // behind the ")", and the "+" there returns false, so it gets outer parentheses. "NOW(6)"
    // passes in MySQL, because a moment may open its own.
    while (code.next()) {
        if (code.kind() == TokenKind::Text && isCharacterSet)
            continue;
        if (depth == 0 && !(isMoment && code.isMark('(')))
            return false;
        depth += code.isMark('(') ? 1 : code.isMark(')') ? -1 : 0;
    }
    return depth == 0 || isBracketed;
}

// MySQL keeps no plain value for columns of these types.
static bool wantsExpression(const Dialect &dialect, const QString &type)
{
    const QString name = baseTypeName(type).toLower();
    return isMySqlType(dialect)
        && (name.endsWith(u"text") || name.endsWith(u"blob") || name == u"json"
            || isGeometryType(dialect, name));
}

QString defaultClause(const Dialect &dialect, const QString &expression, const QString &type)
{
    const QString text = expression.trimmed();
    const bool isNull = text.compare(u"NULL", Qt::CaseInsensitive) == 0;
    // Only SQLite and MySQL need the parentheses; the others take the expression as it is. In
    // MySQL '{}' for a json column becomes DEFAULT ('{}') though it is a plain value, while NULL
    // stays bare.
    const bool needsBrackets = (isSqliteType(dialect) || isMySqlType(dialect))
        && (!isPlainDefault(dialect, text)
            || (wantsExpression(dialect, type) && !isNull && !text.startsWith(u'(')));
    return u"DEFAULT "_s % (needsBrackets ? QString(u'(' % text % u')') : text);
}

static QString numberingClause(const Dialect &dialect, const QString &type)
{
    if (!canAutoIncrement(dialect, type))
        return {};
    if (isMySqlType(dialect))
        return u"AUTO_INCREMENT"_s;
    if (isSqlServerType(dialect))
        return u"IDENTITY(1,1)"_s;
    // SQLite has no clause of its own for this: the numbering is part of the primary key phrase in
    // buildColumnDefinition().
    return isSqliteType(dialect) ? QString() : u"GENERATED BY DEFAULT AS IDENTITY"_s;
}

QString buildColumnDefinition(const Dialect &dialect, const ColumnClauses &column)
{
    // Changed first, so that the tests below judge the type that is really written.
    const QString type = isOracleType(dialect) ? oracleTypeFor(column.type) : column.type;
    const QString check = column.check.trimmed();
    const bool isRowNumber
        = isSqliteType(dialect) && column.isPrimaryKey && canAutoIncrement(dialect, type);
    QStringList parts{quoteIdentifier(dialect, column.name)};
    // SQLite takes AUTOINCREMENT only right behind INTEGER PRIMARY KEY, so type, key and numbering
    // are one phrase, and default and NOT NULL are left out.
    if (isRowNumber && column.autoIncrement) {
        parts << u"INTEGER PRIMARY KEY AUTOINCREMENT"_s;
    } else {
        parts << type;
        // Empty when the type cannot be numbered; the column is then written without numbering and
        // without a default.
        if (column.autoIncrement)
            parts << numberingClause(dialect, type);
        else if (column.uuidDefault && !uuidDefaultExpression(dialect).isEmpty())
            parts << u"DEFAULT "_s % uuidDefaultExpression(dialect);
        if (!column.defaultValue.trimmed().isEmpty() && !column.uuidDefault
            && !column.autoIncrement)
            parts << defaultClause(dialect, column.defaultValue, type);
        if (column.isPrimaryKey)
            parts << u"PRIMARY KEY"_s;
        // By older settings it is NOT NULL and follows each UPDATE, unless it says so.
        const bool isTimestamp
            = isMySqlType(dialect) && isOneOf(plainTypeName(type), {"timestamp"});
        if (column.notNull && !isRowNumber)
            parts << u"NOT NULL"_s;
        else if (isTimestamp && !column.isPrimaryKey)
            parts << u"NULL"_s;
    }
    if (column.unique && !column.isPrimaryKey)
        parts << u"UNIQUE"_s;
    if (!check.isEmpty())
        parts << u"CHECK ("_s % check % u')';
    // Drops the empty clauses, which would leave double spaces in the joined text.
    parts.removeAll(QString());
    return parts.join(u' ');
}

static QString nameList(const Dialect &dialect, const QStringList &names)
{
    QStringList quoted;
    // The order is kept, since the columns of a foreign key pair with those of its target by
    // position.
    for (const QString &name : names)
        quoted << quoteIdentifier(dialect, name);
    return quoted.join(u", "_s);
}

QString referencesClause(const Dialect &dialect, const QString &schema, const ForeignKey &key)
{
    QString text = u"REFERENCES "_s
        % qualifyName(dialect, key.toSchema.isEmpty() ? schema : key.toSchema, key.toTable);
    // Without columns the server takes the primary key of the other table.
    if (!key.toColumns.isEmpty())
        text += u" ("_s % nameList(dialect, key.toColumns) % u')';
    if (!key.match.isEmpty())
        text += u" MATCH "_s % key.match;
    // NO ACTION is what servers do without the clause, and Oracle does not know the words, so it
    // is left out.
    if (!key.onDelete.isEmpty() && key.onDelete != u"NO ACTION")
        text += u" ON DELETE "_s % key.onDelete;
    if (!key.onUpdate.isEmpty() && key.onUpdate != u"NO ACTION")
        text += u" ON UPDATE "_s % key.onUpdate;
    // Goes last and as it stands, without quoting.
    return key.rest.isEmpty() ? text : text % u' ' % key.rest;
}

QString foreignKeyClause(const Dialect &dialect, const QString &schema, const ForeignKey &key)
{
    return u"FOREIGN KEY ("_s % nameList(dialect, key.columns) % u") "
        % referencesClause(dialect, schema, key);
}
