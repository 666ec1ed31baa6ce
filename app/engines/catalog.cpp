/*
 * Tells engines apart by dialect: SQLite and the MySQL family have no schemas and list fewer kinds
 * of objects than the rest.
 */
#include "engines/catalog.h"

bool hasSchemas(const Dialect &dialect)
{
    return !isMySqlType(dialect) && !isSqliteType(dialect);
}

QList<ObjectKind> objectKinds(const Dialect &dialect)
{
    if (isSqliteType(dialect))
        return {ObjectKind::Table, ObjectKind::View};
    if (isMySqlType(dialect))
        return {ObjectKind::Table, ObjectKind::View, ObjectKind::Routine};
    return {ObjectKind::Table, ObjectKind::View, ObjectKind::Sequence, ObjectKind::Routine};
}
