/*
 * Declares the adapter for MySQL, and one for Aurora that inherits its constructor unchanged.
 */
#pragma once

#include "engines/database_adapter.h"

class MySqlAdapter : public DatabaseAdapter
{
    Q_OBJECT

public:
    explicit MySqlAdapter(const EngineRow &row);
};

class AuroraMySqlAdapter : public MySqlAdapter
{
    Q_OBJECT

public:
    using MySqlAdapter::MySqlAdapter;
};
