/*
 * Reads what a MySQL or MariaDB server holds: databases, tables, views, routines, columns, foreign
 * keys and the full definition of a single table. The lists come from information_schema through
 * queryEach(), which makes one query of a SELECT per schema. readTable() goes another way:
 * createTableText() fetches the server's own CREATE TABLE, TableText takes it apart, and its
 * clauses and constraints fill the definition. Database and schema are one and the same here. Of
 * all this only createTableText() changes the session, and it puts the sql_mode back afterwards.
 */
#include "engines/mysql/mysql_catalog.h"

#include "engines/catalogue_row.h"
#include "engines/engine_ddl.h"
#include "engines/mysql/mysql_ddl.h"
#include "sql/names.h"
#include "sql/table_text.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// information_schema answers fast only where schema and tables are constants: from a join it opens
// every table of the server. So each schema has its own SELECT, told apart by its number: the
// server compares names without regard to letter case, and may store them in another than it was
// asked for.
template <typename SelectFrom>
static std::shared_ptr<const ResultTable> queryEach(EngineSession &session,
                                                    const QStringList &schemas,
                                                    SelectFrom selectFrom, QLatin1String order = {})
{
    // The literals must be written as this session reads them, so its own use of backslashes
    // counts. For the schemas shop and crm, selectFrom gets 0 with 'shop' and 1 with 'crm', and
    // the order goes behind the last SELECT, where it sorts the whole union.
    const Dialect dialect{EngineId::MySql, session.state().backslashEscapes};
    QStringList selects;
    for (const QString &schema : schemas) {
        const QString number = QString::number(selects.size());
        selects.append(selectFrom(number, textLiteral(dialect, schema)));
    }
    return session.query(selects.join(" UNION ALL "_L1) + order);
}

namespace {
// Of the answer in MySqlCatalog::columns().
struct Summary
{
    // These are places in the answer, so they must keep the order in which both halves of the
    // UNION select their eight columns.
    enum { Schema, Position, Table, Name, Type, IsNullable, Default, Remarks };
};
} // namespace

static ColumnSummary columnIn(const CatalogueRow &row, bool isMariaDb)
{
    ColumnSummary column;
    column.name = row.text(Summary::Name);
    column.fullType = row.text(Summary::Type);
    column.dataType = column.fullType;
    column.isNullable = row.text(Summary::IsNullable) != "NO"_L1;
    // EXTRA is one text for several properties, such as "VIRTUAL GENERATED" or "auto_increment".
    // In upper case it can be searched whatever way the server writes it.
    const QString remarks = row.text(Summary::Remarks).toUpper();
    // Not "DEFAULT_GENERATED", which is a default that is an expression.
    for (const char *mark : {"VIRTUAL", "STORED", "PERSISTENT"})
        column.isGenerated = column.isGenerated || remarks.contains(QLatin1String(mark));
    column.isHidden = remarks.contains("INVISIBLE"_L1);
    const QString defaultValue = row.text(Summary::Default);
    // MariaDB writes the default as an expression, and so the missing one as NULL.
    if (!row.isNull(Summary::Default) && !(isMariaDb && defaultValue == "NULL"_L1))
        column.defaultValue = defaultValue;
    // In MariaDB a column may also draw its numbers from a sequence, which shows only in its
    // default.
    column.isAutomatic = remarks.contains("AUTO_INCREMENT"_L1)
        || (isMariaDb && column.defaultValue.value_or(QString()).startsWith("nextval("_L1));
    return column;
}

// Names in backticks and texts with backslashes, whatever the session is used to. Unchanged it is
// one statement.
static QString createTableText(EngineSession &session, const QString &table)
{
    const SessionState &state = session.state();
    const auto show = [&session, &table] {
        const auto rows = session.query(u"SHOW CREATE TABLE "_s + table);
        return rows->rowCount() > 0 ? createTextOf(rows->cell(0, 1)) : QString();
    };
    if (!state.ansiQuotes && state.backslashEscapes) {
        // The session's state may not know of ANSI_QUOTES, so the text itself is looked at. If its
        // name stands in double quotes, it is dropped and asked for again below.
        const QString text = show();
        if (!text.startsWith("CREATE TABLE \""_L1)) // ANSI_QUOTES, which MySQL hides
            return text;
    }
    // Asked for before the mode is changed, since putBack() has to name the old one.
    const QString mode = session.ask(u"SELECT @@sql_mode LIMIT 1"_s).first();
    const auto putBack = [&session, &mode] { session.execute(u"SET sql_mode = '%1'"_s.arg(mode)); };
    session.execute(u"SET sql_mode = ''"_s);
    QString text;
    try {
        text = show();
    } catch (const EngineError &) { // without its mode, the session would cut what does not fit
        session.goOnToCleanUp();
        // On a closed session there is no mode to put back, and an error thrown by putBack() would
        // take the place of the one that is passed on.
        if (session.isOpen())
            putBack();
        throw;
    }
    // Outside the try block, so that a failure here does not lead to a second attempt in the
    // handler.
    putBack();
    return text;
}

static ColumnDefinition definitionOf(const TableTextColumn &column)
{
    ColumnDefinition definition{.name = column.name,
                                .type = column.clause(ClauseKind::Type),
                                .isNullable = !column.isNotNull(),
                                .defaultValue = column.defaultValue(),
                                .isAutoIncrement = column.has(ClauseKind::AutoIncrement),
                                .generatedAs = column.generatedAs()};
    const QString comment = column.clause(ClauseKind::Comment);
    // What stands before the first quote is no part of the literal: of COMMENT 'net price' only
    // 'net price' is passed on. Without a quote the definition keeps its default comment.
    if (const qsizetype literal = comment.indexOf(QLatin1Char('\'')); literal >= 0)
        definition.comment = textOfLiteral(column.dialect, QStringView(comment).mid(literal));
    return definition;
}

// Serves MySQL and MariaDB alike. Where their answers differ, the server's version or the type in
// a row decides.
class MySqlCatalog : public EngineCatalog
{
public:
    bool readsWhereItStands() const override { return false; } // every session sees all databases

    QStringList databases(EngineSession &session) const override
    {
        // The server leaves out databases on which the account has no privilege, unless it may see
        // all of them.
        QStringList names = firstColumn(*session.query(u"SHOW DATABASES"_s));
        sortByName(names);
        return names;
    }

    QStringList schemas(EngineSession &, const QString &database) const override
    {
        // There is no level between a database and its tables. Its own name stands in for the
        // schema, and the queries below compare it with TABLE_SCHEMA.
        return {database};
    }

    QList<QList<ColumnSummary>> columns(EngineSession &session,
                                        const QList<TableName> &tables) const override
    {
        // Without tables there are no schemas either, and queryEach() would send a statement
        // without a SELECT.
        if (tables.isEmpty())
            return {};
        const Dialect dialect{EngineId::MySql, session.state().backslashEscapes};
        QStringList schemas;
        QList<QStringList> names;
        QHash<std::pair<qint64, QString>, qsizetype> places;
        // Groups the tables by schema and remembers where each belongs in the result. For shop.a,
        // crm.b and shop.c, names becomes (a, c) and (b), while places leads from (0, a) to 0,
        // from (1, b) to 1 and from (0, c) to 2. A table that is given twice keeps only its later
        // place, and the earlier list stays empty.
        for (qsizetype i = 0; i < tables.size(); ++i) {
            qsizetype schema = schemas.indexOf(tables[i].schema);
            if (schema < 0) {
                schema = schemas.size();
                schemas.append(tables[i].schema);
                names.append(QStringList());
            }
            names[schema].append(tables[i].name);
            places.insert({schema, tables[i].name}, i);
        }
        // All columns in their order, and behind them those that are in keys: a mark and no name
        // tells the foreign ones, since names may compare in another way than the column above. The
        // two tables may sort their names in two ways, which MySQL refuses in a UNION.
        const auto rows = queryEach(
            session, schemas,
            [&](const QString &number, const QString &schema) {
                // The number finds the names of its schema, because queryEach() counts the schemas
                // in the order of the list. As the place of a key row, 1000000 is beyond any
                // column, since a table can have 4096 at most. All three texts go into one call of
                // arg(), so a "%1" within a table's name is not taken for a place to fill.
                return u"SELECT %1, ORDINAL_POSITION AS place, "
                       "CONVERT(TABLE_NAME USING utf8mb4), CONVERT(COLUMN_NAME USING utf8mb4), "
                       "COLUMN_TYPE, IS_NULLABLE, COLUMN_DEFAULT, EXTRA "
                       "FROM information_schema.COLUMNS "
                       "WHERE TABLE_SCHEMA = %2 AND TABLE_NAME IN (%3) "
                       "UNION ALL SELECT %1, 1000000, "
                       "CONVERT(TABLE_NAME USING utf8mb4), CONVERT(COLUMN_NAME USING utf8mb4), "
                       "NULL, IF(REFERENCED_TABLE_NAME IS NULL, NULL, 'FK'), NULL, NULL "
                       "FROM information_schema.KEY_COLUMN_USAGE "
                       "WHERE TABLE_SCHEMA = %2 AND TABLE_NAME IN (%3) AND "
                       "(CONSTRAINT_NAME = 'PRIMARY' OR REFERENCED_TABLE_NAME IS NOT NULL)"_s.arg(
                           number, schema, textLiterals(dialect, names[number.toInt()]));
            },
            " ORDER BY place"_L1);
        const bool isMariaDb
            = session.state().serverVersion.contains("MariaDB"_L1, Qt::CaseInsensitive);
        // One list for each table asked for, in the same order. A table that the server does not
        // find keeps an empty one.
        QList<QList<ColumnSummary>> lists(tables.size());
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            // The hash compares names exactly, while the server's comparison may have let more
            // through.
            const qsizetype place
                = places.value({row.number(Summary::Schema), row.text(Summary::Table)}, -1);
            if (place < 0)
                continue; // its twin in other letter case
            QList<ColumnSummary> &columns = lists[place];
            // Only the rows of columns have a type. They all come before the key rows, so a column
            // is already in its list when its key is to be marked.
            if (!row.isNull(Summary::Type)) {
                columns.append(columnIn(row, isMariaDb));
                continue;
            }
            const QString name = row.text(Summary::Name);
            const auto column = std::find_if(columns.begin(), columns.end(),
                                             [&name](const auto &one) { return one.name == name; });
            // In a key row the field for IS_NULLABLE holds the mark: NULL for the primary key,
            // 'FK' for a foreign one. A column that belongs to both has a row for each and gets
            // both flags.
            if (column != columns.end())
                (row.isNull(Summary::IsNullable) ? column->isPrimaryKey : column->isForeignKey)
                    = true;
        }
        return lists;
    }

    QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                        const QStringList &schemas) const override
    {
        if (schemas.isEmpty())
            return {};
        // No number is needed here: the schema's literal is selected itself, so each row names the
        // schema in the letter case of the caller.
        const auto rows = queryEach(session, schemas, [](const QString &, const QString &schema) {
            return u"SELECT CONSTRAINT_NAME, %1, TABLE_NAME, COLUMN_NAME, "
                   "REFERENCED_TABLE_SCHEMA, REFERENCED_TABLE_NAME, REFERENCED_COLUMN_NAME, "
                   "ORDINAL_POSITION FROM information_schema.KEY_COLUMN_USAGE "
                   "WHERE TABLE_SCHEMA = %1 AND REFERENCED_TABLE_NAME IS NOT NULL"_s.arg(schema);
        });
        return foreignKeyColumns(*rows);
    }

    TableDefinition readTable(EngineSession &session, const TableName &table) const override
    {
        // Not the session's own dialect: createTableText() sees to it that names come in backticks
        // and texts with backslashes, and the parser has to read them in that way.
        const Dialect dialect{EngineId::MySql, true};
        // Where the counter stands says how many rows there were, not how the table is built.
        // ENGINE=InnoDB AUTO_INCREMENT=42 DEFAULT CHARSET=utf8mb4 loses its middle part. If a
        // quote comes before the match, the words may belong to a comment, and nothing is removed.
        static const QRegularExpression counter(u" AUTO_INCREMENT=\\d+"_s);
        TableText text(dialect,
                       createTableText(session, qualifyName(dialect, table.schema, table.name)));
        if (!text.isUnderstood())
            throwNotFound({.schema = table.schema, .name = table.name});
        // Before the comment, which may hold the same words.
        if (const auto match = counter.match(text.options); match.hasMatch()
            && !QStringView(text.options).left(match.capturedStart()).contains(u'\''))
            text.options.remove(match.capturedStart(), match.capturedLength());

        TableDefinition definition{
            .schema = table.schema, .name = table.name, .comment = text.comment()};
        definition.texts.append(text.text());
        for (const TableTextColumn &column : std::as_const(text.columns))
            definition.columns.append(definitionOf(column));
        // Constraints that fit none of the branches, and unique ones without columns, do not get
        // into the lists.
        for (const TableTextConstraint &constraint : std::as_const(text.constraints)) {
            if (constraint.kind == TableTextConstraint::PrimaryKey) {
                definition.primaryKey = constraint.columns;
                // The server calls each primary key PRIMARY, even if the statement gave it another
                // name.
                definition.primaryKeyName = u"PRIMARY"_s;
            } else if (const auto key = constraint.reference()) {
                definition.foreignKeys.append(*key);
            } else if (constraint.kind == TableTextConstraint::Unique
                       && !constraint.columns.isEmpty()) {
                definition.uniqueKeys.append({constraint.name, constraint.columns, false});
            }
        }
        return definition;
    }

protected:
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        QStringList types;
        // MariaDB's name for tables that keep their history.
        if (kinds.contains(ObjectKind::Table))
            types << u"'BASE TABLE', 'SYSTEM VERSIONED'"_s;
        if (kinds.contains(ObjectKind::View))
            types << u"'VIEW'"_s;
        // Other kinds leave the list empty, and IN () is a syntax error.
        if (types.isEmpty())
            return {};
        const auto rows
            = queryEach(session, schemas, [&types](const QString &number, const QString &schema) {
                  // The comparison comes back as 1 or 0, from which the loop below tells views
                  // from tables.
                  return u"SELECT %1, TABLE_NAME, TABLE_TYPE = 'VIEW' "
                         "FROM information_schema.TABLES "
                         "WHERE TABLE_SCHEMA = %2 AND TABLE_TYPE IN (%3)"_s.arg(
                             number, schema, types.join(", "_L1));
              });
        QList<SchemaObject> objects;
        objects.reserve(rows->rowCount());
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            // The number leads back to the name as the caller wrote it, which may differ in letter
            // case from the one that the server stores.
            objects.append(
                {.kind = rows->cell(row, 2).integer != 0 ? ObjectKind::View : ObjectKind::Table,
                 .schema = schemas[rows->cell(row, 0).integer],
                 .name = rows->cell(row, 1).toText()});
        }
        return objects;
    }

    QList<SchemaObject> routines(EngineSession &session, const QStringList &schemas) const override
    {
        const auto rows
            = queryEach(session, schemas, [](const QString &number, const QString &schema) {
                  return u"SELECT %1, ROUTINE_NAME, ROUTINE_TYPE "
                         "FROM information_schema.ROUTINES WHERE ROUTINE_SCHEMA = %2"_s.arg(number,
                                                                                            schema);
              });
        QList<SchemaObject> routines;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            // MariaDB's packages are neither.
            const QString type = rows->cell(row, 2).toText().toUpper();
            if (type != "FUNCTION"_L1 && type != "PROCEDURE"_L1)
                continue;
            // A function and a procedure in one schema may share a name, so the type has to go
            // along with it.
            routines.append({.kind = ObjectKind::Routine,
                             .schema = schemas[rows->cell(row, 0).integer],
                             .name = rows->cell(row, 1).toText(),
                             .routineType = type});
        }
        return routines;
    }
};

std::shared_ptr<const EngineCatalog> mySqlCatalog()
{
    // The class adds no fields of its own, so it makes no difference whether callers share one
    // catalogue or each ask for another.
    return std::make_shared<MySqlCatalog>();
}
