/*
 * Declares the adapter for PostgreSQL and four subclasses that add nothing but a Qt meta-object of
 * their own; they inherit the constructor, so the EngineRow passed to it makes the difference in
 * behaviour.
 */
#pragma once

#include "engines/database_adapter.h"

class PostgresAdapter : public DatabaseAdapter
{
    Q_OBJECT

public:
    explicit PostgresAdapter(const EngineRow &row);
};

// The relatives of PostgreSQL differ by their rows alone.

class CockroachAdapter : public PostgresAdapter
{
    Q_OBJECT

public:
    using PostgresAdapter::PostgresAdapter;
};

class YugabyteAdapter : public PostgresAdapter
{
    Q_OBJECT

public:
    using PostgresAdapter::PostgresAdapter;
};

class AuroraPostgresAdapter : public PostgresAdapter
{
    Q_OBJECT

public:
    using PostgresAdapter::PostgresAdapter;
};

class RedshiftAdapter : public PostgresAdapter
{
    Q_OBJECT

public:
    using PostgresAdapter::PostgresAdapter;
};
