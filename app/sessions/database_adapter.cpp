/*
 * Holds the fixed table of engine types and finds a row by its type name. Several types may share
 * one engineType and family, so a variant differs from its relatives only in the fields its row
 * sets.
 */
#include "sessions/database_adapter.h"

// Fields that a row leaves out keep the defaults of EngineRow. The names must follow the order in
// which EngineRow declares them.
static constexpr EngineRow engineRows[] = {
    {.type = "postgresql",
     .engineType = "postgres",
     .defaultDatabase = "postgres",
     .family = EngineFamily::Postgres,
     .uuidHelpers = true},
    {.type = "cockroachdb",
     .engineType = "cockroachdb",
     .defaultDatabase = "defaultdb",
     .family = EngineFamily::Postgres,
     .uuidHelpers = true,
     .skipsReplicationRole = true,
     .keepsSubqueryOrder = false},
    {.type = "yugabytedb",
     .engineType = "yugabytedb",
     .defaultDatabase = "yugabyte",
     .family = EngineFamily::Postgres,
     .uuidHelpers = true},
    {.type = "amazon aurora postgresql",
     .engineType = "postgres",
     .defaultDatabase = "postgres",
     .family = EngineFamily::Postgres,
     .uuidHelpers = true},
    {.type = "aws redshift",
     .engineType = "postgres",
     .defaultDatabase = "dev",
     .family = EngineFamily::Postgres,
     .keepsSubqueryOrder = false},
    {.type = "mysql", .engineType = "mysql", .defaultDatabase = "", .family = EngineFamily::MySql},
    {.type = "mariadb",
     .engineType = "mysql",
     .defaultDatabase = "",
     .family = EngineFamily::MySql},
    {.type = "amazon aurora mysql",
     .engineType = "mysql",
     .defaultDatabase = "",
     .family = EngineFamily::MySql},
    {.type = "sqlite",
     .engineType = "sqlite",
     .defaultDatabase = "",
     .family = EngineFamily::Sqlite},
};

// The pointer leads into the static table, so it stays valid and nobody frees it. Case is ignored
// but spaces are not: "MySQL" finds the mysql row, " mysql" gives null.
const EngineRow *engineRow(QStringView type)
{
    for (const EngineRow &row : engineRows) {
        if (type.compare(QLatin1String(row.type), Qt::CaseInsensitive) == 0)
            return &row;
    }
    return nullptr;
}
