#pragma once

#include <QStringView>

#include <optional>

enum class EngineId { Postgres, CockroachDb, YugabyteDb, MySql, SqlServer, Oracle, Sqlite };

// How one server session reads SQL text.
struct Dialect
{
    EngineId engine = EngineId::Postgres;
    bool backslashEscapes = false; // in plain '...': true on MySQL until a session knows better

    bool operator==(const Dialect &) const = default;
};

// The dialect of a stored engine type ("postgres", "mssql", ...), compared exactly.
std::optional<Dialect> dialectFor(QStringView engineType);
