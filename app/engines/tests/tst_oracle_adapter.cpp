/*
 * Drives an OracleAdapter through log-in, queries, scripts, transactions, cancelling, catalogue
 * reading and row editing, and compares what it reports with what the OracleServer saw. All tests
 * share one server instance: a test first sets its manner or lays down answers for certain words
 * in a statement, then logs in through connected() or refusalOf(), runs SQL and checks rows,
 * errors or the server's own counts. The manner has to be set before the log-in, because the
 * log-in already depends on it. cleanup() reports the faults gathered by the server and resets it,
 * so that one test does not shape the next.
 */
#include "engines/oracle/oracle_adapter.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/test_certificates.h"

#include <QTest>

using namespace Qt::StringLiterals;

// The client against the stand-in that others have written from the same description.
class TestOracleAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test finds these slots by name: cleanup() runs after every test function and every data
    // row, and a slot ending in _data fills the rows for the slot of the same name without that
    // ending. Whoever renames one of a pair must rename the other.
    void cleanup();
    void logsInToServersOfEveryAge_data();
    void logsInToServersOfEveryAge();
    void readsColumnsOfEveryType_data();
    void readsColumnsOfEveryType();
    void showsWhatABlockReturns();
    void understandsEveryMannerOfAnswering_data();
    void understandsEveryMannerOfAnswering();
    void saysWhyNobodyIsLoggedIn_data();
    void saysWhyNobodyIsLoggedIn();
    void checksWhoAnswersDirectly_data();
    void checksWhoAnswersDirectly();
    void readsAndWritesRows();
    void readsAllRowsInFewFetches();
    void leavesNoCursorOpen();
    void sendsTextsOfEveryLength();
    void givesNoPartOfAResultForTheWhole();
    void commitsBehindAScript_data();
    void commitsBehindAScript();
    void cancelsAStatement();
    void leavesAServerThatDoesNotStop();
    void readsTheCatalogue();
    void readsTheCatalogueOfOlderServers();
    void followsScriptsOfSqlPlus();
    void refusesWhatOnlySqlPlusCanDo_data();
    void refusesWhatOnlySqlPlusCanDo();
    void changesSingleRowsWhereNobodyCounts();
};

// Port, user and password are asked of the server itself, so the login is right as it stands;
// tests that want a refusal or another route change single fields of the returned copy.
static ServerLogin loginTo(OracleServer &server)
{
    return {.host = u"127.0.0.1"_s,
            .port = server.port(),
            .database = u"orcl"_s,
            .username = server.user(),
            .password = server.password()};
}

// A refused log-in leaves here as an EngineError thrown by awaited(), so a caller never goes on
// with an adapter that is not connected.
static std::unique_ptr<DatabaseAdapter> connected(OracleServer &server)
{
    auto adapter = std::make_unique<OracleAdapter>(EngineType(EngineType::Oracle).row());
    awaited(adapter->connect(loginTo(server)));
    return adapter;
}

// Its number is 0 where the log-in succeeds.
static EngineError refusalOf(const ServerLogin &login)
{
    // The adapter lives only for this call; a caller learns whether the log-in worked but gets no
    // connection to use.
    OracleAdapter adapter(EngineType(EngineType::Oracle).row());
    try {
        awaited(adapter.connect(login));
    } catch (const EngineError &error) {
        return error;
    }
    return {};
}

void TestOracleAdapter::cleanup()
{
    // Fetched before forget() and checked after it: QVERIFY2 returns from the function when it
    // fails, and a forget() placed below it would then be skipped.
    const QStringList faults = OracleServer::instance().faults();
    OracleServer::instance().forget();
    QVERIFY2(faults.isEmpty(), qPrintable(faults.join(u'\n')));
}

// The verifier varies apart from the age: the newest and the oldest server share one, the middle
// one has another.
void TestOracleAdapter::logsInToServersOfEveryAge_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<int>("fieldVersion");
    QTest::addColumn<int>("verifier");
    QTest::newRow("newest") << 319 << 24 << 0x4815;
    QTest::newRow("older") << 317 << 13 << 0x0b92;
    QTest::newRow("oldest") << 314 << 7 << 0x4815;
}

// A statement that works and one that fails both follow the log-in, so rows and errors are each
// decoded once for every protocol.
void TestOracleAdapter::logsInToServersOfEveryAge()
{
    QFETCH(int, protocol);
    QFETCH(int, fieldVersion);
    QFETCH(int, verifier);
    OracleServer &server = OracleServer::instance();
    server.setManner({.protocol = protocol, .fieldVersion = fieldVersion, .verifier = verifier});
    const auto adapter = connected(server);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1 FROM dual"_s))), u"1"_s);
    // rowsOf() gives the text of an error in the place of rows, which is why failures can be
    // compared in the same way as results.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 1 FROM nowhere"_s))),
             u"ORA-00942: table or view does not exist"_s);

    // Behind a tunnel, with a name that the first packet has no room for.
    ServerLogin login = loginTo(server);
    login.host = QString(250, u'h');
    // The route names the address to dial, so the host of 250 letters need not resolve. The port
    // is copied into the lambda, which therefore does not lean on the server reference.
    login.route = [port = server.port()] { return DialAddress{u"127.0.0.1"_s, port}; };
    QCOMPARE(refusalOf(login).number, 0);
}

void TestOracleAdapter::readsColumnsOfEveryType_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<int>("fieldVersion");
    QTest::newRow("newest") << 319 << 24;
    QTest::newRow("19") << 318 << 13;
    QTest::newRow("12.1") << 315 << 7;
}

// Each with a value and without one: what stands in a row for them differs.
void TestOracleAdapter::readsColumnsOfEveryType()
{
    QFETCH(int, protocol);
    QFETCH(int, fieldVersion);
    struct Type
    {
        const char *name;
        const char *literal;
        const char *shown;
    };
    // The name goes into CREATE TABLE, the literal into INSERT, and the last text is what a cell
    // must show. Large and structured types show a type name instead of their content, and not
    // always their own: NCLOB appears as CLOB, XMLTYPE as OBJECT. The bytes 41 42 of the raw types
    // appear as the letters AB.
    static constexpr Type types[] = {{"NUMBER(9,2)", "-12.5", "-12.5"},
                                     {"VARCHAR2(20)", "'Zürich'", "Zürich"},
                                     {"NVARCHAR2(20)", "'Zürich'", "Zürich"},
                                     {"DATE", "'2022-12-31 23:59:59'", "2022-12-31 23:59:59"},
                                     {"RAW(4)", "x'4142'", "AB"},
                                     {"LONG", "'a long text'", "a long text"},
                                     {"LONG RAW", "x'4142'", "AB"},
                                     {"CLOB", "'Zürich'", "CLOB"},
                                     {"NCLOB", "'Zürich'", "CLOB"},
                                     {"BLOB", "x'00FF'", "BLOB"},
                                     {"BFILE", "x'00FF'", "BFILE"},
                                     {"JSON", "'{}'", "JSON"},
                                     {"VECTOR", "'[1]'", "VECTOR"},
                                     {"XMLTYPE", "'<a/>'", "OBJECT"},
                                     {"ROWID", "'any'", "ROWID"},
                                     {"UROWID", "'any'", "UROWID"},
                                     {"BOOLEAN", "'1'", "BOOLEAN"}};
    OracleServer &server = OracleServer::instance();
    server.setManner({.protocol = protocol, .fieldVersion = fieldVersion});
    const auto adapter = connected(server);
    QStringList columns;
    QStringList literals;
    QStringList shown;
    for (const Type &type : types) {
        // The size is read before the append, so the names count from zero: c0 NUMBER(9,2), c1
        // VARCHAR2(20) and so on. The loop over the names further down relies on this numbering.
        columns.append(u"c%1 "_s.arg(columns.size()) + QString::fromUtf8(type.name));
        literals.append(QString::fromUtf8(type.literal));
        shown.append(QString::fromUtf8(type.shown));
    }
    const QString nulls = QStringList(literals.size(), u"NULL"_s).join(u", "_s);
    awaited(adapter->run(u"CREATE TABLE mixed (%1, last NUMBER)"_s.arg(columns.join(u", "_s))));
    // Rows 1 and 4 are full, rows 2 and 3 empty. Reading them in order passes from value to null,
    // from null to null and back to a value, so a value wrongly carried over from the row above
    // would show.
    for (const QString &row : {literals.join(u", "_s) + u", 1"_s, nulls + u", 2"_s,
                               nulls + u", 3"_s, literals.join(u", "_s) + u", 4"_s})
        awaited(adapter->run(u"INSERT INTO mixed VALUES (%1)"_s.arg(row)));

    // The constant NULL and the number behind the tested columns show whether the reader is still
    // in step: if a column took too many or too few bytes, what follows it would come out wrong.
    const auto select = [&adapter](const QString &names) {
        return rowsOf(awaited(
            adapter->run(u"SELECT %1, NULL AS note, last FROM mixed ORDER BY last"_s.arg(names))));
    };
    // One bar for each type, 17 in all: 16 stand between the 17 empty cells and the last one leads
    // to the empty note. The pattern below adds the bar in front of the row number.
    const QString none(literals.size(), u'|');
    const QString all = shown.join(u'|');
    // The star also brings the column last, so only the first 17 cells of the first row are
    // compared.
    QCOMPARE(select(u"mixed.*"_s).section(u'|', 0, int(shown.size()) - 1), all);
    QStringList names;
    for (qsizetype i = 0; i < shown.size(); ++i) {
        names.append(u"c%1"_s.arg(i));
        // Cells are parted by bars and rows by slashes. For c0 the expected text is
        // -12.5||1/||2/||3/-12.5||4, where the empty cell before each number is the note.
        QCOMPARE(select(names.last()), u"%1||1/||2/||3/%1||4"_s.arg(shown[i]));
    }
    QCOMPARE(select(names.join(u", "_s)), u"%1||1/%2|2/%2|3/%1||4"_s.arg(all, none));
    awaited(adapter->run(u"DROP TABLE mixed"_s));
}

// One block that returns two results must give two outcomes, in the order in which the server
// returned them, each with all its rows.
void TestOracleAdapter::showsWhatABlockReturns()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    const OracleAnswer numbers{.columns = {{u"NUMBER"_s, u"N"_s}},
                               .rows = QList<QVariantList>(60, {7})};
    const OracleAnswer papers{.columns = {{u"CLOB"_s, u"TEXT"_s}},
                              .rows = QList<QVariantList>(70, {u"text"_s})};
    server.answer(u"report"_s, OracleAnswer{.results = {numbers, papers}});
    const auto outcomes = awaited(adapter->run(u"BEGIN report; END;\n/"_s));
    QCOMPARE(outcomes.size(), 2);
    QCOMPARE(outcomes[0].table->rowCount(), 60);
    QCOMPARE(outcomes[1].table->rowCount(), 70);
    // The last row of the second result is read, and it shows the type name as any CLOB cell does,
    // not the word text that was laid down.
    QCOMPARE(outcomes[1].table->cell(69, 0).toText(), u"CLOB"_s);
    // If each run left a cursor behind, or those of the block were never closed, the count would
    // end far above the limit.
    for (int i = 0; i < 300; ++i)
        awaited(adapter->run(u"SELECT 1 FROM dual"_s));
    QVERIFY(server.openCursors() < 5);
}

// Each row changes a single field of the default manner, so a failure points at one habit of the
// server. All of them must end in a working connection.
void TestOracleAdapter::understandsEveryMannerOfAnswering_data()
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
    QTest::newRow("notes") << Manner{.addsNotes = true};
    // A password that is about to expire still lets the user in, unlike the locked account among
    // the refusals below.
    QTest::newRow("expiring password") << Manner{.trouble = OracleServer::ExpiringPassword};
}

void TestOracleAdapter::understandsEveryMannerOfAnswering()
{
    QFETCH(OracleServer::Manner, manner);
    OracleServer &server = OracleServer::instance();
    server.setManner(manner);
    const auto adapter = connected(server);
    // Text, number and null in one row: the null is an empty cell, hence the bar at the end of the
    // expected text.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 'a', 2, NULL FROM dual"_s))), u"a|2|"_s);
}

void TestOracleAdapter::saysWhyNobodyIsLoggedIn_data()
{
    using Manner = OracleServer::Manner;
    QTest::addColumn<Manner>("manner");
    QTest::addColumn<QString>("password");
    QTest::addColumn<int>("number");
    // Unless a row names another password, the server's own is used, so the refusal comes from the
    // manner alone.
    const auto row = [](const char *name, const Manner &manner, int number,
                        const QString &password = OracleServer::instance().password()) {
        QTest::newRow(name) << manner << password << number;
    };
    row("refused", {.trouble = OracleServer::Refuse}, 12514);
    // The number the server gives as its reason has to reach the caller unchanged; the row above
    // expects 12514 where none is set.
    row("restricted", {.refusal = 12528, .trouble = OracleServer::Refuse}, 12528);
    // A redirect is not followed but reported as an error.
    row("redirected", {.trouble = OracleServer::Redirect}, 12547);
    row("locked", {.trouble = OracleServer::LockedAccount}, 28000);
    row("foreign server", {.trouble = OracleServer::WrongProof}, 1017);
    row("empty answer", {.trouble = OracleServer::EmptyAnswer}, 12150);
    row("wrong password", {}, 1017, u"wrong"_s);
    // Field version 6 lies just below the 7 that the oldest server in the log-in test uses with
    // the same protocol 314, so the two rows mark both sides of the limit.
    row("release 11", {.protocol = 314, .fieldVersion = 6}, 3134);
    // The password is right here; only the kind of verifier leads to the refusal.
    row("old password", {.verifier = 0x0939}, 1017);
}

void TestOracleAdapter::saysWhyNobodyIsLoggedIn()
{
    QFETCH(OracleServer::Manner, manner);
    QFETCH(QString, password);
    OracleServer &server = OracleServer::instance();
    server.setManner(manner);
    ServerLogin login = loginTo(server);
    login.password = password;
    const EngineError refusal = refusalOf(login);
    QTEST(refusal.number, "number");
    // For a server that is too old the number alone does not help the user, so the message must
    // also name the oldest release that works.
    if (refusal.number == 3134)
        QVERIFY(refusal.message.contains(u"from 12.1 on are served"_s));
}

void TestOracleAdapter::checksWhoAnswersDirectly_data()
{
    QTest::addColumn<QString>("mode");
    QTest::addColumn<QString>("host");
    QTest::addColumn<QString>("authority");
    QTest::addColumn<int>("number");
    const TestCertificates &certificates = TestCertificates::instance();
    const auto row = [](const char *mode, const char *host, const QString &authority, int number) {
        // Mode, host and number together make each name unique; the two verify-full rows would
        // otherwise be called the same.
        QTest::addRow("%s %s %d", mode, host, number)
            << QString::fromLatin1(mode) << QString::fromLatin1(host) << authority << number;
    };
    row("require", "127.0.0.1", certificates.foreignAuthorityFile(), 0);
    row("verify-ca", "localhost", certificates.foreignAuthorityFile(), 28862);
    row("verify-full", "127.0.0.1", certificates.authorityFile(), 28862);
    row("verify-full", "localhost", certificates.authorityFile(), 0);
}

void TestOracleAdapter::checksWhoAnswersDirectly()
{
    QFETCH(QString, mode);
    QFETCH(QString, host);
    QFETCH(QString, authority);
    OracleServer &server = OracleServer::instance();
    server.setManner({.resends = 1, .renewsTls = true}); // as most servers do
    ServerLogin login = loginTo(server);
    // Both names lead to the same machine, so a different outcome can only come from the check of
    // the certificate.
    login.host = host;
    login.security = linkSecurityOf(mode);
    login.caCertPath = authority;
    QTEST(refusalOf(login).number, "number");
}

void TestOracleAdapter::readsAndWritesRows()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    const auto run = [&adapter](const char *sql) {
        return rowsOf(awaited(adapter->run(QString::fromUtf8(sql))));
    };
    // A statement that has neither rows nor a count of changed rows reads as -1.
    QCOMPARE(run("CREATE TABLE goods (id NUMBER PRIMARY KEY, name VARCHAR2(30))"), u"-1"_s);
    for (int i = 0; i < 120; ++i)
        awaited(adapter->run(u"INSERT INTO goods VALUES (%1, 'no %1')"_s.arg(i)));
    QCOMPARE(awaited(adapter->query(u"SELECT * FROM goods ORDER BY id"_s))->rowCount(), 120);
    // Asked of the server without the adapter, so that a mistake in writing cannot be hidden by a
    // matching mistake in reading. The answer ends with a line break, hence trimmed().
    QCOMPARE(server.query(u"SELECT count(*) FROM goods"_s).trimmed(), u"120"_s);
    adapter->setAutoCommit(false);
    // The ids start at 0, so 0, 1 and 2 are changed.
    QCOMPARE(run("UPDATE goods SET name = NULL WHERE id < 3"), u"3"_s);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    // The adapter has to notice a ROLLBACK that arrives as plain SQL; its state goes back to None
    // and row 2 has its name again.
    run("ROLLBACK");
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QCOMPARE(run("SELECT name FROM goods WHERE id = 2"), u"no 2"_s);
    QVERIFY(run("SELECT nothing FROM nowhere").startsWith(u"ORA-"_s));
    run("DROP TABLE goods");
}

void TestOracleAdapter::readsAllRowsInFewFetches()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    awaited(adapter->run(u"CREATE TABLE n (id NUMBER, note VARCHAR2(30))"_s));
    // Filled on the server directly, which saves sending 50,000 inserts through the adapter.
    server.query(u"WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c "
                 "WHERE x < 50000) INSERT INTO n SELECT x, 'same' FROM c"_s);
    // Covers an empty result, two sizes that differ by a single row, and a large one.
    for (const int rows : {0, 50, 51, 550, 50'000}) {
        const auto table = awaited(adapter->query(u"SELECT * FROM n WHERE id <= %1"_s.arg(rows)));
        QCOMPARE(table->rowCount(), rows);
        // The first condition keeps cell() from being asked for row -1 when the result is empty.
        QVERIFY(rows == 0 || table->cell(rows - 1, 1).toText() == u"same"_s);
    }
    // The limit holds for all five queries together, which read 50,651 rows; a fixed small number
    // of rows per fetch would soon exceed it.
    QVERIFY(server.fetches() < 20);
    awaited(adapter->run(u"DROP TABLE n"_s));
}

// Four kinds of statement take turns: a query, one that fails on an unknown column, a block and a
// ROLLBACK. The number in the text makes each query a new one, so a cursor kept for each text
// would pile up as well.
void TestOracleAdapter::leavesNoCursorOpen()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    for (int i = 0; i < 100; ++i) {
        awaited(adapter->run(u"SELECT %1 FROM dual"_s.arg(i)));
        awaited(adapter->run(u"SELECT x%1 FROM dual"_s.arg(i)));
        awaited(adapter->run(u"BEGIN DELETE FROM dual WHERE 1 = 0; END;"_s));
        awaited(adapter->run(u"ROLLBACK"_s));
    }
    QVERIFY(server.openCursors() < 5);
}

void TestOracleAdapter::givesNoPartOfAResultForTheWhole()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    const QList<OracleColumn> columns{{u"VARCHAR2(99)"_s, u"T"_s}};
    const QVariantList row{QString(99, u'x')};
    const auto rows
        = std::make_shared<OracleReadyRows>(columns, 500'000, [&row](int) { return row; });
    server.answer(u"many"_s, OracleAnswer{.columns = columns, .readyRows = rows});
    QCOMPARE(awaited(adapter->query(u"SELECT * FROM many"_s))->rowCount(), 500'000);
    // Half a million rows in at most 100 fetches means 5,000 or more per fetch on average.
    QVERIFY(server.fetches() <= 100);

    OracleAnswer broken{.columns = columns, .rows = QList<QVariantList>(1000, row)};
    broken.error = 1555; // comes with the third fetch
    broken.message = u"snapshot too old"_s;
    server.answer(u"broken"_s, broken);
    const auto outcomes = awaited(adapter->run(u"SELECT * FROM broken"_s));
    // The number is padded to five digits, so 1555 becomes ORA-01555.
    QCOMPARE(outcomes.last().error->message, u"ORA-01555: snapshot too old"_s);
    // The rows that came before the error are given up: an outcome with an error has no table that
    // could be taken for the complete result.
    QVERIFY(!outcomes.last().table);

    // Whoever takes his time holds up nobody but the server.
    const auto reader = awaited(adapter->readRows({}, u"SELECT * FROM many"_s));
    qint64 count = 0;
    // The reader hands out batches until it returns a null one, which ends the loop.
    while (const auto batch = awaited(reader->next())) {
        // A pause after the first batch, during which the event loop keeps running. Rows that
        // arrive while nobody asks for them must neither be lost nor come twice, which the sum
        // below shows.
        if (count == 0)
            QTest::qWait(50);
        count += batch->rowCount();
    }
    QCOMPARE(count, 500'000);
}

// The expected text lists the statements in the order sent, parted by bars. In the second row the
// DELETE is followed by a question about the transaction, the SELECT is not, and the COMMIT comes
// once, behind the whole script.
void TestOracleAdapter::commitsBehindAScript_data()
{
    QTest::addColumn<bool>("autoCommit");
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("sent"); // "?" asks for the transaction
    const auto row = [](bool autoCommit, const char *script, const char *sent) {
        QTest::addRow("%d %s", autoCommit, script)
            << autoCommit << QString::fromLatin1(script) << QString::fromLatin1(sent);
    };
    row(true, "SELECT 1 FROM dual", "SELECT 1 FROM dual");
    row(true, "DELETE FROM t; SELECT 1 FROM dual", "DELETE FROM t|?|SELECT 1 FROM dual|COMMIT|?");
    // The failing statement ends the script, so the second DELETE is never sent, yet what the
    // first one did is still committed.
    row(true, "DELETE FROM t; WRONG; DELETE FROM t", "DELETE FROM t|?|WRONG|?|COMMIT|?");
    row(true, "BEGIN DELETE FROM t; END;\n/", "BEGIN DELETE FROM t; END;|?|COMMIT|?");
    row(true, "DELETE FROM t; ROLLBACK", "DELETE FROM t|?|ROLLBACK|?|COMMIT");
    // Without auto-commit no COMMIT is added, and once a transaction is known to be open the
    // second DELETE brings no further question.
    row(false, "DELETE FROM t; DELETE FROM t; ROLLBACK",
        "DELETE FROM t|?|DELETE FROM t|ROLLBACK|?");
}

void TestOracleAdapter::commitsBehindAScript()
{
    QFETCH(bool, autoCommit);
    QFETCH(QString, script);
    OracleServer &server = OracleServer::instance();
    // Made on the server directly, so that it does not show up among the statements compared
    // below. The function runs once for each data row and leaves the table in place, hence IF NOT
    // EXISTS.
    server.query(u"CREATE TABLE IF NOT EXISTS t (a NUMBER)"_s);
    const auto adapter = connected(server);
    adapter->setAutoCommit(autoCommit);
    const auto outcomes = awaited(adapter->run(script));
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QStringList sent = server.statements();
    for (QString &statement : sent) {
        // The question is recognised by one word and replaced by a mark, so the data rows do not
        // depend on its full wording.
        if (statement.contains("LOCAL_TRANSACTION_ID"_L1))
            statement = u"?"_s;
    }
    QTEST(sent.join(u'|'), "sent");
    // An outcome may call itself kept exactly when a COMMIT of its own was sent; contains()
    // compares whole statements, not parts of them.
    QCOMPARE(outcomes.last().isKept, sent.contains(u"COMMIT"_s));
}

// A comment of x letters fills each statement to the exact size without changing its result: the
// head has 21 characters, so size 252 takes 231 letters. A length written wrongly would spoil the
// statement or the answer after it.
void TestOracleAdapter::sendsTextsOfEveryLength()
{
    const auto adapter = connected(OracleServer::instance());
    for (const int size : {252, 253, 254, 8192, 100'000}) {
        const QString head = u"SELECT 1 FROM dual --"_s;
        const QString sql = head + QString(size - head.size(), u'x');
        QCOMPARE(rowsOf(awaited(adapter->run(sql))), u"1"_s);
    }
}

void TestOracleAdapter::cancelsAStatement()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    server.answer(u"slow"_s, {OracleServer::Step{.kind = OracleServer::Step::Silence}});
    CancelToken cancel;
    auto run = adapter->run(u"SELECT slow FROM dual"_s, {.cancel = cancel});
    // The timer fires while awaited() below runs the event loop. Its lambda holds a copy of the
    // token, which works because copies share one state.
    QTimer::singleShot(100, [cancel]() mutable { cancel.cancel(); });
    const auto outcomes = awaited(std::move(run));
    QCOMPARE(outcomes.last().error->kind, EngineError::Cancelled);
    // The same adapter goes on after the cancelling; a leftover of the interrupted answer would
    // turn up here in the place of the 2.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2 FROM dual"_s))), u"2"_s);

    // What came too late ends nothing else.
    using Step = OracleServer::Step;
    // Here the statement finishes despite the cancelling, so its count of 3 must be reported and
    // not an error, and the next statement must not be struck by the late request.
    server.answer(u"done"_s, {Step{.kind = Step::Late}, Step{.answer = {.changed = 3}}});
    CancelToken lateCancel;
    auto lateRun = adapter->run(u"DELETE FROM done"_s, {.cancel = lateCancel});
    QTimer::singleShot(100, [lateCancel]() mutable { lateCancel.cancel(); });
    QCOMPARE(rowsOf(awaited(std::move(lateRun))), u"3"_s);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2 FROM dual"_s))), u"2"_s);
}

// The server does not react to the request to stop either. The run must still end as cancelled
// instead of waiting on, and the adapter must be able to serve the next statement.
void TestOracleAdapter::leavesAServerThatDoesNotStop()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    server.answer(u"deaf"_s, {OracleServer::Step{.kind = OracleServer::Step::Deaf}});
    const CancelToken cancel;
    auto run = adapter->run(u"SELECT deaf FROM dual"_s, {.cancel = cancel});
    QTimer::singleShot(100, [cancel] { cancel.cancel(); });
    QCOMPARE(awaited(std::move(run)).last().error->kind, EngineError::Cancelled);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2 FROM dual"_s))), u"2"_s);
}

void TestOracleAdapter::readsTheCatalogue()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    awaited(adapter->run(u"CREATE TABLE dept (id NUMBER PRIMARY KEY, "
                         "title VARCHAR2(30) NOT NULL)"_s));
    QVERIFY(awaited(adapter->listSchemas(u"orcl"_s)).contains(server.user()));
    const QStringList tables = awaited(adapter->listTables(u"orcl"_s, server.user()));
    // The catalogue may give the name in capitals although it was created in small letters.
    QVERIFY2(tables.contains(u"dept"_s, Qt::CaseInsensitive), qPrintable(tables.join(u' ')));
    // Takes the first table listed, not dept by name, so a table left behind by another test and
    // listed ahead of it would upset the checks below.
    const auto columns = awaited(adapter->listColumns(u"orcl"_s, server.user(), tables.first()));
    QCOMPARE(columns.size(), 2);
    QVERIFY(columns[0].isPrimaryKey && !columns[1].isNullable);
    awaited(adapter->run(u"DROP TABLE dept"_s));
}

void TestOracleAdapter::readsTheCatalogueOfOlderServers()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    awaited(adapter->run(u"CREATE TABLE early (id NUMBER PRIMARY KEY)"_s));
    // Every statement that mentions one of these columns gets error 904, as from a server that
    // lacks them. The adapter has to fall back on a query without them instead of passing the
    // error on.
    for (const char *column : {"identity_column", "user_generated", "oracle_maintained"})
        server.answer(QString::fromLatin1(column),
                      {.error = 904, .message = u"invalid identifier"_s});
    server.answer(u"all_tab_identity_cols"_s,
                  {.error = 942, .message = u"table or view does not exist"_s});
    const QStringList tables = awaited(adapter->listTables(u"orcl"_s, server.user()));
    QCOMPARE(awaited(adapter->listColumns(u"orcl"_s, server.user(), tables.first())).size(), 1);
    QStringList users;
    TableDefinition table;
    // Runs inside runExclusive() and writes to the variables outside by reference; they may be
    // read only after awaited() has returned.
    const auto read = [&](EngineSession &session) {
        users = adapter->catalog()->userSchemas(session, {});
        table = adapter->catalog()->readTable(session, {server.user(), tables.first()});
    };
    awaited(adapter->runExclusive(QString(), read, std::chrono::seconds(0), CancelToken()));
    // System schemas must be left out even where the column that marks them cannot be asked for.
    QVERIFY(users.contains(server.user()) && !users.contains(u"SYS"_s));
    QCOMPARE(table.columns.size(), 1);
    server.forget();
    awaited(adapter->run(u"DROP TABLE early"_s));
}

void TestOracleAdapter::followsScriptsOfSqlPlus()
{
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    // Gathers only messages and hints of failed statements, so an empty text means that nothing in
    // the script went wrong.
    const auto run = [&adapter](const char *script) {
        QStringList errors;
        for (const StatementOutcome &outcome : awaited(adapter->run(QString::fromUtf8(script))))
            errors.append(outcome.error ? outcome.error->message + outcome.error->hint : QString());
        errors.removeAll(QString());
        return errors.join(u'\n');
    };
    // The apostrophe in the remark must not open a string, the hyphen joins EXEC with the next
    // line, and the semicolons inside the block do not end it. EXIT stops the script: the table is
    // still there for the check that follows.
    QCOMPARE(run("rem it's a test\nCREATE TABLE plus (a NUMBER);\nPROMPT Filling\n"
                 "EXEC INSERT INTO plus -\n VALUES (1);\nPROMPT Cleaning up\n"
                 "BEGIN\n  IF 1 = 2 THEN\n    DELETE FROM plus;\n    DELETE FROM plus;\n  "
                 "END IF;\nEND;\n/\nEXIT\nDROP TABLE plus;"),
             QString());
    QCOMPARE(server.query(u"SELECT * FROM plus"_s), u"1\n"_s);
    // The failure of BAD takes back the insert in front of it, so the table keeps its single row.
    QVERIFY(run("WHENEVER SQLERROR EXIT ROLLBACK\nINSERT INTO plus VALUES (2);\nBAD;")
                .startsWith(u"ORA-00900"_s));
    QCOMPARE(server.query(u"SELECT * FROM plus"_s), u"1\n"_s);
    // CONTINUE is not obeyed: the script stops at BAD all the same and the DELETE does not run.
    // The hint tells the user so.
    QVERIFY(run("WHENEVER SQLERROR CONTINUE\nBAD;\nDELETE FROM plus;")
                .contains(u"whatever WHENEVER SQLERROR says"_s));
    QCOMPARE(server.query(u"SELECT * FROM plus"_s), u"1\n"_s);

    // A slash behind a statement that already ended with a semicolon asks for it a second time.
    // The adapter runs it once and warns if it changes data; a query gets no warning. One row more
    // in the table, not two, proves it.
    const auto slash = [&](const char *sql) {
        return awaited(adapter->run(QString::fromUtf8(sql) + u";\n/"_s)).last().warning;
    };
    QVERIFY(slash("INSERT INTO plus VALUES (1)").contains(u"ran once"_s));
    QCOMPARE(slash("SELECT * FROM plus"), QString());
    QCOMPARE(server.query(u"SELECT * FROM plus"_s), u"1\n1\n"_s);

    adapter->setAutoCommit(false);
    // SET TRANSACTION alone already counts as an open transaction when auto-commit is off.
    QCOMPARE(run("SET TRANSACTION READ ONLY"), QString());
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    QCOMPARE(run("ROLLBACK"), QString());
    adapter->setAutoCommit(true);
    run("DROP TABLE plus");
}

// An ampersand outside quotes is refused. Inside quotes it is refused behind SET ECHO OFF, but R&D
// passes in a script without such commands and also behind DEFINE OFF.
void TestOracleAdapter::refusesWhatOnlySqlPlusCanDo_data()
{
    QTest::addColumn<QString>("line");
    QTest::addColumn<bool>("runs");
    const auto row = [](const char *line, bool runs) {
        QTest::newRow(line) << QString::fromLatin1(line) << runs;
    };
    row("@more.sql", false);
    row("CONNECT scott", false);
    row("host rm -r x", false);
    // ECHO OFF also stands in a row that runs, so it is the other setting that is refused, even
    // though a harmless query follows.
    row("SET ECHO OFF EXITC OFF\nSELECT 1 FROM dual;", false);
    row("DELETE FROM kept WHERE a = &a;", false);
    row("SET ECHO OFF\nSELECT '&a' FROM dual;", false);
    row("SELECT 'R&D' FROM dual;", true);
    row("SET ECHO OFF DEFINE OFF\nSELECT 'R&D' FROM dual;", true);
}

void TestOracleAdapter::refusesWhatOnlySqlPlusCanDo()
{
    QFETCH(QString, line);
    OracleServer &server = OracleServer::instance();
    const auto adapter = connected(server);
    // The CREATE TABLE in front is the probe: a script with a forbidden line must be turned down
    // as a whole before its first statement is sent.
    const auto outcomes = awaited(adapter->run(u"CREATE TABLE kept (a NUMBER);\n"_s + line));
    const bool failed = outcomes.last().error.has_value();
    QTEST(!failed, "runs");
    const bool isThere = server.statements().join(u'\n').contains(u"CREATE TABLE"_s);
    QCOMPARE(isThere, !failed); // nothing ran in front of it
    // Only a script that ran has made the table, and it has to go, or CREATE TABLE would fail in
    // the next data row.
    if (isThere)
        awaited(adapter->run(u"DROP TABLE kept"_s));
}

void TestOracleAdapter::changesSingleRowsWhereNobodyCounts()
{
    OracleServer &server = OracleServer::instance();
    server.setManner({.protocol = 314, .fieldVersion = 7, .verifier = 0x0B92});
    const auto adapter = connected(server);
    awaited(adapter->run(u"CREATE TABLE old (id NUMBER PRIMARY KEY, a NUMBER); "
                         "INSERT INTO old VALUES (1, 5); COMMIT"_s));
    const QString select = u"SELECT * FROM old"_s;
    const auto outcomes = awaited(adapter->run(select));
    const EditSource source = awaited(adapter->editSource(outcomes.last(), select));
    // The same number serves as key and as new value of A, so change(1) turns the row 1, 5 into 1,
    // 1.
    const auto change = [&](int id) {
        const SqlValue key{.kind = ValueKind::Int, .integer = id};
        return awaited(adapter->changeRows(source, {{.key = {key}, .values = {{"A", key}}}}, {}));
    };
    QVERIFY(!change(1).error);
    // No row has the key 9. That must come back as an error with no match, not as a change that
    // quietly did nothing, and the table must stay as it was.
    const RowsOutcome refused = change(9);
    QVERIFY(refused.error && refused.matches == 0);
    QCOMPARE(server.query(select), u"1\t1\n"_s);
    awaited(adapter->run(u"DROP TABLE old"_s));

    // Nothing finds a row there.
    awaited(adapter->run(u"CREATE TABLE notes (a NUMBER, b LONG)"_s));
    const QString notes = u"SELECT * FROM notes"_s;
    const auto shown = awaited(adapter->run(notes));
    // The table has no key and one of its columns is a LONG, so it cannot be edited; the reason
    // has to name that type so that the user understands why.
    const QString reason = awaited(adapter->editSource(shown.last(), notes)).readOnlyReason;
    QVERIFY2(reason.contains(u"(LONG)"_s), qPrintable(reason));
    awaited(adapter->run(u"DROP TABLE notes"_s));
}

// Starts the tests with an event loop but without a display; the timers and awaited calls above
// need the loop.
QTEST_GUILESS_MAIN(TestOracleAdapter)

#include "tst_oracle_adapter.moc"
