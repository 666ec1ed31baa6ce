/*
 * Fills a new PostgreSQL database with 500,000 rows of mixed types and tells RowFigures how to
 * read them. The RowSource pairs the statement with readBare, which runs it through libpq alone,
 * row by row.
 */
#include "row_figures.h"

#include "bench/bare_postgres.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

using namespace Qt::StringLiterals;

static const char statement[] = "SELECT * FROM mixed";

static void readBare(const ServerLogin &login)
{
    const BarePostgres peer(login);
    PGconn *link = peer.link();
    // Single-row mode can only be chosen right after the query is sent, before the first
    // PQgetResult. Without it libpq would gather all rows in memory first.
    if (!PQsendQuery(link, statement) || !PQsetSingleRowMode(link))
        throw std::runtime_error(PQerrorMessage(link));
    volatile quint64 seen = 0;
    while (PGresult *row = PQgetResult(link)) {
        quint64 sum = 0;
        // After the last row comes one more result with no rows, which must be cleared too. For
        // NULL, PQgetvalue gives an empty string, so reading its first byte is valid.
        if (PQntuples(row) > 0) {
            for (int column = 0; column < PQnfields(row); ++column)
                sum += quint64(PQgetlength(row, 0, column)) + quint64(*PQgetvalue(row, 0, column));
        }
        seen = seen + sum;
        PQclear(row);
    }
    if (seen == 0)
        throw std::runtime_error(PQerrorMessage(link));
}

static const RowFigures figures("rows-postgres", [] {
    PostgresServer &server = PostgresServer::instance();
    const auto login = newDatabaseOn<ServerLogin>(server);
    // The bigint cast is needed: from i = 2148 on the product overflows an int, which PostgreSQL
    // reports as an error.
    server.query(uR"(
        CREATE TABLE mixed (id INT PRIMARY KEY, large BIGINT, ratio DOUBLE PRECISION,
            price NUMERIC(12, 2), flag BOOLEAN, name VARCHAR(40), note TEXT, day DATE,
            moment TIMESTAMP(3), comment VARCHAR(80));
        INSERT INTO mixed SELECT i, i * 1000003::bigint, i / 7.0, i / 100.0, i % 2 = 0,
            'customer ' || i, repeat('note ', i % 20), '2000-01-01'::date + i % 9000,
            '2000-01-01'::timestamp + i * interval '1 second',
            CASE WHEN i % 3 > 0 THEN 'comment on ' || i END
            FROM generate_series(1, 500000) AS i;
        VACUUM ANALYZE mixed)"_s,
                 login.database);
    return RowSource{.engine = u"postgresql"_s,
                     .login = login,
                     .statement = QString::fromLatin1(statement),
                     .readBare = [login] { readBare(login); },
                     .endlessStatement = u"SELECT pg_sleep(600)"_s};
});
