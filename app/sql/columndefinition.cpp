/*
 * Builds the SQL text of a column and of a foreign key for each engine, and tells which types an
 * engine can number or fill with UUIDs. buildColumnDefinition joins the parts of one column: name,
 * type, one source for the value (numbering, a UUID or a plain default), then the constraints.
 * foreignKeyClause puts the column list before referencesClause, which also serves alone. Nothing
 * is kept between calls.
 */
#include "sql/columndefinition.h"

#include "sql/codereader.h"
#include "sql/names.h"
#include "sql/types.h"

#include <QStringBuilder>

static bool isOneOf(const QString &type, std::initializer_list<const char *> names)
{
    return std::any_of(names.begin(), names.end(),
                       [&type](const char *name) { return type == QLatin1String(name); });
}

// "int" of "INT(11) unsigned"; the length that MariaDB tells of each integer makes no difference.
static QString plainTypeName(const QString &type)
{
    const QString name = baseTypeName(type).trimmed().toLower();
    return name.section(u' ', 0, 0) == u"int" ? u"int"_qs : name;
}

static bool isUnsignedLess(const QString &type, std::initializer_list<const char *> names)
{
    QString name = plainTypeName(type);
    // The endings go in the order of this list, so "bigint unsigned zerofill" loses "zerofill",
    // then "unsigned", and is left as "bigint". The blank in front keeps " signed" from matching
    // the tail of "unsigned".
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
        // SQLite numbers rows by itself only in a primary key declared exactly INTEGER; with INT
        // or BIGINT it is an ordinary column.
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
        // Brings its own parentheses: buildColumnDefinition writes it without defaultClause, and
        // MySQL takes this call as a default only inside them.
        return u"(uuid())"_qs;
    case EngineId::SqlServer:
        return u"newid()"_qs;
    case EngineId::Oracle:
        return u"LOWER(RAWTOHEX(SYS_GUID()))"_qs;
    case EngineId::Postgres:
    case EngineId::CockroachDb:
    case EngineId::YugabyteDb:
        break;
    }
    return u"gen_random_uuid()"_qs;
}

QStringList onDeleteActions(const Dialect &dialect)
{
    QStringList actions{u"NO ACTION"_qs, u"CASCADE"_qs, u"SET NULL"_qs};
    // Oracle has no words for NO ACTION either; it can be offered because referencesClause writes
    // nothing for it.
    if (isOracleType(dialect))
        return actions;
    if (!isSqlServerType(dialect))
        actions << u"RESTRICT"_qs;
    if (!isMySqlType(dialect)) // takes SET DEFAULT and forgets it
        actions << u"SET DEFAULT"_qs;
    return actions;
}

// A value, a single word, or what stands in parentheses already.
static bool isPlainDefault(const Dialect &dialect, const QString &expression)
{
    CodeReader<char16_t> code(dialect, unitsOf(expression));
    if (!code.next())
        return true;
    // A sign is plain only before a single number: -5 passes, -5 + 1 does not.
    if (code.isMark('-') || code.isMark('+')) {
        const bool isNumber = code.next() && code.kind() == TokenKind::Number;
        return isNumber && !code.next();
    }
    // These words may carry a precision on MySQL, so CURRENT_TIMESTAMP(6) stays bare; brackets
    // behind another name make an expression.
    const bool isMoment = isMySqlType(dialect)
        && isOneOf(code.keyword(), {"CURRENT_TIMESTAMP", "NOW", "LOCALTIME", "LOCALTIMESTAMP"});
    const bool isCharacterSet = code.kind() == TokenKind::Word && code.text().starts_with(u'_');
    int depth = code.isMark('(') ? 1 : 0;
    const bool isBracketed = depth > 0;
    while (code.next()) {
        if (code.kind() == TokenKind::Text && isCharacterSet)
            continue;
        // Anything more outside the brackets makes an expression. For (1) + (2) the depth goes 1,
        // 1, 0, and the + met at depth 0 gives false, although the text begins and ends with a
        // bracket.
        if (depth == 0 && !(isMoment && code.isMark('(')))
            return false;
        depth += code.isMark('(') ? 1 : code.isMark(')') ? -1 : 0;
    }
    return depth == 0 || isBracketed;
}

QString defaultClause(const Dialect &dialect, const QString &expression)
{
    const QString text = expression.trimmed();
    const bool needsBrackets
        = (isSqliteType(dialect) || isMySqlType(dialect)) && !isPlainDefault(dialect, text);
    return u"DEFAULT "_qs % (needsBrackets ? QString(u'(' % text % u')') : text);
}

static QString numberingClause(const Dialect &dialect, const QString &type)
{
    if (!canAutoIncrement(dialect, type))
        return {};
    if (isMySqlType(dialect))
        return u"AUTO_INCREMENT"_qs;
    if (isSqlServerType(dialect))
        return u"IDENTITY(1,1)"_qs;
    // SQLite takes AUTOINCREMENT only right behind INTEGER PRIMARY KEY, so buildColumnDefinition
    // writes the whole phrase itself and gets nothing from here.
    return isSqliteType(dialect) ? QString() : u"GENERATED BY DEFAULT AS IDENTITY"_qs;
}

QString buildColumnDefinition(const Dialect &dialect, const ColumnClauses &column)
{
    const QString type = isOracleType(dialect) ? oracleTypeFor(column.type) : column.type;
    const QString check = column.check.trimmed();
    // In SQLite such a column is the row's own number: a NULL put into it becomes a new number, so
    // NOT NULL adds nothing. Other SQLite primary keys can hold NULL and keep the clause.
    const bool isRowNumber
        = isSqliteType(dialect) && column.isPrimaryKey && canAutoIncrement(dialect, type);
    QStringList parts{quoteIdentifier(dialect, column.name)};
    if (isRowNumber && column.autoIncrement) {
        parts << u"INTEGER PRIMARY KEY AUTOINCREMENT"_qs;
    } else {
        parts << type;
        if (column.autoIncrement)
            parts << numberingClause(dialect, type);
        else if (column.uuidDefault && !uuidDefaultExpression(dialect).isEmpty())
            parts << u"DEFAULT "_qs % uuidDefaultExpression(dialect);
        if (!column.defaultValue.trimmed().isEmpty() && !column.uuidDefault
            && !column.autoIncrement)
            parts << defaultClause(dialect, column.defaultValue);
        if (column.isPrimaryKey)
            parts << u"PRIMARY KEY"_qs;
        if (column.notNull && !isRowNumber)
            parts << u"NOT NULL"_qs;
    }
    // A primary key is unique already, and Oracle refuses both constraints over the same column.
    if (column.unique && !column.isPrimaryKey)
        parts << u"UNIQUE"_qs;
    if (!check.isEmpty())
        parts << u"CHECK ("_qs % check % u')';
    // numberingClause may have given an empty part, which would leave two blanks in a row.
    parts.removeAll(QString());
    return parts.join(u' ');
}

static QString nameList(const Dialect &dialect, const QStringList &names)
{
    QStringList quoted;
    for (const QString &name : names)
        quoted << quoteIdentifier(dialect, name);
    return quoted.join(u", "_qs);
}

QString referencesClause(const Dialect &dialect, const QString &schema, const ForeignKey &key)
{
    QString text = u"REFERENCES "_qs
        % qualifyName(dialect, key.toSchema.isEmpty() ? schema : key.toSchema, key.toTable);
    if (!key.toColumns.isEmpty())
        text += u" ("_qs % nameList(dialect, key.toColumns) % u')';
    // The order is fixed by the grammar: MATCH stands before the actions, and the rest behind
    // them.
    if (!key.match.isEmpty())
        text += u" MATCH "_qs % key.match;
    if (!key.onDelete.isEmpty() && key.onDelete != u"NO ACTION")
        text += u" ON DELETE "_qs % key.onDelete;
    if (!key.onUpdate.isEmpty() && key.onUpdate != u"NO ACTION")
        text += u" ON UPDATE "_qs % key.onUpdate;
    return key.rest.isEmpty() ? text : text % u' ' % key.rest;
}

// The two lists pair up by position: the first of columns refers to the first of toColumns.
// key.name is not written, so a caller that wants a named constraint puts the name in front.
QString foreignKeyClause(const Dialect &dialect, const QString &schema, const ForeignKey &key)
{
    return u"FOREIGN KEY ("_qs % nameList(dialect, key.columns) % u") "
        % referencesClause(dialect, schema, key);
}
