#include "sql/dialect.h"

std::optional<Dialect> dialectFor(QStringView engineType)
{
    struct Row
    {
        QLatin1StringView type;
        Dialect dialect;
    };
    static constexpr Row rows[] = {
        {QLatin1StringView("postgres"), {EngineId::Postgres, false}},
        {QLatin1StringView("cockroachdb"), {EngineId::CockroachDb, false}},
        {QLatin1StringView("yugabytedb"), {EngineId::YugabyteDb, false}},
        {QLatin1StringView("mysql"), {EngineId::MySql, true}},
        {QLatin1StringView("mssql"), {EngineId::SqlServer, false}},
        {QLatin1StringView("oracle"), {EngineId::Oracle, false}},
        {QLatin1StringView("sqlite"), {EngineId::Sqlite, false}},
    };
    for (const Row &row : rows) {
        if (engineType == row.type)
            return row.dialect;
    }
    return std::nullopt;
}
