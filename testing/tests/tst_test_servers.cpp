/*
 * Holds the MariaDB and the PostgreSQL test server to the same two tests: a table made in one new
 * database is missing from the next, and a server's directory goes away after its test program is
 * killed. The data functions add a row per server name, which AnyServer::named turns into an
 * instance. The crash test starts this same executable again with --crash, and main then kills
 * itself instead of running the tests.
 */
#include "testing/servers/mariadb_server.h"
#include "testing/servers/postgres_server.h"

#include <QProcess>
#include <QTest>

#include <csignal>

using namespace Qt::StringLiterals;

// Either server, so that both are held to the same promises.
struct AnyServer
{
    std::function<QString()> createDatabase;
    std::function<QString(const QString &sql, const QString &database)> query;
    std::function<QString(const QString &name)> filePath;

    // The lambdas hold the server by reference, so it must outlive the AnyServer.
    template <class Server> static AnyServer of(Server &server)
    {
        return {[&server] { return server.createDatabase(); },
                [&server](auto &sql, auto &database) { return server.query(sql, database); },
                [&server](auto &name) { return server.filePath(name); }};
    }

    static AnyServer named(const QString &name)
    {
        // Any other name, even an empty one, selects PostgreSQL.
        return name == "mariadb"_L1 ? of(MariaDbServer::instance())
                                    : of(PostgresServer::instance());
    }
};

class TestTestServers : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void givesEveryTestADatabaseOfItsOwn_data() { servers(); }
    void givesEveryTestADatabaseOfItsOwn();
    void endsWithATestProgramThatCrashes_data() { servers(); }
    void endsWithATestProgramThatCrashes();

private:
    static void servers()
    {
        QTest::addColumn<QString>("server");
        for (const char *server : {"mariadb", "postgres"})
            QTest::newRow(server) << QString::fromLatin1(server);
    }
};

void TestTestServers::givesEveryTestADatabaseOfItsOwn()
{
    QFETCH(QString, server);
    const AnyServer any = AnyServer::named(server);
    const QString first = any.createDatabase();
    const QString second = any.createDatabase();
    any.query(u"CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('ü'), (NULL)"_s, first);
    QCOMPARE(any.query(u"SELECT * FROM t"_s, first), u"ü\nNULL\n"_s);
    // The table exists only in the first database, so the same query must throw here.
    QVERIFY_THROWS_EXCEPTION(std::runtime_error, any.query(u"SELECT * FROM t"_s, second));
}

void TestTestServers::endsWithATestProgramThatCrashes()
{
    QFETCH(QString, server);
    QProcess program;
    program.start(QCoreApplication::applicationFilePath(), {u"--crash"_s, server});
    QVERIFY(program.waitForFinished(60'000));
    QCOMPARE(program.exitStatus(), QProcess::CrashExit);
    const QString file = QString::fromLocal8Bit(program.readAllStandardOutput()).trimmed();
    QVERIFY2(!file.isEmpty(), program.readAllStandardError().constData());
    // The killed process cannot clean up after itself, so the directory may outlast it for a
    // while.
    QTRY_VERIFY_WITH_TIMEOUT(!QFileInfo(file).dir().exists(), 30'000);
}

int main(int argc, char *argv[])
{
    QCoreApplication app(argc, argv);
    if (app.arguments().value(1) == "--crash"_L1) {
        const AnyServer any = AnyServer::named(app.arguments().value(2));
        std::puts(qPrintable(any.filePath(u"data"_s)));
        // Output to a pipe is buffered and SIGKILL flushes nothing, so without this the parent
        // would read no path.
        std::fflush(stdout);
        std::raise(SIGKILL);
    }
    TestTestServers test;
    return QTest::qExec(&test, argc, argv);
}

#include "tst_test_servers.moc"
