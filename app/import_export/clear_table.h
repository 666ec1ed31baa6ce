#pragma once

#include "engines/database_adapter.h"

// Whether other tables of PostgreSQL inherit from this one: they have rows of their own. A table in
// partitions has no others than theirs.
bool hasHeirs(EngineSession &session, const Dialect &dialect, const TableName &table);

// Deletes all rows of a table within the transaction that is open, so that a rollback brings them
// back. Raises an EngineError where rows of other tables would go with them.
void clearTable(const EngineRow &row, EngineSession &session, const TableName &table);
