/*
 * Creates an SQLite file with 1,000,000 rows of mixed types in a temporary folder and tells
 * RowFigures how to read it. The path takes the place of a server login; readBare opens the file
 * anew on each call and steps through the same statement with the C interface alone.
 */
#include "row_figures.h"

#include <QTemporaryDir>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

static const char statement[] = "SELECT * FROM mixed";

using Database = std::unique_ptr<sqlite3, int (*)(sqlite3 *)>;

static Database open(const QString &path)
{
    sqlite3 *handle = nullptr;
    // NOMUTEX drops SQLite's lock on the connection, so one connection must not be used by two
    // threads at once.
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    if (sqlite3_open_v2(path.toUtf8().constData(), &handle, flags, nullptr) != SQLITE_OK)
        throw std::runtime_error("the database cannot be made");
    return {handle, sqlite3_close};
}

static void readBare(const QString &path)
{
    const Database database = open(path);
    sqlite3_stmt *rows = nullptr;
    sqlite3_prepare_v2(database.get(), statement, -1, &rows, nullptr);
    const int columns = sqlite3_column_count(rows);
    volatile quint64 seen = 0;
    while (sqlite3_step(rows) == SQLITE_ROW) {
        quint64 sum = 0;
        for (int column = 0; column < columns; ++column) {
            // The type is asked for each value, as it can differ between rows: the NUMERIC price
            // is stored as the integer 1 for row 100 but as the float 1.01 for row 101. NULL
            // matches no case and adds nothing.
            switch (sqlite3_column_type(rows, column)) {
            case SQLITE_INTEGER:
                sum += quint64(sqlite3_column_int64(rows, column));
                break;
            case SQLITE_FLOAT:
                sum += quint64(sqlite3_column_double(rows, column));
                break;
            case SQLITE_TEXT:
                sum += sqlite3_column_text(rows, column)[0];
                sum += quint64(sqlite3_column_bytes(rows, column));
                break;
            }
        }
        seen = seen + sum;
    }
    // Must come before database closes itself at the end of the scope, since sqlite3_close refuses
    // while a statement is open.
    sqlite3_finalize(rows);
}

static const RowFigures figures("rows-sqlite", [] {
    const auto folder = std::make_shared<QTemporaryDir>();
    const QString path = folder->filePath(u"rows.db"_s);
    const char *const make = R"(
        CREATE TABLE mixed (id INTEGER PRIMARY KEY, large INTEGER, ratio REAL, price NUMERIC,
            flag INTEGER, name TEXT, note TEXT, day TEXT, moment TEXT, comment TEXT);
        WITH RECURSIVE n(seq) AS (SELECT 1 UNION ALL SELECT seq + 1 FROM n WHERE seq < 1000000)
        INSERT INTO mixed SELECT seq, seq * 1000003, seq / 7.0, seq / 100.0, seq % 2,
            'customer ' || seq, substr('note note note note note note note note', 1, seq % 40),
            date('2000-01-01', (seq % 9000) || ' days'), '2000-01-01 00:00:00.' || (seq % 1000),
            CASE WHEN seq % 3 THEN 'comment on ' || seq END FROM n)";
    // The connection is a temporary, closed again at the end of this condition.
    if (sqlite3_exec(open(path).get(), make, nullptr, nullptr, nullptr) != SQLITE_OK)
        throw std::runtime_error("the rows cannot be made");
    ServerLogin login;
    login.database = path;
    // folder is captured only to keep it alive: QTemporaryDir deletes the directory, and the rows
    // with it, when the last owner goes.
    return RowSource{.engine = u"sqlite"_s,
                     .login = login,
                     .statement = QString::fromLatin1(statement),
                     .readBare = [path, folder] { readBare(path); },
                     .endlessStatement
                     = u"SELECT COUNT(*) FROM mixed a, mixed b WHERE a.large + b.large = 1"_s};
});
