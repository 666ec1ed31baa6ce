#pragma once

#include "engines/database_adapter.h"

// What is left behind when foreign keys were not checked.
struct Orphans
{
    QStringList tables; // that have rows without a parent
    QStringList keys; // that lead to no such table or column, which only MySQL allows
};

// In these databases, by the foreign keys that `isConcerned` picks; on SQLite by all. On other
// engines than MySQL it is the present database.
Orphans findOrphans(EngineSession &session, const Dialect &dialect, const EngineCatalog &catalog,
                    const QStringList &databases,
                    const std::function<bool(const ForeignKeyColumn &)> &isConcerned);
