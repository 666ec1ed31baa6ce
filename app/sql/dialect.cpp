/*
 * Looks up the dialect that a stored engine name stands for in a constant table, and gives nothing
 * for an unknown name.
 */
#include "sql/dialect.h"

using namespace Qt::StringLiterals;

std::optional<Dialect> dialectFor(QStringView engineType)
{
    struct Row
    {
        QLatin1StringView type;
        Dialect dialect;
    };
    // ansiQuotes is left out of the rows, so it starts as false, for MySQL too.
    static constexpr Row rows[] = {
        {"postgres"_L1, {EngineId::Postgres, false}},
        {"cockroachdb"_L1, {EngineId::CockroachDb, false}},
        {"yugabytedb"_L1, {EngineId::YugabyteDb, false}},
        {"mysql"_L1, {EngineId::MySql, true}},
        {"mssql"_L1, {EngineId::SqlServer, false}},
        {"oracle"_L1, {EngineId::Oracle, false}},
        {"sqlite"_L1, {EngineId::Sqlite, false}},
    };
    for (const Row &row : rows) {
        if (engineType == row.type)
            return row.dialect;
    }
    return std::nullopt;
}
