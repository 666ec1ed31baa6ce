#pragma once

#include <QStringView>

#include <optional>

enum class EngineId { Postgres, CockroachDb, YugabyteDb, MySql, SqlServer, Oracle, Sqlite };

// How one server session reads SQL text.
struct Dialect
{
    EngineId engine = EngineId::Postgres;
    bool backslashEscapes = false; // in plain '...': true on MySQL until a session knows better
    bool ansiQuotes = false; // "..." is a name on MySQL too

    bool operator==(const Dialect &) const = default;
};

// The dialect of a stored engine type ("postgres", "mssql", ...), compared exactly.
std::optional<Dialect> dialectFor(QStringView engineType);

constexpr bool isCockroachType(const Dialect &dialect)
{
    return dialect.engine == EngineId::CockroachDb;
}

constexpr bool isYugabyteType(const Dialect &dialect)
{
    return dialect.engine == EngineId::YugabyteDb;
}

constexpr bool isPostgresFamilyType(const Dialect &dialect)
{
    return dialect.engine == EngineId::Postgres || isCockroachType(dialect)
        || isYugabyteType(dialect);
}

constexpr bool isMySqlType(const Dialect &dialect)
{
    return dialect.engine == EngineId::MySql;
}

constexpr bool isSqlServerType(const Dialect &dialect)
{
    return dialect.engine == EngineId::SqlServer;
}

constexpr bool isOracleType(const Dialect &dialect)
{
    return dialect.engine == EngineId::Oracle;
}

constexpr bool isSqliteType(const Dialect &dialect)
{
    return dialect.engine == EngineId::Sqlite;
}
