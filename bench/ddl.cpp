/*
 * Times how long the program takes to produce the DDL text of a whole database, against the dump
 * tool that comes with the engine. figuresOf lets both take turns and returns two figures: the
 * ratio of their medians and the longest stand-still during our own runs. The source at the end
 * first fills a database with 10,000 tables on PostgreSQL, later one with 2,000 on MariaDB, both
 * outside the timed part.
 */
#include "figure.h"

#include "bench/stand_still.h"
#include "engines/database_adapter.h"
#include "flow/on_worker.h"
#include "testing/fixtures/awaited.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

#include <QProcess>

using namespace Qt::StringLiterals;

// Odd, so that the median is a time that was really measured.
static constexpr int pairs = 5;
static constexpr double bound = 1.5;
static constexpr double frame = 16;

// Takes a copy, so the caller's list keeps its order. For five times, 5 / 2 gives index 2, the
// third smallest. The list must not be empty.
static double median(QList<double> times)
{
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
}

template <typename Work> static double millisecondsOf(const Work &work)
{
    QElapsedTimer clock;
    clock.start();
    work();
    return double(clock.nsecsElapsed()) / 1e6;
}

static void runDump(const QString &program, const QStringList &arguments, const QString &password)
{
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // pg_dump reads the first variable and mariadb-dump the second, so both can be set whichever
    // runs, and neither stops to ask for a password.
    environment.insert(u"PGPASSWORD"_s, password);
    environment.insert(u"MYSQL_PWD"_s, password);
    process.setProcessEnvironment(environment);
    // The dump is thrown away, so the peer's time holds no writing to a disk.
    process.setStandardOutputFile(QProcess::nullDevice());
    process.start(program, arguments);
    if (!process.waitForFinished(-1) || process.exitCode() != 0)
        throw std::runtime_error(process.readAllStandardError().toStdString());
}

// The whole text of the database as its viewer gets it, against the engine's own dump.
static QList<Figure> figuresOf(const char *engine, const char *what, const ServerLogin &login,
                               const QString &program, const QStringList &arguments)
{
    const auto adapter = createDatabaseAdapter(QString::fromLatin1(engine));
    awaited(adapter->connect(login));
    QList<double> ours;
    QList<double> peer;
    double longest = 0;
    for (int pair = 0; pair < pairs; ++pair) {
        // Made anew for each pair and read before the dump runs: runDump blocks this thread, and
        // its time would otherwise count as our stand-still.
        const StandStill watch;
        ours.append(millisecondsOf([&] {
            const auto ddl = std::make_shared<DdlText>();
            *ddl = awaited(adapter->ddl(login.database, {}, CancelToken()));
            // Joining the pieces counts as ours, since a viewer needs the whole text. The lambda
            // shares ownership of the pieces while the worker joins them.
            const auto join = [ddl] { return ddl->takeText(); };
            awaited(onWorker(join));
        }));
        longest = std::max(longest, watch.milliseconds());
        peer.append(millisecondsOf([&] { runDump(program, arguments, login.password); }));
    }
    const QString name = QString::fromLatin1(what);
    // A median of 300 ms against 250 ms gives 1.2, which is within the bound of 1.5.
    return {{u"text of %1 (%2 ms)"_s.arg(name).arg(median(ours), 0, 'f', 0),
             median(ours) / median(peer), u"x"_s, bound},
            {u"stand-still: text of "_s + name, longest, u"ms"_s, frame}};
}

static FigureSource figures("ddl", [] {
    PostgresServer &postgres = PostgresServer::instance();
    const auto large = newDatabaseOn<ServerLogin>(postgres);
    for (int part = 0; part < 10; ++part) { // one transaction would need too many locks
        // QString::arg fills in %1 and leaves %s to PostgreSQL's format, so the tables run from
        // t_0_1 to t_9_1000.
        postgres.query(u"DO $$ BEGIN FOR i IN 1..1000 LOOP EXECUTE format("
                       "'CREATE TABLE t_%1_%s (id serial PRIMARY KEY, name text "
                       "NOT NULL, price numeric(10,2) DEFAULT 0, at timestamptz)', "
                       "i); END LOOP; END $$"_s.arg(part),
                       large.database);
    }
    // With -s, pg_dump writes the schema without rows, as --no-data does for MariaDB below.
    QList<Figure> all = figuresOf("postgresql", "10,000 tables on PostgreSQL", large, u"pg_dump"_s,
                                  {u"-s"_s, u"-h127.0.0.1"_s, u"-p%1"_s.arg(large.port), u"-U"_s,
                                   large.username, large.database});

    MariaDbServer &mariaDb = MariaDbServer::instance();
    const auto wide = newDatabaseOn<ServerLogin>(mariaDb);
    QString script;
    for (int i = 0; i < 2000; ++i) {
        script += u"CREATE TABLE t_%1 (id INT AUTO_INCREMENT PRIMARY KEY, name TEXT "
                  "NOT NULL, price DECIMAL(10, 2) DEFAULT 0);"_s.arg(i);
    }
    mariaDb.query(script, wide.database);
    all += figuresOf("mariadb", "2,000 tables on MariaDB", wide, u"mariadb-dump"_s,
                     {u"--no-data"_s, u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(wide.port),
                      u"--user="_s + wide.username, wide.database});
    return all;
});
