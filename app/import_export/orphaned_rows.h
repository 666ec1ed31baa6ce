#pragma once

#include "engines/database_adapter.h"

// The tables of these databases that have rows without a parent, by the foreign keys that
// `isConcerned` picks; on SQLite by all. On other engines than MySQL it is the present database.
QStringList tablesWithOrphans(EngineSession &session, const Dialect &dialect,
                              const EngineCatalog &catalog, const QStringList &databases,
                              const std::function<bool(const ForeignKeyColumn &)> &isConcerned);
