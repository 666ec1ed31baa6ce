/*
 * Sets up the database adapter for SQL Server from an EngineRow.
 */
#pragma once

#include "engines/database_adapter.h"

class SqlServerAdapter : public DatabaseAdapter
{
    Q_OBJECT

public:
    explicit SqlServerAdapter(const EngineRow &row);
};
