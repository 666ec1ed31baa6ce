/*
 * Tests the adapter for MySQL and MariaDB against a real server, and against a scripted one where
 * the server has to behave oddly. Each test runs for both global data rows: init() first sets what
 * the server tells of session changes and makes a new database, then the test connects to it. Most
 * tests run a script through the adapter and compare its outcomes, and many also ask the server
 * through MariaDbServer::query(), which is another session and so sees only what was committed.
 * Global settings outlive a test, so whoever changes one has to set it back or set it anew each
 * time.
 */
#include "engines/database_adapter.h"
#include "engines/database_admin.h"
#include "sql/statement.h"
#include "testing/fixtures/awaited.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/test_certificates.h"
#include "value_rows.h"

#include <QTest>

using namespace Qt::StringLiterals;

// Security, certificate and route keep their defaults here; tests that are about them set them on
// the login they get.
static ServerLogin settingsFor(const QString &database)
{
    const MariaDbServer &server = MariaDbServer::instance();
    ServerLogin login;
    login.host = u"127.0.0.1"_s;
    login.port = server.port();
    login.database = database;
    login.username = server.user();
    login.password = server.password();
    return login;
}

// awaited() throws what the connecting failed with, so a test goes on only with an adapter that is
// logged in.
static std::unique_ptr<DatabaseAdapter> connectedTo(const QString &database)
{
    auto adapter = createDatabaseAdapter(u"mariadb");
    awaited(adapter->connect(settingsFor(database)));
    return adapter;
}

// The rows of the last statement, "|" between cells and "/" between rows.
static QString rowsOf(const QList<StatementOutcome> &outcomes)
{
    if (outcomes.isEmpty())
        return {};
    const StatementOutcome &last = outcomes.last();
    // A failed statement gives its message and one without a table gives its count, so a test can
    // compare a single text whatever came back.
    if (last.error)
        return last.error->message;
    if (!last.table)
        return QString::number(last.count);
    QStringList rows;
    for (qint64 row = 0; row < last.table->rowCount(); ++row) {
        QStringList cells;
        for (int column = 0; column < int(last.table->columns().size()); ++column)
            cells.append(last.table->cell(row, column).toText());
        rows.append(cells.join(QLatin1Char('|')));
    }
    return rows.join(QLatin1Char('/'));
}

class TestMySqlAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase_data();
    void init();

    void knowsWhereItStands();
    void keepsLockedTables();
    void readsValuesByTheirType_data();
    void readsValuesByTheirType();
    void pointsAtASyntaxError_data();
    void pointsAtASyntaxError();
    void writesWholeFilesUnderARowLimit();
    void locksAllRowsUnderARowLimit();
    void keepsWhatTheLastStatementLeftBehind_data();
    void keepsWhatTheLastStatementLeftBehind();
    void profilesTheStatementOfTheUser();
    void readsOnBehindAProcedureThatFailed();
    void explainsWithoutChanging();
    void tellsTheWarningsOfWhatItWrote();
    void endsNoSessionInADatabaseOfNearlyThatName();
    void writesTheSameWhateverAServerBeginsWith();
    void knowsThatADeadlockEndedTheTransaction();
    void keepsTheTransactionOfACancelledStatement();
    void stopsAStatementOnTheServerThatRunsIt();
    void checksTheCertificateAsChosen_data();
    void checksTheCertificateAsChosen();
    void givesNoPasswordToAServerWithoutTls();
    void outlivesAServerThatHangsUpAtLogIn();
    void takesNoSubqueryForATable_data();
    void takesNoSubqueryForATable();
    void answersACallWithItsLastTable();
    void sendsNoLocalFile();
    void readsQuotesAsTheSessionDoes_data();
    void readsQuotesAsTheSessionDoes();
    void staysOutsideADatabaseThatWasThere();
    void keepsItsModesWhenATableIsGone();
    void storesNoOtherValueThanTheGiven();
    void editsRowsWithoutARealDate();
    void editsTablesThatKeepTheirHistory();
    void keepsTheTransactionWhenAStatementIsTooLong();

private:
    // Made anew by init() before each test function and data row, so the many tables called t do
    // not meet.
    QString m_database;
};

// All of it holds too where the server tells nothing by itself of what a statement did to the
// session, as older ones and proxies do.
void TestMySqlAdapter::initTestCase_data()
{
    QTest::addColumn<QString>("toldVariables");
    QTest::newRow("told") << u"character_set_client,character_set_results,sql_mode"_s;
    QTest::newRow("untold") << QString();
}

void TestMySqlAdapter::init()
{
    QFETCH_GLOBAL(QString, toldVariables);
    MariaDbServer &server = MariaDbServer::instance();
    // Global values hold for sessions that begin later, so this has to come before a test
    // connects. Changes of the schema are left untold in both rows, so the adapter has to find out
    // about a USE in some other way.
    server.query(u"SET GLOBAL session_track_schema = 0, "
                 "GLOBAL session_track_system_variables = '%1'"_s.arg(toldVariables));
    m_database = server.createDatabase();
}

void TestMySqlAdapter::knowsWhereItStands()
{
    MariaDbServer &server = MariaDbServer::instance();
    const QString archive = server.createDatabase();
    // Both databases get the same table, so that a DELETE that lands in the wrong one shows.
    for (const QString &database : {m_database, archive})
        server.query(u"CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('kept')"_s, database);
    const auto adapter = connectedTo(m_database);
    QCOMPARE(awaited(adapter->run(u"USE "_s + archive)).last().database, archive);
    QCOMPARE(adapter->currentDatabase(), archive);

    // The last USE counts, so the session stands in the archive before the next run.
    awaited(
        adapter->run(u"SET session_track_schema = 0; USE %1; USE %2"_s.arg(m_database, archive)));
    const QString script = u"DELETE FROM t; SET NAMES latin1"_s;
    // The run names its own database and has to go there first: the DELETE empties t in
    // m_database, and the archive keeps its row. The script ends with the session in latin1.
    QCOMPARE(awaited(adapter->run(script, {.database = m_database})).last().database, m_database);
    // This names no database and so stays in m_database. The second letter does not exist in
    // latin1, so it arrives whole only if the adapter noticed the SET NAMES of the run before.
    awaited(adapter->run(u"INSERT INTO t VALUES ('\u00e4\u0436')"_s));
    const QString rows = u"SELECT a FROM t"_s;
    QCOMPARE(server.query(rows, archive), u"kept\n"_s);
    QCOMPARE(server.query(rows, m_database), u"\u00e4\u0436\n"_s);
}

// LOCK TABLES holds until UNLOCK TABLES, but a START TRANSACTION lets go of the locks without a
// word. So with auto commit off the adapter has to open and end transactions here in a way that
// does not begin one by that statement.
void TestMySqlAdapter::keepsLockedTables()
{
    const MariaDbServer &server = MariaDbServer::instance();
    const auto adapter = connectedTo(m_database);
    adapter->setAutoCommit(false);
    awaited(adapter->run(u"CREATE TABLE t (a INT PRIMARY KEY, b INT); INSERT INTO t VALUES (1, 1);"
                         "COMMIT; LOCK TABLES t WRITE"_s));
    // Another session tries to read t and gives up after one second. An error counts as locked.
    const auto isLocked = [&] {
        try {
            server.query(u"SET lock_wait_timeout = 1; SELECT * FROM t"_s, m_database);
            return false;
        } catch (const std::runtime_error &) {
            return true;
        }
    };
    const QString read = u"SELECT * FROM t"_s;
    // The second cell shows the autocommit of the session itself: "1|1" means that b is 1 and that
    // the server commits by itself again.
    const auto state
        = [&] { return rowsOf(awaited(adapter->run(u"SELECT b, @@autocommit FROM t"_s))); };
    // Explaining must not cost the lock either, although it may need a transaction around it to
    // undo what it does.
    awaited(adapter->explain(u"EXPLAIN "_s + read, {}));
    QVERIFY(isLocked());
    QCOMPARE(awaited(adapter->run(u"UPDATE t SET b = 2"_s)).last().transaction,
             TransactionState::Open);
    awaited(adapter->run(u"ROLLBACK"_s));
    QVERIFY(isLocked());
    // The UPDATE to 2 is undone, so there really was a transaction to roll back.
    QCOMPARE(state(), u"1|1"_s);
    // The key 1 is taken, so this fails. The rollback after it must again leave the lock, which
    // the check behind the next UPDATE shows.
    QVERIFY(awaited(adapter->run(u"INSERT INTO t VALUES (1, 2)"_s)).last().error);
    awaited(adapter->run(u"ROLLBACK"_s));

    adapter->setAutoCommit(true);
    awaited(adapter->run(u"UPDATE t SET b = 3"_s));
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QCOMPARE(state(), u"3|1"_s);
    QVERIFY(isLocked());
    awaited(adapter->run(u"UNLOCK TABLES"_s));
    QVERIFY(!isLocked());
}

void TestMySqlAdapter::readsValuesByTheirType_data()
{
    addValueColumns();
    const auto row = addValueRow;
    row("BIGINT", "-9223372036854775808", ValueKind::Int, "-9223372036854775808");
    // The largest value of a signed 64-bit integer is still read as one. The unsigned maximum in
    // the next row does not fit and stays a text of digits.
    row("BIGINT UNSIGNED", "9223372036854775807", ValueKind::Int, "9223372036854775807");
    row("BIGINT UNSIGNED", "18446744073709551615", ValueKind::Decimal, "18446744073709551615");
    // The server sends a BIT as raw bytes, so they have to be put together to a number first; 64
    // set bits are again too many for a signed integer.
    row("BIT(1)", "b'1'", ValueKind::Int, "1");
    row("BIT(64)", "0xFFFFFFFFFFFFFFFF", ValueKind::Decimal, "18446744073709551615");
    row("YEAR", "2024", ValueKind::Int, "2024");
    // As an integer this would lose its zeros, like the ZEROFILL column below, where 42 is shown
    // as 00000042. Both are therefore kept as decimal texts.
    row("YEAR", "0", ValueKind::Decimal, "0000");
    row("INT(8) ZEROFILL", "42", ValueKind::Decimal, "00000042");
    row("DOUBLE", "0.1", ValueKind::Double, "0.1");
    row("DOUBLE", "100000", ValueKind::Double, "100000");
    // A fixed number of decimals belongs to the value as shown: 1.5 comes back as 1.50, which a
    // double could not keep.
    row("DOUBLE(9, 2)", "1.5", ValueKind::Decimal, "1.50");
    row("DECIMAL(40, 20)", "12345678901234567890.12345678901234567890", ValueKind::Decimal,
        "12345678901234567890.12345678901234567890");
    row("VARCHAR(20)", "'Zoë 🐘'", ValueKind::Text, "Zoë 🐘");
    row("VARCHAR(20) CHARACTER SET latin1", "'Zoë'", ValueKind::Text, "Zoë");
    row("VARCHAR(20)", "''", ValueKind::Text, "");
    row("VARCHAR(20)", "NULL", ValueKind::Null, "");
    row("JSON", "'{\"a\": null}'", ValueKind::Text, "{\"a\": null}");
    // MariaDB has a type of its own for this, MySQL has not.
    if (!MariaDbServer::isMySql())
        row("UUID", "'123e4567-e89b-12d3-a456-426655440000'", ValueKind::Text,
            "123e4567-e89b-12d3-a456-426655440000");
    // The length is given because a C string would end at the zero byte.
    row("BLOB", "x'410042'", ValueKind::Bytes, QByteArray("A\0B", 3));
    row("DATE", "'9999-12-31'", ValueKind::Date, "9999-12-31");
    // Beyond a day and below zero, so no time of day can hold it. The three decimals of the type
    // turn .5 into .500.
    row("TIME(3)", "'-838:59:58.5'", ValueKind::Time, "-838:59:58.500");
    // Much of Europe skips this hour when its clocks go forward, so a way through local time would
    // move the value.
    row("DATETIME(6)", "'2024-03-31 02:30:00.000001'", ValueKind::DateTime,
        "2024-03-31 02:30:00.000001");
}

void TestMySqlAdapter::readsValuesByTheirType()
{
    QFETCH(QString, type);
    QFETCH(QString, literal);
    const auto adapter = connectedTo(m_database);
    const auto table = awaited(adapter->query(
        u"CREATE TABLE t (v %1); INSERT INTO t VALUES (%2); SELECT v FROM t"_s.arg(type, literal)));
    QCOMPARE(table->rowCount(), 1);
    const CellView cell = table->cell(0, 0);
    QTEST(cell.kind, "kind");
    // Integers and doubles are held as numbers and are compared by their text. Other kinds are
    // compared byte by byte, so that a zero byte inside a BLOB counts.
    const bool isNumber = cell.kind == ValueKind::Int || cell.kind == ValueKind::Double;
    QTEST(isNumber ? cell.toText().toUtf8() : cell.toValue().bytes, "text");
}

void TestMySqlAdapter::pointsAtASyntaxError_data()
{
    // The ^ marks where the error must be found and is taken out before the script runs. The
    // server names a line and quotes what follows the error, cut when it is long and empty at the
    // end of a statement; the three rows stand for these cases. The place counts from the start of
    // the whole script, in the units of a QString, where the elephant takes two.
    QTest::addColumn<QString>("script");
    QTest::newRow("in the second statement") << u"SELECT 1;\n-- '🐘'\nSELECT 't t', a t ^t"_s;
    QTest::newRow("before a long rest")
        << u"SELECT 1,\n2 FRM ^t"_s + u" WHERE a = 'it''s' AND\n b = 1"_s.repeated(5);
    QTest::newRow("at the end") << u"SELECT\n1 +^"_s;
}

void TestMySqlAdapter::pointsAtASyntaxError()
{
    QFETCH(QString, script);
    const qsizetype place = script.indexOf(u'^');
    const auto adapter = connectedTo(m_database);
    // remove() changes the script itself. The place was taken before, and as nothing ahead of it
    // goes away, it is right for the shortened text too.
    const auto outcomes = awaited(adapter->run(script.remove(place, 1)));
    QVERIFY(outcomes.last().error);
    QVERIFY2(outcomes.last().error->position == place, qPrintable(outcomes.last().error->message));
}

// The row limit is for what is shown. The file has to get all 100 rows, while the SELECT before it
// stops at 10.
void TestMySqlAdapter::writesWholeFilesUnderARowLimit()
{
    const auto adapter = connectedTo(m_database);
    const QString file = MariaDbServer::instance().filePath(m_database);
    const QString script = u"SELECT seq FROM seq_1_to_100;"
                           "SELECT seq FROM seq_1_to_100 INTO OUTFILE '%1'; SHOW CHARACTER SET"_s;
    const auto outcomes
        = awaited(adapter->run(MariaDbServer::adapted(script.arg(file)), {.rowLimit = 10}));
    QCOMPARE(outcomes.size(), 3);
    QCOMPARE(outcomes[0].count, 10);
    QVERIFY(outcomes[0].moreRows);
    QCOMPARE(outcomes[1].count, 100);
    // The limit has to be back after the statement that had to do without it; the server knows
    // more than ten character sets.
    QVERIFY(outcomes[2].moreRows);
    QFile written(file);
    QVERIFY(written.open(QFile::ReadOnly));
    QCOMPARE(written.readAll().count('\n'), 100);
}

void TestMySqlAdapter::locksAllRowsUnderARowLimit()
{
    const auto adapter = connectedTo(m_database);
    // A limit of 10 on the server would lock about as many rows and leave the rest to others. The
    // user asked for all 20, so they have to be locked although 10 are shown.
    const QString script = u"CREATE TABLE t AS SELECT seq FROM seq_1_to_20; SELECT seq FROM t;"
                           "BEGIN; SELECT seq FROM t FOR UPDATE"_s;
    const auto outcomes = awaited(adapter->run(MariaDbServer::adapted(script), {.rowLimit = 10}));
    QCOMPARE(outcomes.last().count, 10);
    QVERIFY(outcomes.last().moreRows);
    // SKIP LOCKED returns the rows that nobody holds, so an empty answer means that all 20 are
    // locked.
    QCOMPARE(
        MariaDbServer::instance().query(u"SELECT seq FROM t FOR UPDATE SKIP LOCKED"_s, m_database),
        QString());
}

void TestMySqlAdapter::keepsWhatTheLastStatementLeftBehind_data()
{
    // Each script ends by asking for something that the statement before it left in the session,
    // or that an earlier SET chose. A statement that the adapter slips in between on its own
    // account could spoil the answer.
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("rows");
    QTest::newRow("affected rows") << "DELETE FROM t WHERE a < 3; SELECT ROW_COUNT()"
                                   << "2";
    // Counts the rows as if there were no LIMIT: t holds 3, though one is returned.
    QTest::newRow("found rows") << "SELECT SQL_CALC_FOUND_ROWS a FROM t LIMIT 1;"
                                   "SELECT FOUND_ROWS()"
                                << "3";
    QTest::newRow("warnings") << "SELECT 1 / 0; SHOW WARNINGS"
                              << "Warning|1365|Division by 0";
    QTest::newRow("warning count") << "INSERT IGNORE INTO t VALUES ('x'); SELECT @@warning_count"
                                   << "1";
    // The user's limit of 2 is below the 10 of the run and has to win.
    QTest::newRow("limit of its own") << "SET sql_select_limit = 2; SELECT a FROM t"
                                      << "1/2";
    // The user's limit is above that of the run. The rows may be held to 10, but the variable must
    // still read 20.
    QTest::newRow("limit above ours") << "SET sql_select_limit = 20; SELECT a FROM t;"
                                         "SELECT @@sql_select_limit"
                                      << "20";
    QTest::newRow("no rows at all") << "SELECT a FROM t; SET sql_select_limit = 0; SELECT a FROM t"
                                    << "";
    // A variable keeps the collation that the connection had when it was set. Compared with a
    // column of another one, the server may refuse to mix the two.
    QTest::newRow("variable") << "CREATE TABLE names (a TEXT); INSERT INTO names VALUES ('abc');"
                                 "SET @n = 'abc'; SELECT a FROM names WHERE a = @n"
                              << "abc";
    // This collation belongs to latin1 alone, so the statement fails if the adapter quietly puts
    // the session back to another character set.
    QTest::newRow("character set") << "SET NAMES latin1; SELECT 'a' COLLATE latin1_german1_ci"
                                   << "a";
    // The opposite case: latin1 has no such letter, so this statement has to travel in another
    // character set than the user chose.
    QTest::newRow("letters it lacks") << "SET NAMES latin1; SELECT 'a'; SELECT 'ж'"
                                      << "ж";
}

void TestMySqlAdapter::keepsWhatTheLastStatementLeftBehind()
{
    QFETCH(QString, script);
    const auto adapter = connectedTo(m_database);
    // The table is made in a call of its own, so that the run below begins with the script's first
    // statement.
    awaited(adapter->execute(u"CREATE TABLE t (a INT); INSERT INTO t VALUES (1), (2), (3)"_s));
    QTEST(rowsOf(awaited(adapter->run(script, {.rowLimit = 10}))), "rows");
}

// SHOW PROFILE tells of the last statement that was profiled. "Opening tables" is there if that is
// the user's SELECT, and is missing if the adapter sent some small statement of its own in
// between.
void TestMySqlAdapter::profilesTheStatementOfTheUser()
{
    const auto adapter = connectedTo(m_database);
    const QString steps = rowsOf(awaited(
        adapter->run(u"CREATE TABLE t (a INT); SET profiling = 1; SELECT a FROM t; SHOW PROFILE"_s,
                     {.rowLimit = 100})));
    QVERIFY2(steps.contains("Opening tables"_L1), qPrintable(steps));
}

// The procedure changes the character set and then fails. The answer to a failed statement carries
// no news of changed variables, so the adapter has to look for itself; otherwise the next text
// would be read as gbk. The semicolons inside BEGIN and END must not split the script.
void TestMySqlAdapter::readsOnBehindAProcedureThatFailed()
{
    const auto adapter = connectedTo(m_database);
    const QString call = u"CREATE PROCEDURE p() BEGIN SET NAMES gbk; SIGNAL SQLSTATE '45000'; END;"
                         "CALL p()"_s;
    QVERIFY(awaited(adapter->run(call)).last().error);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 'ж'"_s))), u"ж"_s);
}

void TestMySqlAdapter::explainsWithoutChanging()
{
    const MariaDbServer &server = MariaDbServer::instance();
    const auto adapter = connectedTo(m_database);
    // The server may carry out a subquery in FROM while it merely explains a statement. del() then
    // really deletes, so a row missing at the end shows that the adapter let it happen.
    awaited(adapter->execute(
        u"CREATE TABLE t (a INT); INSERT INTO t VALUES (1);"
        "CREATE FUNCTION del() RETURNS INT DETERMINISTIC BEGIN DELETE FROM t; RETURN 1; END"_s));
    const auto explain = [&adapter](const char *statement) {
        return awaited(
            adapter->explain(explainSql(adapter->dialect(), QString::fromLatin1(statement)), {}));
    };
    // The second round explains inside the user's transaction, with row 2 not yet committed.
    // Undoing too much would lose that row and end the transaction; undoing too little would lose
    // both rows.
    for (const bool inTransaction : {false, true}) {
        if (inTransaction)
            awaited(adapter->execute(u"BEGIN; INSERT INTO t VALUES (2)"_s));
        explain("SELECT * FROM (SELECT del() a) b");
        explain("UPDATE t, (SELECT del() a) b SET t.a = b.a");
        const auto plan = explain("UPDATE t SET a = 3");
        // The plan names the table in a cell of its own, which shows that a real plan came back
        // and not merely an empty answer.
        QVERIFY2(rowsOf(plan).contains("|t|"_L1), qPrintable(rowsOf(plan)));
        const auto state = inTransaction ? TransactionState::Open : TransactionState::None;
        QCOMPARE(plan.last().transaction, state);
        QCOMPARE(adapter->transactionState(), state);
    }
    awaited(adapter->execute(u"COMMIT"_s));
    // Row 1 outlived both rounds and row 2 the second, and neither became 3.
    QCOMPARE(server.query(u"SELECT a FROM t"_s, m_database), u"1\n2\n"_s);
}

void TestMySqlAdapter::tellsTheWarningsOfWhatItWrote()
{
    const auto adapter = connectedTo(m_database);
    // An empty sql_mode makes the server cut a text that is too long and warn, where a strict one
    // would refuse it.
    const auto outcomes = awaited(adapter->run(MariaDbServer::adapted(
        u"SET sql_mode = ''; CREATE TABLE t (a CHAR(2), b CHAR(2));"
        "DROP TABLE IF EXISTS other; SELECT 1 / 'x'; INSERT INTO t VALUES ('ab', 'abc');"
        "INSERT INTO t VALUES ('abc', 'abc'); INSERT INTO t SELECT 'abc', 'a' FROM seq_1_to_100;"
        "ALTER TABLE t MODIFY a CHAR(1);"
        "INSERT INTO t VALUES ('abc', 'a');"
        "/* then */ SELECT ROW_COUNT()"_s)));
    QStringList warnings;
    for (const StatementOutcome &outcome : outcomes)
        warnings.append(outcome.warning);
    // One entry for each of the ten statements. DROP and SELECT are not writes of rows and stay
    // silent. The ALTER cuts a in 1 + 1 + 100 = 102 rows, told as one and 101 more. The last
    // INSERT cuts a text too but has no warning here, since asking for it would change what the
    // ROW_COUNT() after it answers; the comment in front of that SELECT must not hide this.
    const QStringList expected{{},
                               {},
                               {},
                               {},
                               "Data truncated for column 'b' at row 1",
                               "Data truncated for column 'a' at row 1 (and 1 more)",
                               "Data truncated for column 'a' at row 1 (and 99 more)",
                               "Data truncated for column 'a' at row 1 (and 101 more)",
                               {},
                               {}};
    QCOMPARE(warnings, expected);
    QCOMPARE(rowsOf(outcomes), u"1"_s);
}

void TestMySqlAdapter::endsNoSessionInADatabaseOfNearlyThatName()
{
    // Differs from the first name by its capital letters alone, so a comparison that ignores case
    // would take both for the same database.
    const QString twin = m_database.toUpper();
    MariaDbServer::instance().query(u"CREATE DATABASE "_s + twin);
    const auto adapter = connectedTo(m_database);
    const auto there = connectedTo(m_database);
    const auto beside = connectedTo(twin);
    // Just the session of "there" is counted: neither the one that does the work, which is in the
    // same database, nor the one beside it.
    QCOMPARE(awaited(disconnectSessions(*adapter, m_database, CancelToken())), 1);
    const QString number = QString::number(beside->sessionNumber());
    // The same number as before shows that this session went on, and was not ended and opened
    // again unseen.
    QCOMPARE(rowsOf(awaited(beside->run(u"SELECT CONNECTION_ID()"_s))), number);
}

void TestMySqlAdapter::writesTheSameWhateverAServerBeginsWith()
{
    const MariaDbServer &server = MariaDbServer::instance();
    ServerLogin login = settingsFor(m_database);
    login.username = u"plain_"_s + m_database; // the server's own user may do as it likes
    // The server runs init_connect at the start of each session of an ordinary user. It sets what
    // would do harm unseen: a character set without these letters, no commit after a write, and
    // names without quotes.
    server.query(u"CREATE USER plain_%2 IDENTIFIED BY '%1'; GRANT ALL ON %2.* TO plain_%2;"
                 "SET GLOBAL init_connect = 'SET NAMES latin1, autocommit = 0, "
                 "sql_quote_show_create = 0'"_s.arg(QString(login.password).replace(u'\'', "''"_L1),
                                                    m_database));
    const auto adapter = createDatabaseAdapter(u"mariadb");
    awaited(adapter->connect(login));
    awaited(adapter->run(u"CREATE TABLE t (a TEXT); INSERT INTO t VALUES ('ж😀')"_s));
    awaited(adapter->runIn(m_database, u"INSERT INTO t VALUES ('é')"_s));
    // This is a global setting of a server that the other tests share, so it has to be emptied
    // again.
    server.query(u"SET GLOBAL init_connect = ''"_s);
    // Read by another session: the letters are whole and both rows are committed, so latin1 and
    // autocommit = 0 had no effect.
    QCOMPARE(server.query(u"SELECT a FROM t"_s, m_database), u"ж😀\né\n"_s);
    const QString text = rowsOf(awaited(adapter->run(u"SHOW CREATE TABLE t"_s)));
    QVERIFY2(text.startsWith("t|CREATE TABLE `t`"_L1), qPrintable(text));
}

void TestMySqlAdapter::knowsThatADeadlockEndedTheTransaction()
{
    const auto first = connectedTo(m_database);
    const auto second = connectedTo(m_database);
    awaited(first->execute(
        u"CREATE TABLE t (id INT PRIMARY KEY, a INT); INSERT INTO t VALUES (1, 0), (2, 0)"_s));
    // The server ends the transaction that changed less.
    awaited(first->execute(u"BEGIN; UPDATE t SET a = 1 WHERE id = 1"_s));
    // Three more rows make this the larger transaction, so the choice falls on the first one.
    awaited(second->execute(u"BEGIN; UPDATE t SET a = 2 WHERE id = 2;"
                            "INSERT INTO t VALUES (3, 0), (4, 0), (5, 0)"_s));
    // Not awaited yet, because it waits for row 1, which the first session holds.
    auto waiting = second->run(u"UPDATE t SET a = 2 WHERE id = 1"_s);
    const MariaDbServer &server = MariaDbServer::instance();
    const QString waits = server.isMySql() ? u"performance_schema.data_lock_waits"_s
                                           : u"information_schema.innodb_lock_waits"_s;
    // Goes on only when the server itself lists the wait. Without this the first session could ask
    // for row 2 before the second stands in line for row 1.
    while (server.query(u"SELECT COUNT(*) > 0 FROM "_s + waits) != u"1\n"_s)
        QTest::qWait(10);

    // Closes the circle: the first session holds row 1 and wants row 2, the second the other way
    // round.
    const auto outcome = awaited(first->run(u"UPDATE t SET a = 1 WHERE id = 2"_s));
    QCOMPARE(outcome.last().error->number, 1213);
    // With error 1213 the server has rolled back the whole transaction and not just this
    // statement, so the adapter may not go on showing it as open.
    QCOMPARE(outcome.last().transaction, TransactionState::None);
    // With the locks of the first session gone, the waiting UPDATE goes through, and its own
    // transaction is still there.
    QVERIFY(!awaited(std::move(waiting)).last().error);
    QCOMPARE(second->transactionState(), TransactionState::Open);
}

// MySQL calls the SLEEP() itself a success when it is stopped.
static const QString endless = u"SELECT 1 FROM information_schema.ENGINES WHERE SLEEP(60) = 0"_s;

// Ending the session would stop the statement too, but would take the open transaction with it. So
// the statement alone is stopped, and the row inserted before it can still be committed.
void TestMySqlAdapter::keepsTheTransactionOfACancelledStatement()
{
    const auto adapter = connectedTo(m_database);
    awaited(adapter->execute(u"CREATE TABLE t (a INT); BEGIN; INSERT INTO t VALUES (1)"_s));
    const CancelToken cancel;
    auto run = adapter->run(endless, {.cancel = cancel});
    cancel.cancel();
    const auto outcome = awaited(std::move(run));
    QCOMPARE(outcome.last().error->kind, EngineError::Cancelled);
    // The outcome is certain: the user need not wonder whether the statement took effect.
    QVERIFY(!outcome.last().error->mayHaveRun);
    QCOMPARE(outcome.last().transaction, TransactionState::Open);
    awaited(adapter->execute(u"COMMIT"_s));
    QCOMPARE(MariaDbServer::instance().query(u"SELECT a FROM t"_s, m_database), u"1\n"_s);
}

// A name may lead to another server each time, where the number of the session is a stranger's.
void TestMySqlAdapter::stopsAStatementOnTheServerThatRunsIt()
{
    ServerLogin login = settingsFor(m_database);
    // The route is a function that reads this number whenever it is called. After the login it is
    // set to 1, so a cancel that dialled by the route again would not reach the server; it has to
    // go where the session already is.
    const auto port = std::make_shared<std::atomic<quint16>>(login.port);
    login.route = [port] { return DialAddress{u"127.0.0.1"_s, *port}; };
    const auto adapter = createDatabaseAdapter(u"mariadb");
    awaited(adapter->connect(login));
    *port = 1;
    const CancelToken cancel;
    // Leaves the statement time to start. The adapter is the timer's context, so nothing fires
    // once it is gone.
    QTimer::singleShot(100, adapter.get(), [cancel] { cancel.cancel(); });
    const auto outcome = awaited(adapter->run(endless, {.cancel = cancel}));
    QCOMPARE(outcome.last().error->kind, EngineError::Cancelled);
    QVERIFY(!outcome.last().error->mayHaveRun);
}

void TestMySqlAdapter::checksTheCertificateAsChosen_data()
{
    // The row names are data as well: the test turns them into the security mode. The first two
    // modes ask for no check, so even a foreign authority is accepted, yet the link has to be
    // encrypted in all four.
    QTest::addColumn<bool>("checksChain");
    QTest::addColumn<bool>("checksName");
    QTest::newRow("preferred") << false << false;
    QTest::newRow("required") << false << false;
    QTest::newRow("verify_ca") << true << false;
    QTest::newRow("verify_identity") << true << true;
}

void TestMySqlAdapter::checksTheCertificateAsChosen()
{
    QFETCH(bool, checksChain);
    QFETCH(bool, checksName);
    const TestCertificates &certificates = TestCertificates::instance();
    const quint16 port = MariaDbServer::instance().port();
    bool blamesName = false;
    const auto connects = [&](const QString &name, bool byRoute, const QString &authority) {
        blamesName = false;
        ServerLogin login = settingsFor(m_database);
        login.host = name;
        login.security = linkSecurityOf(QString::fromLatin1(QTest::currentDataTag()));
        login.caCertPath = authority;
        if (byRoute)
            login.route = [port] { return DialAddress{u"127.0.0.1"_s, port}; };
        const auto adapter = createDatabaseAdapter(u"mysql");
        try {
            awaited(adapter->connect(login));
        } catch (const EngineError &error) {
            blamesName = error.message.contains("is not for \"" + name);
            return false;
        }
        const auto ask = [&adapter](const char *statement) {
            return rowsOf(awaited(adapter->run(QString::fromLatin1(statement))));
        };
        // What TLS itself sends on an idle link must not pass for a farewell.
        const QString session = ask("SELECT CONNECTION_ID()");
        // A plain link has an empty value in the second cell, which gives "Ssl_cipher|". The same
        // session number afterwards shows that the adapter did not connect anew in between.
        return ask("SHOW STATUS LIKE 'Ssl_cipher'") != u"Ssl_cipher|"_s
            && ask("SELECT CONNECTION_ID()") == session;
    };
    const QString own = certificates.authorityFile();
    const QString foreign = certificates.foreignAuthorityFile();
    QVERIFY(connects(u"localhost"_s, false, own));
    QVERIFY(connects(u"db.test"_s, true, own));
    QCOMPARE(connects(u"localhost"_s, false, foreign), !checksChain);
    // A certificate from an unknown authority must not be reported as one with the wrong name.
    QVERIFY(!blamesName);
    QCOMPARE(connects(u"db.test"_s, true, foreign), !checksChain);
    // The certificate is good for localhost and db.test, not for this address, so only the mode
    // that checks names refuses it, and it has to say why.
    QCOMPARE(connects(u"127.0.0.1"_s, false, own), !checksName);
    QCOMPARE(blamesName, checksName);
    QCOMPARE(connects(u"other.test"_s, true, own), !checksName);
    // The missing file matters only to the modes that check the chain.
    QCOMPARE(connects(u"localhost"_s, false, u"/missing.pem"_s), !checksChain);
}

// A packet begins with three bytes for its length, the lowest first, and one for its number. Just
// the first length byte is filled in, so the content must stay below 256 bytes.
static QByteArray packet(char number, const QByteArray &content)
{
    return QByteArray(1, char(content.size())) + QByteArray(2, '\0') + number + content;
}

// Of a server without TLS: protocol 4.1 and ways of logging in by name.
static QByteArray greeting()
{
    // Kept as a QByteArray of one zero byte, since a zero inside a string literal would end it
    // when it is joined. The bytes that a client mixes into its password come in two pieces, 8 and
    // 12 long.
    const QByteArray zero(1, '\0');
    return packet(0,
                  "\x0a"
                  "8.0.40"
                      + zero + QByteArray(4, '\1') + "scramble" + zero
                      + QByteArray("\x00\x82\xff\x02\x00\x08\x00\x15", 8) + QByteArray(10, '\0')
                      + "scrambled tw" + zero + "mysql_native_password" + zero);
}

// The server then asks for the password itself.
static QByteArray greetingAskingBy(const QByteArray &way)
{
    // The number is 2, since the greeting had 0 and the client's answer takes 1. The first of the
    // two zero bytes ends the name of the way.
    return greeting() + packet(2, '\xfe' + way + QByteArray(2, '\0'));
}

// The library has a link then, and no connection in it.
void TestMySqlAdapter::outlivesAServerThatHangsUpAtLogIn()
{
    const QByteArray done("\0\0\0\x02\0\0\0", 7);
    const QByteArray moreFollows("\0\0\0\x0a\0\0\0", 7);
    using Step = ScriptedServer::Step;
    // The login itself succeeds. The adapter's first SET then gets the last thing the script has
    // to say, so connect() has to come back with an error from there, without a crash or an
    // endless wait. Numbers begin anew with each command, hence the 1.
    const ScriptedServer server({{Step::Send, greeting()},
                                 {Step::Hear, "mysql_native_password"},
                                 {Step::Send, packet(2, done)},
                                 {Step::Hear, "SET "},
                                 {Step::Send, packet(1, moreFollows)}});
    ServerLogin login = settingsFor(m_database);
    login.port = server.port();
    login.database.clear();
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(createDatabaseAdapter(u"mysql")->connect(login)));
}

void TestMySqlAdapter::givesNoPasswordToAServerWithoutTls()
{
    // Both ways have the client send the password as it is, so on a plain link whoever listens
    // could read it.
    for (const QByteArray way : {"mysql_clear_password", "dialog"}) {
        for (const char *mode :
             {"disabled", "preferred", "required", "verify_ca", "verify_identity"}) {
            // The expected text does not come from a client, so whatever the adapter sends after
            // the greeting ends up in unexpected().
            const ScriptedServer server(
                {{ScriptedServer::Step::Send, greetingAskingBy(way)},
                 {ScriptedServer::Step::Expect, QByteArray(10'000, ' ')}}); // all that comes
            ServerLogin login = settingsFor(m_database);
            login.port = server.port();
            login.security = linkSecurityOf(QString::fromLatin1(mode));
            login.caCertPath = TestCertificates::instance().authorityFile();
            QString refusal;
            try {
                awaited(createDatabaseAdapter(u"mysql")->connect(login));
            } catch (const EngineError &error) {
                refusal = error.message;
            }
            // Modes below Encrypted may go on over a plain link: they answer the greeting with the
            // user's name and stop when asked for the password. The others have to give up on the
            // greeting itself, before they send anything.
            const bool mayAnswer = login.security < LinkSecurity::Encrypted;
            QVERIFY2(refusal.contains(mayAnswer ? "Turn SSL on"_L1 : "does not encrypt"_L1),
                     qPrintable(refusal));
            // The adapter may have failed before the server has read its last bytes, so this waits
            // for them. The two checks below then see the complete text.
            QTRY_VERIFY(!mayAnswer || server.unexpected().contains(login.username.toUtf8()));
            QCOMPARE(server.unexpected().isEmpty(), !mayAnswer);
            QVERIFY(!server.unexpected().contains(login.password.toUtf8()));
        }
    }
}

void TestMySqlAdapter::takesNoSubqueryForATable_data()
{
    QTest::addColumn<QString>("statement");
    QTest::addColumn<QString>("table");
    // The one row where a table is wanted: the alias b has to lead back to orders.
    QTest::newRow("table") << "SELECT b.a FROM orders b"
                           << "orders";
    // Here orders is merely the name of a subquery on the archive. Taking it for the table of that
    // name would write changes to rows that the user has not seen.
    QTest::newRow("subquery") << "SELECT a FROM (SELECT a FROM archive) orders"
                              << "";
    // A sort makes the server name the tables below, by the columns' names above.
    QTest::newRow("view")
        << "SELECT earlier.a FROM earlier JOIN orders ON orders.a = earlier.a ORDER BY 1"
        << "";
    QTest::newRow("other name")
        << "SELECT x.* FROM archive, (SELECT a - 1 AS b, a FROM orders) x ORDER BY 1"
        << "";
    // A WITH hides the real table of the same name for this statement, so its rows are those of
    // the archive.
    QTest::newRow("WITH") << "WITH orders AS (SELECT a FROM archive) SELECT a FROM orders"
                          << "";
    // The WITH is not what is read: orders is an alias for the view here. So neither the alias nor
    // the name of the WITH may pass for the table.
    QTest::newRow("view by the name of a WITH")
        << "WITH orders AS (SELECT 1) SELECT orders.a FROM earlier orders ORDER BY 1"
        << "";
}

void TestMySqlAdapter::takesNoSubqueryForATable()
{
    QFETCH(QString, statement);
    const auto adapter = connectedTo(m_database);
    // The tables are made in the same run, so the outcome that counts is the last one.
    // editSource() gets the statement alone and not the whole script.
    const auto outcomes = awaited(
        adapter->run(u"CREATE TABLE orders (a INT PRIMARY KEY); CREATE TABLE archive (a INT);"
                     "CREATE VIEW earlier AS SELECT y.a FROM orders x JOIN orders y "
                     "ON y.a = x.a - 1; "_s
                     + statement));
    const EditSource source = awaited(adapter->editSource(outcomes.last(), statement));
    QTEST(source.table, "table");
}

void TestMySqlAdapter::answersACallWithItsLastTable()
{
    const auto adapter = connectedTo(m_database);
    awaited(adapter->run(u"CREATE PROCEDURE p() BEGIN SELECT 1; SELECT 2; DO 0; END"_s));
    // The call gives two tables and then a plain end. The last table counts, so the cell is 2.
    QCOMPARE(awaited(adapter->query(u"CALL p()"_s))->cell(0, 0).integer, 2);
    // Across statements it is different: DO is the last one and has no table, so an empty one
    // comes back and not the rows of SELECT 3.
    QCOMPARE(awaited(adapter->queryIn(m_database, u"SELECT 3; DO 0"_s))->rowCount(), 0);
}

// With LOCAL the server asks the client to send a file of its own machine, and a server could do
// so for a file of its choice. The adapter has to refuse; the path is one that Linux systems
// usually have, so the error should not come from a missing file.
void TestMySqlAdapter::sendsNoLocalFile()
{
    const auto adapter = connectedTo(m_database);
    const auto outcomes = awaited(adapter->run(
        u"CREATE TABLE t (a TEXT); LOAD DATA LOCAL INFILE '/etc/hostname' INTO TABLE t"_s));
    QVERIFY(outcomes.last().error);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT COUNT(*) FROM t"_s))), u"0"_s);
}

void TestMySqlAdapter::readsQuotesAsTheSessionDoes_data()
{
    // Where a statement ends depends on how quotes are read, and the script itself changes that on
    // its way. Under NO_BACKSLASH_ESCAPES, 'a\' is complete; read with escapes it would swallow
    // the semicolon after it. Under ANSI_QUOTES, "a\" is a name, in which a backslash is an
    // ordinary letter.
    QTest::addColumn<QString>("script");
    QTest::newRow("no escapes")
        << u"SET sql_mode = 'NO_BACKSLASH_ESCAPES'; SELECT 'a\\'; SELECT ';'; SET sql_mode = '';"
           "SELECT 'it\\'s;'"_s;
    QTest::newRow("names in double quotes")
        << u"CREATE TABLE `a\\` (b INT); SET sql_mode = 'ANSI_QUOTES'; SELECT \"b\" FROM \"a\\\";"
           "SET sql_mode = ''; SELECT \"it's;\""_s;
}

void TestMySqlAdapter::readsQuotesAsTheSessionDoes()
{
    QFETCH(QString, script);
    const auto adapter = connectedTo(m_database);
    const auto outcomes = awaited(adapter->run(script));
    QCOMPARE(rowsOf(outcomes), u"it's;"_s);
    // Both scripts have five statements. A quote misread on the way would join or split some of
    // them.
    QCOMPARE(outcomes.size(), 5);
}

void TestMySqlAdapter::staysOutsideADatabaseThatWasThere()
{
    MariaDbServer &server = MariaDbServer::instance();
    const QString archive = server.createDatabase();
    server.query(u"CREATE TABLE t (a INT)"_s, archive);
    const auto adapter = connectedTo(m_database);
    // The adapter moves into a database that a script has created. With IF NOT EXISTS it has to
    // find out whether anything was created: if the archive was there before, the DROP must hit
    // the t of m_database and not the one in the archive.
    const QString script = u"CREATE TABLE IF NOT EXISTS t (a INT);"
                           "CREATE DATABASE IF NOT EXISTS %1; DROP TABLE t"_s;
    QVERIFY(!awaited(adapter->run(script.arg(archive))).last().error);
    QCOMPARE(adapter->currentDatabase(), m_database);
    QCOMPARE(server.query(u"SHOW TABLES"_s, archive), u"t\n"_s);

    // This database is new, so the adapter does move in, and the DROP fails because there is no t
    // yet.
    QVERIFY(awaited(adapter->run(script.arg(m_database + u"_new"_s))).last().error);
    QCOMPARE(adapter->currentDatabase(), m_database + u"_new"_s);
}

void TestMySqlAdapter::keepsItsModesWhenATableIsGone()
{
    const auto adapter = connectedTo(m_database);
    // Reading a table that does not exist throws. Whatever modes the catalog sets for its reading
    // have to be put back on that way out too, so they are asked for inside the catch. An empty
    // text would mean that nothing was thrown.
    const auto read = [this](const EngineCatalog &catalog, EngineSession &session) {
        session.execute(u"SET sql_mode = 'ANSI_QUOTES,STRICT_ALL_TABLES'"_s);
        try {
            catalog.readTable(session, {m_database, u"gone"_s});
        } catch (const EngineError &) {
            return session.query(u"SELECT @@sql_mode"_s)->cell(0, 0).toText();
        }
        return QString();
    };
    QCOMPARE(awaited(adapter->readCatalog({}, read)), u"ANSI_QUOTES,STRICT_ALL_TABLES"_s);
}

// Outside of its strict mode the server cuts long texts and takes a word for 0.
void TestMySqlAdapter::storesNoOtherValueThanTheGiven()
{
    MariaDbServer &server = MariaDbServer::instance();
    server.query(u"CREATE TABLE t (id INT PRIMARY KEY, a VARCHAR(3), n INT);"
                 "INSERT INTO t VALUES (1, 'abc', 5)"_s,
                 m_database);
    const auto adapter = connectedTo(m_database);
    const QString modes = u"SET sql_mode = 'ANSI_QUOTES'"_s;
    // Set in both ways of running statements, since each is asked for its modes again at the end.
    awaited(adapter->execute(modes));
    awaited(adapter->executeIn({}, modes));
    const QString select = u"SELECT * FROM t"_s;
    const EditSource source
        = awaited(adapter->editSource(awaited(adapter->run(select)).last(), select));
    // As a text of four letters, "long" would be cut to "lon" in a and become 0 in n. Both changes
    // have to fail, and failedRow 0 names the first and only change.
    for (const char *column : {"a", "n"}) {
        const SqlValue value{.kind = ValueKind::Text, .bytes = "long"};
        const RowChange change{.key = {{.kind = ValueKind::Int, .integer = 1}},
                               .values = {{QString::fromLatin1(column), value}}};
        QCOMPARE(awaited(adapter->changeRows(source, {change}, {})).failedRow, 0);
    }
    const QString insert = u"INSERT INTO t VALUES (2, 'long', 1)"_s;
    // The same care is asked for by writesRows, for a statement given as text.
    QVERIFY(awaited(adapter->runIn({}, insert, {.writesRows = true})).last().error);
    QCOMPARE(server.query(select, m_database), u"1\tabc\t5\n"_s);

    const QString look = u"SELECT @@sql_mode"_s;
    // Strictness was for the writes alone: the modes that the user chose are unchanged afterwards.
    QCOMPARE(rowsOf(awaited(adapter->run(look))), u"ANSI_QUOTES"_s);
    QCOMPARE(rowsOf(awaited(adapter->runIn({}, look))), u"ANSI_QUOTES"_s);
}

// Both from times when the server was less strict, or is told to be.
void TestMySqlAdapter::editsRowsWithoutARealDate()
{
    const MariaDbServer &server = MariaDbServer::instance();
    server.query(u"SET sql_mode = ''; CREATE TABLE t (d DATE, at DATETIME, a INT);"
                 "INSERT INTO t VALUES ('2024-00-00', '0000-00-00', 1)"_s,
                 m_database);
    const auto adapter = connectedTo(m_database);
    const QString select = u"SELECT * FROM t"_s;
    const auto outcomes = awaited(adapter->run(select));
    const EditSource source = awaited(adapter->editSource(outcomes.last(), select));
    // Makes a SELECT return no rows in this session, so a check that the adapter makes by reading
    // the row must not depend on the user's limit.
    awaited(adapter->execute(u"SET sql_select_limit = 0"_s));
    RowChange change{.values = {{u"a"_s, {.kind = ValueKind::Int, .integer = 2}}}};
    // The table has no key, so the old values of all three columns have to find the row. The dates
    // among them are not real ones, and the server has to accept them in the comparison as they
    // were read.
    for (int column = 0; column < 3; ++column)
        change.key.append(outcomes.last().table->cell(0, column).toValue());
    const auto result = awaited(adapter->changeRows(source, {change}, {}));
    // A failedRow of -1 means that no change failed.
    QCOMPARE(result.failedRow, -1);
    QCOMPARE(server.query(select, m_database), u"2024-00-00\t0000-00-00 00:00:00\t2\n"_s);
}

void TestMySqlAdapter::editsTablesThatKeepTheirHistory()
{
    if (MariaDbServer::isMySql())
        QSKIP("MySQL has no such tables.");
    MariaDbServer::instance().query(
        u"CREATE TABLE t (id INT PRIMARY KEY, a INT,"
        "since TIMESTAMP(6) GENERATED ALWAYS AS ROW START,"
        "until TIMESTAMP(6) GENERATED ALWAYS AS ROW END INVISIBLE,"
        "PERIOD FOR SYSTEM_TIME (since, until)) WITH SYSTEM VERSIONING"_s,
        m_database);
    const auto adapter = connectedTo(m_database);
    const QString select = u"SELECT * FROM t"_s;
    // SELECT * leaves out the invisible column "until", so the row has to be found by id alone. A
    // key that included the end of the period could not be filled from this result.
    const EditSource source
        = awaited(adapter->editSource(awaited(adapter->run(select)).last(), select));
    QCOMPARE(source.readOnlyReason, QString());
    QCOMPARE(source.key, QStringList(u"id"_s));
}

void TestMySqlAdapter::keepsTheTransactionWhenAStatementIsTooLong()
{
    const auto adapter = connectedTo(m_database);
    awaited(adapter->execute(u"CREATE TABLE t (a LONGTEXT); BEGIN"_s));
    // 17 << 20 is 17,825,792 letters, a little more than 16 MiB.
    const QString longText(17 << 20, QLatin1Char('x'));
    const QString refusal
        = rowsOf(awaited(adapter->run(u"INSERT INTO t VALUES ('%1')"_s.arg(longText))));
    // A server that receives too large a packet closes the connection, and the transaction goes
    // with it. The statement has to be refused in a way that leaves the session alive, with a
    // message that names the setting.
    QVERIFY2(refusal.contains("max_allowed_packet"_L1), qPrintable(refusal));
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT COUNT(*) FROM t"_s))), u"0"_s);
}

QTEST_GUILESS_MAIN(TestMySqlAdapter)
#include "tst_mysql_adapter.moc"
