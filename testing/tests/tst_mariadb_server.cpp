/*
 * Checks the MariaDB server that other tests share: its databases are apart from each other, and
 * its folder goes away even when the test program is killed. For the second check the program
 * starts itself again with --crash, and that copy kills itself once the server is up.
 */
#include "testing/mariadb_server.h"

#include <QTest>

#include <csignal>

class MariaDbServerTest : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void gives_every_test_a_database_of_its_own();
    void ends_with_a_test_program_that_crashes();
};

void MariaDbServerTest::gives_every_test_a_database_of_its_own()
{
    MariaDbServer &server = MariaDbServer::instance();
    const QString first = server.createDatabase();
    const QString second = server.createDatabase();
    server.query(QStringLiteral("CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('ü'), (NULL)"),
                 first);
    // A row ends with a line break, and SQL NULL is written as the word NULL.
    QCOMPARE(server.query(QStringLiteral("SELECT * FROM t"), first), QStringLiteral("ü\nNULL\n"));
    QVERIFY_THROWS_EXCEPTION(std::runtime_error,
                             server.query(QStringLiteral("SELECT * FROM t"), second));
}

void MariaDbServerTest::ends_with_a_test_program_that_crashes()
{
    QProcess program;
    program.start(QCoreApplication::applicationFilePath(), {QStringLiteral("--crash")});
    QVERIFY(program.waitForFinished(60'000));
    QCOMPARE(program.exitStatus(), QProcess::CrashExit);
    const QString file = QString::fromLocal8Bit(program.readAllStandardOutput()).trimmed();
    QVERIFY2(!file.isEmpty(), program.readAllStandardError().constData());
    // The data folder's parent must vanish too. It is polled, since the clearing up may go on
    // after the program's death.
    QTRY_VERIFY_WITH_TIMEOUT(!QFileInfo(file).dir().exists(), 30'000);
}

int main(int argc, char *argv[])
{
    QCoreApplication app(argc, argv);
    if (app.arguments().contains(QStringLiteral("--crash"))) {
        std::puts(qPrintable(MariaDbServer::instance().filePath(QStringLiteral("data"))));
        // Into a pipe, stdout is buffered, and SIGKILL would drop the path unwritten. The signal
        // cannot be caught, so no destructor runs either.
        std::fflush(stdout);
        std::raise(SIGKILL);
    }
    MariaDbServerTest test;
    return QTest::qExec(&test, argc, argv);
}

#include "tst_mariadb_server.moc"
