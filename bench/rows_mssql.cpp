/*
 * Measures reading 500,000 rows over TDS, with the answers prepared in advance in a TdsServer
 * inside this program. The setup lambda builds the rows and the column description once and
 * registers them under the text of the statements. Both the RowSource's statement and readBare, a
 * plain DB-Library loop, then ask that server for the same rows.
 */
#include "row_figures.h"
#include "testing/sqlserver/tds_server.h"

#include <sybfront.h>

#include <sybdb.h>

using namespace Qt::StringLiterals;

static constexpr int rowCount = 500'000;
static constexpr char statement[] = "SELECT * FROM mixed";

static void readBare(const ServerLogin &login)
{
    // DB-Library wants this before its other calls.
    dbinit();
    const std::unique_ptr<LOGINREC, void (*)(LOGINREC *)> record(dblogin(), dbloginfree);
    DBSETLUSER(record.get(), qPrintable(login.username));
    DBSETLPWD(record.get(), qPrintable(login.password));
    DBSETLCHARSET(record.get(), "UTF-8");
    dbsetlversion(record.get(), DBVERSION_74);
    // FreeTDS accepts host:port as a server name, so no entry in its configuration file is needed.
    const QString server = login.host + QLatin1Char(':') + QString::number(login.port);
    const std::unique_ptr<DBPROCESS, void (*)(DBPROCESS *)> link(
        dbopen(record.get(), qPrintable(server)), dbclose);
    // The order is fixed: dbcmd fills the buffer, dbsqlexec sends it, and dbresults must succeed
    // before columns and rows can be read.
    if (!link || dbcmd(link.get(), statement) != SUCCEED || dbsqlexec(link.get()) != SUCCEED
        || dbresults(link.get()) != SUCCEED)
        throw std::runtime_error("the bare loop got no rows");
    const int columns = dbnumcols(link.get());
    volatile quint64 seen = 0;
    while (dbnextrow(link.get()) == REG_ROW) {
        quint64 sum = 0;
        // DB-Library counts columns from 1. A NULL value has no data pointer, and the data has no
        // terminator, so only its first byte is touched.
        for (int column = 1; column <= columns; ++column) {
            const BYTE *const data = dbdata(link.get(), column);
            sum += quint64(dbdatlen(link.get(), column)) + (data ? *data : 0);
        }
        seen = seen + sum;
    }
}

static TdsTokens mixedRows()
{
    TdsTokens rows;
    rows.columns({u"int NOT NULL id"_s, u"bigint large"_s, u"float ratio"_s,
                  u"decimal(12, 2) price"_s, u"bit flag"_s, u"nvarchar(40) name"_s,
                  u"nvarchar(max) note"_s, u"date day"_s, u"datetime2(3) moment"_s,
                  u"varchar(80) comment"_s});
    const QDate start(2000, 1, 1);
    for (int i = 1; i <= rowCount; ++i) {
        // The product is widened first, as 500,000 * 1,000,003 does not fit in an int. The time
        // wraps after a day while the date stays: row 3661 gets 01:01:01, and row 86400 gets
        // 00:00:00 again.
        rows.row({i, qlonglong(i) * 1'000'003, i / 7.0, QString::number(i / 100.0, 'f', 2), i % 2,
                  u"customer %1"_s.arg(i), u"note "_s.repeated(i % 20),
                  start.addDays(i % 9000).toString(Qt::ISODate),
                  u"2000-01-01 %1:%2:%3"_s.arg(i / 3600 % 24, 2, 10, QLatin1Char('0'))
                      .arg(i / 60 % 60, 2, 10, QLatin1Char('0'))
                      .arg(i % 60, 2, 10, QLatin1Char('0')),
                  i % 3 ? QVariant(u"comment on %1"_s.arg(i)) : QVariant()});
    }
    return rows.done(TdsTokens::Counted, rowCount);
}

// Each read asks first what its columns are.
static TdsTokens columnTypes()
{
    TdsTokens rows;
    rows.columns({u"nvarchar(128) name"_s, u"nvarchar(256) system_type_name"_s});
    rows.row({u"id"_s, u"int"_s});
    return rows.done(TdsTokens::Counted, 1);
}

static const RowFigures figures("rows-mssql", [] {
    TdsServer &server = TdsServer::instance();
    // Ready packets, else the stand-in is what gets measured.
    server.answerReady(QString::fromLatin1(statement), mixedRows());
    server.answerReady(u"dm_exec_describe_first_result_set"_s, columnTypes());
    // The word endless also stands in the endlessStatement below; change both together.
    server.answer(u"endless"_s, {{TdsStep::Silence}});
    ServerLogin login;
    login.host = u"127.0.0.1"_s;
    login.port = server.port();
    login.username = server.user();
    login.password = server.password();
    login.database = u"master"_s;
    return RowSource{.engine = u"mssql"_s,
                     .login = login,
                     .statement = QString::fromLatin1(statement),
                     .readBare = [login] { readBare(login); },
                     .endlessStatement = u"SELECT 1 AS endless"_s};
});
