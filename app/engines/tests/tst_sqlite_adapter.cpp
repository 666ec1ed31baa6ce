/*
 * Runs the SQLite adapter on databases in memory and in temporary files, and checks its cells,
 * counts and messages. Most tests take a connected adapter from connectedTo(), hand it SQL and
 * wait with awaited(), which gives the result or throws an EngineError; failures of single
 * statements come back inside the outcomes of run() instead. Tests that need exact bytes go
 * through runExclusive() to the session itself, and one works with GroupedInsert on a bare library
 * handle. Connecting does not create a file, so tests on disk make an empty one first.
 */
#include "engines/database_adapter.h"
#include "engines/sqlite/grouped_insert.h"
#include "testing/fixtures/awaited.h"

#include <QTemporaryFile>
#include <QTest>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

// Throws the EngineError of a failed connect, so a caller that expects a refusal has to catch
// around this call.
static std::unique_ptr<DatabaseAdapter> connectedTo(const QString &path)
{
    auto adapter = createDatabaseAdapter(u"SQLite");
    ServerLogin login;
    login.database = path;
    awaited(adapter->connect(login));
    return adapter;
}

// Qt Test runs these slots in the order of their declaration. A slot ending in _data fills a table
// first, and its namesake then runs once for each row of it.
class TestSqliteAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsEachCellByItsOwnType_data();
    void readsEachCellByItsOwnType();
    void countsTheRowsThatTheStatementChanged();
    void writesNoNullForTooLongAText();
    void readsNothingBehindTooLongAStatement();
    void writesLongRowListsAsShortOnes_data();
    void writesLongRowListsAsShortOnes();
    void freesAllPagesThatItIsToldTo();
    void refusesToDropADatabase();
    void doesNotOpenWhatIsNoDatabase_data();
    void doesNotOpenWhatIsNoDatabase();
    void findsTypedPathsFromTheHomeFolder();
    void sharesADatabaseInMemory();
    void stopsWaitingForALockWhenCancelled();
    void writesNothingIntoAFileThatIsGone();
    void writesNoNullForAPlaceholder();
    void makesTheFileThatIsAttached();
};

void TestSqliteAdapter::readsEachCellByItsOwnType_data()
{
    QTest::addColumn<QString>("expression");
    QTest::addColumn<ValueKind>("kind");
    QTest::addColumn<QByteArray>("text");
    QTest::newRow("largest integer")
        << "9223372036854775807" << ValueKind::Int << QByteArray("9223372036854775807");
    // 9e999 lies beyond the range of a double, so SQLite reads it as infinity.
    QTest::newRow("infinity") << "9e999" << ValueKind::Double << QByteArray("Infinity");
    QTest::newRow("text") << "'Zoë'" << ValueKind::Text << QByteArray("Zoë");
    // The length 3 is given because a plain C string would end at the 0 byte.
    QTest::newRow("text with a 0 byte")
        << "'a' || char(0) || 'b'" << ValueKind::Text << QByteArray("a\0b", 3);
    QTest::newRow("empty text") << "''" << ValueKind::Text << QByteArray();
    QTest::newRow("NULL") << "NULL" << ValueKind::Null << QByteArray();
    QTest::newRow("bytes") << "x'00ff'" << ValueKind::Bytes << QByteArray("\0\xff", 2);
    // The byte 0xFE cannot occur in UTF-8, so the value has to arrive as bytes though SQLite calls
    // it text. The literal is split because A is a hex digit and would be drawn into the escape.
    QTest::newRow("text that is none") << "CAST(x'fe41' AS TEXT)" << ValueKind::Bytes
                                       << QByteArray("\xfe"
                                                     "A");
}

void TestSqliteAdapter::readsEachCellByItsOwnType()
{
    QFETCH(QString, expression);
    const auto adapter = connectedTo(u":memory:"_s);
    // The row before has another type in the same column.
    const auto table = awaited(adapter->query(u"SELECT 1.5 UNION ALL SELECT %1"_s.arg(expression)));
    // Row 1 is the value under test, behind the 1.5 of row 0. A kind taken once per column would
    // make every value a Double.
    const CellView cell = table->cell(1, 0);
    QTEST(cell.kind, "kind");
    const bool isNumber = cell.kind == ValueKind::Int || cell.kind == ValueKind::Double;
    QTEST(isNumber ? cell.toText().toUtf8() : cell.toValue().bytes, "text");
}

void TestSqliteAdapter::countsTheRowsThatTheStatementChanged()
{
    const auto adapter = connectedTo(u":memory:"_s);
    // The trigger with the semicolons in its body is one statement, so there are six outcomes.
    const auto outcomes = awaited(adapter->run(uR"(
        CREATE TABLE t (a); CREATE TABLE log (a);
        CREATE TRIGGER keep AFTER INSERT ON t BEGIN
            INSERT INTO log VALUES (new.a); INSERT INTO log VALUES (new.a);
        END;
        INSERT INTO t VALUES (1), (2), (3);
        CREATE TABLE u (a);
        UPDATE t SET a = 0 WHERE a > 1)"_s));
    QList<qint64> counts;
    for (const StatementOutcome &outcome : outcomes)
        counts.append(outcome.count);
    // Three inserted rows make the trigger write six more, which must not count. The CREATE behind
    // the INSERT has to give 0, though the library's own change counter still stands at 3 then.
    QCOMPARE(counts, QList<qint64>({0, 0, 0, 3, 0, 2}));
}

// The library tells of it when it takes the value, and would then write NULL.
void TestSqliteAdapter::writesNoNullForTooLongAText()
{
    sqlite3 *opened = nullptr;
    QCOMPARE(sqlite3_open(":memory:", &opened), SQLITE_OK);
    // Declared before the insert and so closed after it: sqlite3_close refuses while prepared
    // statements are left.
    const std::unique_ptr<sqlite3, int (*)(sqlite3 *)> handle(opened, sqlite3_close);
    sqlite3_exec(opened, "CREATE TABLE t (a)", nullptr, nullptr, nullptr);
    // The low limit makes 1001 bytes one too many, with no need for a text of a gigabyte.
    sqlite3_limit(opened, SQLITE_LIMIT_LENGTH, 1000);
    GroupedInsert insert(opened, 1, 2, [](const QString &lists) {
        return "INSERT INTO t VALUES " + lists.toLatin1();
    });
    const std::string text(1001, 'x');
    insert.add({.kind = ValueKind::Text, .bytes = text});
    QVERIFY(!insert.write(true));
    QCOMPARE(sqlite3_errcode(opened), SQLITE_TOOBIG);
    QCOMPARE(insert.count(), 0);
}

// Its length would pass for a negative one, which means "up to the next 0 byte".
void TestSqliteAdapter::readsNothingBehindTooLongAStatement()
{
    QTemporaryFile file; // with nothing on the disk
    // As a signed 32-bit number, 2147483658 would turn into -2147483638.
    constexpr qint64 size = (1LL << 31) + 10;
    QVERIFY(file.open() && file.resize(size));
    // The mapped bytes are all 0. A read up to the next 0 byte would find an empty statement and
    // report no failure, so the exception below proves that the length was checked.
    const uchar *const bytes = file.map(0, size);
    QVERIFY(bytes);
    const auto adapter = connectedTo(u":memory:"_s);
    const auto run = [statement = QByteArrayView(bytes, size)](EngineSession &session) {
        ResultSink sink;
        session.run({.bytes = statement}, sink);
    };
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(adapter->runExclusive(QString(), run)));
}

void TestSqliteAdapter::writesLongRowListsAsShortOnes_data()
{
    QTest::addColumn<QString>("insert");
    // 9223372036854775808 is one above the largest integer and becomes a floating-point number,
    // while the same digits with a minus still fit an integer.
    QTest::newRow("numbers") << "INSERT INTO t VALUES (1, -2), (+3, 9223372036854775808),"
                                " (4, -9223372036854775808), (5, 1.5e-3), (6, .5), (7, 9e999)";
    QTest::newRow("texts")
        << "INSERT INTO t (b, a) VALUES('it''s ''', 1),('',2),(NULL,3),('5',4),('''',5);";
    QTest::newRow("more than literals")
        << "INSERT INTO t VALUES (1, x'00ff'), (2, 1 + 1), (3, TRUE)";
    QTest::newRow("a clause behind")
        << "INSERT INTO t VALUES (1, 2), (0, 3) ON CONFLICT DO NOTHING";
    QTest::newRow("refused") << "INSERT INTO t VALUES (1, 2), (0, 3)";
    // OR FAIL keeps the rows before the refused one: (1, 2) stays, (0, 3) fails on the key that is
    // there already, and (2, 4) is not reached.
    QTest::newRow("refused, but some stay")
        << "INSERT OR FAIL INTO t VALUES (1, 2), (0, 3), (2, 4)";
    // The rollback also ends the transaction begun in the set-up and takes its row (0, 0) along.
    QTest::newRow("takes the transaction along")
        << "INSERT OR ROLLBACK INTO t VALUES (1, 2), (0, 3), (2, 4)";
    QTest::newRow("replaces") << "REPLACE INTO t VALUES (0, 2), (0, 3)";
    QTest::newRow("ignores") << "INSERT OR IGNORE INTO t VALUES (0, 2), (1, 3)";
    QTest::newRow("too few values") << "INSERT INTO t VALUES (1, 2), (3)";
    // Row 1 refers to row 2. SQLite checks this at the end of a statement, so one INSERT passes
    // where two single ones would fail at the first.
    QTest::newRow("the parent comes later") << "INSERT INTO child VALUES (1, 2), (2, NULL)";
}

void TestSqliteAdapter::writesLongRowListsAsShortOnes()
{
    QFETCH(QString, insert);
    // Runs the statement in a fresh database and returns its count or its error, followed by the
    // rows that are left.
    const auto whatBecomesOf = [](const QString &statement) {
        const auto adapter = connectedTo(u":memory:"_s);
        awaited(adapter->run(uR"(
            PRAGMA foreign_keys = ON;
            CREATE TABLE t (a INTEGER PRIMARY KEY, b);
            CREATE TABLE child (a INTEGER PRIMARY KEY, b REFERENCES child);
            BEGIN; INSERT INTO t VALUES (0, 0))"_s));
        const auto insertRows = [bytes = statement.toUtf8()](EngineSession &session) {
            ResultSink sink;
            try {
                session.run({.bytes = bytes}, sink);
            } catch (const EngineError &error) {
                return error.message;
            }
            return QString::number(sink.results().last().count);
        };
        QStringList all{awaited(adapter->runExclusive(QString(), insertRows))};
        // quote() keeps the text '5' apart from the number 5, and NULL from an empty text.
        const auto rows = awaited(
            adapter->query(u"SELECT a, quote(b) FROM t UNION ALL SELECT a, quote(b) FROM child"_s));
        for (int row = 0; row < rows->rowCount(); ++row)
            all.append(rows->cell(row, 0).toText() + u' ' + rows->cell(row, 1).toText());
        return all;
    };
    // Blanks mean nothing in SQL, so only the length sets the two runs apart. The short one serves
    // as the measure, which spares a list of expected results.
    const QString blanks(5000, u' ');
    QCOMPARE(whatBecomesOf(QString(insert).replace("VALUES"_L1, u"VALUES"_s + blanks)),
             whatBecomesOf(insert));
}

void TestSqliteAdapter::freesAllPagesThatItIsToldTo()
{
    const auto adapter = connectedTo(u":memory:"_s);
    // auto_vacuum has to be set before the first table. The blob fills about 245 pages of 4096
    // bytes, so a vacuum that ended at the limit of 10 rows would leave most of them on the free
    // list.
    const auto outcomes
        = awaited(adapter->run(u"PRAGMA auto_vacuum = 2; CREATE TABLE t (a);"
                               "INSERT INTO t VALUES (zeroblob(1000000)); DELETE FROM t;"
                               "PRAGMA incremental_vacuum; PRAGMA freelist_count"_s,
                               {.rowLimit = 10}));
    QVERIFY(!outcomes.last().error);
    QCOMPARE(outcomes.last().table->cell(0, 0).integer, 0);
}

void TestSqliteAdapter::refusesToDropADatabase()
{
    const auto adapter = connectedTo(u":memory:"_s);
    // Small letters and a comment between the words: the refusal may not depend on the exact
    // spelling.
    const auto outcomes = awaited(adapter->run(u"CREATE TABLE t (a); drop /* it */ schema main"_s));
    QCOMPARE(outcomes.last().error->message,
             u"SQLite does not support DROP DATABASE or DROP SCHEMA. To delete an "
             "SQLite database, please delete the database file from your device "
             "storage."_s);
    QCOMPARE(awaited(adapter->execute(u"DROP TABLE t"_s)), 0);
}

void TestSqliteAdapter::doesNotOpenWhatIsNoDatabase_data()
{
    QTest::addColumn<QString>("path");
    QTest::addColumn<QString>("message");
    const QString missing = QDir::tempPath() + u"/missing.db"_s;
    QTest::newRow("missing") << missing
                             << u"Database file not found at \"%1\". The file may have "
                                "been deleted, moved, or is inaccessible."_s.arg(missing);
    const QString program = QCoreApplication::applicationFilePath();
    QTest::newRow("another file") << program
                                  << u"Failed to open SQLite database at \"%1\": file "
                                     "is not a database"_s.arg(program);
}

void TestSqliteAdapter::doesNotOpenWhatIsNoDatabase()
{
    QFETCH(QString, path);
    try {
        connectedTo(path);
        QFAIL("opened");
    } catch (const EngineError &error) {
        QCOMPARE(error.kind, EngineError::ConnectFailed);
        QTEST(error.message, "message");
    }
    // SQLite creates a missing file when it opens one in its usual mode, so the refusal must also
    // leave nothing behind.
    QVERIFY(!QFile::exists(QDir::tempPath() + u"/missing.db"_s));
}

void TestSqliteAdapter::findsTypedPathsFromTheHomeFolder()
{
    QVERIFY(QFile(QDir::home().filePath(u"typed.db"_s)).open(QFile::WriteOnly));
    // The test passes when none of the three spellings throws.
    for (const char *path : {"~/typed.db", "typed.db", "./typed.db"})
        connectedTo(QString::fromLatin1(path));
}

void TestSqliteAdapter::sharesADatabaseInMemory()
{
    const auto adapter = connectedTo(u":memory:"_s);
    awaited(adapter->execute(u"CREATE TABLE t (a); INSERT INTO t VALUES (7)"_s));
    // A plain :memory: database belongs to one connection. Should queryIn() use another than
    // execute(), both must still see the same table.
    QCOMPARE(awaited(adapter->queryIn({}, u"SELECT a FROM t"_s))->cell(0, 0).integer, 7);
}

void TestSqliteAdapter::stopsWaitingForALockWhenCancelled()
{
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"shop.db"_s);
    QVERIFY(QFile(path).open(QFile::WriteOnly));
    const auto holder = connectedTo(path);
    const auto other = connectedTo(path);
    // BEGIN IMMEDIATE takes the write lock at once, and the holder keeps it until the COMMIT
    // below.
    awaited(holder->execute(u"CREATE TABLE t (a); BEGIN IMMEDIATE"_s));
    const CancelToken cancel;
    auto run = other->run(u"INSERT INTO t VALUES (1)"_s, {.cancel = cancel});
    cancel.cancel();
    QCOMPARE(awaited(std::move(run)).last().error->kind, EngineError::Cancelled);
    awaited(holder->execute(u"COMMIT"_s));
    // The cancelled adapter must still be able to write once the lock is free.
    QCOMPARE(awaited(other->execute(u"INSERT INTO t VALUES (2)"_s)), 1);
}

void TestSqliteAdapter::writesNothingIntoAFileThatIsGone()
{
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"shop.db"_s);
    const QString copy = folder.filePath(u"copy.db"_s);
    QVERIFY(QFile(path).open(QFile::WriteOnly));
    const auto adapter = connectedTo(path);
    // In this mode SQLite keeps two more files beside the database, which is why remove() deletes
    // three.
    awaited(adapter->execute(u"PRAGMA journal_mode = wal; CREATE TABLE t (a)"_s));
    awaited(adapter->execute(u"VACUUM INTO '%1'"_s.arg(copy)));
    const auto remove = [&path] {
        for (const char *end : {"", "-wal", "-shm"})
            QFile::remove(path + QLatin1String(end));
    };
    remove();
    // The path now names another file than the one that was opened. The next INSERT has to land in
    // the new one, which a second adapter then reads.
    QVERIFY(QFile::rename(copy, path));
    awaited(adapter->execute(u"INSERT INTO t VALUES (1)"_s));
    const auto rows = awaited(connectedTo(path)->query(u"SELECT a FROM t"_s));
    QCOMPARE(rows->rowCount(), 1);

    awaited(adapter->execute(u"BEGIN; INSERT INTO t VALUES (2)"_s));
    remove();
    // The order counts: the first attempt reports the lost transaction, and the second finds that
    // there is no file any more.
    for (const char *expected : {"The open transaction was rolled back", "not found"}) {
        const auto outcomes = awaited(adapter->run(u"INSERT INTO t VALUES (3)"_s));
        QVERIFY2(outcomes.last().error->message.contains(QLatin1String(expected)),
                 qPrintable(outcomes.last().error->message));
    }
}

void TestSqliteAdapter::writesNoNullForAPlaceholder()
{
    const auto adapter = connectedTo(u":memory:"_s);
    awaited(adapter->execute(u"CREATE TABLE t (a); INSERT INTO t VALUES (7)"_s));
    // SQLite takes a placeholder without a value for NULL, so this UPDATE would wipe out the 7.
    // EXPLAIN QUERY PLAN writes nothing and stays allowed.
    for (const char *name : {":name", "@name", "$name", "?1", "?"}) {
        const QString sql = u"UPDATE t SET a = %1"_s.arg(QLatin1String(name));
        const auto outcomes = awaited(adapter->run(sql));
        QVERIFY(outcomes.last().error);
        QCOMPARE(
            outcomes.last().error->message,
            u"The placeholder %1 has no value. Write one in its place."_s.arg(QLatin1String(name)));
        QVERIFY(!awaited(adapter->run(u"EXPLAIN QUERY PLAN "_s + sql)).last().error);
    }
    QCOMPARE(awaited(adapter->query(u"SELECT a FROM t"_s))->cell(0, 0).integer, 7);
}

void TestSqliteAdapter::makesTheFileThatIsAttached()
{
    const QTemporaryDir folder;
    // In a file URI, % starts an escape, # a fragment and ? the parameters. Here they belong to
    // the name.
    const QString path = folder.filePath(u"50% #1?.db"_s);
    QVERIFY(QFile(path).open(QFile::WriteOnly));
    const QString other = folder.filePath(u"new.db"_s);
    // Unlike connecting, ATTACH may create the file. Reading it through connectedTo() afterwards
    // proves that it is on the disk.
    const auto outcomes = awaited(connectedTo(path)->run(
        u"CREATE TABLE t (a); ATTACH '%1' AS other; CREATE TABLE other.t (a)"_s.arg(other)));
    QVERIFY(!outcomes.last().error);
    for (const QString &file : {path, other})
        QCOMPARE(awaited(connectedTo(file)->query(u"SELECT * FROM t"_s))->columns().size(), 1);
}

QTEST_GUILESS_MAIN(TestSqliteAdapter)
#include "tst_sqlite_adapter.moc"
