// Single rows are written once or not at all, whatever transaction the user has open. The engine's
// own client tells what is stored.

#include "sql/typed_values.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/mariadb_server.h"

#include <QTest>

static constexpr char postgres[] = "postgresql";
static constexpr char mariadb[] = "mariadb";
static constexpr char sqlite[] = "sqlite";
static constexpr char sqlServer[] = "mssql"; // a stand-in, as is the next
static constexpr char oracle[] = "oracle";

static QString latin(const char *text)
{
    return QString::fromLatin1(text);
}

static SqlValue number(qint64 value)
{
    return {.kind = ValueKind::Int, .integer = value};
}

// The bytes end at the first zero in the literal, so a value with a zero inside has to be built
// with its length, as the last test does.
static SqlValue text(const char *value)
{
    return {.kind = ValueKind::Text, .bytes = value};
}

// Fits tables whose only key column is the id. The new name is copied into the change, so a
// pointer that lives no longer than the calling expression will do.
static RowChange rename(qint64 id, const char *name)
{
    return {.key = {number(id)}, .values = {{latin("name"), text(name)}}};
}

// The source is made from the last outcome together with the statement that produced it, so both
// have to come from the same run on the same adapter.
static EditSource sourceOf(DatabaseAdapter &adapter, const QString &statement)
{
    const auto outcomes = awaited(adapter.run(statement));
    return awaited(adapter.editSource(outcomes.last(), statement));
}

// Each test starts its own TestEngine, fills it through look(), writes through an adapter's
// changeRows() and compares three things where they matter: the outcome, the adapter's transaction
// state and what look() reads afterwards. Qt Test runs a test once for each row that the function
// of the same name ending in _data adds.
class TestRowWriter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesAllRowsOrNone_data();
    void writesAllRowsOrNone();
    void leavesTheUsersTransactionToTheUser_data();
    void leavesTheUsersTransactionToTheUser();
    void sendsNothingIntoAFailedTransaction();
    void endsOnTheServerWhenALockHoldsIt_data();
    void endsOnTheServerWhenALockHoldsIt();
    void tellsThatADeadlockEndedTheTransaction();
    void refusesATimeThatComesTwice();
    void tellsWhatCannotBeTakenBack();
    void copiesWhatTheQueryDoesNotShow_data();
    void copiesWhatTheQueryDoesNotShow();
    void findsARowByAllItsValues_data();
    void findsARowByAllItsValues();
    void storesWhatWasTyped_data();
    void storesWhatWasTyped();
    void takesNamesAndValuesForNothingElse_data();
    void takesNamesAndValuesForNothingElse();
};

static void everyEngine()
{
    QTest::addColumn<QString>("engine");
    for (const char *type : {postgres, mariadb, sqlite, sqlServer, oracle})
        QTest::newRow(type) << latin(type);
}

// The two constraints give a change two ways to fail on the server: a name that another row has
// already, and the name 'refused'.
static void fill(const TestEngine &server)
{
    server.look(latin("CREATE TABLE people (id INT PRIMARY KEY, name VARCHAR(20) UNIQUE, "
                      "CHECK (name <> 'refused'));"
                      "INSERT INTO people VALUES (1, 'Ann'), (2, 'Bea'), (3, 'Cid')"));
}

// Reads outside the adapter's session, so changes in its open transaction do not show yet. The
// lines "Ann\nBea\nCid\n" come back as "Ann Bea Cid".
static QString names(const TestEngine &server)
{
    return server.look(latin("SELECT name FROM people ORDER BY id")).trimmed().replace(u'\n', u' ');
}

void TestRowWriter::writesAllRowsOrNone_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<int>("last"); // the key of the second change
    QTest::addColumn<QString>("name");
    QTest::addColumn<int>("failedRow");
    QTest::addColumn<QString>("stored");
    for (const char *type : {postgres, mariadb, sqlite, sqlServer, oracle}) {
        QTest::addRow("%s: both", type) << latin(type) << 2 << "Bob" << -1 << "Ada Bob Cid";
        // Key 9 matches no row, Cid is the name of row 3, and 'refused' breaks the CHECK. The
        // first change would succeed in each case, so Ann in the stored names shows that it was
        // undone.
        QTest::addRow("%s: gone", type) << latin(type) << 9 << "Bob" << 1 << "Ann Bea Cid";
        QTest::addRow("%s: taken", type) << latin(type) << 2 << "Cid" << 1 << "Ann Bea Cid";
        QTest::addRow("%s: refused", type) << latin(type) << 2 << "refused" << 1 << "Ann Bea Cid";
    }
}

void TestRowWriter::writesAllRowsOrNone()
{
    QFETCH(QString, engine);
    QFETCH(int, last);
    QFETCH(QString, name);
    const TestEngine server(engine);
    fill(server);
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));
    const RowsOutcome outcome = awaited(
        adapter->changeRows(source, {rename(1, "Ada"), rename(last, qPrintable(name))}, {}));
    QTEST(outcome.failedRow, "failedRow");
    QCOMPARE(outcome.error.has_value(), outcome.failedRow >= 0);
    // The count belongs to the last change tried: none for key 9, but one where a constraint
    // refused the new name, since the row itself was found.
    QCOMPARE(outcome.matches, last == 9 ? 0 : 1);
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QTEST(names(server), "stored");
}

void TestRowWriter::leavesTheUsersTransactionToTheUser_data()
{
    everyEngine();
}

void TestRowWriter::leavesTheUsersTransactionToTheUser()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    fill(server);
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));

    // Without Auto Commit the write opens a transaction, which a failed one does not leave behind.
    QVERIFY(awaited(adapter->changeRows(source, {rename(9, "Ada")}, {.autoCommit = false})).error);
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    QVERIFY(!awaited(adapter->changeRows(source, {rename(1, "Ada")}, {.autoCommit = false})).error);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    QCOMPARE(names(server), latin("Ann Bea Cid"));

    // What the user did before survives a failure within it.
    QVERIFY(
        awaited(adapter->changeRows(source, {rename(2, "Bob"), rename(3, "refused")}, {})).error);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
    QVERIFY(!awaited(adapter->changeRows(source, {rename(3, "Cleo")}, {})).error);
    // Although this write was left to the default options, it joined the open transaction and did
    // not commit it.
    QCOMPARE(names(server), latin("Ann Bea Cid"));
    awaited(adapter->execute(latin("COMMIT")));
    QCOMPARE(names(server), latin("Ada Bea Cleo"));
}

void TestRowWriter::sendsNothingIntoAFailedTransaction()
{
    TestEngine server(latin(postgres));
    fill(server);
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));
    // This refusal arrives as a thrown EngineError and not in the outcome's error. An empty string
    // means that changeRows() did not throw.
    const auto refusal = [&] {
        try {
            awaited(adapter->changeRows(source, {rename(1, "Ada")}, {}));
        } catch (const EngineError &error) {
            return error.message;
        }
        return QString();
    };
    // The division by zero fails the transaction, and PostgreSQL then turns down every further
    // statement until it is rolled back.
    awaited(adapter->run(latin("BEGIN; SELECT 1 / 0")));
    QCOMPARE(refusal(), latin("Commit or roll back first."));
    awaited(adapter->execute(latin("ROLLBACK")));
    // The source still belongs to the first database. An open transaction in the other one blocks
    // the write just the same, and once it is rolled back the write reaches the table it was meant
    // for.
    awaited(adapter->useDatabase(server.anotherDatabase()));
    awaited(adapter->execute(latin("BEGIN")));
    QCOMPARE(refusal(), latin("Commit or roll back first."));
    awaited(adapter->execute(latin("ROLLBACK")));
    QCOMPARE(refusal(), QString());
    QCOMPARE(names(server), latin("Ada Bea Cid"));
}

void TestRowWriter::endsOnTheServerWhenALockHoldsIt_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<bool>("inTransaction");
    for (const char *type : {postgres, mariadb}) {
        QTest::addRow("%s", type) << latin(type) << false;
        QTest::addRow("%s in a transaction", type) << latin(type) << true;
    }
}

void TestRowWriter::endsOnTheServerWhenALockHoldsIt()
{
    QFETCH(QString, engine);
    QFETCH(bool, inTransaction);
    const TestEngine server(engine);
    fill(server);
    const auto holder = server.connect();
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));
    // The open update keeps row 2 locked. The adapter can therefore write row 1, but has to wait
    // at row 2 until it is cancelled.
    awaited(holder->execute(latin("BEGIN; UPDATE people SET name = 'Bob' WHERE id = 2")));
    if (inTransaction)
        awaited(adapter->execute(latin("BEGIN; UPDATE people SET name = 'Cleo' WHERE id = 3")));
    // The options and the timer each get a copy of the token, so cancelling one copy has to reach
    // the others.
    const CancelToken cancel;
    auto writing
        = adapter->changeRows(source, {rename(1, "Ada"), rename(2, "Bix")}, {.cancel = cancel});
    // The delay gives the write time to run into the lock. The timer fires only while events are
    // processed, which has to happen as awaited() waits.
    QTimer::singleShot(200, [cancel] { cancel.cancel(); });
    const RowsOutcome outcome = awaited(std::move(writing));
    QCOMPARE(outcome.error.value().kind, EngineError::Cancelled);
    // A cancelled write blames no row, so an error can come with a failedRow of -1.
    QCOMPARE(outcome.failedRow, -1);
    QCOMPARE(adapter->transactionState(),
             inTransaction ? TransactionState::Open : TransactionState::None);
    // The lock goes before the names are read. An update still waiting on the server would get
    // through now, and Bix could show up. Cleo, written by the user before, must survive, while
    // Ada from the cancelled write must not.
    awaited(holder->execute(latin("ROLLBACK")));
    if (inTransaction)
        awaited(adapter->execute(latin("COMMIT")));
    QCOMPARE(names(server), inTransaction ? latin("Ann Bea Cleo") : latin("Ann Bea Cid"));
}

void TestRowWriter::tellsThatADeadlockEndedTheTransaction()
{
    const TestEngine server(latin(mariadb));
    fill(server);
    const auto other = server.connect();
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));
    // Four steps close the circle: the adapter locks row 1, the other session locks row 2, the
    // other session waits for row 1, and then the adapter asks for row 2.
    awaited(adapter->execute(latin("BEGIN; UPDATE people SET name = 'Ada' WHERE id = 1")));
    // The server ends the transaction that wrote less.
    awaited(other->execute(MariaDbServer::adapted(
        latin("BEGIN; INSERT INTO people SELECT seq, seq FROM seq_1_to_200 WHERE seq > 9;"
              "UPDATE people SET name = 'Bob' WHERE id = 2"))));
    auto waiting = other->execute(latin("UPDATE people SET name = 'Abe' WHERE id = 1"));
    // The other session has to be waiting for row 1 before the adapter asks for row 2.
    QTest::qWait(100);
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {rename(2, "Bix")}, {}));
    // 1213 is the server's number for a deadlock. It takes back the whole transaction, including
    // the user's earlier update, so the outcome must say so and the adapter must not go on
    // believing that a transaction is open.
    QCOMPARE(outcome.error.value().number, 1213);
    QVERIFY(outcome.endedTransaction);
    QCOMPARE(adapter->transactionState(), TransactionState::None);
    // With the adapter's locks gone, the waiting update can finish.
    awaited(std::move(waiting));
}

// In the hour that an autumn night has twice, two rows show the same time.
void TestRowWriter::refusesATimeThatComesTwice()
{
    const TestEngine server(latin(mariadb));
    // Two hours ahead of UTC from spring on, one from 01:00 UTC of the 27th of October.
    server.look(latin("INSERT INTO time_zone (Use_leap_seconds) VALUES ('N');"
                      "SET @zone = LAST_INSERT_ID();"
                      "INSERT INTO time_zone_name VALUES ('Summery', @zone);"
                      "INSERT INTO time_zone_transition_type VALUES"
                      "(@zone, 0, 7200, 1, 'S'), (@zone, 1, 3600, 0, 'W');"
                      "INSERT INTO time_zone_transition VALUES"
                      "(@zone, 1711846800, 0), (@zone, 1729990800, 1)"),
                latin("mysql"));
    // The session is set to UTC so that the times are stored as written. In the zone above, 00:30
    // becomes 02:30 with two hours added, 01:30 becomes 02:30 with one, and 03:30 becomes 04:30.
    server.look(latin("SET time_zone = '+00:00';"
                      "CREATE TABLE t (at TIMESTAMP PRIMARY KEY, n INT);"
                      "INSERT INTO t VALUES ('2024-10-27 00:30:00', 1), ('2024-10-27 01:30:00', 2),"
                      "('2024-10-27 03:30:00', 3)"));
    const auto adapter = server.connect();
    awaited(adapter->run(latin("SET time_zone = 'Summery'")));
    const auto outcomes = awaited(adapter->run(latin("SELECT at, n FROM t ORDER BY n")));
    const EditSource source
        = awaited(adapter->editSource(outcomes.last(), latin("SELECT at, n FROM t ORDER BY n")));
    QCOMPARE(source.readOnlyReason, QString());
    const ResultTable &table = *outcomes.last().table;
    // Makes sure that the zone took effect; otherwise the keys would differ and the loop would
    // prove nothing.
    QCOMPARE(table.cell(0, 0).toText(), table.cell(1, 0).toText());
    for (int row = 0; row < 3; ++row) {
        const RowChange change{.key = {table.cell(row, 0).toValue()},
                               .values = {{latin("n"), number(10 * (row + 1))}}};
        const RowsOutcome outcome = awaited(adapter->changeRows(source, {change}, {}));
        // The shown time is the key, so rows 0 and 1 each match two rows and are not written. Only
        // the third gets its value, 10 * 3 = 30.
        QCOMPARE(outcome.matches, row < 2 ? 2 : 1);
    }
    QCOMPARE(server.look(latin("SELECT n FROM t ORDER BY n")), latin("1\n2\n30\n"));
}

void TestRowWriter::tellsWhatCannotBeTakenBack()
{
    const TestEngine server(latin(mariadb));
    // MyISAM knows no transactions, so a change that was written stays when a later one fails.
    server.look(latin("CREATE TABLE people (id INT PRIMARY KEY, name VARCHAR(20)) ENGINE = MyISAM;"
                      "INSERT INTO people VALUES (1, 'Ann'), (2, 'Bea')"));
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM people"));
    QVERIFY(!source.canRollBack);
    const RowsOutcome outcome
        = awaited(adapter->changeRows(source, {rename(1, "Ada"), rename(9, "Bob")}, {}));
    QVERIFY(outcome.error);
    // Ada is in the table for good by the time key 9 matches nothing, and the outcome has to count
    // that one row.
    QCOMPARE(outcome.written, 1);
    QCOMPARE(names(server), latin("Ada Bea"));
}

void TestRowWriter::copiesWhatTheQueryDoesNotShow_data()
{
    everyEngine();
}

void TestRowWriter::copiesWhatTheQueryDoesNotShow()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    // The engine must number the rows itself, as the copies below carry no new id.
    const QString id = engine == latin(postgres) ? latin("SERIAL PRIMARY KEY")
        : engine == latin(mariadb)               ? latin("INT AUTO_INCREMENT PRIMARY KEY")
        : engine == latin(sqlServer)             ? latin("INT IDENTITY(1,1) PRIMARY KEY")
        : engine == latin(oracle) ? latin("NUMBER GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY")
                                  : latin("INTEGER PRIMARY KEY");
    server.look(latin("CREATE TABLE people (id %1, name VARCHAR(20), mail VARCHAR(20), "
                      "size INT GENERATED ALWAYS AS (7) STORED);"
                      "INSERT INTO people (name, mail) VALUES ('Ann', 'a@b.c'), ('Bea', NULL)")
                    .arg(id));
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT id, name FROM people"));
    // Three changes in one go: a copy of row 1 with another name, a plain copy of row 2, and the
    // removal of row 2. The removal has to come last, as the copy reads the row.
    RowChange edited = rename(1, "Ada");
    edited.kind = RowChange::Copy;
    edited.values.first().column = source.columns.last();
    const RowChange plain{.kind = RowChange::Copy, .key = {number(2)}};
    const RowChange gone{.kind = RowChange::Delete, .key = {number(2)}};
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {edited, plain, gone}, {}));
    QVERIFY2(!outcome.error, outcome.error ? qPrintable(outcome.error->message) : "");
    // The copies get the ids 3 and 4 and bring along the mail, which the query left out. The size
    // is computed by the engine and cannot be inserted, so a copy has to skip that column.
    QCOMPARE(server.look(latin("SELECT id, name, mail, size FROM people ORDER BY id")),
             latin("1\tAnn\ta@b.c\t7\n3\tAda\ta@b.c\t7\n4\tBea\tNULL\t7\n"));
}

void TestRowWriter::findsARowByAllItsValues_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("type");
    QTest::addColumn<QString>("value"); // as SQL
    QTest::addColumn<QString>("lookalike"); // which the statement must leave alone
    const auto add = [](const char *engine, const char *type, const char *value,
                        const char *lookalike = "NULL") {
        QTest::addRow("%s: %s %s", engine, type, value)
            << latin(engine) << latin(type) << latin(value) << latin(lookalike);
    };
    for (const char *engine : {postgres, mariadb, sqlite}) {
        // PostgreSQL keeps real in single precision, where the nearest number to 19.99 is not the
        // double 19.99. A plain comparison with the double would miss the row.
        add(engine, "real", "19.99", "19.98");
        add(engine, "double precision", "0.1", "0.2");
        // Doubles of this size lie 1/512 apart, so the two numbers, which differ by a millionth,
        // would become one.
        if (engine != sqlite) // which keeps a double of it
            add(engine, "numeric(20,6)", "12345678901234.567891", "12345678901234.567892");
        add(engine, "varchar(20)", "'Ann'", "'ANN'");
        add(engine, "text", "'it''s \"%'", "'it''s'");
        // An equals sign never finds NULL, so the condition needs another form for it.
        add(engine, "int", "NULL", "0");
        add(engine, "date", "'2024-02-29'", "'2024-02-28'");
        add(engine, "timestamp", "'2024-02-29 10:11:12'", "'2024-02-29 10:11:13'");
    }
    // PostgreSQL has no equals operator for json, xml, point or jsonpath. As json keeps its text
    // as typed, the blank alone tells these two apart.
    add(postgres, "json", "'{\"a\": 1}'", "'{\"a\":1}'");
    add(postgres, "xml", "'<a/>'", "'<b/>'");
    add(postgres, "point", "'(1,2)'", "'(1,3)'");
    add(postgres, "bytea", "'\\x00ff'", "'\\x00'");
    add(postgres, "boolean", "true", "false");
    add(postgres, "text[]", "'{a,NULL}'", "'{a}'");
    add(postgres, "json[]", "ARRAY['1'::json]", "ARRAY['2'::json]");
    add(postgres, "jsonpath", "'$.a'", "'$.b'");
    // PostgreSQL holds 30 days and 1 month for equal, though they are different values.
    add(postgres, "interval", "'30 days'", "'1 month'");
    add(postgres, "timestamptz", "'2024-02-29 10:11:12.5+02'", "'2024-02-29 10:11:12+02'");
    add(sqlite, "text", "CAST(x'4dfc' AS TEXT)", "'M'");
    // Two levels of escaping leave a single backslash in the row.
    add(mariadb, "text", "'\\\\'", "'/'");
    add(mariadb, "float", "19.99", "19.98");
    add(mariadb, "float(7,2)", "19.99", "19.98");
    // 53 is the byte of the character 5, so bits read as text would be mistaken for the number 5.
    add(mariadb, "bit(8)", "53", "5");
    add(mariadb, "blob", "x'00ff'", "x'00'");
    add(mariadb, "json", "'{\"a\": 1}'",
        MariaDbServer::isMySql() ? "'{\"a\": 2}'" : "'{\"a\":1}'"); // which are one value there
    // The first unit is half of a surrogate pair without its partner, which has no valid UTF-8
    // form. Only the case of the letter behind it differs.
    add(mariadb, "varchar(9) character set ucs2", "x'd83d0041'", "x'd83d0061'");
    add(mariadb, "enum('a','b')", "'a'", "'b'");
    add(sqlServer, "real", "19.99", "19.98");
    add(sqlServer, "varchar(20)", "'Ann'", "'ANN'");
    // SQL Server ignores trailing blanks when it compares, so the length has to count as well.
    add(sqlServer, "nvarchar(max)", "'Ann'", "'Ann '");
    add(sqlServer, "datetime2(0)", "'2024-02-29T10:11:12'", "'2024-02-29T10:11:13'");
    add(oracle, "number", "19.99", "19.98");
    add(oracle, "number", "NULL", "0");
    add(oracle, "varchar2(20)", "'Ann'", "'ANN'");
    add(oracle, "date", "'2024-02-29 10:11:12'", "'2024-02-29 10:11:13'");
    // Without a declared type SQLite keeps each value as it came. Text 42, the number 42 and the
    // bytes 34 32 look alike and differ only in their storage class.
    add(sqlite, "", "'42'", "42");
    add(sqlite, "", "x'3432'", "'42'");
    add(sqlite, "text collate nocase", "'a'", "'A'");
}

void TestRowWriter::findsARowByAllItsValues()
{
    QFETCH(QString, engine);
    QFETCH(QString, type);
    QFETCH(QString, value);
    QFETCH(QString, lookalike);
    const TestEngine server(engine);
    // Both rows have 1 in a, so only v tells them apart. Passing all the arguments in one call
    // keeps a percent sign in a value from being taken for a placeholder.
    server.look(latin("CREATE TABLE t (a INT, v %1); INSERT INTO t VALUES (1, %2), (1, %3)")
                    .arg(type, value, lookalike));
    const auto adapter = server.connect();
    const auto outcomes = awaited(adapter->run(latin("SELECT a, v FROM t")));
    const EditSource source
        = awaited(adapter->editSource(outcomes.last(), latin("SELECT a, v FROM t")));
    const ResultTable &table = *outcomes.last().table;
    // The table has no key, so the values of all its columns stand in for one.
    const RowChange change{.key = {table.cell(0, 0).toValue(), table.cell(0, 1).toValue()},
                           .values = {{latin("a"), number(2)}}};
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {change}, {}));
    QVERIFY2(!outcome.error,
             outcome.error ? qPrintable(outcome.error->message + QString::number(outcome.matches))
                           : "");
    QCOMPARE(server.look(latin("SELECT a FROM t ORDER BY a")), latin("1\n2\n"));
}

void TestRowWriter::storesWhatWasTyped_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("type");
    QTest::addColumn<QString>("before"); // as SQL
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QString>("stored"); // the condition that holds then
    const auto add = [](const char *engine, const char *type, const char *before, const char *typed,
                        const char *stored) {
        QTest::addRow("%s: '%s' for %s in %s", engine, typed, before, type)
            << latin(engine) << latin(type) << latin(before) << latin(typed) << latin(stored);
    };
    for (const char *engine : {postgres, mariadb, sqlite}) {
        add(engine, "int", "1", "5", "v = 5");
        // Nothing typed means NULL for a number, but an empty string for text.
        add(engine, "int", "1", "", "v IS NULL");
        add(engine, "varchar(20)", "'a'", "", "v = '' AND v IS NOT NULL");
        // Eight characters with the blanks at both ends, so nothing may be trimmed and neither the
        // quote nor the backslash doubled.
        add(engine, "varchar(20)", "'a'", " it's \\ ", "length(v) = 8");
        add(engine, "varchar(20)", "NULL", "NULL", "v = 'NULL'");
        add(engine, "numeric(15,5)", "1", "1234567890.01234", "v = 1234567890.01234");
    }
    add(postgres, "bytea", "'\\x00'", "0x00FF", "v = '\\x00ff'");
    add(postgres, "boolean", "true", "no", "NOT v");
    add(postgres, "jsonb", "'{}'", "[1]", "v = '[1]'");
    add(mariadb, "bit(8)", "1", "5", "v = 5");
    add(mariadb, "blob", "NULL", "0x00ff", "v = x'00ff'");
    add(mariadb, "datetime", "NULL", "2024-02-29 10:11:12", "v = '2024-02-29 10:11:12'");
    add(sqlServer, "int", "1", "5", "v = 5");
    add(sqlServer, "nvarchar(20)", "'a'", "", "v = ''");
    add(oracle, "number", "1", "1234567890.01234", "v = 1234567890.01234");
    add(oracle, "date", "NULL", "2024-02-29 10:11:12", "v = '2024-02-29 10:11:12'");
    // Without a declared type the kind of the present cell decides: 42 typed over a number becomes
    // a number, over text it stays text, and 0x01 typed over bytes becomes a byte.
    add(sqlite, "", "41", "42", "typeof(v) = 'integer' AND v = 42");
    add(sqlite, "", "'41'", "42", "typeof(v) = 'text'");
    add(sqlite, "", "x'00'", "0x01", "v = x'01'");
}

void TestRowWriter::storesWhatWasTyped()
{
    QFETCH(QString, engine);
    QFETCH(QString, type);
    QFETCH(QString, before);
    QFETCH(QString, typed);
    QFETCH(QString, stored);
    const TestEngine server(engine);
    server.look(latin("CREATE TABLE t (id INT PRIMARY KEY, v %1); INSERT INTO t VALUES (1, %2)")
                    .arg(type, before));
    const auto adapter = server.connect();
    const QString select = latin("SELECT * FROM t");
    const auto outcomes = awaited(adapter->run(select));
    const EditSource source = awaited(adapter->editSource(outcomes.last(), select));
    // Both the column's full type and the kind of the cell go in, because either can be silent: a
    // NULL cell tells nothing about its column, and an SQLite column may have no type.
    const std::optional<SqlValue> value
        = typedCellValue(adapter->dialect(), source.tableColumns[1].fullType,
                         outcomes.last().table->cell(0, 1).kind, typed);
    QVERIFY(value);
    const RowChange change{.key = {number(1)}, .values = {{latin("v"), *value}}};
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {change}, {}));
    QVERIFY2(!outcome.error, outcome.error ? qPrintable(outcome.error->message) : "");
    // The engine itself judges the stored value by the condition, so its type counts and not just
    // how it prints.
    QCOMPARE(server.look(latin("SELECT count(*) FROM t WHERE ") + stored), latin("1\n"));
}

void TestRowWriter::takesNamesAndValuesForNothingElse_data()
{
    everyEngine();
}

void TestRowWriter::takesNamesAndValuesForNothingElse()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    // Pasted into an INSERT without quotes, this name would close the column list and drop the
    // table.
    const QString column = latin("x) VALUES (1); DROP TABLE t; --");
    const QString quoted = (engine == latin(mariadb) ? latin("`%1`") : latin("\"%1\"")).arg(column);
    server.look(latin("CREATE TABLE t (id INT PRIMARY KEY, %1 VARCHAR(20));"
                      "INSERT INTO t VALUES (1, 'a')")
                    .arg(quoted));
    const auto adapter = server.connect();
    const EditSource source = sourceOf(*adapter, latin("SELECT * FROM t"));
    // The value is three characters long, b, a quote and a backslash, which is the length counted
    // below.
    const RowChange change{.key = {number(1)}, .values = {{column, text("b'\\")}}};
    RowChange copy = change;
    copy.kind = RowChange::Copy;
    // This table does not number its rows, so the copy has to bring its own key. It is made after
    // the change to row 1, and both rows hold the new value.
    copy.values.append({source.key.first(), number(2)});
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {change, copy}, {}));
    QVERIFY2(!outcome.error, outcome.error ? qPrintable(outcome.error->message) : "");
    QCOMPARE(server.look(latin("SELECT count(*) FROM t WHERE length(%1) = 3").arg(quoted)),
             latin("2\n"));

    // The length is given because the zero would otherwise end the value after the a.
    const RowChange zero{.key = {number(1)},
                         .values = {{column, {.kind = ValueKind::Text, .bytes = {"a\0b", 3}}}}};
    const RowsOutcome refused = awaited(adapter->changeRows(source, {zero}, {}));
    // MariaDB and SQLite can keep a zero byte in text, while PostgreSQL cannot. Where the value is
    // refused, the message has to begin with the column it was meant for.
    QCOMPARE(refused.error.has_value(), engine != latin(mariadb) && engine != latin(sqlite));
    if (refused.error)
        QVERIFY(refused.error->message.startsWith(column));
}

QTEST_GUILESS_MAIN(TestRowWriter)
#include "tst_row_writer.moc"
