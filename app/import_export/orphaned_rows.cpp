#include "import_export/orphaned_rows.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

// Whether a row of the key's table names a parent that is not there.
static bool hasOrphans(EngineSession &session, const Dialect &dialect,
                       const QList<ForeignKeyColumn> &key)
{
    // A key with a NULL in any column refers to nothing, so all must be set before a missing
    // parent counts. The key must have at least one column.
    QStringList set;
    QStringList matches;
    for (const ForeignKeyColumn &column : key) {
        const QString child = u"c."_s + quoteIdentifier(dialect, column.fromColumn);
        set.append(child + u" IS NOT NULL"_s);
        matches.append(u"p.%1 = %2"_s.arg(quoteIdentifier(dialect, column.toColumn), child));
    }
    const ForeignKeyColumn &first = key.first();
    const auto found = session.query(
        u"SELECT 1 FROM %1 c WHERE %2 AND NOT EXISTS (SELECT 1 FROM %3 p WHERE %4) LIMIT 1"_s.arg(
            qualifyName(dialect, first.fromSchema, first.fromTable), set.join(" AND "_L1),
            qualifyName(dialect, first.toSchema, first.toTable), matches.join(" AND "_L1)));
    return found->rowCount() > 0;
}

Orphans findOrphans(EngineSession &session, const Dialect &dialect, const EngineCatalog &catalog,
                    const QStringList &databases,
                    const std::function<bool(const ForeignKeyColumn &)> &isConcerned)
{
    if (isSqliteType(dialect)) {
        return {firstColumn(
            *session.query(u"SELECT DISTINCT \"table\" FROM pragma_foreign_key_check"_s))};
    }
    Orphans orphans;
    QList<ForeignKeyColumn> key;
    // Looks at the key gathered so far and empties it for the next one. The first call finds it
    // empty and returns.
    const auto lookAtKey = [&] {
        const QList<ForeignKeyColumn> columns = std::exchange(key, {});
        if (columns.isEmpty() || !isConcerned(columns.first()))
            return;
        const QString &table = columns.first().fromTable;
        try {
            if (!orphans.tables.contains(table) && hasOrphans(session, dialect, columns))
                orphans.tables.append(table);
        } catch (const EngineError &error) {
            constexpr int noSuchTable = 1146, noSuchColumn = 1054;
            if (!isMySqlType(dialect)
                || (error.number != noSuchTable && error.number != noSuchColumn))
                throw;
            orphans.keys.append(u"%1 of %2"_s.arg(columns.first().constraint, table));
        }
    };
    const QStringList schemas
        = isMySqlType(dialect) ? databases : catalog.schemas(session, databases.value(0));
    // Relies on the columns of a key coming one after another, beginning with position 1. That
    // position ends the key before, so the last one needs the call behind the loop.
    for (const ForeignKeyColumn &column : catalog.foreignKeys(session, schemas)) {
        if (column.position == 1)
            lookAtKey();
        key.append(column);
    }
    lookAtKey();
    return orphans;
}
