/*
 * Reads databases, schemas, tables, keys and routines out of the server's sys views and turns the
 * rows into the program's own types. The queries go through querySqlServerCatalogue(), which picks
 * the isolation level by whether a transaction is open. The methods that take lists of schemas or
 * tables match the answer back to the names as they were asked for, while readTable() fills one
 * TableDefinition in steps, columns first. For column types, sqlServerTypeJoins() adds the joins
 * to a query and sqlServerTypeIn() reads the six fields from the row, so the two must stay in step
 * with each query's field order.
 */
#include "engines/sqlserver/sqlserver_catalog.h"

#include "engines/engine_ddl.h"
#include "sql/literals.h"
#include "sql/names.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::SqlServer};

// Behind a failure or a Cancel: whatever the session reads next would see what is not committed.
static void putLevelBack(EngineSession &session)
{
    if (!session.isOpen())
        return;
    session.goOnToCleanUp();
    try {
        session.execute(u"SET TRANSACTION ISOLATION LEVEL READ COMMITTED"_s);
    } catch (const EngineError &) {
        // A session whose level is unknown must not be used further. The error ends here, so the
        // caller's rethrow still reports the failure that came first.
        session.close();
    }
}

// Reads with READ UNCOMMITTED, so that it need not wait for the row locks of other sessions; the
// answer may therefore hold changes that are not committed yet. Outside a transaction the session
// stands at READ COMMITTED afterwards, whatever level it had before.
std::shared_ptr<const ResultTable> querySqlServerCatalogue(EngineSession &session,
                                                           const QString &select)
{
    // A transaction that is open has a level of its own, which nobody can give back.
    if (session.state().transaction != TransactionState::None)
        return session.query(select);
    // The level is set, used and put back in one query. The two SET statements return no rows, so
    // the only result is that of the select, which must be a single statement.
    const QString whole = u"SET TRANSACTION ISOLATION LEVEL READ UNCOMMITTED; %1; "
                          "SET TRANSACTION ISOLATION LEVEL READ COMMITTED"_s.arg(select);
    try {
        return session.query(whole);
    } catch (const EngineError &) {
        // After an error the last SET may not have run.
        putLevelBack(session);
        throw;
    }
}

// Expects six fields from the place "first" on, in the order of the enum. A type defined by a user
// is shown by its bare name, while the full form carries the schema, so that it can be found from
// any other schema too.
SqlServerType sqlServerTypeIn(const CatalogueRow &row, int first)
{
    enum { Name, IsOwn, Schema, Length, Precision, Scale };
    const QString name = row.text(first + Name);
    const bool isWide = name == "nchar"_L1 || name == "nvarchar"_L1;
    const qint64 bytes = row.number(first + Length);
    if (row.is(first + IsOwn))
        return {name, qualifyName(dialect, row.text(first + Schema), name)};
    // The server counts the length in bytes, and nchar and nvarchar take two for each unit: 100
    // bytes become nvarchar(50). The length -1, which means "max", must not be halved and passes
    // as it is. The scale goes in twice because the server keeps the fractional digits of time
    // types there, so a datetime2(3) has the scale 3.
    const QString text
        = formatSqlServerColumnType({.dataType = name,
                                     .maximumLength = bytes > 0 && isWide ? bytes / 2 : bytes,
                                     .numericPrecision = row.number(first + Precision),
                                     .numericScale = row.number(first + Scale),
                                     .datetimePrecision = row.number(first + Scale)});
    return {text, text};
}

// Joins the declared type as t, its schema as ts and the built-in type below it as b; "typed" is
// the alias of the table with the type's numbers. b is matched by its user_type_id, since several
// types can share one system_type_id and would repeat the column. The text ends in a blank, so
// that a query can go on right behind it.
QString sqlServerTypeJoins(QLatin1String typed)
{
    return u"LEFT JOIN sys.types t ON t.user_type_id = %1.user_type_id "
           "LEFT JOIN sys.schemas ts ON ts.schema_id = t.schema_id "
           "LEFT JOIN sys.types b ON b.user_type_id = %1.system_type_id "_s.arg(typed);
}

// Gives what follows FROM, with WHERE and ORDER BY included, so a caller puts only its select list
// in front. The statement travels as a string literal and is described, not run. The last
// argument, 1, asks for the source tables and columns; it can also add key columns that the
// statement does not select, which is_hidden = 0 leaves out.
QString describedStatement(QStringView statement)
{
    QString text = textLiteral(dialect, statement.toString());
    // Only a literal that begins with its quote gets the prefix, so one that already has it does
    // not get a second.
    if (text.startsWith(QLatin1Char('\'')))
        text.prepend(QLatin1Char('N')); // the function is documented for nvarchar alone
    return u"sys.dm_exec_describe_first_result_set(%1, NULL, 1) WHERE is_hidden = 0 "
           "ORDER BY column_ordinal"_s.arg(text);
}

// The number is the place in the list, in the server's own numbering: 1 gives CASCADE. A number
// outside 0 to 3 gives NO ACTION instead of reading past the array.
QString sqlServerAction(qint64 number)
{
    static constexpr const char *actions[] = {"NO ACTION", "CASCADE", "SET NULL", "SET DEFAULT"};
    return QLatin1String(actions[number >= 0 && number < 4 ? number : 0]);
}

// As the schema was asked for: the server may compare names without regard to letter case.
static QString askedName(const QStringList &asked, const QString &found)
{
    // The exact name goes first, since a database that heeds letter case may have both "Sales" and
    // "sales".
    if (asked.contains(found))
        return found;
    // The name is escaped because it may hold characters with a meaning in a pattern, and anchored
    // so that "dbo" does not match "dbo2".
    const qsizetype place = asked.indexOf(
        QRegularExpression(QRegularExpression::anchoredPattern(QRegularExpression::escape(found)),
                           QRegularExpression::CaseInsensitiveOption));
    return place < 0 ? found : asked[place];
}

// The places of tables in the list in which they were asked for, also by names in other letter
// case.
class AskedTables
{
public:
    explicit AskedTables(const QList<TableName> &tables)
    {
        for (qsizetype i = 0; i < tables.size(); ++i) {
            // Tables that differ only in letter case share one folded key, under which the later
            // one replaces the earlier. The exact key still tells them apart.
            m_exact.insert({tables[i].schema, tables[i].name}, i);
            m_folded.insert({tables[i].schema.toCaseFolded(), tables[i].name.toCaseFolded()}, i);
        }
    }

    qsizetype placeOf(const QString &schema, const QString &name) const // -1: nobody asked
    {
        // If "Orders" was asked for and the server answers "orders", the exact search gives -1 and
        // the folded one finds the place.
        const qsizetype place = m_exact.value({schema, name}, -1);
        return place >= 0 ? place
                          : m_folded.value({schema.toCaseFolded(), name.toCaseFolded()}, -1);
    }

private:
    using Names = std::pair<QString, QString>;

    QHash<Names, qsizetype> m_exact;
    QHash<Names, qsizetype> m_folded;
};

// Holds no data of its own: what a method needs comes from the session and the arguments.
class SqlServerCatalog : public EngineCatalog
{
public:
    QStringList databases(EngineSession &session) const override
    {
        QStringList names
            = firstColumn(*querySqlServerCatalogue(session, u"SELECT name FROM sys.databases"_s));
        // The query asks for no order, so the names are sorted here.
        sortByName(names);
        return names;
    }

    // The database's name is not used: sys.schemas tells of the database in which the session
    // stands.
    QStringList schemas(EngineSession &session, const QString &) const override
    {
        QStringList names = firstColumn(
            *querySqlServerCatalogue(session,
                                     u"SELECT name FROM sys.schemas WHERE name NOT IN ('sys', "
                                     "'INFORMATION_SCHEMA', 'guest', 'db_owner', 'db_accessadmin', "
                                     "'db_securityadmin', 'db_ddladmin', 'db_backupoperator', "
                                     "'db_datareader', 'db_datawriter', 'db_denydatareader', "
                                     "'db_denydatawriter')"_s));
        // The list is never empty: where the query finds no schema, "dbo" stands in.
        if (names.isEmpty())
            names.append(u"dbo"_s);
        sortByName(names);
        return names;
    }

    // Returns one list for each table asked for, at the same place as in "tables". A table that
    // the server does not know keeps an empty list.
    QList<QList<ColumnSummary>> columns(EngineSession &session,
                                        const QList<TableName> &tables) const override
    {
        // Without a table there would be no condition to put behind WHERE.
        if (tables.isEmpty())
            return {};
        QStringList schemas;
        for (const TableName &table : tables) {
            if (!schemas.contains(table.schema))
                schemas.append(table.schema);
        }
        QStringList conditions;
        // Each schema gets a condition with its own names. One common list would, for a.x and b.y,
        // also bring a.y and b.x.
        for (const QString &schema : std::as_const(schemas)) {
            QStringList names;
            for (const TableName &table : tables) {
                if (table.schema == schema)
                    names.append(table.name);
            }
            // The server gives up on lists of many thousands.
            constexpr qsizetype longestList = 1000;
            // With 1001 names from one schema, the whole schema is read instead, and placeOf()
            // sorts out the tables that nobody asked for.
            const QString own = u"s.name = "_s + textLiteral(dialect, schema);
            conditions.append(names.size() > longestList ? own
                                                         : u"(%1 AND o.name IN (%2))"_s.arg(
                                                             own, textLiterals(dialect, names)));
        }
        // Before version 13 there are no columns that keep a row's history.
        const bool knowsHistory
            = session.state().serverVersion.section(QLatin1Char('.'), 0, 0).toInt() >= 13;
        // The fields must stay in the order of Summary. Where the server lacks
        // generated_always_type, naming it would fail the query, so a 0 takes its place and the
        // later fields do not move. All parts go into one arg() call, because a chain of calls
        // would also replace a "%2" inside a table's name. The order by column_id gives each list
        // the table's own column order.
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT s.name, o.name, c.name, %3, c.max_length, c.precision, c.scale, "
            "c.is_nullable, c.is_identity, c.is_computed, %1, d.definition, "
            "CASE WHEN EXISTS (SELECT 1 FROM sys.indexes i JOIN sys.index_columns k "
            "ON k.object_id = i.object_id AND k.index_id = i.index_id "
            "WHERE i.object_id = c.object_id AND i.is_primary_key = 1 "
            "AND k.column_id = c.column_id) THEN 1 ELSE 0 END, "
            "CASE WHEN EXISTS (SELECT 1 FROM sys.foreign_key_columns f "
            "WHERE f.parent_object_id = c.object_id AND f.parent_column_id = c.column_id) "
            "THEN 1 ELSE 0 END "
            "FROM sys.columns c JOIN sys.objects o ON o.object_id = c.object_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id %4"
            "LEFT JOIN sys.default_constraints d ON d.object_id = c.default_object_id "
            "WHERE %2 ORDER BY c.object_id, c.column_id"_s.arg(
                knowsHistory ? u"c.generated_always_type"_s : u"0"_s, conditions.join(" OR "_L1),
                sqlServerTypeFields, sqlServerTypeJoins("c"_L1)));
        const AskedTables asked(tables);
        QList<QList<ColumnSummary>> lists(tables.size());
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const qsizetype place
                = asked.placeOf(row.text(Summary::Schema), row.text(Summary::Table));
            // Rows of other tables come when a whole schema was read; they are dropped.
            if (place >= 0)
                lists[place].append(columnIn(row));
        }
        return lists;
    }

    // Gives one entry for each column of a key, so a key over two columns takes two rows with the
    // same name, told apart by constraint_column_id.
    QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                        const QStringList &schemas) const override
    {
        // An empty IN () is not valid SQL.
        if (schemas.isEmpty())
            return {};
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT f.name, s.name, t.name, c.name, rs.name, r.name, rc.name, "
            "k.constraint_column_id FROM sys.foreign_key_columns k "
            "JOIN sys.foreign_keys f ON f.object_id = k.constraint_object_id "
            "JOIN sys.objects t ON t.object_id = k.parent_object_id "
            "JOIN sys.schemas s ON s.schema_id = t.schema_id "
            "JOIN sys.columns c ON c.object_id = k.parent_object_id "
            "AND c.column_id = k.parent_column_id "
            "JOIN sys.objects r ON r.object_id = k.referenced_object_id "
            "JOIN sys.schemas rs ON rs.schema_id = r.schema_id "
            "JOIN sys.columns rc ON rc.object_id = k.referenced_object_id "
            "AND rc.column_id = k.referenced_column_id WHERE s.name IN (%1)"_s.arg(
                textLiterals(dialect, schemas)));
        QList<ForeignKeyColumn> keys = foreignKeyColumns(*rows);
        // Only the schema that holds the key is put back into the asked spelling. The one it
        // points to is not filtered by the query and need not be among those asked for.
        for (ForeignKeyColumn &key : keys)
            key.fromSchema = askedName(schemas, key.fromSchema);
        return keys;
    }

    TableDefinition readTable(EngineSession &session, const TableName &table) const override
    {
        // Schema and name stay as the caller wrote them, even if the server spells them in another
        // letter case.
        TableDefinition definition{.schema = table.schema, .name = table.name};
        readColumns(session, definition);
        // A table has at least one column, so none means that it is not there. Views end here too,
        // since isTable() accepts the type 'U' alone. This comes before the other reads, which
        // would find nothing either and leave an empty definition.
        if (definition.columns.isEmpty())
            throwNotFound({.schema = table.schema, .name = table.name});
        readKeys(session, definition);
        readForeignKeys(session, definition);
        // The minor_id 0 stands for the table itself; other numbers are its columns. Without a
        // comment there is no row, and value(0) gives an empty string.
        definition.comment
            = firstColumn(
                  *querySqlServerCatalogue(
                      session,
                      u"SELECT CAST(e.value AS nvarchar(max)) FROM sys.extended_properties e "
                      "JOIN sys.objects o ON o.object_id = e.major_id "
                      "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                      "WHERE e.class = 1 AND e.minor_id = 0 AND e.name = 'MS_Description' "
                      "AND %1"_s.arg(isTable(definition))))
                  .value(0);
        definition.activeTriggers = firstColumn(*querySqlServerCatalogue(
            session,
            u"SELECT t.name FROM sys.triggers t "
            "JOIN sys.objects o ON o.object_id = t.parent_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "WHERE t.is_disabled = 0 AND %1 ORDER BY t.name"_s.arg(isTable(definition))));
        return definition;
    }

protected:
    // The types are collected with their quotes, ready for the IN list. If none of the three kinds
    // is wanted, no query is sent, because the list would be empty.
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        QStringList types;
        if (kinds.contains(ObjectKind::Table))
            types.append(u"'U'"_s);
        if (kinds.contains(ObjectKind::View))
            types.append(u"'V'"_s);
        if (kinds.contains(ObjectKind::Sequence))
            types.append(u"'SO'"_s);
        return types.isEmpty() ? QList<SchemaObject>() : objectsOf(session, schemas, types);
    }

    QList<SchemaObject> routines(EngineSession &session, const QStringList &schemas) const override
    {
        // One string holds the whole list, which objectsOf() puts into its query unchanged.
        return objectsOf(session, schemas, {u"'P', 'PC', 'FN', 'IF', 'TF', 'FS', 'FT'"_s});
    }

private:
    // For a FROM that has sys.objects as o and its schema as s.
    static QString isTable(const TableDefinition &table)
    {
        // Both names go in with a single arg() call, so a "%2" within the schema's name stays as
        // it is.
        return u"o.type = 'U' AND s.name = %1 AND o.name = %2"_s.arg(
            textLiteral(dialect, table.schema), textLiteral(dialect, table.name));
    }

    static void readColumns(EngineSession &session, TableDefinition &table)
    {
        // The collation comes only where it differs from the database's own, so that a column
        // which merely follows the database is not tied to it. For columns without a collation the
        // CASE gives NULL as well. The left joins keep the columns that have neither a default nor
        // a formula.
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT c.name, %2, c.max_length, c.precision, "
            "c.scale, c.is_nullable, c.is_identity, CASE WHEN c.collation_name = "
            "CAST(DATABASEPROPERTYEX(DB_NAME(), 'Collation') AS nvarchar(128)) THEN NULL "
            "ELSE c.collation_name END, d.name, d.definition, k.definition FROM sys.objects o "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "JOIN sys.columns c ON c.object_id = o.object_id %3"
            "LEFT JOIN sys.default_constraints d ON d.object_id = c.default_object_id "
            "LEFT JOIN sys.computed_columns k ON k.object_id = c.object_id "
            "AND k.column_id = c.column_id WHERE %1 ORDER BY c.column_id"_s.arg(
                isTable(table), sqlServerTypeFields, sqlServerTypeJoins("c"_L1)));
        // The places of the fields in the query above. The type takes six of them, 1 to 6, so
        // IsNullable is 7 and Computed is 12.
        enum {
            Name,
            Type,
            IsNullable = Type + 6,
            IsIdentity,
            Collation,
            DefaultName,
            Default,
            Computed
        };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            ColumnDefinition column{.name = row.text(Name),
                                    .type = sqlServerTypeIn(row, Type).full,
                                    .isNullable = row.is(IsNullable),
                                    .defaultValue = row.text(Default),
                                    .isAutoIncrement = row.is(IsIdentity),
                                    .generatedAs = row.text(Computed)};
            column.collation = row.text(Collation);
            // A default is a constraint with its own name here, and the server wants that name
            // when it is dropped.
            column.defaultName = row.text(DefaultName);
            table.columns.append(column);
        }
    }

    // Takes unique indexes as well as declared constraints. Those with a filter are left out, as
    // they hold for some of the rows only, and so are included columns, which play no part in
    // uniqueness.
    static void readKeys(EngineSession &session, TableDefinition &table)
    {
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT i.name, i.is_primary_key, i.is_unique_constraint, c.name "
            "FROM sys.indexes i JOIN sys.objects o ON o.object_id = i.object_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "JOIN sys.index_columns k ON k.object_id = i.object_id "
            "AND k.index_id = i.index_id AND k.is_included_column = 0 "
            "JOIN sys.columns c ON c.object_id = k.object_id "
            "AND c.column_id = k.column_id "
            "WHERE i.is_unique = 1 AND i.has_filter = 0 AND %1 "
            "ORDER BY i.index_id, k.key_ordinal"_s.arg(isTable(table)));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const QString name = rows->cell(row, 0).toText();
            const QString column = rows->cell(row, 3).toText();
            if (rows->cell(row, 1).integer != 0) {
                table.primaryKeyName = name;
                table.primaryKey.append(column);
                continue;
            }
            // The rows of one index stand together thanks to ORDER BY, so a new name begins a new
            // key. The rows (A, x), (A, y), (B, z) give the key A over x and y and the key B over
            // z. The last value tells a declared constraint from a mere index.
            if (table.uniqueKeys.isEmpty() || table.uniqueKeys.last().name != name)
                table.uniqueKeys.append({name, {}, rows->cell(row, 2).integer != 0});
            table.uniqueKeys.last().columns.append(column);
        }
    }

    // Gathers the rows of each key as readKeys() does, which needs the order by name. Within a
    // key, constraint_column_id keeps the columns in their declared order.
    static void readForeignKeys(EngineSession &session, TableDefinition &table)
    {
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT f.name, f.delete_referential_action, "
            "f.update_referential_action, rs.name, r.name, c.name, rc.name "
            "FROM sys.foreign_keys f "
            "JOIN sys.objects o ON o.object_id = f.parent_object_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "JOIN sys.foreign_key_columns k ON k.constraint_object_id = f.object_id "
            "JOIN sys.columns c ON c.object_id = k.parent_object_id "
            "AND c.column_id = k.parent_column_id "
            "JOIN sys.objects r ON r.object_id = k.referenced_object_id "
            "JOIN sys.schemas rs ON rs.schema_id = r.schema_id "
            "JOIN sys.columns rc ON rc.object_id = k.referenced_object_id "
            "AND rc.column_id = k.referenced_column_id "
            "WHERE %1 ORDER BY f.name, k.constraint_column_id"_s.arg(isTable(table)));
        enum { Name, OnDelete, OnUpdate, ToSchema, ToTable, From, To };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const QString name = row.text(Name);
            if (table.foreignKeys.isEmpty() || table.foreignKeys.last().name != name) {
                const QString schema = row.text(ToSchema);
                // An empty toSchema means that the key stays within the table's own schema.
                table.foreignKeys.append({.name = name,
                                          .toSchema = schema == table.schema ? QString() : schema,
                                          .toTable = row.text(ToTable),
                                          .onDelete = sqlServerAction(row.number(OnDelete)),
                                          .onUpdate = sqlServerAction(row.number(OnUpdate))});
            }
            // Both lists grow together, so the same place in each makes a pair of columns.
            table.foreignKeys.last().columns.append(row.text(From));
            table.foreignKeys.last().toColumns.append(row.text(To));
        }
    }

    // Of the answer in columns().
    struct Summary
    {
        // The type fills the places 3 to 8, so IsNullable is 9 and IsForeignKey is 15. A field
        // added to the query must be added here at the same place.
        enum {
            Schema,
            Table,
            Name,
            Type,
            IsNullable = Type + 6,
            IsIdentity,
            IsComputed,
            KeepsHistory,
            Default,
            IsPrimaryKey,
            IsForeignKey
        };
    };

    static ColumnSummary columnIn(const CatalogueRow &row)
    {
        const SqlServerType type = sqlServerTypeIn(row, Summary::Type);
        ColumnSummary column{.name = row.text(Summary::Name),
                             .dataType = type.shown,
                             .fullType = type.full,
                             .isPrimaryKey = row.is(Summary::IsPrimaryKey),
                             .isForeignKey = row.is(Summary::IsForeignKey),
                             .isNullable = row.is(Summary::IsNullable),
                             .isAutomatic = row.is(Summary::IsIdentity)};
        // These are columns that the server fills itself; a timestamp gets a new value with each
        // change of its row.
        column.isGenerated = row.is(Summary::IsComputed) || row.is(Summary::KeepsHistory)
            || type.shown == "timestamp"_L1;
        // Set only where there is a default, so a column without one keeps the field's initial
        // state.
        if (!row.isNull(Summary::Default))
            column.defaultValue = row.text(Summary::Default);
        return column;
    }

    // The schemas are plain names and become literals here, whereas the types must come with their
    // quotes. Objects that belong to the server itself are left out by is_ms_shipped.
    static QList<SchemaObject> objectsOf(EngineSession &session, const QStringList &schemas,
                                         const QStringList &types)
    {
        const auto rows = querySqlServerCatalogue(
            session,
            u"SELECT s.name, o.name, o.type FROM sys.objects o "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "WHERE s.name IN (%1) AND o.type IN (%2) AND o.is_ms_shipped = 0"_s.arg(
                textLiterals(dialect, schemas), types.join(", "_L1)));
        QList<SchemaObject> objects;
        objects.reserve(rows->rowCount());
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            // In the asked spelling, so that a caller can match the object to its own list by
            // plain comparison.
            SchemaObject object{.schema = askedName(schemas, rows->cell(row, 0).toText()),
                                .name = rows->cell(row, 1).toText()};
            // The server's column is two characters wide, so a table comes as "U" and a blank.
            const QString type = rows->cell(row, 2).toText().trimmed();
            if (type == "V"_L1) {
                object.kind = ObjectKind::View;
            } else if (type == "SO"_L1) {
                object.kind = ObjectKind::Sequence;
            } else if (type != "U"_L1) {
                // A "U" takes none of the branches and keeps the kind that a new SchemaObject has.
                // What is left are the types from routines(), where only the procedures, P and PC,
                // begin with a P: "PC" gives PROCEDURE and "TF" gives FUNCTION.
                object.kind = ObjectKind::Routine;
                object.routineType
                    = type.startsWith(QLatin1Char('P')) ? u"PROCEDURE"_s : u"FUNCTION"_s;
            }
            objects.append(object);
        }
        return objects;
    }
};

std::shared_ptr<const EngineCatalog> sqlServerCatalog()
{
    return std::make_shared<SqlServerCatalog>();
}
