#pragma once

#include "engines/database_adapter.h"

// Deletes all rows of a table within the transaction that is open, so that a rollback brings them
// back. Raises an EngineError where rows of other tables would go with them.
void clearTable(const EngineRow &row, const EngineCatalog &catalog, EngineSession &session,
                const TableName &table);
