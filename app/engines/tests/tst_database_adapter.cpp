// What every engine promises, shown through the adapter alone.

#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/relay.h"
#include "testing/sqlserver/tds_server.h"

#include <QSemaphore>
#include <QTcpServer>
#include <QTest>

#include <fcntl.h>

using namespace Qt::StringLiterals;

// These names are the type given to TestEngine, the tag of a data row and what the helpers compare
// to choose their SQL. TestEngine takes an unknown name for an SQLite file, so a misspelt one
// would quietly test SQLite.
static constexpr char postgres[] = "postgresql";
static constexpr char mariadb[] = "mariadb";
static constexpr char sqlite[] = "sqlite";
static constexpr char sqlServer[] = "mssql"; // a stand-in, with SQLite behind it, as is the next
static constexpr char oracle[] = "oracle";

// Makes one data row for an engine, named like it. The column has to be called "engine", since the
// tests fetch it by that name.
static void engines(std::initializer_list<const char *> types)
{
    QTest::addColumn<QString>("engine");
    for (const char *type : types)
        QTest::newRow(type) << QString::fromLatin1(type);
}

// Just the port changes, so the relay has to be reachable at the host of the login. What the test
// asks through look() still goes to the server directly and is not hit by a break of the relay.
static ServerLogin through(const Relay &relay, ServerLogin login)
{
    login.port = relay.port();
    return login;
}

// In T-SQL a bare BEGIN opens a block of statements and no transaction.
static QString begin(const QString &engine)
{
    return QString::fromLatin1(engine == QLatin1String(sqlServer) ? "BEGIN TRANSACTION" : "BEGIN");
}

// A part of a statement as it passes on the link.
static QByteArray onLink(const QString &engine, const char *text)
{
    // TDS carries the text of a statement as UTF-16, so the relay has to search for that: "UPDATE
    // t" is 8 bytes on the other links and 16 on this one.
    return engine == QLatin1String(sqlServer) ? utf16(QString::fromLatin1(text)) : QByteArray(text);
}

// A DELETE that goes through the rows so slowly that it never comes to its end.
static QString endlessDelete(const QString &engine)
{
    // The condition is evaluated for a row, so t must not be empty: without rows the DELETE would
    // end at once. The last form has no sleep to call and keeps SQLite counting to a number it
    // does not reach in the time of a test.
    if (engine == QLatin1String(postgres))
        return u"DELETE FROM t WHERE pg_sleep(60) IS NOT NULL"_s;
    if (engine == QLatin1String(mariadb))
        return u"DELETE FROM t WHERE SLEEP(60) = 0"_s;
    return u"DELETE FROM t WHERE a < (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL "
           "SELECT i + 1 FROM n WHERE i < 1000000000000) SELECT MAX(i) FROM n)"_s;
}

// The answer is made before it is asked for: the stand-in shares the memory that is measured.
static QString selectPreparedRows(int count)
{
    // The name in brackets is no table. It makes the text of the statement unique for a count, and
    // the server gives the rows prepared below when it receives just this text.
    const QString statement = u"SELECT * FROM [%1 rows]"_s.arg(count);
    const QString text(500, QLatin1Char('x'));
    TdsTokens rows;
    rows.columns({u"int i"_s, u"varchar(500) text"_s});
    for (int i = 1; i <= count; ++i)
        rows.row({i, text});
    TdsServer::instance().answer(statement, {{.tokens = rows.done(TdsTokens::Counted, count)}});
    return statement;
}

// Numbers from 1 on, each beside a long text.
static QString selectRows(const QString &engine, int count)
{
    if (engine == QLatin1String(sqlServer))
        return selectPreparedRows(count);
    // "%1" is the count, and the forms number their rows from 1, on which
    // readsLargeResultsInBatches() relies. The "%.1000c" for SQLite's printf survives arg(), as no
    // digit follows its percent sign, and repeats the letter 1000 times.
    const QString rows = engine == QLatin1String(postgres)
        ? u"SELECT i, repeat('x', 1000) FROM generate_series(1, %1) AS i"_s
        : engine == QLatin1String(mariadb)
        ? u"SELECT seq, REPEAT('x', 1000) FROM seq_1_to_%1"_s
        : u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
          "WHERE i < %1) SELECT i, printf('%.1000c', 'x') FROM n"_s;
    return MariaDbServer::adapted(rows.arg(count));
}

class TestDatabaseAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this after a test function for each of its data rows, also after a failure.
    // The server is shared by the whole program, so prepared answers would otherwise reach into
    // later tests.
    void cleanup() { TdsServer::instance().forget(); }

    // Qt Test runs a slot ending in "_data" first and then the slot without the ending once for
    // each row. The list is thus the set of engines that a promise is tested on; an engine left
    // out is not tested, whatever the body does for it.
    void logsInAtOneHostAlone_data() { engines({postgres, mariadb, sqlServer, oracle}); }
    void logsInAtOneHostAlone();
    void sendsAStatementOnce_data() { engines({postgres, mariadb, sqlServer, oracle}); }
    void sendsAStatementOnce();
    void connectsAgainWhenNobodyLosesByIt_data() { engines({postgres, mariadb, sqlServer}); }
    void connectsAgainWhenNobodyLosesByIt();
    void endsAStatementOnTheServer_data()
    {
        engines({postgres, mariadb, sqlite, sqlServer, oracle});
    }
    void endsAStatementOnTheServer();
    void callsNothingCancelledThatIsDone_data()
    {
        engines({postgres, mariadb, sqlServer, oracle, sqlite});
    }
    void callsNothingCancelledThatIsDone();
    void leavesAServerThatDoesNotAnswer_data() { engines({postgres, mariadb, sqlServer}); }
    void leavesAServerThatDoesNotAnswer();
    void tellsTheTransactionAfterEveryStatement_data();
    void tellsTheTransactionAfterEveryStatement();
    void commitsByItselfBehindATypedCommit_data()
    {
        engines({postgres, mariadb, sqlite, sqlServer, oracle});
    }
    void commitsByItselfBehindATypedCommit();
    void keepsTheEditorOutOfTheServiceSession_data() { engines({postgres, mariadb, sqlServer}); }
    void keepsTheEditorOutOfTheServiceSession();
    void limitsOnlyWhatIsRead_data() { engines({postgres, mariadb, sqlite, sqlServer}); }
    void limitsOnlyWhatIsRead();
    void letsFunctionsComeToTheirEnd_data() { engines({postgres, mariadb}); }
    void letsFunctionsComeToTheirEnd();
    void readsLargeResultsInBatches_data() { engines({postgres, mariadb, sqlite, sqlServer}); }
    void readsLargeResultsInBatches();
    void survivesAResultWithoutMemoryForIt_data();
    void survivesAResultWithoutMemoryForIt();
    void raisesErrorsOfItsOwnAlone();
    void readsTextsInItsOwnCharacterSet_data();
    void readsTextsInItsOwnCharacterSet();
    void findsTheTableBehindAResult_data();
    void findsTheTableBehindAResult();
    void givesItsLocksBack_data() { engines({postgres, mariadb, sqlite, sqlServer}); }
    void givesItsLocksBack();
    void survivesBadInput_data() { engines({postgres, mariadb, sqlite, sqlServer, oracle}); }
    void survivesBadInput();
    void namesTheClientLibraryThatIsMissing();
    void givesUpASessionThatNeverComesBack();
    void answersACancelledConnectAtOnce_data() { engines({postgres, mariadb, sqlServer, oracle}); }
    void answersACancelledConnectAtOnce();
    void goesOnInACreatedDatabase_data() { engines({postgres, mariadb, sqlServer}); }
    void goesOnInACreatedDatabase();
    void takesAFailedScriptBack_data() { engines({postgres, mariadb, sqlite, sqlServer, oracle}); }
    void takesAFailedScriptBack();
    void givesNoConnectionToAnotherProgram_data()
    {
        engines({postgres, mariadb, sqlite, sqlServer, oracle});
    }
    void givesNoConnectionToAnotherProgram();
    void leavesTheSessionToItsUser_data()
    {
        engines({postgres, mariadb, sqlite, sqlServer, oracle});
    }
    void leavesTheSessionToItsUser();
};

// A client library may read a list, options or a URL out of a host's name and so dial somewhere
// else. The adapter has to refuse such names before anything is dialled.
void TestDatabaseAdapter::logsInAtOneHostAlone()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    QTcpServer elsewhere;
    QVERIFY(elsewhere.listen(QHostAddress::LocalHost));
    ServerLogin login = server.login();
    login.port = elsewhere.serverPort();
    for (const QString &host :
         {u"127.0.0.1,db.example"_s, u"host=127.0.0.1;user=u"_s, u"replication://127.0.0.1"_s}) {
        login.host = host;
        try {
            server.connect(login);
            QFAIL("It is connected");
        } catch (const EngineError &error) {
            QCOMPARE(error.kind, EngineError::ConnectFailed);
            QVERIFY2(error.message.contains(host + u"\" is not a host"_s),
                     qPrintable(error.message));
        }
        // Without a running event loop the listener does not notice a connection by itself. A wait
        // of 0 polls it once, so that the check below means something.
        elsewhere.waitForNewConnection(0);
        QVERIFY(!elsewhere.hasPendingConnections());
    }
}

// The link breaks after the INSERT has passed to the server and before its answer comes back. The
// adapter cannot know the result, so it must say so and must not repeat the statement.
void TestDatabaseAdapter::sendsAStatementOnce()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT)"_s);
    Relay relay(server.login().port);
    const auto adapter = server.connect(through(relay, server.login()));

    relay.breakAfter(Relay::ToServer, onLink(engine, "INSERT INTO t"), Relay::CutAnswer);
    const auto outcomes
        = awaited(adapter->run(u"INSERT INTO t VALUES (1); INSERT INTO t VALUES (2)"_s));
    // The second INSERT has no outcome: a script ends at the statement that lost the link.
    QCOMPARE(outcomes.size(), 1);
    QCOMPARE(outcomes[0].error->kind, EngineError::LinkLost);
    // There a COMMIT of its own would have had to follow.
    const bool isUndone = engine == QLatin1String(oracle);
    QCOMPARE(outcomes[0].error->message,
             isUndone ? u"Connection lost. The open transaction was rolled back."_s
                      : u"Connection lost. The statement may have been carried out."_s);
    QCOMPARE(outcomes[0].error->mayHaveRun, !isUndone);
    // Asked past the relay. A statement sent again after the break would give "1\n1\n" here.
    QCOMPARE(server.look(u"SELECT a FROM t"_s), isUndone ? QString() : u"1\n"_s);
}

// A lost link may be replaced silently if no transaction was open on it. Otherwise the loss has to
// be reported, since the user's earlier changes are gone with it.
void TestDatabaseAdapter::connectsAgainWhenNobodyLosesByIt()
{
    QFETCH(QString, engine);
    TestEngine server(engine);
    const QString other = server.anotherDatabase();
    server.look(u"CREATE TABLE t (a INT)"_s, other);
    Relay relay(server.login().port);
    ServerLogin login = server.login();
    // Shared and atomic, because the adapter keeps a copy of the route and may call it from
    // another thread while the test changes the flag.
    const auto isRouteOpen = std::make_shared<std::atomic_bool>(true);
    login.route = [isRouteOpen, port = relay.port()] {
        if (!*isRouteOpen)
            throw std::runtime_error("The tunnel is closed.");
        return DialAddress{u"127.0.0.1"_s, port};
    };
    const auto adapter = server.connect(login);
    // The login names the first database. The rows expected in the other one show that a new
    // connection also returns to where the user was.
    awaited(adapter->useDatabase(other));

    *isRouteOpen = false;
    // With the link cut and the route closed, the next statement has to dial again and reports
    // what the route threw. That failure must not stick: the INSERT after the route is open again
    // succeeds.
    relay.cutAll();
    const QString refusal = rowsOf(awaited(adapter->run(u"SELECT 1"_s)));
    QVERIFY2(refusal.endsWith("The tunnel is closed."_L1), qPrintable(refusal));
    *isRouteOpen = true;
    QCOMPARE(awaited(adapter->execute(u"INSERT INTO t VALUES (1)"_s)), 1);

    awaited(adapter->execute(begin(engine) + u"; INSERT INTO t VALUES (2)"_s));
    relay.cutAll();
    // The count of bytes is taken after the cut. If it is unchanged after the failed run, neither
    // the INSERT nor a new login went out, which is why mayHaveRun has to be false.
    const qint64 sent = relay.bytesToServer();
    const auto outcomes = awaited(adapter->run(u"INSERT INTO t VALUES (3)"_s));
    QCOMPARE(outcomes.last().error->kind, EngineError::LinkLost);
    QCOMPARE(outcomes.last().error->message,
             u"Connection lost. The open transaction was rolled back."_s);
    QVERIFY(!outcomes.last().error->mayHaveRun);
    QCOMPARE(relay.bytesToServer(), sent);
    QCOMPARE(adapter->transactionState(), TransactionState::None);

    awaited(adapter->execute(u"INSERT INTO t VALUES (4)"_s));
    // Row 2 went with its transaction and row 3 was never sent. Row 1 and row 4 came over
    // connections that the adapter opened by itself.
    QCOMPARE(server.look(u"SELECT a FROM t ORDER BY a"_s, other), u"1\n4\n"_s);
}

// A cancelled or timed out statement has to end on the server as well, and the session has to be
// usable afterwards.
void TestDatabaseAdapter::endsAStatementOnTheServer()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    awaited(adapter->execute(u"CREATE TABLE t (a INT); INSERT INTO t VALUES (1)"_s));

    const CancelToken cancel;
    // The cancel is meant for the second statement. The DELETE behind it has to stay undone, or
    // the count below would be 0.
    auto run = adapter->run(u"SELECT a FROM t; %1; DELETE FROM t"_s.arg(endlessDelete(engine)),
                            {.cancel = cancel});
    // Asked for while the script still runs and without its token, so the cancel must not touch
    // it. Its answer of 1 also shows that the endless DELETE removed nothing.
    auto next = adapter->query(u"SELECT COUNT(*) FROM t"_s);
    // The delay lets the endless statement begin. The copy of the token in the lambda cancels the
    // same run as the original.
    QTimer::singleShot(100, [cancel] { cancel.cancel(); });
    const auto cancelled = awaited(std::move(run));
    QCOMPARE(cancelled.last().error->kind, EngineError::Cancelled);
    QVERIFY(!cancelled.last().error->mayHaveRun);
    QCOMPARE(rowsOf(*awaited(std::move(next))), u"1"_s);

    const auto timedOut
        = awaited(adapter->run(endlessDelete(engine), {.timeout = std::chrono::seconds(1)}));
    QCOMPARE(timedOut.last().error->kind, EngineError::TimedOut);
    QCOMPARE(timedOut.last().error->message, u"Query timed out after 1 seconds."_s);
    // One changed row shows two things: the session takes statements again, and neither of the two
    // endless statements has deleted the row.
    QCOMPARE(awaited(adapter->execute(u"UPDATE t SET a = 2"_s)), 1);
}

// Wherever the cancel meets the change, or its answer.
void TestDatabaseAdapter::callsNothingCancelledThatIsDone()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT)"_s);
    const auto adapter = server.connect();
    QStringList told;
    // The cancel moves on by 20 microseconds a round: at once for 0, after 1 ms for 50, after 1.98
    // ms for 99. This way it falls before, into and behind the work of the server.
    for (int i = 0; i < 100; ++i) {
        const CancelToken cancel;
        auto run = adapter->run(u"INSERT INTO t VALUES (%1)"_s.arg(i), {.cancel = cancel});
        QElapsedTimer clock;
        // Events are processed during the wait, so an answer can arrive before the cancel is
        // given.
        for (clock.start(); clock.nsecsElapsed() < i * 20'000;)
            QCoreApplication::processEvents();
        cancel.cancel();
        const auto outcomes = awaited(std::move(run));
        if (!outcomes.last().error)
            told.append(QString::number(i));
        else
            QCOMPARE(outcomes.last().error->kind, EngineError::Cancelled);
    }
    // The numbers reported as done have to be those that are stored. An INSERT called cancelled
    // although it is there makes the lists differ, and so does one called done that is missing.
    // Both lists ascend, so they can be compared directly.
    QCOMPARE(server.look(u"SELECT a FROM t ORDER BY a"_s).split(u'\n', Qt::SkipEmptyParts), told);
}

// Here the link stays open but falls silent, so only the time limit can end the wait. What the
// adapter may say then depends on whether a transaction was open.
void TestDatabaseAdapter::leavesAServerThatDoesNotAnswer()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT)"_s);
    Relay relay(server.login().port);
    const auto adapter = server.connect(through(relay, server.login()));

    // The INSERT still gets through and its answer does not.
    relay.breakAfter(Relay::ToServer, onLink(engine, "INSERT INTO t"), Relay::Stall);
    const auto outcomes = awaited(
        adapter->run(u"INSERT INTO t VALUES (1)"_s, {.timeout = std::chrono::seconds(1)}));
    QCOMPARE(outcomes.last().error->kind, EngineError::TimedOut);
    // From the client's side the result is open. The next statement finds the row, over a
    // connection that has to be a new one, as the old one stays silent.
    QVERIFY(outcomes.last().error->mayHaveRun);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT a FROM t"_s))), u"1"_s);

    // In a transaction the result is certain. Leaving the link ends the server's session and with
    // it the transaction, so the UPDATE cannot have lasted and mayHaveRun is false.
    awaited(adapter->execute(begin(engine) + u"; INSERT INTO t VALUES (2)"_s));
    relay.breakAfter(Relay::ToServer, onLink(engine, "UPDATE t"), Relay::Stall);
    const StatementOutcome inTransaction
        = awaited(adapter->run(u"UPDATE t SET a = 3"_s, {.timeout = std::chrono::seconds(1)}))
              .last();
    QCOMPARE(inTransaction.error->kind, EngineError::TimedOut);
    QVERIFY2(inTransaction.error->detail.contains("the open transaction was rolled back"_L1),
             qPrintable(inTransaction.error->detail));
    QVERIFY(!inTransaction.error->mayHaveRun);
    QCOMPARE(inTransaction.transaction, TransactionState::None);
}

void TestDatabaseAdapter::tellsTheTransactionAfterEveryStatement_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<bool>("autoCommit");
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("states"); // one letter a statement: None, Open, Failed
    // The tag has the engine in front, as names such as "failed" come back for several engines. A
    // script has to give as many outcomes as the last text has letters.
    const auto row = [](const char *name, const char *engine, bool autoCommit, const char *script,
                        const char *states) {
        QTest::addRow("%s: %s", engine, name)
            << QString::fromLatin1(engine) << autoCommit << QString::fromLatin1(script)
            << QString::fromLatin1(states);
    };
    // Without auto-commit a plain SELECT opens no transaction and the DELETE does. It stays open
    // over the next SELECT and ends with the COMMIT: N, O, O, N, N.
    for (const char *engine : {postgres, mariadb, sqlite, sqlServer}) {
        row("commit", engine, true, "BEGIN; INSERT INTO t VALUES (7); COMMIT", "OON");
        row("rollback", engine, true, "BEGIN; INSERT INTO t VALUES (7); ROLLBACK", "OON");
        row("no auto-commit", engine, false, "SELECT 1; DELETE FROM t; SELECT 1; COMMIT; SELECT 1",
            "NOONN");
    }
    for (const char *engine : {postgres, mariadb, sqlite})
        row("savepoint", engine, false, "SAVEPOINT a; DELETE FROM t; RELEASE SAVEPOINT a", "OOO");
    // SET LOCAL has an effect only inside a transaction, so one has to be open behind it. The new
    // path then hides t, and the failing DELETE leaves the transaction failed.
    row("for the transaction", postgres, false, "SET LOCAL search_path TO a; DELETE FROM t", "OF");
    // In Oracle a change opens a transaction without any BEGIN, so even with auto-commit the state
    // is open behind the INSERT, until the COMMIT in the script.
    row("commit", oracle, true, "INSERT INTO t VALUES (7); SELECT 1; COMMIT; SELECT 1", "OONN");
    row("rollback", oracle, true, "INSERT INTO t VALUES (7); ROLLBACK", "ON");
    row("no auto-commit", oracle, false, "SELECT 1; DELETE FROM t; SELECT 1; COMMIT; SELECT 1",
        "NOONN");
    // The table holds 1 already, so the INSERT breaks the primary key. Oracle undoes just the
    // failed statement and keeps the transaction, unlike PostgreSQL, where the same case below
    // ends in F.
    row("failed", oracle, true, "DELETE FROM t WHERE a = 2; INSERT INTO t VALUES (1)", "OO");
    // Oracle commits before and after DDL, which ends the transaction that the INSERT opened.
    row("DDL commits", oracle, false, "INSERT INTO t VALUES (7); CREATE TABLE u (a INT)", "ON");
    // The semicolons inside the block do not end it; the line with the slash does. The script has
    // two statements, therefore, and two letters.
    row("block", oracle, false, "BEGIN DELETE FROM t; END;\n/\nCOMMIT", "ON");
    // It begins like a read but deletes rows. A look at the first word would miss that it needs a
    // transaction.
    row("writing WITH", postgres, false,
        "WITH gone AS (DELETE FROM t RETURNING a) SELECT * FROM gone; COMMIT", "ON");
    row("function in a SELECT", postgres, false, "SELECT setval('s', 5); COMMIT", "ON");
    // PostgreSQL refuses VACUUM inside a transaction, so none may be opened for it even with
    // auto-commit off.
    row("refused inside", postgres, false, "VACUUM t", "N");
    row("failed", postgres, true, "BEGIN; INSERT INTO t VALUES ('x')", "OF");
    // MariaDB commits the open transaction by itself when it meets DDL. In the SQL Server row
    // below, DDL is part of the transaction, which lasts until the ROLLBACK.
    row("DDL commits", mariadb, true, "BEGIN; INSERT INTO t VALUES (7); CREATE TABLE u (a INT)",
        "OON");
    row("CALL", mariadb, false, "CALL p(); COMMIT", "ON");
    row("failed", mariadb, true, "BEGIN; INSERT INTO t VALUES (1)", "OO");
    row("DDL", sqlServer, true, "BEGIN; CREATE TABLE u (a INT); ROLLBACK", "OON");
    row("failed", sqlServer, true, "BEGIN; INSERT INTO t VALUES (1)", "OO");
    // OR ROLLBACK makes SQLite end the whole transaction when the key is violated, although no
    // ROLLBACK was typed.
    row("OR ROLLBACK", sqlite, true, "BEGIN; INSERT OR ROLLBACK INTO t VALUES (1)", "ON");
}

void TestDatabaseAdapter::tellsTheTransactionAfterEveryStatement()
{
    QFETCH(QString, engine);
    QFETCH(bool, autoCommit);
    QFETCH(QString, script);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT PRIMARY KEY); INSERT INTO t VALUES (1)"_s);
    if (engine == QLatin1String(postgres))
        server.look(u"CREATE SEQUENCE s"_s);
    if (engine == QLatin1String(mariadb))
        server.look(u"CREATE PROCEDURE p() DELETE FROM t"_s);

    const auto adapter = server.connect();
    adapter->setAutoCommit(autoCommit);
    QString states;
    // The scripts say BEGIN for all engines; SQL Server gets its longer form here. For Oracle the
    // word stays as it is, so its block is not damaged.
    script.replace("BEGIN"_L1, begin(engine));
    // The letter is picked by the number of the state, so "NOF" has to keep the order None, Open,
    // Failed of the enumeration.
    for (const StatementOutcome &outcome : awaited(adapter->run(script)))
        states += QLatin1Char("NOF"[int(outcome.transaction)]);
    QTEST(states, "states");
}

// Switching auto-commit on does not end a transaction that is open already. Statements go on
// joining it until a COMMIT is typed, and from there on they commit by themselves.
void TestDatabaseAdapter::commitsByItselfBehindATypedCommit()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT)"_s);
    const auto adapter = server.connect();
    adapter->setAutoCommit(false);
    awaited(adapter->run(u"INSERT INTO t VALUES (1)"_s));
    adapter->setAutoCommit(true);
    awaited(adapter->run(u"INSERT INTO t VALUES (2)"_s));
    // The second INSERT ran with auto-commit on and is still uncommitted, as it joined the
    // transaction of the first.
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    awaited(adapter->run(u"COMMIT; INSERT INTO t VALUES (3)"_s));
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    // Counted by another client, which sees committed rows alone. All three are there: two through
    // the typed COMMIT, the third through its own.
    QCOMPARE(server.look(u"SELECT COUNT(*) FROM t"_s), u"3\n"_s);
}

// What runIn() does in a database goes through another session than the editor's. It therefore
// commits on its own while the user's transaction stays open, and it leaves the user's current
// database as it is.
void TestDatabaseAdapter::keepsTheEditorOutOfTheServiceSession()
{
    QFETCH(QString, engine);
    TestEngine server(engine);
    const QString first = server.database();
    const QString second = server.anotherDatabase();
    for (const QString &database : {first, second})
        server.look(u"CREATE TABLE t (a INT)"_s, database);

    const auto adapter = server.connect();
    awaited(adapter->execute(begin(engine)));
    // The second database comes twice, with the first between them, so the service session has to
    // change its database for each run. It ends with two rows there and one in the first.
    for (const QString &database : {second, first, second}) {
        const auto outcomes = awaited(adapter->runIn(database, u"INSERT INTO t VALUES (2)"_s));
        QCOMPARE(outcomes.last().database, database);
    }
    QCOMPARE(adapter->currentDatabase(), first);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    // A change of the database is refused while the transaction is open, and succeeds after the
    // COMMIT.
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(adapter->useDatabase(second)));
    const QString rows = u"SELECT a FROM t ORDER BY a"_s;
    // The row is visible from outside before the user commits, so it was not written in the user's
    // transaction.
    QCOMPARE(server.look(rows, first), u"2\n"_s);
    awaited(adapter->execute(u"INSERT INTO t VALUES (1); COMMIT"_s));
    awaited(adapter->useDatabase(second));
    QCOMPARE(adapter->currentDatabase(), second);
    QCOMPARE(server.look(rows, first), u"1\n2\n"_s);
    QCOMPARE(server.look(rows, second), u"2\n2\n"_s);
}

// The row limit cuts what is shown and never what is written. The tests use 20 rows with a limit
// of 10, for a plain INSERT, for reads and for an INSERT that returns its rows.
void TestDatabaseAdapter::limitsOnlyWhatIsRead()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    QStringList values;
    for (int i = 1; i <= 20; ++i)
        values.append(u"(%1)"_s.arg(i));
    const QString insert = u"INSERT INTO t VALUES %1"_s.arg(values.join(u','));
    const RunOptions options{.rowLimit = 10};
    // The limit is given here, too. The script also leaves a transaction open, which the reads
    // below must neither end nor lose.
    awaited(adapter->run(u"CREATE TABLE t (a INT); %1; %2"_s.arg(begin(engine), insert), options));

    // The statement ends in a comment. If the adapter adds something to the text for the limit, it
    // must not disappear in it.
    const auto read = awaited(adapter->run(u"SELECT a FROM t ORDER BY a -- all\n"_s, options));
    QCOMPARE(read.last().count, 10);
    QVERIFY(read.last().moreRows);
    QCOMPARE(read.last().table->cell(9, 0).toText(), u"10"_s);
    QCOMPARE(read.last().transaction, TransactionState::Open);
    // Exactly 10 rows with a limit of 10: moreRows has to be false. It cannot be derived from the
    // count having reached the limit, since the read before had the same count and more rows.
    const auto all = awaited(adapter->run(u"SELECT a FROM t WHERE a <= 10"_s, options));
    QVERIFY(!all.last().moreRows);

    if (engine == QLatin1String(mariadb) && MariaDbServer::isMySql())
        return; // it returns no written rows
    // The written rows come back as a result, of which 10 are kept. Stopping the statement after
    // them could lose the other 10.
    QString returning = insert + u" RETURNING a"_s;
    if (engine == QLatin1String(sqlServer))
        returning = QString(insert).replace(" VALUES"_L1, " OUTPUT inserted.a VALUES"_L1);
    const auto written = awaited(adapter->run(returning, options));
    QCOMPARE(written.last().count, 10);
    QVERIFY(written.last().moreRows);
    awaited(adapter->execute(u"COMMIT"_s));
    // Two INSERTs of 20 rows each, neither cut short.
    QCOMPARE(server.look(u"SELECT COUNT(*) FROM t"_s), u"40\n"_s);
}

// The SELECT writes a note for a row through a function. A limit of 2 must not keep the server
// from calling it for all 5 rows, so it can neither be written into the statement nor end it
// early.
void TestDatabaseAdapter::letsFunctionsComeToTheirEnd()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT); CREATE TABLE notes (a INT); "
                "INSERT INTO t VALUES (1), (2), (3), (4), (5)"_s);
    const auto adapter = server.connect();
    // The body for MariaDB has semicolons inside BEGIN and END. The adapter has to send the
    // function as one statement nonetheless.
    const QString body = engine == QLatin1String(postgres)
        ? u"LANGUAGE sql AS 'INSERT INTO notes VALUES (n) RETURNING a'"_s
        : u"BEGIN INSERT INTO notes VALUES (n); RETURN n; END"_s;
    const auto made = awaited(adapter->run(u"CREATE FUNCTION note(n INT) RETURNS INT "_s + body));
    QVERIFY2(!made.last().error, qPrintable(rowsOf(made)));
    const auto read = awaited(adapter->run(u"SELECT note(a) FROM t"_s, {.rowLimit = 2}));
    QVERIFY2(read.last().moreRows && read.last().count == 2, qPrintable(rowsOf(read)));
    // Another client sees the notes, so the SELECT was also committed, although it looks like a
    // read.
    QCOMPARE(server.look(u"SELECT COUNT(*) FROM notes"_s), u"5\n"_s);
}

// Memory that the program has held at most since the last call, in kB.
static qint64 peakMemory()
{
    // Linux keeps the highest resident size of a process as VmHWM. The 6 skips "VmHWM:", so that
    // of "VmHWM:   5120 kB" the number 5120 remains.
    QFile status(u"/proc/self/status"_s);
    status.open(QFile::ReadOnly);
    const QByteArray text = status.readAll();
    const qint64 peak
        = text.mid(text.indexOf("VmHWM:") + 6).trimmed().split(' ').first().toLongLong();
    // Writing 5 sets that mark back to the present size. Without this the peak of an earlier test
    // would hide what the next one uses.
    QFile reset(u"/proc/self/clear_refs"_s);
    if (reset.open(QFile::WriteOnly | QFile::Unbuffered))
        reset.write("5");
    return peak;
}

// A result has to arrive in parts, without being held as a whole by the adapter or the client
// library. Giving up a reader early must leave the session usable.
void TestDatabaseAdapter::readsLargeResultsInBatches()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    const QString rows = selectRows(engine, 200000);

    // The first call is there for its reset; the second returns the peak since then, which is
    // close to what is held now. Rows prepared by selectRows() are part of it already.
    peakMemory();
    [[maybe_unused]] const qint64 before = peakMemory();
    qint64 count = 0;
    {
        const auto reader = awaited(adapter->readRows({}, rows));
        QCOMPARE(reader->columns().size(), 2);
        while (const auto batch = awaited(reader->next())) {
            // A batch has to begin right behind the last row counted. Rows lost or repeated
            // between two batches would show here.
            QCOMPARE(batch->cell(0, 0).integer, count + 1);
            count += batch->rowCount();
        }
    }
    QCOMPARE(count, 200000);
#ifndef __SANITIZE_ADDRESS__ // it holds back what is freed
    // The difference is in kB, and 40 << 10 makes 40960 of them, or 40 MiB. The texts alone are
    // about 200 MB, 100 MB for SQL Server, so a result held as a whole would go far beyond it.
    QVERIFY(peakMemory() - before < 40 << 10);
#endif

    // The reader is a temporary and is destroyed after its first batch, with most rows unread. The
    // query behind it has to be answered all the same.
    awaited(awaited(adapter->readRows({}, rows))->next());
    QCOMPARE(rowsOf(*awaited(adapter->queryIn({}, u"SELECT 1"_s))), u"1"_s);

    // Whoever cancels and keeps the reader holds up nobody.
    const CancelToken cancel;
    const auto kept = awaited(adapter->readRows({}, rows, cancel));
    cancel.cancel();
    QCOMPARE(rowsOf(*awaited(adapter->queryIn({}, u"SELECT 1"_s))), u"1"_s);
}

void TestDatabaseAdapter::survivesAResultWithoutMemoryForIt_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<bool>("inTransaction");
    for (const char *engine : {postgres, mariadb, sqlite, sqlServer}) {
        for (const bool inTransaction : {false, true})
            QTest::addRow("%s%s", engine, inTransaction ? ", in a transaction" : "")
                << QString::fromLatin1(engine) << inTransaction;
    }
}

// Whatever the work throws on the session's side has to reach the caller as an EngineError. A
// failed allocation gets a readable text, and the bytes of another exception's message are read as
// UTF-8.
void TestDatabaseAdapter::raisesErrorsOfItsOwnAlone()
{
    const TestEngine server(u"sqlite"_s);
    const auto adapter = server.connect();
    const auto messageOf = [&](const std::function<void(EngineSession &)> &work) {
        try {
            awaited(adapter->runExclusive(QString(), work));
        } catch (const EngineError &error) {
            return error.message;
        }
        return QString();
    };
    QCOMPARE(messageOf([](EngineSession &) { throw std::bad_alloc(); }),
             u"There is not enough memory."_s);
    QCOMPARE(messageOf([](EngineSession &) { throw std::runtime_error("é"); }), u"é"_s);
}

void TestDatabaseAdapter::survivesAResultWithoutMemoryForIt()
{
    QFETCH(QString, engine);
    QFETCH(bool, inTransaction);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT)"_s);
    // The statement is made here and copied into the work, so a prepared answer is registered
    // before the session asks for it.
    const auto work = [inTransaction, begin = begin(engine),
                       rows = selectRows(engine, 20000)](EngineSession &session) {
        if (inTransaction) {
            session.execute(begin);
            session.execute(u"INSERT INTO t VALUES (7)"_s);
        }
        int batches = 0;
        // Plays the lack of memory: the sink fails at the third batch, with part of the rows taken
        // and more to come. The result has to be large enough for three batches.
        ResultSink sink([&batches](const std::shared_ptr<const ResultTable> &) {
            if (++batches == 3)
                throw std::bad_alloc();
        });
        QString message;
        try {
            session.run({.text = rows, .plainRead = true}, sink);
        } catch (const EngineError &error) {
            message = error.message;
        }
        // After the failure the same session has to go on with its transaction untouched. The
        // INSERT is counted inside it, so state and count are both 1 in a transaction and both 0
        // without one.
        const bool isOpen = session.state().transaction == TransactionState::Open;
        const qint64 count = session.query(u"SELECT COUNT(*) FROM t"_s)->cell(0, 0).integer;
        if (inTransaction)
            session.execute(u"COMMIT"_s);
        return u"%1 %2 %3"_s.arg(message).arg(isOpen).arg(count);
    };
    QCOMPARE(awaited(server.connect()->runExclusive({}, work)),
             u"The result needs more memory than there is. %1 %1"_s.arg(int(inTransaction)));
}

void TestDatabaseAdapter::readsTextsInItsOwnCharacterSet_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("statement");
    // These statements change the character set in which the server sends or reads text: directly,
    // inside a transaction, and in a comment that MariaDB carries out. The adapter has to keep its
    // own set or put it back.
    const auto row = [](const char *engine, const char *statement) {
        QTest::addRow("%s: %s", engine, statement)
            << QString::fromLatin1(engine) << QString::fromLatin1(statement);
    };
    row(postgres, "SET client_encoding TO latin1");
    row(postgres, "BEGIN; SET NAMES 'latin1'");
    row(mariadb, "SET NAMES latin1");
    row(mariadb, "SET character_set_results = latin1");
    row(mariadb, "/*!40101 SET character_set_client = latin1 */");
}

void TestDatabaseAdapter::readsTextsInItsOwnCharacterSet()
{
    QFETCH(QString, engine);
    QFETCH(QString, statement);
    const TestEngine server(engine);
    // The "ë" is one character but two bytes in UTF-8. A server that took the bytes for latin1
    // would count 4 instead of 3, and a wrong reading of the answer would spoil the text itself.
    const auto outcomes
        = awaited(server.connect()->run(statement + u"; SELECT 'Zoë', CHAR_LENGTH('Zoë')"_s));
    QCOMPARE(rowsOf(outcomes), u"Zoë|3"_s);
}

void TestDatabaseAdapter::findsTheTableBehindAResult_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("statement");
    QTest::addColumn<QString>("source"); // table, key, and the columns of the result; or the reason
    struct Case
    {
        const char *statement;
        const char *source;
    };
    static constexpr char noTable[]
        = "Inline editing is not available for JOIN, UNION, or aggregate queries.";
    static constexpr char noPlainRead[] = "Read-only: run a plain SELECT to edit these rows.";
    for (const char *engine : {postgres, mariadb, sqlite, sqlServer}) {
        const QString type = QString::fromLatin1(engine);
        const auto add = [&type](const Case &one) {
            QTest::addRow("%s: %s", qPrintable(type), one.statement)
                << type << QString::fromLatin1(one.statement) << QString::fromLatin1(one.source);
        };
        // The source goes by the origin of a column and not by its alias. For "l.note AS n, nr +
        // 1, nr AS orderid, orderid AS nr" the columns are note, none, nr and orderid; the
        // computed one stays empty. An alias "orderid" on nr therefore does not supply the key. In
        // a self-join both columns come from one table but from two rows, so saving b.label under
        // a.id would change the wrong row.
        for (const Case &one : {
                 Case{"SELECT * FROM items", "items(orderid,nr) orderid,nr,note"},
                 Case{"SELECT l.note AS n, nr + 1, nr AS orderid, orderid AS nr FROM items l",
                      "items(orderid,nr) note,,nr,orderid"},
                 Case{"SELECT nr AS orderid, note FROM items",
                      "Read-only: add the key to the query (orderid, nr)."},
                 Case{"SELECT nr, (SELECT max(id) FROM parts) FROM items",
                      "Read-only: add the key to the query (orderid, nr)."},
                 Case{"SELECT l.note, p.label FROM items l JOIN parts p ON p.id = l.nr", noTable},
                 Case{"SELECT p.id, label FROM items JOIN parts p ON p.id = nr",
                      "parts(id) id,label"},
                 Case{"SELECT a.nr, b.note FROM items a, items b", noTable},
                 Case{"SELECT note FROM items UNION SELECT label FROM parts", noTable},
                 Case{"SELECT /* FROM items */ * FROM parts", "parts(id) id,label"},
                 Case{"SELECT * FROM codes", "codes(code) code,name,label"},
                 Case{"SELECT name FROM log",
                      "Read-only: log has no key, so the query must show "
                      "all its columns."},
                 Case{"SELECT * FROM log", "log(all) name,at"},
                 Case{"SELECT 1", noTable},
                 Case{"WITH p AS (SELECT * FROM parts) SELECT a.id, b.label FROM p a JOIN p b ON "
                      "b.id <> a.id",
                      noTable},
                 Case{"SELECT a.id, b.label FROM parts a JOIN parts b ON b.id <> a.id "
                      "WHERE a.id IN (SELECT 1 UNION SELECT 2)",
                      noTable},
             }) {
            add(one);
        }
        // These two name the table behind the view.
        const bool seesThroughViews
            = type == QLatin1String(sqlite) || type == QLatin1String(sqlServer);
        add({"SELECT * FROM shown",
             seesThroughViews
                 ? noTable
                 : "Read-only: shown is a view, or new or temporary in this session."});
        add({"SELECT i.orderid, i.nr, s.note FROM items i JOIN shown s ON s.nr <> i.nr",
             type == QLatin1String(mariadb) && !MariaDbServer::isMySql()
                 ? "items(orderid,nr) orderid,nr,"
                 : noTable});
        // The rows shown by these statements are deleted already. Even with the key among the
        // columns there is nothing left to edit.
        if (type == QLatin1String(sqlServer)) {
            add({"DELETE FROM parts OUTPUT deleted.id", noPlainRead});
        } else if (type != QLatin1String(mariadb)) {
            add({"DELETE FROM parts RETURNING id, label", noPlainRead});
        } else {
            add({"SELECT * FROM plain",
                 "Read-only: plain has no key, and changes to it cannot be "
                 "taken back."});
            add({"SELECT * FROM items FOR UPDATE", noPlainRead});
            if (!MariaDbServer::isMySql())
                add({"SELECT * FROM kept FOR SYSTEM_TIME ALL", noTable});
            // ROLLUP adds rows of totals that no table holds, although the columns still come from
            // log. The GROUPING SETS for PostgreSQL do the same.
            add({"SELECT name, at FROM log GROUP BY name, at WITH ROLLUP", noTable});
        }
        if (type == QLatin1String(sqlite)) {
            add({"SELECT * FROM main.parts", "parts(id) id,label"});
            add({"WITH recent AS (SELECT 1 AS one) SELECT parts.* FROM parts, recent",
                 "parts(id) id,label"});
            // SQLite accepts a quoted text as the name of a table, so this is the self-join again
            // in a form that is easily overlooked.
            add({"SELECT a.id, b.label FROM parts a JOIN 'parts' b ON b.id <> a.id", noTable});
        }
        if (type == QLatin1String(postgres)) {
            // The names need quotes in the statement, and have to come back without them and with
            // their capitals.
            add({"SELECT * FROM \"Mixed\"", "Mixed(Id) Id,name"});
            add({"SELECT name, at FROM log GROUP BY GROUPING SETS ((name, at), (name))", noTable});
            add({"SELECT a.id, b.label FROM parts a JOIN ONLY parts b ON b.id <> a.id", noTable});
            add({"SELECT a.id, b.label FROM parts a JOIN (TABLE parts) b ON b.id <> a.id",
                 noTable});
        }
    }
}

void TestDatabaseAdapter::findsTheTableBehindAResult()
{
    QFETCH(QString, engine);
    QFETCH(QString, statement);
    const TestEngine server(engine);
    // Of the unique keys of "codes" one may be NULL, and one is no column.
    server.look(
        u"CREATE TABLE items (orderid INT, nr INT, note VARCHAR(9), PRIMARY KEY (orderid, nr));"
        "CREATE TABLE parts (id INT PRIMARY KEY, label VARCHAR(9));"
        "CREATE TABLE codes (code INT NOT NULL, name INT, label VARCHAR(9));"
        "CREATE UNIQUE INDEX a_name ON codes (name); CREATE UNIQUE INDEX b_code ON codes (code);"
        "CREATE TABLE log (name VARCHAR(9), at INT);"
        "CREATE VIEW shown AS SELECT nr, note FROM items"_s);
    if (engine == QLatin1String(postgres)) {
        // The index is unique just for rows with a positive "at". It must not count as a key, so
        // log still needs all its columns in the query.
        server.look(u"CREATE TABLE \"Mixed\" (\"Id\" INT PRIMARY KEY, name TEXT);"
                    "CREATE UNIQUE INDEX part_of ON log (at) WHERE at > 0"_s);
    }
    // MyISAM knows no transactions, so a change to "plain" could not be undone; the table has no
    // key either.
    if (engine == QLatin1String(mariadb))
        server.look(u"CREATE TABLE plain (a INT) ENGINE = MyISAM;"
                    "/*MariaDB*/ CREATE TABLE kept (a INT PRIMARY KEY) WITH SYSTEM VERSIONING "
                    "/*all*/"_s);
    const auto adapter = server.connect();
    const auto outcomes = awaited(adapter->run(statement, {.rowLimit = 10}));
    QVERIFY(!outcomes.last().error);
    const EditSource source = awaited(adapter->editSource(outcomes.last(), statement));
    // Without a real key all columns together have to identify a row, which the expected texts
    // write as "log(all) name,at".
    const QString key = source.hasRealKey ? source.key.join(u',') : u"all"_s;
    QTEST(source.isReadOnly() ? source.readOnlyReason
                              : u"%1(%2) %3"_s.arg(source.table, key, source.columns.join(u',')),
          "source");
}

// Destroying an adapter must end its running statement and its transaction. Otherwise its locks
// would stay on the server and block others.
void TestDatabaseAdapter::givesItsLocksBack()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    server.look(u"CREATE TABLE t (a INT); INSERT INTO t VALUES (1)"_s);
    auto holder = server.connect();
    awaited(holder->execute(begin(engine) + u"; UPDATE t SET a = 2"_s));
    // Destroyed while it works: the statement has to end first.
    holder->run(endlessDelete(engine));
    // Gives the endless DELETE time to begin, so that the adapter is destroyed while the server
    // works.
    QTest::qWait(50);
    holder.reset();
    const auto other = server.connect();
    // This waits or fails if the row is still locked. The result tells more: 1 + 2 is 3, while a
    // transaction that had been committed instead of rolled back would give 4.
    QCOMPARE(awaited(other->execute(u"UPDATE t SET a = a + 2"_s)), 1);
    QCOMPARE(server.look(u"SELECT a FROM t"_s), u"3\n"_s);
}

void TestDatabaseAdapter::survivesBadInput()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = createDatabaseAdapter(engine);
    // Connects and hands back the error as a value, so the cases below can check it. Where the
    // login succeeds, the error is an empty one.
    const auto failure = [&](const ServerLogin &login) {
        try {
            awaited(adapter->connect(login));
        } catch (const EngineError &error) {
            return error;
        }
        return EngineError();
    };
    ServerLogin wrong = server.login();
    if (server.isFile()) {
        wrong.database += u".missing"_s;
    } else {
        wrong.password = u"wrong"_s;
        // Answers a database login with a line of HTTP, as a wrong port may do. The listener lives
        // in this thread and replies while the test waits for the login.
        QTcpServer garbage;
        garbage.listen(QHostAddress::LocalHost);
        connect(&garbage, &QTcpServer::newConnection, &garbage, [&garbage] {
            garbage.nextPendingConnection()->write("HTTP/1.1 400 Bad Request\r\n\r\n");
        });
        ServerLogin web = server.login();
        web.port = garbage.serverPort();
        QCOMPARE(failure(web).kind, EngineError::ConnectFailed);
    }
    const EngineError refused = failure(wrong);
    QCOMPARE(refused.kind, EngineError::ConnectFailed);
    QVERIFY(!refused.message.isEmpty());
    // A statement without a connection does not throw; its failure is the outcome. The same holds
    // again after disconnect(), in both sessions.
    const QString notConnected = u"Database not connected. Please connect first."_s;
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1"_s))), notConnected);

    awaited(adapter->connect(server.login()));
    const auto unclosed = awaited(adapter->run(u"SELECT 1; SELECT 'it"_s));
    QCOMPARE(unclosed.size(), 2);
    QCOMPARE(unclosed.last().error->kind, EngineError::Server);
    // "SELECT 1;" takes the positions 0 to 8 and the blank 9, so the second statement starts at
    // 10. The open quote is left for the server to refuse, after the first statement has run.
    QCOMPARE(unclosed.last().start, 10);
    const auto null = awaited(adapter->run(u"SELECT 1;"_s + QChar(QChar::Null)));
    QCOMPARE(null.size(), 1);
    // The null character makes the adapter refuse the script as a whole. There is one outcome, and
    // its -1 stands for no statement, so the SELECT in front has not run.
    QCOMPARE(null.last().statement, -1);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1"_s))), u"1"_s);

    awaited(adapter->disconnect());
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1"_s))), notConnected);
    QCOMPARE(rowsOf(awaited(adapter->runIn({}, u"SELECT 1"_s))), notConnected);
}

void TestDatabaseAdapter::namesTheClientLibraryThatIsMissing()
{
    const EngineType engine(EngineType::PostgreSql);
    const EngineRow &row = engine.row();
    // The session is made by this function when the connection is opened, not in the constructor.
    // The error of a missing library thus reaches whoever waits for connectTo(), which is what the
    // try block below needs.
    SessionThread session([&row] { return sessionFromPlugin("missing", row); });
    try {
        awaited(session.connectTo({}, {}));
        QFAIL("connected");
    } catch (const EngineError &error) {
        QCOMPARE(error.kind, EngineError::ConnectFailed);
        QVERIFY2(error.message.startsWith("The client library for PostgreSQL cannot be loaded: "
                                          "korvel-missing.so"),
                 qPrintable(error.message));
    }
}

// Of a library that a damaged answer has caught in a loop.
class CaughtSession : public EngineSession
{
public:
    explicit CaughtSession(QSemaphore &end)
        : m_end(end)
    { }
    void useDatabase(const QString &) override { }
    bool isOpen() const override { return m_isOpen; }
    bool isLinkAlive() override { return true; }

protected:
    void open(const ServerLogin &, const QString &) override { m_isOpen = true; }
    // "damaged" blocks the calling thread until the test releases the semaphore. Any other text
    // returns at once without a result.
    void runStatement(const Statement &statement, ResultSink &) override
    {
        if (statement.text == u"damaged")
            m_end.acquire();
    }
    SessionState readState() const override { return {}; }
    void closeLink() override { m_isOpen = false; }
    // Neither stop() nor sever() gets the thread out of its wait. The time limit can be kept only
    // by leaving this session behind.
    void stop() override { }
    void sever() override { }

private:
    QSemaphore &m_end;
    bool m_isOpen = false;
};

void TestDatabaseAdapter::givesUpASessionThatNeverComesBack()
{
    // Static, because the thread left behind may still use the semaphore after the test function
    // has returned.
    static QSemaphore end;
    // Lets the caught thread go on every way out of the test. It is declared before the session
    // and so runs after the session's destructor, which must therefore not wait for that thread.
    const auto release = qScopeGuard([] { end.release(); });
    SessionThread session([] { return std::make_shared<CaughtSession>(end); });
    awaited(session.connectTo({}, {}));
    const auto run = [](const QString &text) {
        return [text](EngineSession &session) { return session.execute(text); };
    };
    try {
        awaited(session.run(run(u"damaged"_s), {.timeout = std::chrono::seconds(1)}));
        QFAIL("carried out");
    } catch (const EngineError &error) {
        QCOMPARE(error.kind, EngineError::TimedOut);
        // The server may have finished the work that the library is stuck on, so the error has to
        // leave that open.
        QVERIFY(error.mayHaveRun);
        QVERIFY2(error.detail.endsWith("may have been carried out."_L1), qPrintable(error.detail));
    }
    // The first run is still caught here, as nothing has released it. An answer is possible only
    // if the SessionThread goes on without it.
    QCOMPARE(awaited(session.run(run(u"SELECT 1"_s), {})), 0);
}

void TestDatabaseAdapter::answersACancelledConnectAtOnce()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = createDatabaseAdapter(engine);
    const CancelToken cancel;
    // The way there is never found.
    const auto found = std::make_shared<QSemaphore>();
    ServerLogin login = server.login();
    // Holds up the dialling for the whole test, since the semaphore is released in its last line.
    // The lambda shares the ownership, so the semaphore also outlives the test function if the
    // thread wakes late.
    login.route = [found, port = login.port] {
        found->acquire();
        return DialAddress{u"127.0.0.1"_s, port};
    };
    auto connecting = adapter->connect(login, cancel);
    QTimer::singleShot(50, [cancel] { cancel.cancel(); });
    // The cancel has to end the wait although the route has not returned.
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(std::move(connecting)));
    QVERIFY(!adapter->isConnected());
    // The adapter must be free for another login while the first one still hangs in its route.
    awaited(adapter->connect(server.login()));
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1"_s))), u"1"_s);
    found->release();
}

void TestDatabaseAdapter::goesOnInACreatedDatabase()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    const QString name = server.database() + u"_new"_s;
    // "%1" is the database and "%2" the number of the table. The CREATE TABLE names no database,
    // so it shows where the session stands after the CREATE DATABASE.
    const QString script = u"CREATE DATABASE %1; CREATE TABLE t%2 (a INT)"_s;
    QVERIFY(!awaited(adapter->run(script.arg(name).arg(1))).last().error);
    QCOMPARE(adapter->currentDatabase(), name);

    // The database exists now, so the first statement fails and the script ends there. Otherwise
    // t2 would be made in whatever database is current.
    const auto refused = awaited(adapter->run(script.arg(name).arg(2)));
    QCOMPARE(refused.size(), 1);
    QVERIFY(refused[0].error);
    server.look(u"SELECT * FROM t1"_s, name);

    if (engine == "mariadb"_L1) {
        // This script names the new database in front of its table, so the session must not move
        // there. The INSERT without such a name has to reach t1 in the current database; the other
        // t1 holds a 1 and not the 7.
        const QString archive = u"CREATE DATABASE %1_2; CREATE TABLE %1_2.t1 AS SELECT 1 AS a; "
                                "INSERT INTO t1 VALUES (7)"_s.arg(name);
        QVERIFY(!awaited(adapter->run(archive)).last().error);
        QCOMPARE(server.look(u"SELECT * FROM t1"_s, name), u"7\n"_s);
    }

    // The service session stands in it, which must not keep the user from dropping it.
    awaited(adapter->queryIn(name, u"SELECT 1"_s));
    // The user's session leaves the database before it is dropped. The service session was brought
    // into it by the query above and has to get out of the way by itself.
    awaited(adapter->useDatabase(server.database()));
    const auto dropped = awaited(adapter->run(u"DROP DATABASE "_s + name));
    QVERIFY2(!dropped.last().error, qPrintable(rowsOf(dropped)));
    QVERIFY(!awaited(adapter->listDatabases()).contains(name));
}

// Where the engine cannot take DDL back, the outcome says what stays done.
void TestDatabaseAdapter::takesAFailedScriptBack()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    RunOptions options;
    options.undoesOnFailure = true;
    const QString script = u"CREATE TABLE a (n INT); CREATE TABLE b (n INT); %1"_s;
    const auto run = [&](const QString &end) {
        return awaited(adapter->runIn(server.database(), script.arg(end), options));
    };
    const QString count = u"SELECT count(*) FROM a, b"_s;

    // The first two statements succeed and the third, number 2 counted from 0, fails. isUndone may
    // claim no more than the engine can do with DDL.
    const auto failed = run(u"INSERT INTO missing VALUES (1)"_s);
    QCOMPARE(failed.last().statement, 2);
    QCOMPARE(failed.last().isUndone, adapter->row().undoesDdl);
    if (!adapter->row().undoesDdl) {
        // The query fails unless both tables exist, so its 0 confirms that they stayed.
        QCOMPARE(server.look(count), u"0\n"_s);
        return;
    }
    // Both tables can be created again only because the failed run left none behind. The count of
    // 0 is no contradiction to the INSERT: it counts the pairs of a and b, and b is empty.
    QVERIFY(!run(u"INSERT INTO a VALUES (1)"_s).last().error);
    QCOMPARE(server.look(count), u"0\n"_s);

    awaited(adapter->executeIn(server.database(), u"DROP TABLE a; DROP TABLE b"_s));
    // The options are shared by all runs here, so this token belongs to the next one. The 300 ms
    // let it create its tables before the cancel.
    QTimer::singleShot(300, [cancel = options.cancel] { cancel.cancel(); });
    const QString endless = engine == QLatin1String(postgres)
        ? u"SELECT pg_sleep(600)"_s
        : u"WITH RECURSIVE i(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM i) "
          "SELECT max(n) FROM i"_s;
    const auto cancelled = run(endless);
    QCOMPARE(cancelled.last().error->kind, EngineError::Cancelled);
    QVERIFY(cancelled.last().isUndone);
    // The token is cancelled already when this run starts. It still has to report an outcome
    // instead of an empty list.
    QVERIFY(!run(u"SELECT 1"_s).isEmpty());
}

// What a program would get that is started now.
static QList<int> inheritedDescriptors()
{
    QList<int> inherited;
    // Starts behind the three standard streams. For a number that is not open fcntl() gives -1; an
    // open one without FD_CLOEXEC would be handed to a started program.
    for (int number = 3; number < 1024; ++number) {
        if (const int flags = fcntl(number, F_GETFD); flags >= 0 && !(flags & FD_CLOEXEC))
            inherited.append(number);
    }
    return inherited;
}

void TestDatabaseAdapter::givesNoConnectionToAnotherProgram()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    // Taken after the database was made, so that descriptors of the test's own servers and clients
    // do not count against the adapter.
    const QList<int> before = inheritedDescriptors();
    const auto adapter = server.connect();
    awaited(adapter->listDatabases()); // by the other session
    QCOMPARE(inheritedDescriptors(), before);
}

// What a session holds of its user's, and the question that shows it.
struct UsersMarks
{
    QString script;
    QString question;
};

// The question has to return 7 as its first cell, which the test checks. The temporary table is
// lost with its session, and the number of the server's session, where there is one, tells a
// replaced connection from the same one.
static UsersMarks marksFor(const QString &engine)
{
    if (engine == QLatin1String(postgres)) {
        return {u"SET search_path TO sales, public; CREATE TEMP TABLE kept AS SELECT 7 AS a"_s,
                u"SELECT a, current_setting('search_path'), current_setting('datestyle'), "
                "pg_backend_pid() FROM kept"_s};
    }
    if (engine == QLatin1String(mariadb)) {
        return {u"SET sql_mode = 'ANSI_QUOTES', sql_select_limit = 500000, @mine = 3; "
                "CREATE TEMPORARY TABLE kept AS SELECT 7 AS a"_s,
                u"SELECT a, @mine, @@sql_mode, @@sql_select_limit, @@autocommit, "
                "@@character_set_client, @@collation_connection, CONNECTION_ID() FROM kept"_s};
    }
    if (engine == QLatin1String(sqlServer)) // temporary tables of the stand-in end with a USE
        return {u"SET XACT_ABORT ON"_s, u"SELECT 7, @@OPTIONS, @@SPID"_s};
    // For SQLite and for Oracle, whose test server has SQLite behind it. The setting and the
    // temporary table both end with the connection, so they show that it was kept.
    return {u"PRAGMA recursive_triggers = 1; CREATE TEMP TABLE kept AS SELECT 7 AS a"_s,
            u"SELECT a, (SELECT recursive_triggers FROM pragma_recursive_triggers) FROM kept"_s};
}

// Whatever the program does there by itself: all is as it was, and in the same server session.
void TestDatabaseAdapter::leavesTheSessionToItsUser()
{
    QFETCH(QString, engine);
    TestEngine server(engine);
    const QString other = server.isFile() ? server.database() : server.anotherDatabase();
    // For a file both names are the same, and the set then leaves one, so t is not created twice.
    for (const QString &database : QSet{server.database(), other}) {
        server.look(u"CREATE TABLE t (id INT PRIMARY KEY, a INT); INSERT INTO t VALUES (1, 1)"_s,
                    database);
    }
    const auto adapter = server.connect();
    const UsersMarks marks = marksFor(engine);
    const auto marked = awaited(adapter->run(marks.script));
    QVERIFY2(!marked.last().error, qPrintable(rowsOf(marked)));
    // Puts together all that must not change: the user's settings and temporary table, the current
    // database, the state of the transaction and the number of the session. Comparing it after a
    // step shows whether the step left a trace.
    const auto look = [&] {
        return u"%1 %2 %3 %4"_s.arg(rowsOf(awaited(adapter->run(marks.question))),
                                    adapter->currentDatabase(),
                                    QString::number(int(adapter->transactionState())),
                                    QString::number(adapter->sessionNumber()));
    };
    const QString read = u"SELECT * FROM t"_s;
    // The second round works beside an open transaction of the user, which the program's own work
    // must neither end, fail nor replace.
    for (const bool inTransaction : {false, true}) {
        adapter->setAutoCommit(!inTransaction);
        if (inTransaction)
            awaited(adapter->execute(u"UPDATE t SET a = 2"_s));
        const QString before = look();
        QVERIFY2(before.startsWith("7|"_L1), qPrintable(before));
        QCOMPARE(adapter->transactionState() == TransactionState::Open, inTransaction);
        for (const QString &database : {server.database(), other}) {
            // A failing statement is tried as well. In the user's own session it would put an open
            // transaction of PostgreSQL into the failed state.
            for (const QString &sql : {read, u"SELECT * FROM missing"_s}) {
                RunOptions options{.rowLimit = 10, .isUnasked = true, .database = database};
                const auto outcomes = awaited(adapter->run(sql, options));
                QCOMPARE(look(), before);
                // Just the read has rows to edit. In a transaction the read in another database
                // may fail, so there the unchanged session is all that is asked for.
                if (sql != read || (inTransaction && database == other))
                    continue;
                QVERIFY2(!outcomes.last().error, qPrintable(rowsOf(outcomes)));
                const EditSource source = awaited(adapter->editSource(outcomes.last(), read));
                QCOMPARE(look(), before);
                const ResultTable &rows = *outcomes.last().table;
                // Column 0 is the key id and column 1 is a, in the order of the CREATE TABLE. The
                // change is written through the source that editSource() found for this result.
                const RowChange change{.key = {rows.cell(0, 0).toValue()},
                                       .values = {{source.columns.at(1), SqlValue()}}};
                const RowsOutcome written = awaited(adapter->changeRows(source, {change}, {}));
                QVERIFY2(!written.error, qPrintable(written.error->message));
                QCOMPARE(look(), before);
            }
            awaited(adapter->listTables(database, {}));
            QCOMPARE(look(), before);
        }
        if (engine == QLatin1String(oracle))
            continue; // the stand-in makes no plans
        awaited(adapter->explain(explainSql(adapter->dialect(), read), {}));
        QCOMPARE(look(), before);
    }
}

// Makes a QCoreApplication without a user interface. Its event loop drives the timers, the
// listener and the waiting for results.
QTEST_GUILESS_MAIN(TestDatabaseAdapter)
#include "tst_database_adapter.moc"
