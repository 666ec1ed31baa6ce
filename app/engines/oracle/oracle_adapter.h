#pragma once

#include "engines/database_adapter.h"

class OracleAdapter : public DatabaseAdapter
{
    Q_OBJECT

public:
    explicit OracleAdapter(const EngineRow &row);
};
