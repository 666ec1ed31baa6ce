/*
 * Asks the data dictionary views of an Oracle server what a database holds and turns the rows into
 * the program's own structures. Each question is text built here, with names put in as literals,
 * and answers are joined in memory by hash rather than by the server. Columns are read in batches
 * per schema: the plain facts first, then defaults and key marks, which are looked up among the
 * columns already stored. Reading one whole table starts from that same batch and adds remarks,
 * keys and triggers to it. Where an older server lacks a column or view, a simpler question or an
 * empty answer takes its place. No state is kept between calls, so what one step needs from
 * another is passed along.
 */
#include "engines/oracle/oracle_catalog.h"

#include "engines/catalogue_row.h"
#include "engines/engine_ddl.h"
#include "sql/names.h"
#include "sql/types.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{.engine = EngineId::Oracle};

// Without the server's own, such as those that an index adds and those that were set unused.
const char ownColumns[]
    = "(hidden_column = 'NO' OR user_generated = 'YES' AND column_name NOT LIKE 'SYS_%$')";

// The server takes no longer list.
static constexpr qsizetype longestList = 1000;

// Lets the server turn the result of a query into XML and reads that back as ordinary text
// columns, because a LONG can be selected but not used in SQL expressions. The query travels as a
// text literal inside the outer question, so its length counts against the limit for literals.
// Values come back as VARCHAR2(4000).
QString readLongs(const QString &query, const QStringList &columns)
{
    QStringList read;
    for (const QString &column : columns) {
        // For the column data_default this gives: data_default VARCHAR2(4000) PATH 'DATA_DEFAULT'.
        // The path is in capitals since Oracle stores unquoted names that way, the XML elements
        // are named after them, and XML paths tell capitals from small letters.
        read.append(u"%1 VARCHAR2(4000) PATH '%2'"_s.arg(column, column.toUpper()));
    }
    // All three texts are put in by one call of arg, which replaces the markers in a single pass.
    // A percent sign with a digit inside the query is therefore left as it is; chained calls would
    // take it for a marker.
    return u"SELECT %1 FROM XMLTABLE('/ROWSET/ROW' PASSING "
           "DBMS_XMLGEN.GETXMLTYPE(%2) COLUMNS %3)"_s.arg(
               columns.join(", "_L1), textLiteral(dialect, query), read.join(", "_L1));
}

// Works for whatever has a schema and a name, here table names, table definitions and dropped
// objects. The names are compared exactly, so they must be spelled as the catalogue stores them,
// usually in capitals.
template <typename Table> static QString placeOf(const Table &table)
{
    return u"owner = %1 AND table_name = %2"_s.arg(textLiteral(dialect, table.schema),
                                                   textLiteral(dialect, table.name));
}

// Older servers lack columns and views of the catalogue: then there is none to ask for.
static std::shared_ptr<const ResultTable> queryIfKnown(EngineSession &session,
                                                       const QString &question)
{
    // These are the server's numbers ORA-00904, for an invalid identifier, and ORA-00942, for a
    // table or view that does not exist.
    constexpr int unknownColumn = 904;
    constexpr int unknownTable = 942;
    try {
        return session.query(question);
    } catch (const EngineError &error) {
        // Other errors go on to the caller, or a lost connection would look like an older server.
        // Null means that the question could not be asked, which callers must keep apart from an
        // answer without rows.
        if (error.number != unknownColumn && error.number != unknownTable)
            throw;
        return nullptr;
    }
}

// Maps each identity column to the words that say how it is generated, such as ALWAYS or BY
// DEFAULT. The result is empty both for a table without identity columns and for a server without
// the view.
QHash<QString, QString> identityKinds(EngineSession &session, const TableName &table)
{
    const auto rows
        = queryIfKnown(session,
                       u"SELECT column_name, generation_type FROM all_tab_identity_cols WHERE "_s
                           + placeOf(table));
    if (!rows || rows->rowCount() == 0)
        return {};
    // Asked only after identity columns were found, so a server that lacks the first view does not
    // get this far. The catalogue keeps ON NULL apart from the generation type, hence the second
    // question.
    const QStringList fillingNulls = firstColumn(
        *session.query(u"SELECT column_name FROM all_tab_cols WHERE default_on_null = 'YES' AND "_s
                       + placeOf(table)));
    QHash<QString, QString> kinds;
    for (qint64 row = 0; row < rows->rowCount(); ++row) {
        const QString name = rows->cell(row, 0).toText();
        const QString kind = rows->cell(row, 1).toText();
        // A column that is BY DEFAULT and also listed in fillingNulls becomes "BY DEFAULT ON
        // NULL". One that is ALWAYS keeps its word even if it is listed.
        const bool fillsNulls = kind == "BY DEFAULT"_L1 && fillingNulls.contains(name);
        kinds.insert(name, fillsNulls ? kind + u" ON NULL"_s : kind);
    }
    return kinds;
}

// Keeps a missing number apart from 0, which matters for types: NUMBER(10) has precision 10 and
// scale 0, while a bare NUMBER has neither.
static std::optional<int> numberIn(const CatalogueRow &row, int column)
{
    return row.isNull(column) ? std::nullopt : std::optional(row.text(column).toInt());
}

// Adds the enabled primary and unique keys to a definition whose schema and name are already set.
// Unique keys are appended, so calling it twice on one definition would list them twice.
void readOracleKeys(EngineSession &session, TableDefinition &table)
{
    const auto constraints
        = session.query(u"SELECT constraint_name, constraint_type FROM all_constraints WHERE %1 "
                        "AND constraint_type IN ('P', 'U') AND status = 'ENABLED' "
                        "ORDER BY constraint_name"_s.arg(placeOf(table)));
    if (constraints->rowCount() == 0)
        return;
    const auto rows
        = session.query(u"SELECT constraint_name, column_name FROM all_cons_columns WHERE %1 "
                        "ORDER BY constraint_name, position"_s.arg(placeOf(table)));
    // The rows arrive by position within each constraint, so appending keeps the columns in key
    // order. Columns of foreign keys and checks land here too, but are not picked up, because the
    // loop below looks up just the names from the first question.
    QHash<QString, QStringList> columns;
    for (qint64 row = 0; row < rows->rowCount(); ++row)
        columns[rows->cell(row, 0).toText()].append(rows->cell(row, 1).toText());
    for (qint64 row = 0; row < constraints->rowCount(); ++row) {
        const QString name = constraints->cell(row, 0).toText();
        if (constraints->cell(row, 1).toText() == "P"_L1) {
            table.primaryKeyName = name;
            table.primaryKey = columns.value(name);
        } else {
            table.uniqueKeys.append({name, columns.value(name)});
        }
    }
}

// For servers that do not say which users are their own.
static constexpr const char *oracleSystemUsers[] = {"SYS",
                                                    "SYSTEM",
                                                    "OUTLN",
                                                    "DIP",
                                                    "ORACLE_OCM",
                                                    "APPQOSSYS",
                                                    "DBSNMP",
                                                    "CTXSYS",
                                                    "XDB",
                                                    "ANONYMOUS",
                                                    "EXFSYS",
                                                    "MDSYS",
                                                    "OLAPSYS",
                                                    "ORDDATA",
                                                    "ORDSYS",
                                                    "SI_INFORMTN_SCHEMA",
                                                    "WMSYS",
                                                    "APEX_PUBLIC_USER",
                                                    "FLOWS_FILES",
                                                    "MDDATA",
                                                    "OJVMSYS",
                                                    "ORDPLUGINS",
                                                    "SYSMAN",
                                                    "AUDSYS",
                                                    "DBSFWUSER",
                                                    "GGSYS",
                                                    "GSMADMIN_INTERNAL",
                                                    "GSMCATUSER",
                                                    "GSMUSER",
                                                    "LBACSYS",
                                                    "REMOTE_SCHEDULER_AGENT",
                                                    "SYS$UMF",
                                                    "SYSBACKUP",
                                                    "SYSDG",
                                                    "SYSKM",
                                                    "SYSRAC",
                                                    "XS$NULL"};

// Compares without regard to case, and the whole name must match: "sys" is found, "SYS2" is not.
static bool isSystemUser(const QString &name)
{
    return std::ranges::any_of(oracleSystemUsers, [&name](const char *user) {
        return name.compare(QLatin1String(user), Qt::CaseInsensitive) == 0;
    });
}

// Holds no fields of its own. The session is handed to each method that asks something, so a
// single object can serve several sessions.
class OracleCatalog : public EngineCatalog
{
public:
    // A session stands in its service, and other services are other servers.
    QStringList databases(EngineSession &session) const override
    {
        return {session.state().database};
    }

    // Every user may own objects.
    QStringList schemas(EngineSession &session, const QString &) const override
    {
        QStringList names = firstColumn(*session.query(u"SELECT username FROM all_users"_s));
        sortByName(names);
        return names;
    }

    // Newer servers mark their own users in oracle_maintained. Where that column is unknown, all
    // users are read and those in oracleSystemUsers are taken out.
    QStringList userSchemas(EngineSession &session, const QString &database) const override
    {
        const auto users = queryIfKnown(
            session, u"SELECT username FROM all_users WHERE oracle_maintained = 'N'"_s);
        // The test is for null, not for an empty list: a newer server that reports no users of its
        // own making gets an empty answer and not the fallback.
        QStringList names = users ? firstColumn(*users) : schemas(session, database);
        if (!users)
            names.removeIf(isSystemUser);
        sortByName(names);
        return names;
    }

    // Returns one list for each table asked for, at the same index, and an empty one where the
    // catalogue shows no columns. Tables are grouped by schema first, so that one question serves
    // many of them. If a table is named twice, its last place is the one that gets filled.
    QList<QList<ColumnSummary>> columns(EngineSession &session,
                                        const QList<TableName> &tables) const override
    {
        QList<QList<ColumnSummary>> lists(tables.size());
        QHash<QString, QHash<QString, qsizetype>> places; // by schema and name
        for (qsizetype i = 0; i < tables.size(); ++i)
            places[tables[i].schema].insert(tables[i].name, i);
        for (auto schema = places.cbegin(); schema != places.cend(); ++schema) {
            const QStringList names = schema->keys();
            // With 2,500 tables in a schema this runs three times, from 0, 1000 and 2000, and the
            // last round has 500 names, since mid stops at the end of the list.
            for (qsizetype start = 0; start < names.size(); start += longestList) {
                // The group refers to this schema's hash and to the lists instead of copying them,
                // so it must not outlive this round, and places must not change meanwhile.
                const Group group{u"owner = "_s + textLiteral(dialect, schema.key()),
                                  u"owner = %1 AND table_name IN (%2)"_s.arg(
                                      textLiteral(dialect, schema.key()),
                                      textLiterals(dialect, names.mid(start, longestList))),
                                  *schema, lists};
                // Must come before markKeys, which searches the lists for the columns that this
                // call puts there.
                readColumns(session, group);
                markKeys(session, group);
            }
        }
        return lists;
    }

    QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                        const QStringList &schemas) const override
    {
        if (schemas.isEmpty())
            return {};
        QList<ForeignKeyColumn> keys;
        // The delete rule that comes with each key is dropped here, because ForeignKeyColumn has
        // no room for it; readTable uses it.
        const QString place = isAnyOf(dialect, u"owner"_s, schemas);
        for (const auto &[column, onDelete] : foreignKeysWhere(session, place))
            keys.append(column);
        return keys;
    }

    // Builds the full definition step by step. The columns must come first, since remarks and
    // identity kinds are attached to columns that are already in the definition.
    TableDefinition readTable(EngineSession &session, const TableName &table) const override
    {
        TableDefinition definition{.schema = table.schema, .name = table.name};
        const QList<ColumnSummary> summaries = columns(session, {table}).first();
        for (const ColumnSummary &column : summaries) {
            // The catalogue keeps a default and the formula of a virtual column in the same place.
            // For a virtual column with the formula "PRICE"*2, that text goes to generatedAs and
            // defaultValue stays empty; for an ordinary column it is the other way round.
            const QString expression = column.defaultValue.value_or(QString());
            definition.columns.append({.name = column.name,
                                       .type = column.fullType,
                                       .isNullable = column.isNullable,
                                       .defaultValue = column.isGenerated ? QString() : expression,
                                       .isAutoIncrement = column.isAutomatic,
                                       .generatedAs = column.isGenerated ? expression : QString()});
        }
        // A table has at least one column, so none at all means that it does not exist or that
        // this user may not see it.
        if (definition.columns.isEmpty())
            throwNotFound({.schema = table.schema, .name = table.name});
        readRemarks(session, definition);
        readOracleKeys(session, definition);
        for (const auto &[column, onDelete] : foreignKeysWhere(session, placeOf(definition))) {
            // The rows of one key follow each other, so a change of name starts a new entry. A key
            // over two columns gives one entry with two names in columns and two in toColumns,
            // paired by index. This relies on the order that foreignKeysWhere keeps.
            if (definition.foreignKeys.isEmpty()
                || definition.foreignKeys.last().name != column.constraint) {
                definition.foreignKeys.append({.name = column.constraint,
                                               .toSchema = column.toSchema,
                                               .toTable = column.toTable,
                                               .onDelete = onDelete});
            }
            definition.foreignKeys.last().columns.append(column.fromColumn);
            definition.foreignKeys.last().toColumns.append(column.toColumn);
        }
        // The event is a text such as INSERT OR UPDATE, hence the search for a part of it. A
        // trigger may belong to another schema than its table, so its own owner is read and put in
        // front of its name.
        const auto triggers = session.query(
            u"SELECT owner, trigger_name FROM all_triggers WHERE table_owner = %1 "
            "AND table_name = %2 AND status = 'ENABLED' "
            "AND triggering_event LIKE '%UPDATE%' ORDER BY owner, trigger_name"_s.arg(
                textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
        for (qint64 row = 0; row < triggers->rowCount(); ++row) {
            definition.activeTriggers.append(qualifyName(dialect, triggers->cell(row, 0).toText(),
                                                         triggers->cell(row, 1).toText()));
        }
        return definition;
    }

    // Finds the foreign keys elsewhere that point at keys of what is to be dropped, either one
    // table or, when the name is empty, a whole schema.
    QMap<QString, TableName> takenAlong(EngineSession &session,
                                        const SchemaObject &dropped) const override
    {
        const QString place = dropped.name.isEmpty()
            ? u"owner = "_s + textLiteral(dialect, dropped.schema)
            : placeOf(dropped);
        // The condition is used twice. Inside, it selects the keys that disappear; outside, under
        // NOT, it leaves out foreign keys that lie within the dropped object itself. When
        // SHOP.ITEMS is dropped, a key of SHOP.ORDERS that refers to it is listed, but one from
        // ITEMS to itself is not.
        return tablesByText(*session.query(
            u"SELECT 'foreign key ' || constraint_name || ' of ' || owner || '.' || table_name, "
            "owner, table_name FROM all_constraints WHERE constraint_type = 'R' AND NOT (%1) "
            "AND (r_owner, r_constraint_name) IN "
            "(SELECT owner, constraint_name FROM all_constraints WHERE %1)"_s.arg(place)));
    }

protected:
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        // The name of the owner column is kept beside each query because all_sequences calls it
        // sequence_owner. Each query must select owner and name in this order, as the loop reads
        // them by index.
        struct Source
        {
            ObjectKind kind;
            const char *owner;
            const char *query;
        };
        // The bin keeps dropped tables, some tables are parts of others, and identity columns have
        // sequences that nobody made.
        static constexpr Source sources[]
            = {{ObjectKind::Table, "owner",
                "SELECT owner, table_name FROM all_tables WHERE %1 "
                "AND table_name NOT LIKE 'BIN$%' AND nested = 'NO' AND secondary = 'N' "
                "AND (iot_type IS NULL OR iot_type = 'IOT')"},
               {ObjectKind::View, "owner", "SELECT owner, view_name FROM all_views WHERE %1"},
               {ObjectKind::Sequence, "sequence_owner",
                "SELECT sequence_owner, sequence_name FROM all_sequences "
                "WHERE %1 AND sequence_name NOT LIKE 'ISEQ$$%'"}};
        QList<SchemaObject> objects;
        // One question for each kind that was asked for, so the objects come grouped by kind in
        // the order of the sources, not in that of the argument. Among index-organized tables, the
        // condition on iot_type keeps the tables themselves and drops their overflow and mapping
        // segments.
        for (const Source &source : sources) {
            if (!kinds.contains(source.kind))
                continue;
            const auto rows = session.query(
                QString::fromLatin1(source.query)
                    .arg(isAnyOf(dialect, QString::fromLatin1(source.owner), schemas)));
            for (qint64 row = 0; row < rows->rowCount(); ++row) {
                objects.append({.kind = source.kind,
                                .schema = rows->cell(row, 0).toText(),
                                .name = rows->cell(row, 1).toText()});
            }
        }
        return objects;
    }

    QList<SchemaObject> routines(EngineSession &session, const QStringList &schemas) const override
    {
        // Standalone procedures and functions alone; packages have another object type and are
        // left out. The type is passed on in the server's word.
        const auto rows
            = session.query(u"SELECT owner, object_name, object_type FROM all_objects "
                            "WHERE %1 AND object_type IN ('PROCEDURE', 'FUNCTION')"_s.arg(
                                isAnyOf(dialect, u"owner"_s, schemas)));
        QList<SchemaObject> routines;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            routines.append({.kind = ObjectKind::Routine,
                             .schema = rows->cell(row, 0).toText(),
                             .name = rows->cell(row, 1).toText(),
                             .routineType = rows->cell(row, 2).toText()});
        }
        return routines;
    }

private:
    // Each with what happens when the row that it refers to is deleted; by table, key and position.
    static QList<std::pair<ForeignKeyColumn, QString>> foreignKeysWhere(EngineSession &session,
                                                                        const QString &place)
    {
        // Reads the foreign keys first, then the columns on both sides, and joins them here. The
        // order matters to readTable, which tells keys apart by a change of name from one row to
        // the next.
        const auto rows = session.query(
            u"SELECT owner, constraint_name, table_name, r_owner, r_constraint_name, "
            "delete_rule FROM all_constraints WHERE constraint_type = 'R' AND %1 "
            "ORDER BY owner, table_name, constraint_name"_s.arg(place));
        if (rows->rowCount() == 0)
            return {};
        KeyColumns columns;
        readKeyColumns(session, place, columns);
        enum { Owner, Name, Table, ToOwner, ToKey, OnDelete };
        QHash<QString, QStringList> others; // by owner
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const QString owner = row.text(ToOwner);
            const QString name = row.text(ToKey);
            // Referenced keys that the first reading already brought are not asked for again, such
            // as those in the same schema when whole schemas are read. A key that several foreign
            // keys share is noted once.
            if (!columns.contains({owner, name}) && !others[owner].contains(name))
                others[owner].append(name);
        }
        for (auto owner = others.cbegin(); owner != others.cend(); ++owner) {
            // One question for each owner, as a constraint's name is unique only within its
            // schema. The answers are added to the same hash, so that both sides can be looked up
            // alike below.
            readKeyColumns(
                session,
                u"owner = %1 AND %2"_s.arg(textLiteral(dialect, owner.key()),
                                           isAnyOf(dialect, u"constraint_name"_s, *owner)),
                columns);
        }
        QList<std::pair<ForeignKeyColumn, QString>> keys;
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const auto from = columns.value({row.text(Owner), row.text(Name)});
            const auto to = columns.value({row.text(ToOwner), row.text(ToKey)});
            for (auto column = from.cbegin(); column != from.cend(); ++column) {
                // Columns are paired by their position: for a key (A, B) that refers to (X, Y),
                // position 1 gives A to X and position 2 gives B to Y. If the referenced key
                // cannot be seen, it has no columns here and the foreign key is left out.
                if (const auto parent = to.constFind(column.key()); parent != to.cend()) {
                    keys.append({{.constraint = row.text(Name),
                                  .fromSchema = row.text(Owner),
                                  .fromTable = row.text(Table),
                                  .fromColumn = column->name,
                                  .toSchema = row.text(ToOwner),
                                  .toTable = parent->table,
                                  .toColumn = parent->name,
                                  .position = column.key()},
                                 row.text(OnDelete)});
                }
            }
        }
        return keys;
    }

    // The table is kept with each column because the row of a foreign key names the key it refers
    // to, but not that key's table.
    struct KeyColumn
    {
        QString table;
        QString name;
    };
    // By owner and name of the key, then by position.
    using KeyColumns = QHash<std::pair<QString, QString>, QMap<int, KeyColumn>>;

    // The server takes long to join its catalogue's views.
    static void readKeyColumns(EngineSession &session, const QString &place, KeyColumns &columns)
    {
        // Adds to what the hash already holds. Columns of check constraints have no position and
        // are not wanted here. The inner map sorts by position, so the question needs no order.
        const auto rows
            = session.query(u"SELECT owner, constraint_name, position, table_name, column_name "
                            "FROM all_cons_columns WHERE position IS NOT NULL AND %1"_s.arg(place));
        enum { Owner, Key, Position, Table, Column };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            columns[{row.text(Owner), row.text(Key)}].insert(row.text(Position).toInt(),
                                                             {row.text(Table), row.text(Column)});
        }
    }

    // Fills in the remarks and, for tables that have identity columns, the way these are
    // generated. The columns must already be in the definition; a remark for one that is not there
    // is passed over.
    static void readRemarks(EngineSession &session, TableDefinition &definition)
    {
        const auto remarks = session.query(
            u"SELECT NULL, comments FROM all_tab_comments WHERE %1 "
            "UNION ALL SELECT column_name, comments FROM all_col_comments WHERE %1"_s.arg(
                placeOf(definition)));
        for (qint64 row = 0; row < remarks->rowCount(); ++row) {
            const QString remark = remarks->cell(row, 1).toText();
            // The first half of the union sends NULL in place of a column name, which marks the
            // remark of the table itself.
            if (remarks->cell(row, 0).isNull())
                definition.comment = remark;
            else if (ColumnDefinition *column = find(definition, remarks->cell(row, 0).toText()))
                column->comment = remark;
        }
        // Most tables have no identity column, and this check spares them the further questions of
        // identityKinds.
        const bool isNumbered
            = std::any_of(definition.columns.begin(), definition.columns.end(),
                          [](const ColumnDefinition &column) { return column.isAutoIncrement; });
        if (!isNumbered)
            return;
        const auto kinds = identityKinds(session, {definition.schema, definition.name});
        // A column that is missing from the hash gets an empty text, which stands for no identity.
        for (ColumnDefinition &column : definition.columns)
            column.identity = kinds.value(column.name);
    }

    // The pointer leads into the list of the definition and holds only until columns are added or
    // removed.
    static ColumnDefinition *find(TableDefinition &definition, const QString &name)
    {
        const auto column = std::find_if(definition.columns.begin(), definition.columns.end(),
                                         [&name](const auto &one) { return one.name == name; });
        return column == definition.columns.end() ? nullptr : &*column;
    }

    // Some tables of one schema, and where their columns go.
    struct Group
    {
        // The wider of the two conditions, for the whole schema. It stands in where the one with
        // all the table names would be too long.
        QString ownerCondition;
        QString condition;
        // The index of each table in lists, by its name. Both members are references into the
        // caller's data.
        const QHash<QString, qsizetype> &places;
        QList<QList<ColumnSummary>> &lists;

        // Null for a table or column that is not in the group. This is expected: a question with
        // ownerCondition also brings rows of tables that nobody asked for.
        ColumnSummary *find(const QString &table, const QString &column) const
        {
            const qsizetype place = places.value(table, -1);
            if (place < 0)
                return nullptr;
            QList<ColumnSummary> &columns = lists[place];
            const auto found
                = std::find_if(columns.begin(), columns.end(),
                               [&column](const auto &one) { return one.name == column; });
            return found == columns.end() ? nullptr : &*found;
        }
    };

    // With those that "*" leaves out, whose values belong to the row as well.
    static void readColumns(EngineSession &session, const Group &group)
    {
        // The markers stand for the identity column, the tables and the rule for hidden columns,
        // so that one text serves newer and older servers. Invisible columns have no column_id and
        // therefore come last.
        const QString question = u"SELECT table_name, column_name, data_type, data_length, "
                                 "data_precision, data_scale, char_length, char_used, nullable, "
                                 "%1, virtual_column, default_length, data_type_owner "
                                 "FROM all_tab_cols WHERE %2 "
                                 "AND %3 "
                                 "ORDER BY table_name, column_id NULLS LAST"_s;
        auto rows = queryIfKnown(
            session,
            question.arg(u"identity_column"_s, group.condition, QLatin1String(ownColumns)));
        if (!rows) {
            // The simpler form avoids both identity_column and user_generated. The constant 'NO'
            // keeps the number of columns the same, so the enum below fits either answer and no
            // column counts as automatic.
            rows = session.query(
                question.arg(u"'NO'"_s, group.condition, u"hidden_column = 'NO'"_s));
        }
        // Must follow the order of the SELECT list above, since the values are read by these
        // numbers.
        enum {
            Table,
            Name,
            Type,
            Bytes,
            Precision,
            Scale,
            Characters,
            CharacterUse,
            Nullable,
            IsIdentity,
            IsVirtual,
            DefaultLength,
            TypeOwner
        };
        bool hasDefaults = false;
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            ColumnSummary column{.name = row.text(Name)};
            const QString type = row.text(Type);
            const QString owner = row.text(TypeOwner);
            const bool isBuiltIn
                = owner.isEmpty() || owner == "PUBLIC"_L1 || owner == "SYS"_L1; // XMLTYPE
            // VARCHAR2(20 CHAR) has 20 as char_length and C as char_used, while data_length gives
            // the bytes, 80 in a character set with up to four for each letter. Both lengths are
            // passed on, with the flag that tells which one was declared.
            column.fullType = isBuiltIn
                ? oracleTypeText({.name = type,
                                  .bytes = numberIn(row, Bytes),
                                  .precision = numberIn(row, Precision),
                                  .scale = numberIn(row, Scale),
                                  .characters = numberIn(row, Characters),
                                  .countsCharacters = row.text(CharacterUse) == "C"_L1})
                : qualifyName(dialect, owner, type);
            // A type of some user's own is qualified in fullType but bare in dataType: ADDRESS of
            // SHOP is shown with its owner in the first and as ADDRESS in the second. Built-in
            // types have the same text in both.
            column.dataType = isBuiltIn ? column.fullType : type;
            column.isNullable = row.text(Nullable) != "N"_L1;
            column.isAutomatic = row.text(IsIdentity) == "YES"_L1;
            column.isGenerated = row.text(IsVirtual) == "YES"_L1;
            // default_length tells that there is a default without reading the LONG that holds it.
            // Identity columns do not count, as their default is just the sequence behind them.
            hasDefaults |= !row.isNull(DefaultLength) && !column.isAutomatic;
            if (const qsizetype place = group.places.value(row.text(Table), -1); place >= 0)
                group.lists[place].append(column);
        }
        if (hasDefaults)
            readDefaults(session, group);
    }

    static void readDefaults(EngineSession &session, const Group &group)
    {
        const QStringList columns{u"table_name"_s, u"column_name"_s, u"data_default"_s};
        // The question is a text within the question, and such a text has at most 4,000 bytes.
        constexpr qsizetype longestCondition = 3500;
        // Measured as a literal and in UTF-8, the form in which the condition is sent inside the
        // other text. The 500 bytes up to the limit are left for the rest of the inner question. A
        // thousand names of ten letters already exceed 10,000 bytes, so the whole schema is read
        // then and group.find drops the surplus.
        const qsizetype length = textLiteral(dialect, group.condition).toUtf8().size();
        const QString &place = length > longestCondition ? group.ownerCondition : group.condition;
        const auto rows = session.query(
            readLongs(u"SELECT %1 FROM all_tab_cols WHERE %2 AND default_length IS NOT NULL"_s.arg(
                          columns.join(", "_L1), place),
                      columns));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            ColumnSummary *column
                = group.find(rows->cell(row, 0).toText(), rows->cell(row, 1).toText());
            const QString expression = rows->cell(row, 2).toText().trimmed();
            // What a default becomes that was taken away.
            const bool isNone = expression.compare("NULL"_L1, Qt::CaseInsensitive) == 0;
            // A default of null, in any case, counts as none, whereas the quoted text 'NULL' keeps
            // its apostrophes and remains a default. Formulas of virtual columns are stored here
            // as well, and readTable moves them to generatedAs.
            if (column && !column->isAutomatic && !isNone)
                column->defaultValue = expression;
        }
    }

    // Marks the columns that belong to primary or foreign keys. It works in two questions, types
    // first and columns second, joined by the constraint's name; that is enough because a group
    // lies within one schema.
    static void markKeys(EngineSession &session, const Group &group)
    {
        const auto keys
            = session.query(u"SELECT constraint_name, constraint_type FROM all_constraints "
                            "WHERE %1 AND constraint_type IN ('P', 'R')"_s.arg(group.condition));
        if (keys->rowCount() == 0)
            return;
        QHash<QString, QString> types;
        for (qint64 row = 0; row < keys->rowCount(); ++row)
            types.insert(keys->cell(row, 0).toText(), keys->cell(row, 1).toText());
        const auto rows = session.query(u"SELECT constraint_name, table_name, column_name "
                                        "FROM all_cons_columns WHERE %1"_s.arg(group.condition));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const QString type = types.value(rows->cell(row, 0).toText());
            ColumnSummary *column
                = group.find(rows->cell(row, 1).toText(), rows->cell(row, 2).toText());
            // The second question also brings columns of unique and check constraints, which have
            // no entry in types and are skipped here. A column in both kinds of key gets both
            // marks, from one row each.
            if (type.isEmpty() || !column)
                continue;
            (type == "P"_L1 ? column->isPrimaryKey : column->isForeignKey) = true;
        }
    }
};

// Gives a new object at each call, handed out as const because reading the catalogue changes
// nothing in it.
std::shared_ptr<const EngineCatalog> oracleCatalog()
{
    return std::make_shared<OracleCatalog>();
}
