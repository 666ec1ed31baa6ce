/*
 * Fills a fresh MariaDB database with 500,000 rows of mixed types and describes to RowFigures how
 * to read them. The setup lambda creates the table, then returns a RowSource with the login, the
 * statement and readBare, which runs the same statement through the C client alone.
 */
#include "row_figures.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"

#include <mysql.h>

using namespace Qt::StringLiterals;

static const char statement[] = "SELECT * FROM mixed";

static void readBare(const ServerLogin &login)
{
    const std::unique_ptr<MYSQL, void (*)(MYSQL *)> link(mysql_init(nullptr), mysql_close);
    const unsigned protocol = MYSQL_PROTOCOL_TCP;
    // Has to be set before the connect: for the host name localhost the client library would
    // otherwise take a Unix socket and ignore the port.
    mysql_options(link.get(), MYSQL_OPT_PROTOCOL, &protocol);
    if (!mysql_real_connect(link.get(), qPrintable(login.host), qPrintable(login.username),
                            qPrintable(login.password), qPrintable(login.database), login.port,
                            nullptr, 0)
        || mysql_query(link.get(), statement) != 0)
        throw std::runtime_error(mysql_error(link.get()));
    // Streams the rows instead of storing the whole result first. The connection stays busy until
    // mysql_fetch_row has returned null.
    MYSQL_RES *result = mysql_use_result(link.get());
    const unsigned columns = mysql_num_fields(result);
    volatile quint64 seen = 0;
    while (const MYSQL_ROW row = mysql_fetch_row(result)) {
        const unsigned long *lengths = mysql_fetch_lengths(result);
        quint64 sum = 0;
        // A NULL value has a null pointer and length 0, so it adds nothing.
        for (unsigned column = 0; column < columns; ++column)
            sum += lengths[column] + (row[column] ? quint64(row[column][0]) : 0);
        seen = seen + sum;
    }
    mysql_free_result(result);
}

static const RowFigures figures("rows-mariadb", [] {
    MariaDbServer &server = MariaDbServer::instance();
    const auto login = newDatabaseOn<ServerLogin>(server);
    // Row 7 gets large 7000021, price 0.07, flag 1 and day 2000-01-08; row 3 gets a NULL comment,
    // as does each multiple of 3.
    server.query(uR"(
        CREATE TABLE mixed (id INT PRIMARY KEY, large BIGINT, ratio DOUBLE, price DECIMAL(12, 2),
            flag TINYINT, name VARCHAR(40), note TEXT, day DATE, moment DATETIME(3),
            comment VARCHAR(80));
        INSERT INTO mixed SELECT seq, seq * 1000003, seq / 7, seq / 100, seq % 2,
            CONCAT('customer ', seq), REPEAT('note ', seq % 20),
            '2000-01-01' + INTERVAL seq % 9000 DAY, '2000-01-01' + INTERVAL seq SECOND,
            IF(seq % 3, CONCAT('comment on ', seq), NULL)
            FROM seq_1_to_500000)"_s,
                 login.database);
    return RowSource{.engine = u"mariadb"_s,
                     .login = login,
                     .statement = QString::fromLatin1(statement),
                     .readBare = [login] { readBare(login); },
                     .endlessStatement
                     = u"SELECT COUNT(*) FROM mixed a, mixed b WHERE a.large + b.large = 1"_s};
});
