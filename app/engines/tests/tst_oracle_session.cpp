#include "engines/oracle/oracle_adapter.h"
#include "oracle_peer.h"
#include "test_engine.h"
#include "testing/awaited.h"

#include <QTest>

static constexpr char transactionQuestion[]
    = "SELECT DBMS_TRANSACTION.LOCAL_TRANSACTION_ID FROM dual";

static QByteArray numberBytes(int value)
{
    QByteArray digits;
    int exponent = 0;
    for (int rest = value; rest > 0; rest /= 100, ++exponent)
        digits.prepend(char(rest % 100 + 1));
    return value == 0 ? QByteArray("\x80") : char(0xc0 + exponent) + digits;
}

// A table of numbers from 1 on, an open transaction behind INSERT, and plain success for the rest.
class NumbersDatabase
{
public:
    explicit NumbersDatabase(int rows, int fieldVersion = FieldVersion::Newest)
        : m_rows(rows)
        , m_fieldVersion(fieldVersion)
    { }

    QByteArray operator()(const QByteArray &sql, quint32 rows)
    {
        AnswerWriter answer(m_fieldVersion);
        if (sql == transactionQuestion) {
            return answer.columns({{"ID", 1}})
                .row({m_isOpen ? QByteArray("1.2.3") : QByteArray()})
                .end(1403, "no data found", 5)
                .take();
        }
        if (sql.startsWith("SELECT n")) {
            m_next = 1;
            answer.columns({{"N", 2}});
        } else if (!sql.isEmpty()) {
            m_isOpen |= sql.startsWith("INSERT");
            m_isOpen &= sql != "COMMIT" && sql != "ROLLBACK";
            return sql.startsWith("BAD") ? answer.end(900, "ORA-00900: invalid SQL", 0, 0, 1).take()
                                         : answer.end(0, {}, 8, 1).take();
        }
        for (quint32 i = 0; i < rows && m_next <= m_rows; ++i)
            answer.row({numberBytes(m_next++)});
        return m_next > m_rows ? answer.end(1403, "no data found", 7).take()
                               : answer.end(0, {}, 7).take();
    }

private:
    const int m_rows;
    const int m_fieldVersion;
    int m_next = 1;
    bool m_isOpen = false;
};

static ServerLogin loginOf(const OraclePeer &peer)
{
    return {.host = QStringLiteral("127.0.0.1"),
            .port = peer.port(),
            .database = QStringLiteral("shop"),
            .username = QStringLiteral("SCOTT"),
            .password = QStringLiteral("tiger")};
}

static std::unique_ptr<DatabaseAdapter> adapter()
{
    return std::make_unique<OracleAdapter>(EngineType(EngineType::Oracle).row());
}

class OracleSessionTest : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void logs_in_and_reads_rows_data();
    void logs_in_and_reads_rows();
    void says_why_nobody_is_logged_in_data();
    void says_why_nobody_is_logged_in();
    void fetches_all_rows_in_few_journeys();
    void stops_fetching_at_a_limit();
    void sends_long_statements_in_several_packets();
    void keeps_what_a_script_has_done();
    void cancels_a_statement();
};

void OracleSessionTest::logs_in_and_reads_rows_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<bool>("marksEnds");
    QTest::addColumn<int>("fieldVersion");
    QTest::newRow("newest") << 319 << true << 24;
    QTest::newRow("no marks") << 317 << false << 13;
    QTest::newRow("small header") << 314 << false << 7;
}

void OracleSessionTest::logs_in_and_reads_rows()
{
    QFETCH(int, protocol);
    QFETCH(bool, marksEnds);
    QFETCH(int, fieldVersion);
    const OraclePeer peer(
        {.protocol = protocol, .marksEnds = marksEnds, .fieldVersion = fieldVersion},
        NumbersDatabase(3, fieldVersion));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    QCOMPARE(session->serverVersion(), QStringLiteral("23"));
    QCOMPARE(session->currentDatabase(), QStringLiteral("shop"));
    QCOMPARE(rowsOf(awaited(session->run(QStringLiteral("SELECT n FROM numbers")))),
             QStringLiteral("1/2/3"));
    QCOMPARE(rowsOf(awaited(session->run(QStringLiteral("BAD")))),
             QStringLiteral("ORA-00900: invalid SQL"));
}

void OracleSessionTest::says_why_nobody_is_logged_in_data()
{
    QTest::addColumn<OraclePeer::Behaviour>("behaviour");
    QTest::addColumn<QString>("message");
    QTest::newRow("wrong password") << OraclePeer::Behaviour{.password = QStringLiteral("lion")}
                                    << QStringLiteral("ORA-01017: invalid credential");
    QTest::newRow("locked") << OraclePeer::Behaviour{.refusal = "ORA-28000: locked"}
                            << QStringLiteral("ORA-28000: locked");
    QTest::newRow("foreign server")
        << OraclePeer::Behaviour{.liesAboutItself = true}
        << QStringLiteral("ORA-01017: The server did not prove that it knows this account");
}

void OracleSessionTest::says_why_nobody_is_logged_in()
{
    QFETCH(OraclePeer::Behaviour, behaviour);
    QFETCH(QString, message);
    const OraclePeer peer(behaviour, NumbersDatabase(0));
    const auto session = adapter();
    try {
        awaited(session->connect(loginOf(peer)));
        QFAIL("logged in");
    } catch (const EngineError &error) {
        QCOMPARE(error.message, message);
        QCOMPARE(error.kind, EngineError::ConnectFailed);
    }
}

void OracleSessionTest::fetches_all_rows_in_few_journeys()
{
    const OraclePeer peer({}, NumbersDatabase(100'000));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const auto table = awaited(session->query(QStringLiteral("SELECT n FROM numbers")));
    QCOMPARE(table->rowCount(), 100'000);
    QCOMPARE(table->cell(99'999, 0).toText(), QStringLiteral("100000"));
    QVERIFY(peer.statements().size() < 20);
}

void OracleSessionTest::stops_fetching_at_a_limit()
{
    const OraclePeer peer({}, NumbersDatabase(1000));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const auto outcomes
        = awaited(session->run(QStringLiteral("SELECT n FROM numbers"), {.rowLimit = 50}));
    QCOMPARE(outcomes.last().table->rowCount(), 50);
    QVERIFY(outcomes.last().moreRows);
    awaited(session->run(QStringLiteral("SELECT n FROM numbers"), {.rowLimit = 10}));
    QCOMPARE(peer.statements(),
             QList<QByteArray>(
                 {"SELECT n FROM numbers", "fetch 500", "close 7", "SELECT n FROM numbers"}));
}

void OracleSessionTest::sends_long_statements_in_several_packets()
{
    const OraclePeer peer({}, NumbersDatabase(1));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const QString statement
        = QStringLiteral("SELECT n /*%1*/ FROM numbers").arg(QString(100'000, u'x'));
    QCOMPARE(rowsOf(awaited(session->run(statement))), QStringLiteral("1"));
    QCOMPARE(peer.statements().first(), statement.toLatin1());
}

void OracleSessionTest::keeps_what_a_script_has_done()
{
    const OraclePeer peer({}, NumbersDatabase(1));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const QString script
        = QStringLiteral("INSERT INTO t VALUES (1); BAD; INSERT INTO t VALUES (2)");
    awaited(session->run(script));
    QCOMPARE(session->transactionState(), TransactionState::None);
    session->setAutoCommit(false);
    awaited(session->run(QStringLiteral("INSERT INTO t VALUES (3)")));
    QCOMPARE(session->transactionState(), TransactionState::Open);

    QList<QByteArray> statements = peer.statements();
    statements.removeIf([](const QByteArray &line) { return line.startsWith("close"); });
    QCOMPARE(statements,
             QList<QByteArray>({"INSERT INTO t VALUES (1)", transactionQuestion, "BAD",
                                transactionQuestion, "COMMIT", transactionQuestion,
                                "INSERT INTO t VALUES (3)", transactionQuestion}));
}

void OracleSessionTest::cancels_a_statement()
{
    const OraclePeer peer({}, NumbersDatabase(3));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    CancelToken cancel;
    auto run = session->run(QString::fromLatin1(OraclePeer::slowStatement), {.cancel = cancel});
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    const auto outcomes = awaited(std::move(run));
    QCOMPARE(outcomes.last().error->kind, EngineError::Cancelled);
    QVERIFY(!outcomes.last().error->mayHaveRun);
    QCOMPARE(rowsOf(awaited(session->run(QStringLiteral("SELECT n FROM numbers")))),
             QStringLiteral("1/2/3"));
}

QTEST_GUILESS_MAIN(OracleSessionTest)

#include "tst_oracle_session.moc"
