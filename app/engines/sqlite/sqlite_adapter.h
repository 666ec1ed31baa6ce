/*
 * Declares the database adapter for SQLite, constructed from one engine row.
 */
#pragma once

#include "engines/database_adapter.h"

class SqliteAdapter : public DatabaseAdapter
{
    Q_OBJECT

public:
    explicit SqliteAdapter(const EngineRow &row);
};
