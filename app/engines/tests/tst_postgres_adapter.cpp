/*
 * Runs the PostgreSQL adapter against a real server and checks what its user gets to see: values,
 * errors, warnings, sessions and transactions. A test usually takes a TestEngine, connects an
 * adapter to it, awaits a run and compares the outcomes, often with a second look at the server
 * through server.look(), which does not pass through the adapter. Much of it concerns state that
 * lives in a session, such as settings, temporary tables and open transactions, which the adapter
 * must keep or report as lost. Adapters for related systems are tested against the same PostgreSQL
 * server.
 */
#include "engines/postgres/postgres_environment.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/postgres_server.h"
#include "testing/servers/relay.h"
#include "testing/servers/test_certificates.h"
#include "value_rows.h"

#include <QTest>

using namespace Qt::StringLiterals;

// Gives rows as text with columns joined by "|", "-1" for a statement such as CREATE DATABASE, and
// the message when the run failed. An unexpected error therefore shows up in the comparison
// itself.
static QString lastRows(DatabaseAdapter &adapter, const char *script, RunOptions options = {})
{
    return rowsOf(awaited(adapter.run(QString::fromUtf8(script), std::move(options))));
}

// Takes the adapter by its type name while the server stays PostgreSQL, so differences in the
// results come from the adapter alone.
static std::unique_ptr<DatabaseAdapter> connectAs(QStringView type, const TestEngine &server)
{
    auto adapter = createDatabaseAdapter(type);
    awaited(adapter->connect(server.login()));
    return adapter;
}

// Many tests create a table named t, which works because a TestEngine brings a database of its
// own.
class TestPostgresAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsWhatItsUserHasSet();
    void readsValuesByTheirType_data();
    void readsValuesByTheirType();
    void readsBytesThatAreNoText();
    void keepsColumnsOfOneName();
    void checksTheCertificateAsChosen_data();
    void checksTheCertificateAsChosen();
    void hearsNoEnvironment();
    void leavesOtherDatabasesFree();
    void reportsACommitThatRolledBack();
    void tellsWhatTheServerWarnsOf();
    void knowsThatADeadlockFailedTheTransaction();
    void tellsWhenACreatedDatabaseIsClosedToIt();
    void staysOutsideACopy();
    void keepsTheTransactionOfWhatNobodyAskedFor_data();
    void keepsTheTransactionOfWhatNobodyAskedFor();
    void locksEveryRowUnderARowLimit();
    void pointsAtTheError_data();
    void pointsAtTheError();
    void givesUpAPoolerWithoutAServer_data();
    void givesUpAPoolerWithoutAServer();
    void endsTheRunAtWhatOnlyAClientCanDo_data();
    void endsTheRunAtWhatOnlyAClientCanDo();
    void followsTheRowsOfItsRelatives();
    void providesMissingUuidFunctions();
    void providesNoFunctionThatIsOnlyNamed();
    void readsQuotesAsTheSessionDoes();
};

// The search path and the temporary table exist in one session only, so "7|sales" proves that the
// very same session is in use again. The steps build on each other: which database the adapter
// stands in, and which session carries the marks, follows from the step before.
void TestPostgresAdapter::keepsWhatItsUserHasSet()
{
    TestEngine server(u"postgresql"_s);
    const QString other = server.anotherDatabase();
    ServerLogin login = server.login();
    // Atomic and shared because the route waits on another thread while this one goes on and
    // changes it. A wait on this thread would keep the timer below from firing.
    const auto isBlocked = std::make_shared<std::atomic_bool>(false);
    login.route = [isBlocked, port = login.port] {
        isBlocked->wait(true);
        return DialAddress{u"127.0.0.1"_s, port};
    };
    const auto adapter = server.connect(login);
    const char mark[] = "SET search_path TO sales; CREATE TEMP TABLE kept AS SELECT 7 AS a";
    const char look[] = "SELECT a, current_setting('search_path') FROM kept";
    lastRows(*adapter, mark);
    RunOptions elsewhere;
    elsewhere.database = other;
    // The default path shows that the other database is served by a different session, without the
    // marks of the first.
    QCOMPARE(lastRows(*adapter, "SHOW search_path", elsewhere), "\"$user\", public");
    awaited(adapter->useDatabase(server.database()));
    QCOMPARE(lastRows(*adapter, look), "7|sales");
    *isBlocked = true;
    // The flag is set before the run, so the new connection hangs in its route and the cancel
    // after 50 ms meets a dial, not a statement.
    QTimer::singleShot(50, [cancel = elsewhere.cancel] { cancel.cancel(); });
    QCOMPARE(lastRows(*adapter, "SELECT 1", elsewhere), "The statement was cancelled.");
    *isBlocked = false;
    // Comes after the store, since a woken waiter compares the value again and would go back to
    // sleep on true.
    isBlocked->notify_all();
    QCOMPARE(lastRows(*adapter, look), "7|sales");

    // Nothing runs without them before the user has heard that they are gone.
    const auto end = [&server](qint64 session) {
        // The second argument makes the server wait up to 5000 ms for the session to end, so that
        // the next statement surely meets a dead connection.
        server.look(u"SELECT pg_terminate_backend(%1, 5000)"_s.arg(session));
    };
    end(adapter->sessionNumber());
    // The first run is spent on the news that the marks are gone; the second one connects anew.
    QCOMPARE(lastRows(*adapter, "SELECT 1"), "Connection lost. Nothing was sent.");
    QCOMPARE(lastRows(*adapter, "SELECT 1"), "1");
    lastRows(*adapter, mark);
    // Taken before the change of database, as sessionNumber() then tells of the new session. The
    // one that ends here is waiting in the background, and its loss is due when the user returns
    // to it.
    const qint64 left = adapter->sessionNumber();
    awaited(adapter->useDatabase(other));
    end(left);
    RunOptions back;
    back.database = server.database();
    QCOMPARE(lastRows(*adapter, "SELECT 1", back), "Connection lost. Nothing was sent.");
    QCOMPARE(lastRows(*adapter, "SELECT current_database()", back), server.database());

    // Lost while its user is about to work elsewhere, where nothing is missing.
    RunOptions fromOther;
    fromOther.database = other;
    // The run before has left the adapter in the first database, so the marks are set there and
    // not in the other one.
    lastRows(*adapter, mark);
    end(adapter->sessionNumber());
    QCOMPARE(lastRows(*adapter, "SELECT current_database()", fromOther), other);
    QCOMPARE(lastRows(*adapter, "SELECT 1", back), "Connection lost. Nothing was sent.");

    // No session that waits for its user keeps a database from its new name, or from being dropped.
    lastRows(*adapter, mark);
    awaited(adapter->useDatabase(other));
    // PostgreSQL refuses to rename a database while another session is connected to it. The
    // waiting session has to be given up first, and the user hears of that on the way back.
    awaited(adapter->leaveDatabase(server.database(), {other}));
    const QString rename = u"ALTER DATABASE %1 RENAME TO %2"_s;
    const QString moved = server.database() + u"_moved"_s;
    // Renames there and back, because the steps below still use the old name.
    for (const QString &statement :
         {rename.arg(server.database(), moved), rename.arg(moved, server.database())})
        QCOMPARE(lastRows(*adapter, statement.toUtf8().constData()), "-1");
    QCOMPARE(lastRows(*adapter, "SELECT 1", back), "Connection lost. Nothing was sent.");
    awaited(adapter->useDatabase(server.database()));
    lastRows(*adapter, mark);
    awaited(adapter->useDatabase(other));
    const QByteArray name = server.database().toUtf8();
    // The name is merely part of a longer one here and in the CREATE DATABASE below. Neither may
    // cost the waiting session, as "7|sales" shows afterwards.
    const QByteArray mention = "SELECT current_database() AS " + name + "_not";
    QCOMPARE(lastRows(*adapter, mention.constData(), fromOther), other);
    const QByteArray namesake = "CREATE DATABASE " + name + "_2";
    QCOMPARE(lastRows(*adapter, namesake.constData(), fromOther), "-1");
    QCOMPARE(lastRows(*adapter, look, back), "7|sales");
    // Behind the comment sign nothing follows to be run in the new database, so the session with
    // the marks is still there for the next look.
    const QByteArray third = "CREATE DATABASE " + name + "_3 -- alone";
    QCOMPARE(lastRows(*adapter, third.constData(), back), "-1");
    QCOMPARE(lastRows(*adapter, look, back), "7|sales");
    const QByteArray drop = "DROP DATABASE " + name;
    // A session waits in the database again, which would make the server refuse the drop. Success
    // means that the adapter closed it by itself, this time without leaveDatabase().
    QCOMPARE(lastRows(*adapter, drop.constData(), fromOther), "-1");
}

// The literal is put into the SQL as it stands, so strings bring their own quotes. The values sit
// at the edges of their types: the smallest 64-bit integer, a numeric with more digits than a
// double holds, dates that are no calendar day or lie before Christ.
void TestPostgresAdapter::readsValuesByTheirType_data()
{
    addValueColumns();
    const auto row = addValueRow;
    row("boolean", "true", ValueKind::Bool, "true");
    row("bigint", "-9223372036854775808", ValueKind::Int, "-9223372036854775808");
    row("double precision", "0.1", ValueKind::Double, "0.1");
    row("double precision", "'NaN'", ValueKind::Double, "NaN");
    row("real", "'-Infinity'", ValueKind::Double, "-Infinity");
    row("numeric", "12345678901234567890.123456789012345678900", ValueKind::Decimal,
        "12345678901234567890.123456789012345678900");
    row("text", "'Zoë 🐘'", ValueKind::Text, "Zoë 🐘");
    row("text", "''", ValueKind::Text, "");
    row("text", "NULL", ValueKind::Null, "");
    // The server pads char(3) with blanks, and they must not be trimmed.
    row("char(3)", "'a'", ValueKind::Text, "a  ");
    // The length is given because the value starts with a zero byte. The literal is in two parts,
    // as "\xffA" would be read as a single hexadecimal escape.
    row("bytea", "'\\x00ff41'", ValueKind::Bytes,
        QByteArray("\0\xff"
                   "A",
                   3));
    row("date", "'infinity'", ValueKind::Date, "infinity");
    row("date", "'0044-03-15 BC'", ValueKind::Date, "0044-03-15 BC");
    row("time", "'23:59:59.999999'", ValueKind::Time, "23:59:59.999999");
    row("timestamptz", "'2024-03-31 02:30:00.5+00'", ValueKind::DateTime,
        "2024-03-31 02:30:00.5+00");
    row("json", "'{\"a\": null}'", ValueKind::Text, "{\"a\": null}");
    row("integer[]", "'{1,NULL}'", ValueKind::Text, "{1,NULL}");
    row("uuid", "'123e4567-e89b-12d3-a456-426655440000'", ValueKind::Text,
        "123e4567-e89b-12d3-a456-426655440000");
}

void TestPostgresAdapter::readsValuesByTheirType()
{
    QFETCH(QString, type);
    QFETCH(QString, literal);
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    // The time zone is fixed because the server writes a timestamptz in that of the session; the
    // expected +00 depends on it.
    const auto table = awaited(
        adapter->query(u"SET TIME ZONE 'UTC'; CREATE TABLE t (v %1); INSERT INTO t VALUES (%2);"
                       "SELECT v FROM t"_s.arg(type, literal)));
    const CellView cell = table->cell(0, 0);
    QTEST(cell.kind, "kind");
    QTEST(cell.bytes.empty() ? cell.toText().toUtf8() : cell.toValue().bytes, "text");
    // A NULL cell has a kind of its own, while its column keeps that of the declared type, so the
    // two are not compared.
    if (cell.kind != ValueKind::Null)
        QCOMPARE(table->columns()[0].kind, cell.kind);
}

void TestPostgresAdapter::readsBytesThatAreNoText()
{
    TestEngine server(u"postgresql"_s);
    ServerLogin login = server.login();
    // SQL_ASCII makes the server pass bytes on without checking or converting them. Another
    // encoding than that of the default template is accepted with template0 only.
    login.database
        = PostgresServer::instance().createDatabase(u"ENCODING 'SQL_ASCII' TEMPLATE template0"_s);
    const auto adapter = server.connect(login);
    const auto table = awaited(adapter->query(u"SELECT E'a\\xff', 'ü'"_s));
    // Whether text is valid gets decided cell by cell: a lone 0xff is no UTF-8 and becomes Bytes,
    // while 'ü' in the same row stays Text.
    QCOMPARE(table->cell(0, 0).kind, ValueKind::Bytes);
    QVERIFY(table->cell(0, 0).bytes == "a\xff");
    QCOMPARE(table->cell(0, 1).kind, ValueKind::Text);

    // The user's own setting, which changes how bytes arrive.
    const auto escaped
        = awaited(adapter->query(u"SET bytea_output = escape; SELECT '\\x00415c'::bytea"_s));
    QVERIFY(escaped->cell(0, 0).bytes == std::string_view("\0A\\", 3));
}

void TestPostgresAdapter::keepsColumnsOfOneName()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    // Both columns are called id, so nothing but their position tells them apart, also when a row
    // limit is set.
    QCOMPARE(lastRows(*adapter, "SELECT 1 AS id, 2 AS id", {.rowLimit = 5}), u"1|2"_s);
}

// Spellings with a hyphen and with an underscore have to mean the same. The first three modes
// encrypt but accept any certificate.
void TestPostgresAdapter::checksTheCertificateAsChosen_data()
{
    QTest::addColumn<QString>("mode");
    QTest::addColumn<bool>("checks");
    for (const char *mode : {"require", "prefer", "allow"})
        QTest::addRow("\"%s\"", mode) << QString::fromLatin1(mode) << false;
    for (const char *mode : {"verify-ca", "verify_ca", "verify-full", "verify_identity"})
        QTest::addRow("\"%s\"", mode) << QString::fromLatin1(mode) << true;
}

void TestPostgresAdapter::checksTheCertificateAsChosen()
{
    QFETCH(QString, mode);
    QFETCH(bool, checks);
    const TestCertificates &certificates = TestCertificates::instance();
    const TestEngine server(u"postgresql"_s);
    const quint16 port = server.login().port;
    // True means connected with encryption. An error other than ConnectFailed counts as true as
    // well, so that it cannot pass for the refusal which the checking modes expect.
    const auto connects = [&](const char *name, bool byRoute, const QString &authority) {
        ServerLogin login = server.login();
        login.host = QString::fromLatin1(name);
        login.security = linkSecurityOf(mode);
        login.caCertPath = authority;
        if (byRoute) {
            // Port 1 is a dead end on purpose: the connection can only succeed through the route,
            // while the host name still serves to check the certificate.
            login.port = 1;
            login.route = [port] { return DialAddress{u"127.0.0.1"_s, port}; };
        }
        try {
            const auto adapter = server.connect(login);
            return lastRows(*adapter, "SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()")
                == "true"_L1;
        } catch (const EngineError &error) {
            return error.kind != EngineError::ConnectFailed;
        }
    };
    const QString own = certificates.authorityFile();
    const QString foreign = certificates.foreignAuthorityFile();
    QVERIFY(connects("localhost", false, own));
    QVERIFY(connects("db.test", true, own));
    // The checking modes must refuse a foreign authority, a name the certificate does not carry
    // and an authority file that is missing; the others ignore all three. Here verify-ca refuses a
    // wrong name too, although in libpq it looks at the issuer alone.
    QCOMPARE(connects("localhost", false, foreign), !checks);
    QCOMPARE(connects("db.test", true, foreign), !checks);
    QCOMPARE(connects("127.0.0.1", false, own), !checks);
    QCOMPARE(connects("other.test", true, own), !checks);
    QCOMPARE(connects("localhost", false, u"/missing.pem"_s), !checks);

    QFile authority(own);
    QVERIFY(authority.open(QFile::ReadOnly));
    ServerLogin login = server.login();
    login.host = u"localhost"_s;
    // The authority can also come as text, without a path. With LinkSecurity::Plain the same login
    // ends up unencrypted, which shows that the "true" before is owed to the mode and not to the
    // server.
    login.caCertText = QString::fromUtf8(authority.readAll());
    for (const bool useSSL : {true, false}) {
        login.security = useSSL ? linkSecurityOf(mode) : LinkSecurity::Plain;
        QCOMPARE(lastRows(*server.connect(login),
                          "SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()"),
                 useSSL ? u"true"_s : u"false"_s);
    }
}

// libpq reads PG* variables for whatever a login leaves open. They are set before
// forgetPostgresEnvironment() and before the first connection, or there would be nothing to
// forget.
void TestPostgresAdapter::hearsNoEnvironment()
{
    qputenv("PGOPTIONS", "-c search_path=elsewhere");
    qputenv("PGPASSWORD", PostgresServer::instance().password().toUtf8());
    forgetPostgresEnvironment();
    const TestEngine server(u"postgresql"_s);
    QCOMPARE(lastRows(*server.connect(), "SHOW search_path"), u"\"$user\", public"_s);
    ServerLogin login = server.login();
    // The right password is still in the variable set above, so a login that succeeded without one
    // would have read it.
    login.password.clear();
    QVERIFY_THROWS_EXCEPTION(EngineError, server.connect(login));
}

// The tree looks into them; the server copies none that a session stands in.
void TestPostgresAdapter::leavesOtherDatabasesFree()
{
    TestEngine server(u"postgresql"_s);
    const QString other = server.anotherDatabase();
    const auto adapter = server.connect();
    QCOMPARE(awaited(adapter->listSchemas(other)), QStringList("public"));
    const QString sessions = u"SELECT count(*) FROM pg_stat_activity WHERE datname = '%1'"_s;
    // The session closes some time after the answer, hence the repeated look, for up to 30
    // seconds. Listing again afterwards shows that a closed session is no obstacle to the next
    // visit.
    QTRY_COMPARE_WITH_TIMEOUT(server.look(sessions.arg(other)).trimmed(), "0", 30000);
    QCOMPARE(awaited(adapter->listSchemas(other)), QStringList("public"));
}

// PostgreSQL answers a COMMIT in a failed transaction with a rollback and no error. The adapter
// has to turn that into one, or the user would take the inserted row for saved.
void TestPostgresAdapter::reportsACommitThatRolledBack()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    awaited(adapter->run(u"CREATE TABLE t (a INT); BEGIN; INSERT INTO t VALUES (1);"
                         "SELECT 1 / 0"_s));
    QCOMPARE(adapter->transactionState(), TransactionState::Failed);
    const auto outcomes = awaited(adapter->run(u"COMMIT"_s));
    QCOMPARE(outcomes.last().error->kind, EngineError::RolledBack);
    QCOMPARE(outcomes.last().error->message,
             u"The server rolled back the transaction because a statement in it had "
             "failed."_s);
    QCOMPARE(outcomes.last().transaction, TransactionState::None);

    awaited(adapter->run(u"BEGIN; SELECT 1 / 0"_s));
    // ABORT is another word for ROLLBACK, so here the rollback is what the user asked for and no
    // error. The comment in front must not hide the word.
    QVERIFY(!awaited(adapter->run(u"/* give up */ ABORT"_s)).last().error);
}

// Warnings belong to the statement that caused them. DROP TABLE IF EXISTS raises a mere notice,
// which is left out, and of two warnings the first is shown with the number of the rest: "low (and
// 1 more)".
void TestPostgresAdapter::tellsWhatTheServerWarnsOf()
{
    TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    const QList<StatementOutcome> outcomes
        = awaited(adapter->run(u"COMMIT; SELECT 1; DROP TABLE IF EXISTS missing;"
                               "DO $$ BEGIN RAISE WARNING 'low'; RAISE WARNING 'full'; END $$"_s));
    QStringList warnings;
    for (const StatementOutcome &outcome : outcomes)
        warnings.append(outcome.warning);
    QCOMPARE(warnings,
             QStringList({"there is no transaction in progress", "", "", "low (and 1 more)"}));
}

void TestPostgresAdapter::knowsThatADeadlockFailedTheTransaction()
{
    const TestEngine server(u"postgresql"_s);
    server.look(u"CREATE TABLE t (id INT, a INT); INSERT INTO t VALUES (1), (2)"_s);
    const auto first = server.connect();
    const auto second = server.connect();
    awaited(first->execute(u"BEGIN; UPDATE t SET a = 1 WHERE id = 1"_s));
    awaited(second->execute(u"BEGIN; UPDATE t SET a = 2 WHERE id = 2"_s));
    // Not awaited, since it waits for row 2, which the second session holds. The next statement
    // asks for row 1, held by the first, and closes the circle.
    auto waiting = first->run(u"UPDATE t SET a = 1 WHERE id = 2"_s);
    const auto other = awaited(second->run(u"UPDATE t SET a = 2 WHERE id = 1"_s));
    // The server chooses which of the two it gives up.
    if (!other.last().error)
        awaited(second->execute(u"ROLLBACK"_s));
    const auto outcome = awaited(std::move(waiting));
    // Either session may be the loser, so the checks follow the one with the error. 40P01 is the
    // code for a detected deadlock.
    const StatementOutcome &loser = other.last().error ? other.last() : outcome.last();
    QCOMPARE(loser.error->sqlState, u"40P01"_s);
    QCOMPARE(loser.transaction, TransactionState::Failed);
}

// With a connection limit of 1 the adapter's own session uses up what the role may have. The new
// database can be created but not entered, as that takes a second session.
void TestPostgresAdapter::tellsWhenACreatedDatabaseIsClosedToIt()
{
    const TestEngine server(u"postgresql"_s);
    // The last %1 is added after arg(), which would otherwise fill it with the database name as
    // well. It is left for loginOfRole() to put the role in.
    const ServerLogin login
        = server.loginOfRole(u"CREATE ON DATABASE %1 TO "_s.arg(server.database()) + u"%1"_s);
    const QString role = u"ALTER ROLE %1 CREATEDB CONNECTION LIMIT "_s.arg(login.username);
    server.look(role + u'1');
    const auto adapter = server.connect(login);
    const qint64 session = adapter->sessionNumber();
    const QString create = u"SET search_path TO sales; CREATE DATABASE %1_%2"_s;
    const auto outcomes = awaited(
        adapter->run(create.arg(server.database(), u"a"_s) + u"; CREATE TABLE t (a INT)"_s));
    const QString note = u"The database was created, but cannot be entered: "_s;
    QCOMPARE(outcomes.size(), 3);
    QVERIFY(!outcomes[1].error);
    QVERIFY2(outcomes[1].warning.startsWith(note), qPrintable(outcomes[1].warning));
    // The statement after the creation was meant for the new database. It must fail with the same
    // message and not create its table in the old one.
    QCOMPARE(outcomes[2].error->kind, EngineError::Server);
    QCOMPARE(outcomes[2].error->message, outcomes[1].warning);
    // The old session has to survive the failed change with its settings, so both its number and
    // its search path are compared.
    QCOMPARE(adapter->sessionNumber(), session);
    QCOMPARE(lastRows(*adapter, "SHOW search_path"), "sales");

    server.look(role + u"-1"_s);
    const auto entered
        = awaited(adapter->run(create.arg(server.database(), u"b"_s) + u"; SELECT 1"_s));
    // With the limit lifted the change succeeds, at the price of the search path set just before:
    // it stays behind in the old session, and the warning says so.
    QCOMPARE(entered[1].warning, marksLostNote());
    QCOMPARE(adapter->currentDatabase(), server.database() + u"_b"_s);
}

// A copy made with TEMPLATE is not entered, unlike a database created plainly. Table t with one
// row exists in the source, the copy and the user's own database, so the DELETE would succeed
// anywhere; only looking into both shows where it ran.
void TestPostgresAdapter::staysOutsideACopy()
{
    TestEngine server(u"postgresql"_s);
    const QString source = server.anotherDatabase();
    for (const QString &database : {source, server.database()})
        server.look(u"CREATE TABLE t (a INT); INSERT INTO t VALUES (1)"_s, database);
    const auto adapter = server.connect();
    const QString copy = source + u"_copy"_s;
    const auto outcomes = awaited(
        adapter->run(u"CREATE DATABASE %1 TEMPLATE %2; DELETE FROM t"_s.arg(copy, source)));
    QVERIFY2(!outcomes.last().error, qPrintable(rowsOf(outcomes)));
    QCOMPARE(outcomes.last().database, server.database());
    QCOMPARE(server.look(u"SELECT a FROM t"_s, copy), u"1\n"_s);
    QCOMPARE(server.look(u"SELECT a FROM t"_s), QString());
}

void TestPostgresAdapter::keepsTheTransactionOfWhatNobodyAskedFor_data()
{
    QTest::addColumn<bool>("explains");
    QTest::addColumn<QString>("script");
    QTest::newRow("plan of a mistake") << true << u"SELECT * FROM missing"_s;
    QTest::newRow("plan") << true << u"SELECT * FROM t"_s;
    QTest::newRow("cancelled read") << false << u"SELECT pg_sleep(60)"_s;
}

// In PostgreSQL an error or a cancelled statement fails the whole open transaction. Whatever the
// user did not ask for must leave it open, with the inserted row still there to commit.
void TestPostgresAdapter::keepsTheTransactionOfWhatNobodyAskedFor()
{
    QFETCH(bool, explains);
    QFETCH(QString, script);
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    awaited(adapter->execute(u"CREATE TABLE t (a INT); BEGIN; INSERT INTO t VALUES (1)"_s));
    RunOptions options{.isUnasked = true};
    // Meant for the sleeping read, which would take 60 seconds. explain() is not given these
    // options, so the timer does nothing to the plans.
    QTimer::singleShot(300, [cancel = options.cancel] { cancel.cancel(); });
    const auto outcomes
        = awaited(explains ? adapter->explain(explainSql(adapter->dialect(), script), {})
                           : adapter->run(script, options));
    QCOMPARE(outcomes.last().transaction, TransactionState::Open);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    QVERIFY(!awaited(adapter->run(u"COMMIT"_s)).last().error);
    QCOMPARE(server.look(u"SELECT a FROM t"_s), u"1\n"_s);
}

// The limit applies to the rows that are shown, not to those that are locked: 10 of 20 arrive, yet
// the user asked to lock them all. The transaction stays open because its end would release the
// locks.
void TestPostgresAdapter::locksEveryRowUnderARowLimit()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    const QString rows = u"SELECT a FROM t ORDER BY a"_s;
    awaited(
        adapter->execute(u"CREATE TABLE t (a INT); INSERT INTO t SELECT generate_series(1, 20)"_s));
    const auto outcomes
        = awaited(adapter->run(u"BEGIN; "_s + rows + u" FOR UPDATE"_s, {.rowLimit = 10}));
    QCOMPARE(outcomes.last().count, 10);
    QVERIFY(outcomes.last().moreRows);
    // SKIP LOCKED returns just the rows that nobody holds, so an empty answer means that all 20
    // are locked. Had the server stopped after the limit, the remaining ones would appear here.
    QCOMPARE(server.look(rows + u" FOR UPDATE SKIP LOCKED"_s), QString());
}

// The ^ marks the expected place and is taken out before the run. Positions count UTF-16 units of
// the whole script from 0, whereas PostgreSQL counts characters from 1. In the first row "nothing"
// is character 13 of its own statement; the statement starts at 10 and the elephant takes two
// units, so the place is 12 + 10 + 1 = 23.
void TestPostgresAdapter::pointsAtTheError_data()
{
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("message");
    QTest::newRow("before it an elephant")
        << u"SELECT 1; SELECT '🐘', ^nothing"_s << u"column \"nothing\" does not exist"_s;
    QTest::newRow("syntax") << u"SELECT 1 FRM ^t"_s << u"syntax error at or near \"t\""_s;
    // The place is 10, the length of the text: an error at the end points just behind the last
    // character.
    QTest::newRow("at the end") << u"SELECT 1 +^"_s << u"syntax error at end of input"_s;
}

void TestPostgresAdapter::pointsAtTheError()
{
    QFETCH(QString, script);
    const qsizetype place = script.indexOf(u'^');
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    // Whatever a row limit changes about the way a statement is sent, it must not move the
    // position.
    for (const qint64 limit : {0, 10}) {
        const auto outcomes
            = awaited(adapter->run(QString(script).remove(place, 1), {.rowLimit = limit}));
        QTEST(outcomes.last().error->message, "message");
        QCOMPARE(outcomes.last().error->position, place);
    }
}

void TestPostgresAdapter::givesUpAPoolerWithoutAServer_data()
{
    QTest::addColumn<Relay::Fault>("fault");
    QTest::addColumn<QString>("reason");
    QTest::newRow("silent") << Relay::Stall << "timeout expired";
    QTest::newRow("hangs up") << Relay::Cut << "server closed the connection unexpectedly";
}

void TestPostgresAdapter::givesUpAPoolerWithoutAServer()
{
    QFETCH(Relay::Fault, fault);
    QFETCH(QString, reason);
    const TestEngine server(u"postgresql"_s);
    Relay pooler(server.login().port);
    // The relay passes everything on until this text goes to the server. Without the SET that
    // follows the log-in, the adapter would look connected although nobody answers its statements.
    pooler.breakAfter(Relay::ToServer, "SET datestyle", fault); // the log-in has succeeded
    ServerLogin login = server.login();
    login.port = pooler.port();
    try {
        server.connect(login);
        QFAIL("connected");
    } catch (const EngineError &error) {
        // Counts as a failed connection even though the log-in went through. The silent case shows
        // that the time limit covers this step too, as otherwise connect() would not return.
        QCOMPARE(error.kind, EngineError::ConnectFailed);
        QVERIFY2(error.message.contains(reason), qPrintable(error.message));
    }
}

// COPY with STDIN or STDOUT needs a client to send or take the data, and \connect is a command of
// psql that the server does not know.
void TestPostgresAdapter::endsTheRunAtWhatOnlyAClientCanDo_data()
{
    QTest::addColumn<QString>("script");
    for (const char *script : {"COPY t FROM STDIN;\n1\n\\.\n", "\\connect other\nDELETE FROM t",
                               "COPY t TO STDOUT; DELETE FROM t",
                               "COPY (INSERT INTO t VALUES (8) RETURNING *) TO STDOUT"})
        QTest::newRow(script) << QString::fromLatin1(script);
}

void TestPostgresAdapter::endsTheRunAtWhatOnlyAClientCanDo()
{
    QFETCH(QString, script);
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    awaited(adapter->execute(u"CREATE TABLE t (a INT); INSERT INTO t VALUES (7)"_s));
    const auto outcomes = awaited(adapter->run(script));
    // A single outcome means that the run ended there and the DELETE behind it was not tried. The
    // last script would insert an 8 if it reached the server, so the table must still hold the 7
    // alone.
    QCOMPARE(outcomes.size(), 1);
    QCOMPARE(outcomes.last().error->kind, EngineError::NotSupported);
    QCOMPARE(lastRows(*adapter, "SELECT * FROM t"), u"7"_s);
}

void TestPostgresAdapter::followsTheRowsOfItsRelatives()
{
    const TestEngine server(u"postgresql"_s);
    const char script[] = "SET session_replication_role = replica; SHOW session_replication_role";
    QCOMPARE(lastRows(*connectAs(u"PostgreSQL", server), script), u"replica"_s);
    const auto cockroach = connectAs(u"cockroachdb", server);
    // "origin" is the server's default, so the SET did not take effect for this type, and the rest
    // of the script ran on.
    QCOMPARE(lastRows(*cockroach, script), u"origin"_s);
    // The same name inside a string is data: the INSERT has to be carried out.
    QCOMPARE(lastRows(*cockroach,
                      "CREATE TABLE t (a TEXT); INSERT INTO t VALUES "
                      "('session_replication_role'); SELECT a FROM t"),
             u"session_replication_role"_s);

    // Their row limit ends the statement on the server, but never a transaction.
    const auto redshift = connectAs(u"AWS Redshift", server);
    // The run with BEGIN comes last, so that the state checked after the loop is that of its
    // transaction. Open, and not Failed, means that cutting off 200000 rows after 10 did no harm
    // to it.
    for (const char *begin : {"", "BEGIN; "}) {
        const auto outcomes = awaited(redshift->run(
            QString::fromLatin1(begin) + u"SELECT generate_series(1, 200000)"_s, {.rowLimit = 10}));
        QVERIFY(!outcomes.last().error);
        QCOMPARE(outcomes.last().count, 10);
        QVERIFY(outcomes.last().moreRows);
    }
    QCOMPARE(redshift->transactionState(), TransactionState::Open);

    QVERIFY(!createDatabaseAdapter(u"MongoDB"));
    QCOMPARE(redshift->defaultDatabase(), u"dev"_s);
}

void TestPostgresAdapter::providesMissingUuidFunctions()
{
    const TestEngine server(u"postgresql"_s);
    const char script[] = "CREATE TABLE t (id uuid DEFAULT uuid_generate_v4(), a INT);"
                          "INSERT INTO t (a) VALUES (1); SELECT length(id::text) FROM t";
    // This has to come first: the other adapter leaves the function and the table behind, and the
    // error would then no longer be due to the missing function.
    QVERIFY(
        awaited(connectAs(u"aws redshift", server)->run(QString::fromLatin1(script))).last().error);
    // A UUID written as text has 36 characters, 32 digits and 4 hyphens. uuid_generate_v4()
    // normally comes with an extension, which nobody has installed here.
    QCOMPARE(lastRows(*server.connect(), script), u"36"_s);
}

// DROP, CREATE and GRANT mention the function without calling it. Providing it would add an
// extension that the user did not ask for; the list must still show plpgsql alone, which a new
// database has from the start.
void TestPostgresAdapter::providesNoFunctionThatIsOnlyNamed()
{
    const TestEngine server(u"postgresql"_s);
    const auto outcomes = awaited(server.connect()->run(
        u"DROP FUNCTION IF EXISTS uuid_generate_v4();"
        "CREATE FUNCTION public.uuid_generate_v4() RETURNS uuid LANGUAGE sql AS "
        "'SELECT gen_random_uuid()';"
        "GRANT EXECUTE ON FUNCTION uuid_generate_v4() TO PUBLIC"_s));
    QVERIFY(!outcomes.last().error);
    QCOMPARE(server.look(u"SELECT extname FROM pg_extension"_s), u"plpgsql\n"_s);
}

// While standard_conforming_strings is on, 'a\' is a complete string. Once it is off, \' is a
// quote within the string, so the semicolon in 'it\'s;' separates nothing. The script has to be
// split by the setting in force at each point, which gives four statements; one rule for the whole
// script would cut it wrongly.
void TestPostgresAdapter::readsQuotesAsTheSessionDoes()
{
    const TestEngine server(u"postgresql"_s);
    const auto outcomes = awaited(server.connect()->run(
        u"SELECT 'a\\'; SET standard_conforming_strings = off; SELECT 'it\\'s;'; SELECT 2"_s));
    QCOMPARE(rowsOf(outcomes), u"2"_s);
    QCOMPARE(outcomes.size(), 4);
}

// Timers and awaited results need the event loop of an application object, but no GUI.
QTEST_GUILESS_MAIN(TestPostgresAdapter)
#include "tst_postgres_adapter.moc"
