/*
 * Serves PostgreSQL and its relatives with one adapter class: the structs below look up their own
 * engine row and hand it to PostgresAdapter. The lookup is dereferenced at once, so a row under
 * that exact name must exist.
 */
#pragma once

#include "sessions/database_adapter.h"

class PostgresAdapter : public DatabaseAdapter
{
public:
    explicit PostgresAdapter(const EngineRow &row = *engineRow(u"postgresql"));
};

// The relatives of PostgreSQL differ by their rows alone.

struct CockroachAdapter : PostgresAdapter
{
    CockroachAdapter()
        : PostgresAdapter(*engineRow(u"cockroachdb"))
    { }
};

struct YugabyteAdapter : PostgresAdapter
{
    YugabyteAdapter()
        : PostgresAdapter(*engineRow(u"yugabytedb"))
    { }
};

struct AuroraPostgresAdapter : PostgresAdapter
{
    AuroraPostgresAdapter()
        : PostgresAdapter(*engineRow(u"amazon aurora postgresql"))
    { }
};

struct RedshiftAdapter : PostgresAdapter
{
    RedshiftAdapter()
        : PostgresAdapter(*engineRow(u"aws redshift"))
    { }
};
