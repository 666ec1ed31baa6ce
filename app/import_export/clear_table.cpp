/*
 * Empties a table within the caller's transaction. Where TRUNCATE can be rolled back it is tried
 * first, and a role that may not use it falls back to DELETE. Before a DELETE the catalog is asked
 * for foreign keys through which rows of other tables would be deleted or changed, and a find ends
 * the attempt before any row is gone. For SQLite the counter of the table's keys is reset last.
 */
#include "import_export/clear_table.h"

#include "import_export/borrowed_session.h"
#include "import_export/import_file.h"
#include "import_export/script_words.h"
#include "sql/names.h"

using namespace Qt::StringLiterals;

// False for a role that may delete rows, but not the whole table's at once.
static bool truncate(const EngineRow &row, EngineSession &session, const QString &table)
{
    try {
        // Without the savepoint, a refusal would leave a Postgres transaction that takes no
        // further statement, and the DELETE meant to follow would fail.
        inSavepoint(row, session, [&] { session.execute(u"TRUNCATE TABLE "_s + table); });
        return true;
    } catch (const EngineError &error) {
        constexpr int unknownOrForbidden = 1088; // SQL Server tells them not apart
        // 42501 is the SQLSTATE for a missing privilege. Other errors are thrown on, such as the
        // refusal to truncate a table that a foreign key refers to, and DELETE is not tried.
        const bool isForbidden = isSqlServerType(row.dialect()) ? error.number == unknownOrForbidden
                                                                : error.sqlState == u"42501";
        if (!isForbidden)
            throw;
        return false;
    }
}

// The tables whose rows follow those of table %2 in schema %1. Most servers themselves refuse where
// nothing follows.
static const char *followersQuery(const EngineRow &row)
{
    const Dialect dialect = row.dialect();
    if (isMySqlType(dialect)) {
        // This view does not tell the delete rule, so each foreign key from another table counts,
        // even one that would only refuse. DISTINCT is for keys of several columns, which have a
        // row for each. A table's references to itself do not matter, as all its rows go anyway.
        return "SELECT DISTINCT TABLE_SCHEMA, TABLE_NAME FROM information_schema.KEY_COLUMN_USAGE "
               "WHERE REFERENCED_TABLE_SCHEMA = %1 AND REFERENCED_TABLE_NAME = %2 "
               "AND NOT (TABLE_SCHEMA = %1 AND TABLE_NAME = %2)";
    }
    if (isOracleType(dialect)) {
        // Leaves the enabled keys that cascade or set null; a disabled one does nothing on a
        // delete.
        return "SELECT c.owner, c.table_name FROM all_constraints c JOIN all_constraints p "
               "ON p.owner = c.r_owner AND p.constraint_name = c.r_constraint_name "
               "WHERE p.owner = %1 AND p.table_name = %2 AND c.constraint_type = 'R' "
               "AND c.status = 'ENABLED' AND c.delete_rule <> 'NO ACTION' "
               "AND NOT (c.owner = %1 AND c.table_name = %2)";
    }
    if (isPostgresFamilyType(dialect) && row.takesCopyData) {
        // The letters 'a' and 'r' stand for no action and restrict, where the server itself
        // refuses. Cascade, set null and set default remain.
        return "SELECT n.nspname, c.relname FROM pg_catalog.pg_constraint k "
               "JOIN pg_catalog.pg_class c ON c.oid = k.conrelid "
               "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
               "JOIN pg_catalog.pg_class p ON p.oid = k.confrelid "
               "JOIN pg_catalog.pg_namespace s ON s.oid = p.relnamespace "
               "WHERE s.nspname = %1 AND p.relname = %2 AND k.contype = 'f' "
               "AND k.confdeltype NOT IN ('a', 'r') AND k.conrelid <> k.confrelid";
    }
    if (isSqlServerType(dialect)) {
        // Action 0 is NO ACTION; the others change or delete the referring rows.
        return "SELECT s.name, t.name FROM sys.foreign_keys k "
               "JOIN sys.objects t ON t.object_id = k.parent_object_id "
               "JOIN sys.schemas s ON s.schema_id = t.schema_id "
               "JOIN sys.objects p ON p.object_id = k.referenced_object_id "
               "JOIN sys.schemas o ON o.schema_id = p.schema_id "
               "WHERE o.name = %1 AND p.name = %2 AND k.delete_referential_action <> 0 "
               "AND k.parent_object_id <> k.referenced_object_id";
    }
    return nullptr;
}

static void refuseFollowers(const EngineRow &row, EngineSession &session, const Dialect &dialect,
                            const TableName &table)
{
    const char *query = followersQuery(row);
    if (!query)
        return;
    // Both names go in with one call, so a "%2" within the schema's name is not taken for a place
    // to fill.
    const auto found = session.query(QString::fromLatin1(query).arg(
        textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
    if (found->rowCount() == 0)
        return;
    throw refusal(u"The table cannot be cleared: table %1.%2 refers to its rows."_s.arg(
        found->cell(0, 0).toText(), found->cell(0, 1).toText()));
}

static void restartSqliteCounter(EngineSession &session, const Dialect &dialect,
                                 const TableName &table)
{
    const auto counters
        = session.query(u"SELECT 1 FROM sqlite_master WHERE name = 'sqlite_sequence'"_s);
    // SQLite makes this table only once some table has an AUTOINCREMENT key, and a DELETE from a
    // missing table would fail. With its row gone, the numbering starts afresh; a rollback brings
    // the row back.
    if (counters->rowCount() > 0) {
        session.execute(u"DELETE FROM sqlite_sequence WHERE name = "_s
                        + textLiteral(dialect, table.name));
    }
}

// TRUNCATE would commit on some engines. There the rows are deleted one by one, and then a key of
// another table could take that table's rows along.
void clearTable(const EngineRow &row, const EngineCatalog &catalog, EngineSession &session,
                const TableName &table)
{
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    QString name = qualifyName(dialect, table.schema, table.name);
    // Postgres would otherwise empty the tables that inherit from this one too. The word stands in
    // front of the name, where both TRUNCATE TABLE and DELETE FROM accept it.
    if (isWholePostgres(row) && catalog.hasHeirs(session, table))
        name.prepend("ONLY "_L1);
    const bool canTakeBack
        = isSqlServerType(dialect) || (isPostgresFamilyType(dialect) && row.takesCopyData);
    if (canTakeBack && truncate(row, session, name))
        return;
    // Has to come before the DELETE, which would already have carried the other rows along.
    refuseFollowers(row, session, dialect, table);
    session.execute(u"DELETE FROM "_s + name);
    if (isSqliteType(dialect))
        restartSqliteCounter(session, dialect, table);
}
