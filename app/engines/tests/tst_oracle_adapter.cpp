#include "engines/oracle/oracle_adapter.h"
#include "test_engine.h"
#include "testing/awaited.h"
#include "testing/oracle_server.h"

#include <QTest>

// The client against the stand-in that others have written from the same description.
class OracleAdapterTest : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void cleanup();
    void logs_in_to_servers_of_every_age_data();
    void logs_in_to_servers_of_every_age();
    void understands_every_manner_of_answering_data();
    void understands_every_manner_of_answering();
    void says_why_nobody_is_logged_in_data();
    void says_why_nobody_is_logged_in();
    void reads_and_writes_rows();
    void reads_all_rows_in_few_fetches();
    void leaves_no_cursor_open();
    void sends_texts_of_every_length();
    void cancels_a_statement();
    void reads_the_catalogue();
};

static ServerLogin loginTo(OracleServer &server)
{
    return {.host = QStringLiteral("127.0.0.1"),
            .port = server.port(),
            .database = QStringLiteral("orcl"),
            .username = server.user(),
            .password = server.password()};
}

static std::unique_ptr<DatabaseAdapter> connected(OracleServer &server)
{
    auto adapter = std::make_unique<OracleAdapter>(EngineType(EngineType::Oracle).row());
    awaited(adapter->connect(loginTo(server)));
    return adapter;
}

void OracleAdapterTest::cleanup()
{
    const QStringList faults = OracleServer::instance().faults();
    OracleServer::instance().forget();
    QVERIFY2(faults.isEmpty(), qPrintable(faults.join(u'\n')));
}

void OracleAdapterTest::logs_in_to_servers_of_every_age_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<int>("fieldVersion");
    QTest::addColumn<int>("verifier");
    QTest::newRow("newest") << 319 << 24 << 0x4815;
    QTest::newRow("older") << 317 << 13 << 0x0b92;
    QTest::newRow("oldest") << 314 << 7 << 0x4815;
}

void OracleAdapterTest::logs_in_to_servers_of_every_age()
{
    QFETCH(int, protocol);
    QFETCH(int, fieldVersion);
    QFETCH(int, verifier);
    OracleServer &server = OracleServer::instance();
    server.setManner({.protocol = protocol, .fieldVersion = fieldVersion, .verifier = verifier});
    const auto adapter = connected(server);
    QCOMPARE(rowsOf(awaited(adapter->run(QStringLiteral("SELECT 1 FROM dual")))),
             QStringLiteral("1"));
}

void OracleAdapterTest::understands_every_manner_of_answering_data()
{
    using Manner = OracleServer::Manner;
    QTest::addColumn<Manner>("manner");
    QTest::newRow("iterations in the verifier") << Manner{.countsInVerifier = true};
    QTest::newRow("small packets") << Manner{.sdu = 600};
    QTest::newRow("resends") << Manner{.resends = 3};
    QTest::newRow("end told by flags") << Manner{.endsByFlags = true};
    QTest::newRow("cut behind the first byte") << Manner{.cut = 1};
    QTest::newRow("single bytes") << Manner{.sendsSingleBytes = true};
    QTest::newRow("no proof") << Manner{.trouble = OracleServer::NoProof};
    QTest::newRow("expiring password") << Manner{.trouble = OracleServer::ExpiringPassword};
}

void OracleAdapterTest::understands_every_manner_of_answering()
{
    QFETCH(OracleServer::Manner, manner);
    OracleServer &server = OracleServer::instance();
    server.setManner(manner);
    const auto adapter = connected(server);
    QCOMPARE(rowsOf(awaited(adapter->run(QStringLiteral("SELECT 'a', 2, NULL FROM dual")))),
             QStringLiteral("a|2|"));
}

void OracleAdapterTest::says_why_nobody_is_logged_in_data()
{
    QTest::addColumn<OracleServer::Trouble>("trouble");
    QTest::addColumn<int>("number");
    QTest::newRow("refused") << OracleServer::Refuse << 12514;
    QTest::newRow("redirected") << OracleServer::Redirect << 12547;
    QTest::newRow("locked") << OracleServer::LockedAccount << 28000;
    QTest::newRow("foreign server") << OracleServer::WrongProof << 1017;
    QTest::newRow("empty answer") << OracleServer::EmptyAnswer << 12150;
}

void OracleAdapterTest::says_why_nobody_is_logged_in()
{
    QFETCH(OracleServer::Trouble, trouble);
    OracleServer &server = OracleServer::instance();
    server.setManner({.trouble = trouble});
    int number = 0;
    try {
        connected(server);
    } catch (const EngineError &error) {
        number = error.number;
    }
    QTEST(number, "number");
}

void OracleAdapterTest::reads_and_writes_rows()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    const auto run = [&adapter](const char *sql) {
        return rowsOf(awaited(adapter->run(QString::fromUtf8(sql))));
    };
    QCOMPARE(run("CREATE TABLE goods (id NUMBER PRIMARY KEY, name VARCHAR2(30))"),
             QStringLiteral("-1"));
    for (int i = 0; i < 120; ++i)
        awaited(adapter->run(QStringLiteral("INSERT INTO goods VALUES (%1, 'no %1')").arg(i)));
    QCOMPARE(awaited(adapter->query(QStringLiteral("SELECT * FROM goods ORDER BY id")))->rowCount(),
             120);
    QCOMPARE(server.query(QStringLiteral("SELECT count(*) FROM goods")).trimmed(),
             QStringLiteral("120"));
    adapter->setAutoCommit(false);
    QCOMPARE(run("UPDATE goods SET name = NULL WHERE id < 3"), QStringLiteral("3"));
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    run("ROLLBACK");
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QCOMPARE(run("SELECT name FROM goods WHERE id = 2"), QStringLiteral("no 2"));
    QVERIFY(run("SELECT nothing FROM nowhere").startsWith(QStringLiteral("ORA-")));
    run("DROP TABLE goods");
}

void OracleAdapterTest::reads_all_rows_in_few_fetches()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    awaited(adapter->run(QStringLiteral("CREATE TABLE n (id NUMBER, note VARCHAR2(30))")));
    server.query(QStringLiteral("WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c "
                                "WHERE x < 50000) INSERT INTO n SELECT x, 'same' FROM c"));
    for (const int rows : {0, 50, 51, 550, 50'000}) {
        const auto table
            = awaited(adapter->query(QStringLiteral("SELECT * FROM n WHERE id <= %1").arg(rows)));
        QCOMPARE(table->rowCount(), rows);
        QVERIFY(rows == 0 || table->cell(rows - 1, 1).toText() == QStringLiteral("same"));
    }
    QVERIFY(server.fetches() < 20);
    awaited(adapter->run(QStringLiteral("DROP TABLE n")));
}

void OracleAdapterTest::leaves_no_cursor_open()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    for (int i = 0; i < 400; ++i)
        awaited(adapter->run(QStringLiteral("SELECT %1 FROM dual").arg(i)));
    QVERIFY(server.openCursors() < 5);
}

void OracleAdapterTest::sends_texts_of_every_length()
{
    const auto adapter = connected(OracleServer::instance());
    for (const int size : {252, 253, 254, 8192, 100'000}) {
        const QString head = QStringLiteral("SELECT 1 FROM dual --");
        const QString sql = head + QString(size - head.size(), u'x');
        QCOMPARE(rowsOf(awaited(adapter->run(sql))), QStringLiteral("1"));
    }
}

void OracleAdapterTest::cancels_a_statement()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    server.answer(QStringLiteral("slow"),
                  {OracleServer::Step{.kind = OracleServer::Step::Silence}});
    CancelToken cancel;
    auto run = adapter->run(QStringLiteral("SELECT slow FROM dual"), {.cancel = cancel});
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    const auto outcomes = awaited(std::move(run));
    QCOMPARE(outcomes.last().error->kind, EngineError::Cancelled);
    QCOMPARE(rowsOf(awaited(adapter->run(QStringLiteral("SELECT 2 FROM dual")))),
             QStringLiteral("2"));
}

void OracleAdapterTest::reads_the_catalogue()
{
    OracleServer &server = OracleServer::instance();
    // The wider one of two views of the same columns.
    server.setCatalogueRows(QStringLiteral(
        "CREATE VIEW IF NOT EXISTS SYS.ALL_TAB_COLS AS SELECT *, 'NO' AS HIDDEN_COLUMN, "
        "'NO' AS VIRTUAL_COLUMN, NULL AS DEFAULT_LENGTH FROM ALL_TAB_COLUMNS"));
    const auto adapter = connected(server);
    awaited(adapter->run(QStringLiteral("CREATE TABLE dept (id NUMBER PRIMARY KEY, "
                                        "title VARCHAR2(30) NOT NULL)")));
    QVERIFY(awaited(adapter->listSchemas(QStringLiteral("orcl"))).contains(server.user()));
    const QStringList tables = awaited(adapter->listTables(QStringLiteral("orcl"), server.user()));
    QVERIFY2(tables.contains(QStringLiteral("dept"), Qt::CaseInsensitive),
             qPrintable(tables.join(u' ')));
    const auto columns
        = awaited(adapter->listColumns(QStringLiteral("orcl"), server.user(), tables.first()));
    QCOMPARE(columns.size(), 2);
    QVERIFY(columns[0].isPrimaryKey && !columns[1].isNullable);
    awaited(adapter->run(QStringLiteral("DROP TABLE dept")));
}

QTEST_GUILESS_MAIN(OracleAdapterTest)

#include "tst_oracle_adapter.moc"
