/*
 * Runs whole Oracle sessions over local sockets, from the connect request to the rows of a result.
 * The adapter under test talks to an OraclePeer, which hands each statement to a NumbersDatabase
 * and records what arrived, so the tests can check both the outcome and the messages it took.
 * TlsFront stands between the two where TLS is tested, and a ScriptedServer replaces the peer
 * where the other end is no database. Each test builds its own peer and session, and the peer has
 * to exist before the login, which needs its port.
 */
#include "engines/oracle/oracle_adapter.h"
#include "oracle_peer.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/test_certificates.h"

#include <QSslKey>
#include <QSslServer>
#include <QTcpSocket>
#include <QTest>

using namespace Qt::StringLiterals;

// NumbersDatabase compares whole statements with this text, so it has to match what the adapter
// sends to the letter.
static constexpr char transactionQuestion[]
    = "SELECT DBMS_TRANSACTION.LOCAL_TRANSACTION_ID FROM dual";

// Writes a number in Oracle's form: digits to the base of 100, each plus one, behind a byte of
// 0xc0 plus their count. 1234 gives c2 0d 23, from the digits 12 and 34. Zero has a form of its
// own, and negative values are not covered.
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

    // Called with the statement's text when one is executed and with an empty text when more rows
    // are fetched. A fetch therefore skips all the branches and goes on from m_next, where the
    // last answer stopped. Error 1403 marks the end of the rows and is no failure.
    QByteArray operator()(const QByteArray &sql, quint32 rows)
    {
        AnswerWriter answer(m_fieldVersion);
        // This has to come before the test for SELECT, which would match the question too and
        // answer it without a row.
        if (sql == transactionQuestion) {
            return answer.columns({{"ID", 1}})
                .row({m_isOpen ? QByteArray("1.2.3") : QByteArray()})
                .end(1403, "no data found", 5)
                .take();
        }
        if (sql.startsWith("SELECT n")) {
            // Starts the table anew and goes on to the rows below, so the first answer already
            // brings some.
            m_next = 1;
            answer.columns({{"N", 2}});
        } else if (sql.startsWith("SELECT")) {
            return answer.columns({{"A", 1}}).end(1403, "no data found", 6).take();
        } else if (!sql.isEmpty()) {
            // EXPLAIN opens a transaction as INSERT does, because it writes its plan into a table.
            // Only COMMIT and ROLLBACK end it; a BAD statement leaves it as it was.
            m_isOpen |= sql.startsWith("INSERT") || sql.startsWith("EXPLAIN");
            m_isOpen &= sql != "COMMIT" && sql != "ROLLBACK";
            return sql.startsWith("BAD") ? answer.end(900, "ORA-00900: invalid SQL", 0, 0, 1).take()
                                         : answer.end(0, {}, 8, 1).take();
        }
        for (quint32 i = 0; i < rows && m_next <= m_rows; ++i)
            answer.row({numberBytes(m_next++)});
        // The end is told along with the last row, so no further fetch is needed to find it.
        return m_next > m_rows ? answer.end(1403, "no data found", 7).take()
                               : answer.end(0, {}, 7).take();
    }

private:
    const int m_rows;
    const int m_fieldVersion;
    int m_next = 1;
    bool m_isOpen = false;
};

// The password matches the peer's unless a test gives the peer another one.
static ServerLogin loginOf(const OraclePeer &peer)
{
    return {.host = u"127.0.0.1"_s,
            .port = peer.port(),
            .database = u"shop"_s,
            .username = u"SCOTT"_s,
            .password = u"tiger"_s};
}

static std::unique_ptr<DatabaseAdapter> adapter()
{
    return std::make_unique<OracleAdapter>(EngineType(EngineType::Oracle).row());
}

// Lets clients reach a server by TLS alone. Works while the event loop of its thread runs.
class TlsFront
{
public:
    // Each TLS client gets a plain connection of its own to the server, and bytes are copied both
    // ways as they arrive. The certificate is set before listening, so that it holds from the
    // first client on.
    explicit TlsFront(quint16 serverPort)
    {
        const TestCertificates &certificates = TestCertificates::instance();
        QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
        configuration.setLocalCertificate(QSslCertificate(certificates.serverCertificate()));
        configuration.setPrivateKey(QSslKey(certificates.serverKey(), QSsl::Ec));
        m_listener.setSslConfiguration(configuration);
        m_listener.listen(QHostAddress::LocalHost);
        QObject::connect(&m_listener, &QTcpServer::pendingConnectionAvailable, [this, serverPort] {
            QTcpSocket *const client = m_listener.nextPendingConnection();
            // The client socket is the parent, so both sockets go away together.
            auto *const server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, serverPort);
            const auto pass = [](QTcpSocket *from, QTcpSocket *to) {
                QObject::connect(from, &QTcpSocket::readyRead, to,
                                 [from, to] { to->write(from->readAll()); });
                // What is still waiting to be written is sent before the socket closes, so the
                // last bytes of one side reach the other.
                QObject::connect(from, &QTcpSocket::disconnected, to,
                                 [to] { to->disconnectFromHost(); });
            };
            pass(client, server);
            pass(server, client);
        });
    }

    quint16 port() const { return m_listener.serverPort(); }

private:
    QSslServer m_listener;
};

class TestOracleSession : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void asksForItsService();
    void logsInAndReadsRows_data();
    void logsInAndReadsRows();
    void saysWhyNobodyIsLoggedIn_data();
    void saysWhyNobodyIsLoggedIn();
    void checksTheCertificateAsChosen_data();
    void checksTheCertificateAsChosen();
    void fetchesAllRowsInFewJourneys();
    void stopsFetchingAtALimit();
    void sendsLongStatementsInSeveralPackets();
    void keepsWhatAScriptHasDone();
    void cancelsAStatement();
    void keepsALateInterruptionFromTheNextStatement();
    void givesUpOnWhatIsNoDatabase_data();
    void givesUpOnWhatIsNoDatabase();
    void connectsAgainWhereverTheLinkWasCut();
    void canBeCancelledWhileAServerIsSilent();
    void writesRowsOfAnImport();
};

void TestOracleSession::asksForItsService()
{
    const OraclePeer peer({}, NumbersDatabase(0));
    const auto session = adapter();
    ServerLogin login = loginOf(peer);
    // Behind a tunnel the server is told its own name.
    login.database = u"(DESCRIPTION=(HOST=db1)(PORT=1522)(CONNECT_DATA=(SID=ERP)))"_s;
    // The route says where to dial, while the descriptor keeps the name and port the server is
    // told.
    login.route = [port = peer.port()] { return DialAddress{u"127.0.0.1"_s, port}; };
    awaited(session->connect(login));
    const QByteArray descriptor = "(DESCRIPTION=(ADDRESS=(PROTOCOL=TCP)(HOST=db1)(PORT=1522))"
                                  "(CONNECT_DATA=(SID=ERP)))";
    // The head holds the length and the place of the descriptor. 0053 is its 83 bytes. 004A is 74,
    // the 66 bytes of this head plus the 8 of the packet's own header. 013F is protocol 319, the
    // newest one used below.
    const QByteArray head = QByteArray::fromHex("013F012C000120007FFF0000000000010053004A00000000"
                                                "0404")
        + QByteArray(24, '\0') + QByteArray::fromHex("0000200000007FFF") + QByteArray(8, '\0');
    QCOMPARE(descriptor.size(), 0x53);
    QCOMPARE(peer.connectRequest(), head + descriptor);

    // A description without CONNECT_DATA names nothing to connect to and is refused.
    login.database = u"(DESCRIPTION=(HOST=db1))"_s;
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(session->connect(login)));
}

void TestOracleSession::logsInAndReadsRows_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<bool>("marksEnds");
    QTest::addColumn<int>("fieldVersion");
    QTest::newRow("newest") << 319 << true << 24;
    QTest::newRow("no marks") << 317 << false << 13;
    QTest::newRow("small header") << 314 << false << 7;
}

void TestOracleSession::logsInAndReadsRows()
{
    QFETCH(int, protocol);
    QFETCH(bool, marksEnds);
    QFETCH(int, fieldVersion);
    // The database gets the same field version as the peer, since its answers have to be written
    // in the form the two sides agreed on.
    const OraclePeer peer(
        {.protocol = protocol, .marksEnds = marksEnds, .fieldVersion = fieldVersion},
        NumbersDatabase(3, fieldVersion));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    QCOMPARE(session->serverVersion(), u"23"_s);
    QCOMPARE(session->currentDatabase(), u"shop"_s);
    QCOMPARE(rowsOf(awaited(session->run(u"SELECT n FROM numbers"_s))), u"1/2/3"_s);
    // A statement's error is part of the outcome and isn't thrown, unlike the errors of connect().
    QCOMPARE(rowsOf(awaited(session->run(u"BAD"_s))), u"ORA-00900: invalid SQL"_s);
}

void TestOracleSession::saysWhyNobodyIsLoggedIn_data()
{
    QTest::addColumn<OraclePeer::Behaviour>("behaviour");
    QTest::addColumn<QString>("message");
    // The peer expects lion while loginOf() sends tiger.
    QTest::newRow("wrong password")
        << OraclePeer::Behaviour{.password = u"lion"_s} << u"ORA-01017: invalid credential"_s;
    QTest::newRow("locked") << OraclePeer::Behaviour{.refusal = "ORA-28000: locked"}
                            << u"ORA-28000: locked"_s;
    // Here the client refuses: the server accepts the login but fails to prove the shared key.
    QTest::newRow("foreign server")
        << OraclePeer::Behaviour{.liesAboutItself = true}
        << u"ORA-01017: The server did not prove that it knows this account"_s;
}

void TestOracleSession::saysWhyNobodyIsLoggedIn()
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

void TestOracleSession::checksTheCertificateAsChosen_data()
{
    QTest::addColumn<QString>("mode");
    QTest::addColumn<QString>("host");
    QTest::addColumn<QString>("authority");
    QTest::addColumn<int>("error"); // 0: it connects
    const TestCertificates &certificates = TestCertificates::instance();
    const QString own = certificates.authorityFile();
    const QString foreign = certificates.foreignAuthorityFile();
    const auto row = [](const char *mode, const char *host, const QString &authority, int error) {
        // The error is part of the row's name because the same mode and host occur with both
        // authorities.
        QTest::addRow("%s %s %d", mode, host, error)
            << QString::fromLatin1(mode) << QString::fromLatin1(host) << authority << error;
    };
    // With require no authority is needed and the address isn't compared. The last two rows fail
    // for different reasons, an authority that didn't sign the certificate and a host it isn't
    // made out to, but with the same number.
    row("require", "127.0.0.1", {}, 0);
    row("verify-ca", "db.test", own, 0);
    row("verify-full", "db.test", own, 0);
    row("verify-full", "db.test", foreign, 28862);
    row("verify-full", "other.test", own, 28862);
}

void TestOracleSession::checksTheCertificateAsChosen()
{
    QFETCH(QString, mode);
    QFETCH(QString, host);
    QFETCH(QString, authority);
    QFETCH(int, error);
    const OraclePeer peer({}, NumbersDatabase(30'000));
    const TlsFront front(peer.port());
    ServerLogin login = loginOf(peer);
    // This name is only compared with the certificate. The route below dials the local address, so
    // the name never has to be resolved.
    login.host = host;
    login.security = linkSecurityOf(mode);
    login.caCertPath = authority;
    login.route = [port = front.port()] { return DialAddress{u"127.0.0.1"_s, port}; };
    const auto session = adapter();
    int number = 0;
    try {
        awaited(session->connect(login));
        const auto table = awaited(session->query(u"SELECT n FROM numbers"_s));
        QCOMPARE(table->rowCount(), 30'000);
    } catch (const EngineError &refusal) {
        number = refusal.number;
    }
    QCOMPARE(number, error);
}

void TestOracleSession::fetchesAllRowsInFewJourneys()
{
    const OraclePeer peer({}, NumbersDatabase(100'000));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const auto table = awaited(session->query(u"SELECT n FROM numbers"_s));
    QCOMPARE(table->rowCount(), 100'000);
    QCOMPARE(table->cell(99'999, 0).toText(), u"100000"_s);
    // The fetches have to grow: at a steady 500 rows each, 100,000 rows would take about 200
    // messages.
    QVERIFY(peer.statements().size() < 20);
}

void TestOracleSession::stopsFetchingAtALimit()
{
    const OraclePeer peer({}, NumbersDatabase(1000));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    const auto outcomes = awaited(session->run(u"SELECT n FROM numbers"_s, {.rowLimit = 50}));
    QCOMPARE(outcomes.last().table->rowCount(), 50);
    QVERIFY(outcomes.last().moreRows);
    awaited(session->run(u"SELECT n FROM numbers"_s, {.rowLimit = 10}));
    // The limit of 50 leaves cursor 7, the number given by NumbersDatabase, open with rows to
    // come. It is closed only along with the next statement, so the second cursor has no close in
    // the list yet. The limit of 10 is met by the first answer, without a fetch.
    QCOMPARE(peer.statements(),
             QList<QByteArray>(
                 {"SELECT n FROM numbers", "fetch 500", "close 7", "SELECT n FROM numbers"}));
}

void TestOracleSession::sendsLongStatementsInSeveralPackets()
{
    const OraclePeer peer({}, NumbersDatabase(1));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    // The filler sits inside a comment behind SELECT n, so the database still takes the statement
    // for its table of numbers.
    const QString statement = u"SELECT n /*%1*/ FROM numbers"_s.arg(QString(100'000, u'x'));
    QCOMPARE(rowsOf(awaited(session->run(statement))), u"1"_s);
    QCOMPARE(peer.statements().first(), statement.toLatin1());
}

void TestOracleSession::keepsWhatAScriptHasDone()
{
    const OraclePeer peer({}, NumbersDatabase(1));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    // The script stops at BAD, so the second INSERT never reaches the server. What the first one
    // did is committed all the same, which the list of statements below shows.
    const QString script = u"INSERT INTO t VALUES (1); BAD; INSERT INTO t VALUES (2)"_s;
    awaited(session->run(script));
    QCOMPARE(session->transactionState(), TransactionState::None);
    session->setAutoCommit(false);
    awaited(session->run(u"INSERT INTO t VALUES (3)"_s));
    QCOMPARE(session->transactionState(), TransactionState::Open);

    session->setAutoCommit(true); // what is open stays the user's
    // A transaction opened while commits were manual stays open after the switch. No COMMIT
    // follows this statement, nor a question about the transaction, as it is already known to be
    // open.
    awaited(session->run(u"EXPLAIN PLAN FOR SELECT n FROM numbers"_s));
    QCOMPARE(session->transactionState(), TransactionState::Open);

    QList<QByteArray> statements = peer.statements();
    // When cursors are closed is of no interest here, so those lines are dropped before the
    // comparison.
    statements.removeIf([](const QByteArray &line) { return line.startsWith("close"); });
    QCOMPARE(statements,
             QList<QByteArray>({"INSERT INTO t VALUES (1)", transactionQuestion, "BAD",
                                transactionQuestion, "COMMIT", transactionQuestion,
                                "INSERT INTO t VALUES (3)", transactionQuestion,
                                "EXPLAIN PLAN FOR SELECT n FROM numbers"}));

    // After the rollback nothing is open, so the state below can only come from EXPLAIN itself.
    awaited(session->run(u"ROLLBACK"_s));
    session->setAutoCommit(false);
    awaited(session->run(u"EXPLAIN PLAN FOR SELECT n FROM numbers"_s));
    QCOMPARE(session->transactionState(), TransactionState::Open);
}

void TestOracleSession::cancelsAStatement()
{
    const OraclePeer peer({}, NumbersDatabase(3));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    CancelToken cancel;
    auto run = session->run(QString::fromLatin1(OraclePeer::slowStatement), {.cancel = cancel});
    // The lambda holds a copy of the token, and cancelling the copy has to reach the running
    // statement. The delay gives the statement time to arrive first.
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    const auto outcomes = awaited(std::move(run));
    QCOMPARE(outcomes.last().error->kind, EngineError::Cancelled);
    // The caller may rely on the statement not having taken effect. The session stays usable, as
    // the next line shows.
    QVERIFY(!outcomes.last().error->mayHaveRun);
    QCOMPARE(rowsOf(awaited(session->run(u"SELECT n FROM numbers"_s))), u"1/2/3"_s);
}

void TestOracleSession::keepsALateInterruptionFromTheNextStatement()
{
    const OraclePeer peer({}, NumbersDatabase(3));
    const auto session = adapter();
    awaited(session->connect(loginOf(peer)));
    CancelToken cancel;
    auto run = session->run(QString::fromLatin1(OraclePeer::doneStatement), {.cancel = cancel});
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    const auto outcomes = awaited(std::move(run));
    QVERIFY(!outcomes.last().error); // it was carried out
    // The interruption comes after the statement is done and would hit whatever runs next. The
    // session sends this query of its own to catch it, so that the user's next statement is
    // spared.
    QVERIFY(peer.statements().contains("SELECT 1 FROM dual"));
    QCOMPARE(rowsOf(awaited(session->run(u"SELECT n FROM numbers"_s))), u"1/2/3"_s);
}

void TestOracleSession::givesUpOnWhatIsNoDatabase_data()
{
    using Step = ScriptedServer::Step;
    QTest::addColumn<QList<Step>>("script");
    QTest::addColumn<QString>("message");
    // The fifth byte of a packet is its type, and here that is the slash, 47. The first two bytes,
    // HT, would announce 18516 bytes, so the type has to be judged before the rest is awaited.
    QTest::newRow("web server") << QList<Step>{{Step::Send, "HTTP/1.1 400 Bad Request\r\n\r\n"}}
                                << u"ORA-12547: Unexpected response type: 47"_s;
    QTest::newRow("closed") << QList<Step>{{Step::Close}}
                            << u"ORA-12150: Connection closed by server while "
                               "waiting for data"_s;
    // A packet of eight bytes that is all header: the length 8, then the type in the fifth byte.
    // The size is given because the literal holds zero bytes.
    QTest::newRow("refused") << QList<Step>{{Step::Send, QByteArray("\0\x08\0\0\x04\0\0\0", 8)}}
                             << u"ORA-12514: Connection refused by server"_s;
    QTest::newRow("redirected") << QList<Step>{{Step::Send, QByteArray("\0\x08\0\0\x05\0\0\0", 8)}}
                                << u"ORA-12547: Redirect not yet supported"_s;
    // Three requests to send again are not yet too many; the fourth ends the attempt.
    QTest::newRow("asks again and again")
        << QList<Step>{{Step::Send, QByteArray("\0\x08\0\0\x0b\0\0\0", 8).repeated(4)}}
        << u"ORA-12547: Server requested too many resends (4)"_s;
}

static ServerLogin loginTo(quint16 port)
{
    return {.host = u"127.0.0.1"_s, .port = port, .database = u"shop"_s};
}

void TestOracleSession::givesUpOnWhatIsNoDatabase()
{
    QFETCH(QList<ScriptedServer::Step>, script);
    QFETCH(QString, message);
    const ScriptedServer server(script);
    const auto session = adapter();
    try {
        awaited(session->connect(loginTo(server.port())));
        QFAIL("connected");
    } catch (const EngineError &error) {
        QCOMPARE(error.message, message);
    }
}

void TestOracleSession::connectsAgainWhereverTheLinkWasCut()
{
    OraclePeer peer({}, NumbersDatabase(60));
    int connected = 0;
    int read = 0;
    // Each round cuts the link 11 bytes later than the one before, so the cuts wander through the
    // login and then through the statement. The loop ends with the first round in which everything
    // arrives before the cut.
    for (qint64 bytes = 1; read == 0; bytes += 11) {
        peer.cutAfter(bytes);
        const auto session = adapter();
        try {
            awaited(session->connect(loginOf(peer)));
            ++connected;
        } catch (const EngineError &error) {
            QCOMPARE(error.kind, EngineError::ConnectFailed);
            continue;
        }
        const QString select = u"SELECT n FROM numbers"_s;
        const auto outcomes = awaited(session->run(select));
        if (!outcomes.last().error) {
            ++read;
            continue;
        }
        // A cut after the login is reported as a lost link, and the same session then connects
        // again by itself for the next query.
        QCOMPARE(outcomes.last().error->kind, EngineError::LinkLost);
        QVERIFY(!outcomes.last().table); // no part of a result passes for the whole
        QCOMPARE(awaited(session->query(select))->rowCount(), 60);
    }
    // Makes sure that enough of the cuts fell behind the login, where the second half of the loop
    // is reached.
    QVERIFY(connected > 10);
}

void TestOracleSession::canBeCancelledWhileAServerIsSilent()
{
    // The server waits for bytes the client never sends, so it says nothing and only the token can
    // end the attempt.
    const QList<ScriptedServer::Step> silence{
        {ScriptedServer::Step::Expect, QByteArray(100'000, 'x')}};
    const ScriptedServer server(silence);
    const auto session = adapter();
    CancelToken cancel;
    auto connect = session->connect(loginTo(server.port()), cancel);
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(std::move(connect)));
}

void TestOracleSession::writesRowsOfAnImport()
{
    const OraclePeer peer({}, NumbersDatabase(1));
    SessionThread session(
        [] { return sessionFromPlugin("oracle", EngineType(EngineType::Oracle).row()); });
    awaited(session.connectTo(loginOf(peer), CancelToken()));
    // The work is handed to the session thread and gets the session there, so the rows are built
    // inside it as well.
    const auto work = [](EngineSession &session) {
        ResultTableBuilder rows({{.name = "n"}});
        for (int i = 0; i < 700; ++i) {
            rows.addInt(0, i);
            rows.endRow();
        }
        const InsertTarget target{.schema = "SCOTT", .table = "T", .columns = {"N"}};
        return session.insertRows(target, *rows.take());
    };
    QCOMPARE(awaited(session.run(work, StepOptions())), 700);
    int blocks = 0;
    for (const QByteArray &statement : peer.statements())
        blocks += statement.startsWith("DECLARE n NUMBER");
    // The rows travel in blocks, not one by one. Three blocks for 700 rows mean between 234 and
    // 349 rows in a full block.
    QCOMPARE(blocks, 3);
}

QTEST_GUILESS_MAIN(TestOracleSession)

#include "tst_oracle_session.moc"
