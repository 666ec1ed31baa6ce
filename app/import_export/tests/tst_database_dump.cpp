#include "dumps.h"
#include "import_export/database_dump.h"
#include "import_export/script_import.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/ddl_sources.h"
#include "testing/fixtures/full_disk.h"
#include "testing/oracle/oracle_server.h"
#include "testing/sqlserver/tds_server.h"

#include <QScopeGuard>
#include <QTest>

// What goes to a file comes back from it as it was, through our import and the server's own client.
class TestDatabaseDump : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test finds this by its suffix and runs comesBack once for each row that it adds.
    void comesBack_data();
    void comesBack();
    void comesBackFromSqlServer();
    void tellsWhichValuesLoseTheirType();
    void keepsValuesWhoseFormulaIsHidden();
    void tellsWhereSequencesOfSqlServerGoOn();
    void comesBackFromOracle();
    void comesBackForAnOrdinaryRole();
    void writesOneSchema();
    void namesWhatItsDropsTakeAlong();
    void writesAllRowsWhateverTheServersLimit();
    void writesRowsAlone();
    void tellsWhatIsMissing();
    void leavesTheOldFile();
    void hearsACancelBetweenTwoLooks();

private:
    // One folder for all tests, removed with the test object. Each test uses file names of its
    // own, which hearsACancelBetweenTwoLooks needs: it checks that its file was never made.
    QTemporaryDir m_folder;
};

// One row for each awkward value, in a table that has every sort of column.
static const char postgresValues[] = R"(
    CREATE TABLE kinds (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, a text, b bytea, c numeric,
        d double precision, e real, f boolean, g date, h timestamptz, i interval, j jsonb, k text[],
        l uuid, m bit(3), n money, o time, p char(5), q xml, r inet, "S t" timestamp,
        t int GENERATED ALWAYS AS (id * 2) STORED);
    INSERT INTO kinds (a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, "S t") VALUES
        (E'it''s "q"; \\ -- \t\r\n\\N é😀', '\x00ff275c', 'NaN', '-Infinity', 0.1, true, 'infinity',
            '2024-02-29 12:00:00.123456+05', '1 year -2 days 3:04:05.6', '{"a": "\\''"}',
            ARRAY['a,b', NULL, 'it''s', '\'], '00000000-0000-0000-0000-000000000001', '101', 12.5,
            '23:59:59.5', 'ab', '<a>''</a>', '10.0.0.1/8', '0044-03-15 10:00:00 BC'),
        ('', '', 12345678901234567890.123456789, 1e-300, 3.4028235e38, false, NULL, NULL,
            '-1 mons', 'null', '{}', NULL, NULL, NULL, NULL, '', NULL, NULL, NULL),
        (NULL, NULL, -0.00, '-0', NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL,
            NULL, NULL, NULL, NULL);
    INSERT INTO kinds (a) SELECT repeat('''', n % 50) || n FROM generate_series(1, 2500) n;
    SELECT setval('loose', -5, false);
    CREATE TABLE "50%2 of %1" (id serial); INSERT INTO "50%2 of %1" VALUES (DEFAULT), (DEFAULT);
    INSERT INTO zzz (a, b) VALUES (1, 2), (3, 4); INSERT INTO heir (a, b, own, aaa) VALUES (7, 8, 9, 1);
    INSERT INTO aaa (id, label, ext, feeling, numbers, price, back, during, two)
        VALUES (1, 'a', '12', 'o''k\', '{1,2}', 3, 2, '[1,2)', '(1,"a,b")'),
            (3, 'b', '', NULL, '{}', NULL, 4, NULL, NULL);
    INSERT INTO looped (b) VALUES ('x'); INSERT INTO a_doubled (a, b) VALUES (3, 4);
    INSERT INTO parted VALUES (1, 'x', 1), (20, 'y', 3); INSERT INTO fleeting VALUES (1);
)";

// Setting sql_mode replaces the whole mode. That drops the strict rules, so '0000-00-00' gets in,
// and lets the id 0 stay 0 instead of becoming the next number. The time zone makes the TIMESTAMP
// 12:00 stand for 07:00 UTC, so an export that mixes up zones shows. over_all holds no rows itself
// but shows those of some: written for both tables, the one row would come back twice. The name
// with %1 and %2 breaks code that puts names through QString::arg more than once. The ucs2 value
// is half a surrogate pair followed by an A.
static const char mariaDbValues[] = R"(
    SET sql_mode = 'NO_AUTO_VALUE_ON_ZERO', time_zone = '+05:00';
    CREATE TABLE kinds (id INT AUTO_INCREMENT PRIMARY KEY, a TEXT, b BLOB, c DECIMAL(30, 10),
        d DOUBLE, e FLOAT, f BIT(8), g DATE, h TIMESTAMP NULL, i DATETIME(6), j JSON, k TIME,
        l YEAR, m ENUM('a', 'it''s'), n BIGINT UNSIGNED, o POINT, p BINARY(4), q CHAR(5),
        `R t` INT AS (l + 1) STORED) CHARSET utf8mb4;
    INSERT INTO kinds (id, a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q) VALUES
        (0, 'it''s "q"; \\ -- \t\r\n\\N é\0x', x'00ff275c0d0a1a', -1.5, 1e-300, 16777216, b'101',
            '0000-00-00', '2024-02-29 12:00:00', '2024-02-29 12:00:00.123456', '{"a": "\\\\"}',
            '-800:00:00', 2024, 'it''s', 18446744073709551615, POINT(1, 2), 'ab', 'x'),
        (7, '', '', 0, -0e0, 0.1, b'11111111', NULL, NULL, NULL, '[]', NULL, NULL, NULL, 0, NULL,
            '', '');
    INSERT INTO kinds (a) SELECT REPEAT('\'', seq % 50) FROM seq_1_to_2500;
    CREATE TABLE some (a INT) ENGINE = MyISAM; INSERT INTO some VALUES (1);
    CREATE TABLE over_all (a INT) ENGINE = MERGE UNION = (some) INSERT_METHOD = LAST;
    /*MariaDB*/ CREATE SEQUENCE `50%2 of %1`; DO NEXTVAL(`50%2 of %1`);
    DO NEXTVAL(counted); INSERT INTO z_mixed VALUES ('x'); /*all*/ INSERT INTO z_parent (a, b) VALUES (1, 2);
    INSERT INTO a_child (x, y) VALUES (2, 1);
    SET innodb_strict_mode = 0; CREATE TABLE loose (a INT) ROW_FORMAT = FIXED;
    INSERT INTO loose VALUES (1);
    CREATE TABLE half_a_pair (a VARCHAR(9) CHARACTER SET ucs2); INSERT INTO half_a_pair VALUES (x'd83d0041');
)";

// Here 9e999 is infinity and the CAST makes a text that is no valid UTF-8. The five rows of kinds
// get the ids 1 to 5; with 5 deleted, the counter of AUTOINCREMENT still stands at 5, so a file
// that only brings back rows would let the next one be 5 again instead of 6.
static const char sqliteValues[] = R"(
    CREATE TABLE kinds (id INTEGER PRIMARY KEY AUTOINCREMENT, a, b TEXT, c REAL, d INT AS (id * 2));
    INSERT INTO kinds (a, b, c) VALUES ('it''s "q"; \ -- é😀' || char(9, 13, 10), '5', 0.1),
        (x'00ff27', CAST(x'61ff27' AS TEXT), 9e999), (57.675732, NULL, 1e-300),
        (9223372036854775807, '', -5), (NULL, 1, 2);
    CREATE TABLE "50%2 of %1" (id INTEGER PRIMARY KEY AUTOINCREMENT);
    INSERT INTO "50%2 of %1" VALUES (3);
    DELETE FROM kinds WHERE id = 5; INSERT INTO found VALUES ('one two'), ('three');
    INSERT INTO z (a) SELECT value FROM generate_series(1, 2500); DELETE FROM z WHERE id > 2400;
    CREATE VIRTUAL TABLE older USING fts3 (body); INSERT INTO older VALUES ('one two');
    INSERT INTO older (older) VALUES ('automerge=4'); ANALYZE;
)";

// The values go into tables that the shared scripts make, such as zzz or found, so the scripts
// have to come first.
void TestDatabaseDump::comesBack_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QByteArray>("source");
    QTest::newRow("PostgreSQL") << "postgresql" << QByteArray(postgresScript) + postgresValues;
    QTest::newRow("MariaDB") << "mariadb"
                             << MariaDbServer::adapted(
                                    QString::fromUtf8(QByteArray(mariaDbScript) + mariaDbValues))
                                    .toUtf8();
    // Unlike the text for MariaDB, which is adapted to the server as one piece, this one is used
    // as it stands.
    QTest::newRow("SQLite") << "sqlite" << QByteArray(sqliteScript) + sqliteValues;
}

// What an export is asked for. The defaults mean the whole database with objects and rows, so a
// test names only the field that differs.
struct Wish
{
    // Empty for all schemas. It holds the bare name without quotes; quoting is left to the export.
    QString schema;
    bool withObjects = true;
    bool withRows = true;
};

// Joins key and text without anything between them. A comparison with the bare key therefore also
// proves that the export had nothing to add, and a note follows the key directly, as in
// "schema_exported_successRestored over ...".
static QString endOf(const TransferEnd &end)
{
    return end.key + end.text;
}

// Waits for the export and returns its end, or the message of the EngineError that stopped it, so
// that tests compare successes and refusals alike. Other exceptions pass through. The notes are
// made here and dropped with the dump, so a test sees missing parts only in the returned text and
// in the file.
static QString exportTo(const QString &path, DatabaseAdapter &adapter, const Wish &wish = {})
{
    // The dump and runExclusive get the same token, but nobody cancels it here. A test that wants
    // to cancel has to build its dump itself.
    const CancelToken cancel;
    const DatabaseDump dump{
        {adapter.row(), adapter.catalog(), std::make_shared<TransferNotes>(), cancel, path},
        adapter.ddlReader(),
        "source",
        wish.schema,
        wish.withObjects,
        wish.withRows};
    try {
        return endOf(
            awaited(adapter.runExclusive(QString(), dump, std::chrono::seconds(0), cancel)));
    } catch (const EngineError &error) {
        return error.message;
    }
}

// The end of an import and what went wrong in it.
static QString importFrom(const QString &path, DatabaseAdapter &adapter, QString *log = nullptr,
                          const QString &schema = {})
{
    const CancelToken cancel;
    // Shared with the import, which fills them while it runs; they are read below once it has
    // ended.
    const auto notes = std::make_shared<TransferNotes>();
    const ScriptImport import{
        {adapter.row(), adapter.catalog(), notes, cancel, path}, adapter.rules(), schema, {}};
    // An EngineError is not caught here as it is in exportTo: namesWhatItsDropsTakeAlong expects
    // it to come out.
    const TransferEnd end
        = awaited(adapter.runExclusive(QString(), import, std::chrono::seconds(0), cancel));
    QString told = endOf(end);
    for (const auto &[line, text] : notes->takeChanges()) {
        // The log is added to and not cleared, so a caller that looks at a second import alone
        // clears it first.
        if (log)
            log->append(text + '\n');
        // Only notes with this word become part of the result. An import thus equals its bare
        // success key only if no note tells of an error; other notes, such as those about dropped
        // objects, reach the caller through the log alone.
        if (text.contains("Error"))
            told += '\n' + text;
    }
    return told;
}

// A file that cannot be opened gives the same empty array as an empty one. The tests look for text
// in it, and that fails in both cases.
static QByteArray contentOfFile(const QString &path)
{
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// Takes one file back by two ways, the server's client and our import, and each time twice: into
// an empty database and over the result of the first time. The second round fails if the script
// does not clear away what it is about to make.
void TestDatabaseDump::comesBack()
{
    QFETCH(QString, engine);
    QFETCH(QByteArray, source);
    TestEngine server(engine);
    restore(server, server.database(), source);
    const auto adapter = server.connect();
    const QString path = m_folder.filePath("dump.sql");
    QCOMPARE(exportTo(path, *adapter), "database_exported_success");
    const QByteArray script = contentOfFile(path);

    // The server rewrites some expressions when it reads them back.
    QString content = contentOf(server, server.database());
    // The source still shows its expressions as they were first stored, while a restored database
    // shows them as the server wrote them out and read them again. So the twin, which went once
    // through pg_dump and psql, gives the text to compare with.
    if (engine == "postgresql") {
        const QString twin = server.anotherDatabase();
        restore(server, twin, dumpOf(server, server.database(), {}));
        content = contentOf(server, twin);
    }
    const QString byClient = server.anotherDatabase();
    // The names only stand in front of the difference when a round fails.
    for (const char *time : {"first", "over it"}) {
        restore(server, byClient, script);
        const QString lines = difference(contentOf(server, byClient), content);
        QVERIFY2(lines.isEmpty(), qPrintable(time + lines));
    }
    ServerLogin login = server.login();
    login.database = server.anotherDatabase();
    const auto target = server.connect(login);
    // The target is a third database, so nothing that the client restored can hide what the import
    // left out.
    for (int times = 0; times < 2; ++times) {
        QCOMPARE(importFrom(path, *target), "sql_file_executed_success");
        QCOMPARE(difference(contentOf(server, login.database), content), QString());
    }
    // It takes nothing away that it does not bring back: an error in front of it stops none of it.
    QFile file(m_folder.filePath("broken.sql"));
    // No database here has a table gone, so exactly this first statement fails.
    QVERIFY(file.open(QFile::WriteOnly)
            && file.write("INSERT INTO gone VALUES (1);\n" + script) > 0);
    file.close();
    const QString told = importFrom(file.fileName(), *target);
    // The number of statements depends on the engine, so only the words around it are checked. The
    // target was already filled twice, and the next comparison shows that the failure cost it
    // nothing.
    QVERIFY2(told.startsWith("1 of ") && told.contains(" failed.\n"), qPrintable(told));
    QCOMPARE(difference(contentOf(server, login.database), content), QString());
    // The server shows a FLOAT rounded to about six digits, and two dumps would agree on 16777216
    // even if the file had lost its last digits. Adding 0e0 makes it a DOUBLE, which shows them.
    // LIMIT 2 takes the rows 0 and 7, the ones with awkward numbers.
    if (engine == "mariadb") {
        const QString exact = "SELECT e + 0e0, d FROM kinds ORDER BY id LIMIT 2";
        QCOMPARE(server.look(exact, byClient), server.look(exact));
    }
}

// From a stand-in, which keeps no keys that a table gets afterwards.
void TestDatabaseDump::comesBackFromSqlServer()
{
    TestEngine server("mssql");
    const auto adapter = server.connect();
    // CREATE SCHEMA and CREATE VIEW have to begin a batch, hence the GO lines. One more GO stands
    // on a line of its own within a text: whoever cuts there tears the INSERT apart, on the way in
    // as well as in the written file. The schema is named a]b and its table c.d, so brackets must
    // be doubled and a dot must not part a name.
    const char source[] = R"(CREATE SCHEMA [a]]b]
GO
CREATE TABLE kinds (id int IDENTITY PRIMARY KEY, a nvarchar(50), b varbinary(10), c decimal(20, 5),
    d datetime2, e float, f bit, g date);
INSERT INTO kinds (a, b, c, d, e, f, g) VALUES
    (N'it''s "q"; é
GO
', 0x00ff27, 12345678901.5, '2024-02-29T12:00:00.1', 0.1, 1, '2024-02-29'),
    (NULL, NULL, NULL, NULL, NULL, NULL, NULL), ('', 0x, -0.5, NULL, 1e300, 0, NULL);
DELETE FROM kinds WHERE id = 2;
CREATE TABLE [a]]b].[c.d] (x int NOT NULL, mother int);
INSERT INTO [a]]b].[c.d] VALUES (1, 3), (2, NULL);
CREATE TABLE child (kind int REFERENCES kinds (id))
GO
CREATE VIEW seen AS SELECT a FROM kinds)";
    // There is a message to read only where there is an error.
    for (const StatementOutcome &outcome : awaited(adapter->run(source)))
        QVERIFY2(!outcome.error, qPrintable(outcome.error ? outcome.error->message : QString()));
    // Tells the export that the last number given was 9, although the rows left in kinds have the
    // ids 1 and 3. The RESEED below can thus come only from the catalogue and not from the highest
    // id.
    TdsServer::instance().setCatalogueRows(
        "INSERT INTO sys.identity_columns SELECT object_id, 1, 1, 2, 9 FROM sys.objects "
        "WHERE name = 'kinds'");
    const QString path = m_folder.filePath("sqlserver.sql");
    QCOMPARE(exportTo(path, *adapter), "database_exported_success");
    const QByteArray script = contentOfFile(path);
    TdsServer::instance().setCatalogueRows({});
    QVERIFY(script.contains("ADD CONSTRAINT"));
    QVERIFY(script.contains("\nDBCC CHECKIDENT ('[dbo].[kinds]', RESEED, 9);\nGO\n"));

    ServerLogin login = server.login();
    login.database = server.anotherDatabase();
    const auto target = server.connect(login);
    // Reads through our own adapter, since dumpOf knows no tool for this server and would call the
    // one of MariaDB. Counting the rows of seen fails if the view did not come back.
    const auto content = [](DatabaseAdapter &adapter) {
        QStringList rows;
        for (const char *select : {"SELECT * FROM kinds ORDER BY id", "SELECT * FROM [a]]b].[c.d]",
                                   "SELECT COUNT(*) FROM seen"})
            rows.append(rowsOf(*awaited(adapter.queryIn(QString(), select))));
        return rows.join('\n');
    };
    for (int times = 0; times < 2; ++times) {
        QCOMPARE(importFrom(path, *target), "sql_file_executed_success");
        QCOMPARE(content(*target), content(*adapter));
    }
}

// The 5 in the sql_variant is an int, and the file can only give it back as the text '5'. The
// value is kept, but the loss of its type counts as a missing part.
void TestDatabaseDump::tellsWhichValuesLoseTheirType()
{
    const TestEngine server("mssql");
    server.look("CREATE TABLE t (v sql_variant); INSERT INTO t VALUES (5)");
    const QString path = m_folder.filePath("variant.sql");
    // The adapter is a temporary and lives to the end of this statement. That is long enough, as
    // exportTo returns only once the export is over.
    const QString end = exportTo(path, *server.connect());
    QVERIFY2(end.startsWith("Exported with 1 part missing"), qPrintable(end));
    const QByteArray script = contentOfFile(path);
    QVERIFY2(script.contains("('5')"), script.constData());
}

// The formula of a computed column cannot be written when the server hides it. The export then has
// to keep the values as those of a plain column, here 14 beside 7, and report one missing part.
void TestDatabaseDump::keepsValuesWhoseFormulaIsHidden()
{
    const TestEngine server("mssql");
    server.look("CREATE TABLE t (a int, total int); INSERT INTO t VALUES (7, 14)");
    TdsServer &standIn = TdsServer::instance();
    // The table has two plain columns; only the catalogue calls total a computed one.
    standIn.setCatalogueRows(
        "UPDATE sys.columns SET is_computed = 1 WHERE name = 'total'; "
        "INSERT INTO sys.computed_columns SELECT object_id, column_id, '([a]*(2))', 0 "
        "FROM sys.columns WHERE name = 'total'");
    standIn.hideDefinitions();
    // A failed QVERIFY2 leaves the function at once, so only a guard makes sure that later tests
    // get the definitions again.
    const auto forget = qScopeGuard([&standIn] {
        standIn.setCatalogueRows({});
        standIn.forget();
    });
    const QString path = m_folder.filePath("hidden.sql");
    const QString end = exportTo(path, *server.connect());
    QVERIFY2(end.startsWith("Exported with 1 part missing"), qPrintable(end));
    const QByteArray script = contentOfFile(path);
    QVERIFY2(script.contains("(7, 14)"), script.constData());
}

// The two sequences differ in the last value that they gave. After 7, in steps of 3, used goes on
// at 10, while new has given none and gets no RESTART, as it begins at its start anyway.
void TestDatabaseDump::tellsWhereSequencesOfSqlServerGoOn()
{
    const TestEngine server("mssql");
    TdsServer::instance().setCatalogueRows(
        "INSERT INTO sys.objects VALUES ('used', 81, 1, 0, 'SO', 0), ('new', 82, 1, 0, 'SO', 0); "
        "INSERT INTO sys.sequences VALUES ('used', 81, 1, 1, 3, 1, 99, 0, 0, 0, 56, 56, 10, 0, 7), "
        "('new', 82, 1, 1, 3, 1, 99, 0, 0, 0, 56, 56, 10, 0, NULL)");
    const QString path = m_folder.filePath("sequences.sql");
    const QString end = exportTo(path, *server.connect());
    // Before the checks, because a failed one would return and leave the sequences to the tests
    // that follow.
    TdsServer::instance().setCatalogueRows({});
    QCOMPARE(end, "database_exported_success");
    const QByteArray script = contentOfFile(path);
    QVERIFY(script.contains("\nALTER SEQUENCE [dbo].[used] RESTART WITH 10;\nGO\n"));
    QCOMPARE(script.count("RESTART"), 1);
}

// From a stand-in, as for a user who may not read the server's own texts.
void TestDatabaseDump::comesBackFromOracle()
{
    TestEngine server("oracle");
    OracleServer &oracle = OracleServer::instance();
    // With this error for the server's own texts, the export has to put the definitions together
    // by itself.
    oracle.answer("DBMS_METADATA", {.error = 904, .message = "\"DBMS_METADATA\": invalid"});
    const auto adapter = server.connect();
    // One name is nearly that of a log which the server makes by itself.
    const char source[]
        = R"(CREATE TABLE kinds (id NUMBER PRIMARY KEY, a VARCHAR2(50) DEFAULT 'new',
    b RAW(10), c NUMBER(20, 5), d TIMESTAMP(6), e BINARY_DOUBLE, g DATE);
INSERT INTO kinds VALUES (1, 'it''s "q"; é R&D;

/
# a -
', HEXTORAW('00ff27'), 12345678901.5, TO_TIMESTAMP('2024-02-29 12:00:00.1', 'x'), 0.1,
    TO_DATE('2024-02-29 00:00:00', 'x'));
INSERT INTO kinds VALUES (2, NULL, NULL, -0.5, NULL, 1e300, NULL);
CREATE TABLE "MLOG$.d'" (x NUMBER NOT NULL);
INSERT INTO "MLOG$.d'" VALUES (1))";
    for (const StatementOutcome &outcome : awaited(adapter->run(source)))
        QVERIFY2(!outcome.error, qPrintable(outcome.error ? outcome.error->message : QString()));
    const QString path = m_folder.filePath("oracle.sql");
    // A table that was made a moment ago stands in no transaction that only reads.
    oracle.answer(R"( FROM "TESTER"."KINDS")",
                  {.error = 1466, .message = "table definition has changed"}, 1);
    // The error set for reading KINDS costs no rows, as the comparison of the two databases below
    // shows. So it is none of the 2 missing parts.
    QCOMPARE(exportTo(path, *adapter), "Exported with 2 parts missing, see the log");
    // Without this line the client replaces the &D in R&D by a value that it asks for.
    QVERIFY(contentOfFile(path).startsWith("SET DEFINE OFF\n"));
    // The file writes the slash and the hash in pieces joined by CHR(10), so that neither stands
    // at the start of a line of the script.
    QVERIFY(contentOfFile(path).contains("\n'/' || CHR(10) ||\n'# a -' || CHR(10) ||\n'"));

    ServerLogin login = server.login();
    login.database = server.anotherDatabase();
    const auto target = server.connect(login);
    const auto content = [&server](const QString &database) {
        return server.look("SELECT * FROM kinds ORDER BY id; SELECT * FROM \"MLOG$.d'\"", database);
    };
    for (int times = 0; times < 2; ++times) {
        QCOMPARE(importFrom(path, *target), "sql_file_executed_success");
        QCOMPARE(content(login.database), content(server.database()));
    }

    // Without their tables the rows come between blocks that switch the keys off.
    server.look("DELETE FROM kinds; DELETE FROM \"MLOG$.d'\"", login.database);
    // A file without objects drops no tables, so the target was emptied first; the old row 1 would
    // collide with the new one on the primary key.
    QCOMPARE(exportTo(path, *adapter, {.withObjects = false}), "database_exported_success");
    const QByteArray script = contentOfFile(path);
    const qsizetype off = script.indexOf("DISABLE CONSTRAINT");
    // The first ENABLE after the DISABLE has to lie behind the last INSERT, so the keys stay off
    // for all rows. If there is none, indexOf gives -1 and the check below fails.
    const qsizetype on = script.indexOf("ENABLE CONSTRAINT", off + 10);
    QVERIFY(off > 0 && off < script.indexOf("INSERT INTO"));
    QVERIFY(on > script.lastIndexOf("INSERT INTO"));
    QCOMPARE(importFrom(path, *target), "sql_file_executed_success");
    QCOMPARE(content(login.database), content(server.database()));

    // A CLOB does not just count as a missing part here: the whole export is refused, with table,
    // row and column named.
    server.look("CREATE TABLE notes (body CLOB); INSERT INTO notes VALUES ('x')");
    const QString refusal = exportTo(path, *adapter);
    QVERIFY2(refusal.contains("table NOTES: row 1, column BODY"), qPrintable(refusal));
    QCOMPARE(oracle.faults(), QStringList());
    oracle.forget();
}

// The role owns both databases but is no superuser. The file must therefore get the rows of b past
// their foreign key without means that only a superuser has, both through the import and through
// psql.
void TestDatabaseDump::comesBackForAnOrdinaryRole()
{
    TestEngine server("postgresql");
    // Roles belong to the whole server and not to one database, so the name of the database keeps
    // this one apart from the roles of other runs.
    const QString role = "plain_" + server.database();
    const QString copy = server.anotherDatabase();
    server.look(QString("CREATE ROLE %1 LOGIN PASSWORD 'p'; ALTER DATABASE %2 OWNER TO %1; "
                        "ALTER DATABASE %3 OWNER TO %1; GRANT ALL ON SCHEMA public TO %1")
                    .arg(role, server.database(), copy));
    // A grant on a schema holds in one database only, so the copy needs its own.
    server.look("GRANT ALL ON SCHEMA public TO " + role, copy);
    ServerLogin login = server.login();
    login.username = role;
    login.password = "p";
    const auto adapter = server.connect(login);
    awaited(adapter->run("CREATE TABLE a (id serial PRIMARY KEY); CREATE TABLE b (a int REFERENCES "
                         "a); INSERT INTO a VALUES (DEFAULT); INSERT INTO b VALUES (1)"));
    const QString path = m_folder.filePath("role.sql");
    QCOMPARE(exportTo(path, *adapter), "database_exported_success");
    login.database = copy;
    QCOMPARE(importFrom(path, *server.connect(login)), "sql_file_executed_success");
    // The helper restore would log in as the user of the server and prove nothing about the role.
    // The import has already filled the copy, so this is also the run over existing tables.
    toolOutput("psql",
               {"-h127.0.0.1", QString("-p%1").arg(login.port), "-Xqv", "ON_ERROR_STOP=1", "-f",
                path, QString("user=%1 password=p dbname=%2").arg(role, copy)});
    QCOMPARE(difference(contentOf(server, copy), contentOf(server, server.database())), QString());

    // A role that sees only some of the rows or columns gets no file that looks complete.
    server.look("ALTER TABLE a OWNER TO tester; ALTER TABLE a ENABLE ROW LEVEL SECURITY; "
                "GRANT SELECT ON a TO "
                + role);
    // Row-level security leaves out rows without any error, and with no policy it leaves out all
    // of them. The owner would still see them, which is why the table went to another one first.
    QVERIFY(exportTo(path, *adapter).contains("row-level security"));
    // Now the rows are open to the role, but of the two columns it may read only id.
    server.look("ALTER TABLE a DISABLE ROW LEVEL SECURITY, ADD b int; REVOKE ALL ON a FROM " + role
                + "; GRANT SELECT (id) ON a TO " + role);
    QCOMPARE(exportTo(path, *adapter), "permission denied for table a");
}

// The name of the schema closes its own quotes and goes on with a DROP TABLE. Written without
// doubling the quote, it would drop t wherever the file is run, so the copy gets a table t that
// has to be there afterwards.
void TestDatabaseDump::writesOneSchema()
{
    TestEngine server("postgresql");
    server.look("CREATE SCHEMA \"x\"\"; DROP TABLE t; --\"; CREATE TABLE t (a int); "
                "CREATE TABLE \"x\"\"; DROP TABLE t; --\".\"y'\" (a int); "
                "INSERT INTO \"x\"\"; DROP TABLE t; --\".\"y'\" VALUES (1)");
    const QString path = m_folder.filePath("schema.sql");
    const auto adapter = server.connect();
    QCOMPARE(exportTo(path, *adapter, {.schema = "x\"; DROP TABLE t; --"}),
             "schema_exported_success");
    const QString copy = server.anotherDatabase();
    server.look("CREATE TABLE t (a int)", copy);
    restore(server, copy, contentOfFile(path));
    QCOMPARE(server.look("SELECT a FROM \"x\"\"; DROP TABLE t; --\".\"y'\"", copy).trimmed(), "1");
    // to_regclass gives NULL, and so an empty text, for a table that is gone.
    QCOMPARE(server.look("SELECT to_regclass('t')", copy).trimmed(), "t");
}

void TestDatabaseDump::namesWhatItsDropsTakeAlong()
{
    const TestEngine server("postgresql");
    // Dropping sales.orders with CASCADE takes three things along: the view own, which the file
    // makes again, and the view totals and the key of item, which lie outside the schema and do
    // not come back. Only the last two may be named.
    server.look("CREATE SCHEMA sales; CREATE TABLE sales.orders (id int PRIMARY KEY); "
                "CREATE VIEW sales.own AS SELECT * FROM sales.orders; "
                "CREATE VIEW totals AS SELECT count(*) FROM sales.own; "
                "CREATE TABLE item (orders int REFERENCES sales.orders)");
    const QString path = m_folder.filePath("sales.sql");
    const auto adapter = server.connect();
    const QString others = "foreign key item_orders_fkey of public.item, view public.totals";
    QCOMPARE(exportTo(path, *adapter, {.schema = "sales"}),
             "schema_exported_successRestored over the same tables, it also drops: " + others);
    QVERIFY(contentOfFile(path).contains("\n-- When this was written: " + others.toUtf8() + '\n'));
    QString log;
    // Runs over the very database that was exported, so the drops really take the others along.
    QCOMPARE(importFrom(path, *adapter, &log), "sql_file_executed_success");
    QVERIFY2(log.contains("Dropped with it: " + others), qPrintable(log));
    // The table item itself survives; it loses only its foreign key.
    QCOMPARE(server.look("SELECT to_regclass('totals') IS NULL, to_regclass('item')").simplified(),
             "t item");
    log.clear();
    // This time nothing outside is left to be dropped, and own comes back with the file, so there
    // is nothing to tell.
    importFrom(path, *adapter, &log);
    QVERIFY2(!log.contains("Dropped with it"), qPrintable(log));
    // This view lies within the schema but is younger than the file, which therefore cannot bring
    // it back.
    server.look("CREATE VIEW sales.late AS SELECT * FROM sales.own");
    importFrom(path, *adapter, &log);
    QVERIFY2(log.contains("Dropped with it: view sales.late"), qPrintable(log));

    // It comes back to its schema, and to no other.
    QCOMPARE(importFrom(path, *adapter, nullptr, "sales"), "sql_file_executed_success");
    server.look("CREATE SCHEMA other");
    QVERIFY_THROWS_EXCEPTION(EngineError, importFrom(path, *adapter, nullptr, "other"));

    // It drops types without what needs them.
    server.look("CREATE DOMAIN sales.mail AS text; CREATE TABLE customer (mail sales.mail)");
    // The bare key shows that the column of customer is not announced as lost. By now totals and
    // the foreign key are gone, so nothing else could add a note.
    QCOMPARE(exportTo(path, *adapter, {.schema = "sales"}), "schema_exported_success");
}

void TestDatabaseDump::writesAllRowsWhateverTheServersLimit()
{
    const TestEngine server("mariadb");
    server.look("CREATE TABLE t (a INT); INSERT INTO t VALUES (1), (2), (3)");
    // Made before the limit is set. The setting is global and would otherwise cut the results of
    // later tests after a failed check.
    const auto forget = qScopeGuard([&] { server.look("SET GLOBAL sql_select_limit = DEFAULT"); });
    server.look("SET GLOBAL sql_select_limit = 2");
    const QString path = m_folder.filePath("limited.sql");
    // Connects only now, as a session takes the global value when it starts. With a limit of 2 a
    // plain SELECT would lose the row with 3.
    QCOMPARE(exportTo(path, *server.connect()), "database_exported_success");
    QVERIFY(contentOfFile(path).contains("(3)"));
}

// The table a refers to b but comes before it by name. Rows written in the order of names would
// break the key where it is checked.
void TestDatabaseDump::writesRowsAlone()
{
    for (const char *engine : {"postgresql", "mariadb", "sqlite"}) {
        TestEngine server(engine);
        const QString tables
            = "CREATE TABLE b (id INT PRIMARY KEY); CREATE TABLE a (b INT, FOREIGN "
              "KEY (b) REFERENCES b (id));";
        server.look(tables + "INSERT INTO b VALUES (1); INSERT INTO a VALUES (1)");
        const QString path = m_folder.filePath("rows.sql");
        QCOMPARE(exportTo(path, *server.connect(), {.withObjects = false}),
                 "database_exported_success");
        const QString copy = server.anotherDatabase();
        // The file holds no CREATE TABLE, so the copy gets the same tables first, without rows.
        server.look(tables, copy);
        restore(server, copy, contentOfFile(path));
        QCOMPARE(difference(contentOf(server, copy), contentOf(server, server.database())),
                 QString());
    }
}

void TestDatabaseDump::tellsWhatIsMissing()
{
    const TestEngine server("postgresql");
    // lo_create(0) lets the server choose a free number for the large object. The aggregate and
    // the large objects make up the 2 missing parts.
    server.look("CREATE AGGREGATE total(int) (sfunc = int4pl, stype = int); SELECT lo_create(0)");
    const QString path = m_folder.filePath("missing.sql");
    QCOMPARE(exportTo(path, *server.connect()), "Exported with 2 parts missing, see the log");
    QVERIFY(contentOfFile(path).contains("\n--   aggregate public.total(integer)\n"));
    QVERIFY(contentOfFile(path).contains("\n-- Missing: large objects\n"));

    // MySQL has no tables with system versioning.
    if (!MariaDbServer::isMySql()) {
        const TestEngine mariaDb("mariadb");
        mariaDb.look(
            "CREATE TABLE kept (a INT) WITH SYSTEM VERSIONING; INSERT INTO kept VALUES (1);"
            "UPDATE kept SET a = 2");
        // The UPDATE left the row with 1 in the history of the table. The file has only the rows
        // of today and says so.
        QCOMPARE(exportTo(path, *mariaDb.connect()), "Exported with 1 part missing, see the log");
        QVERIFY(contentOfFile(path).contains("\n-- Missing: the history of table kept\n"));
    }

    // One table that nobody can read does not keep the others from their file.
    const TestEngine damaged("mariadb");
    // Without its tablespace the table keeps its definition but cannot be read. It is named broken
    // to come before whole, so the export meets the error while there is still something to write.
    damaged.look("CREATE TABLE broken (a INT); ALTER TABLE broken DISCARD TABLESPACE;"
                 "CREATE TABLE whole (a INT); INSERT INTO whole VALUES (5)");
    QCOMPARE(exportTo(path, *damaged.connect()), "Exported with 1 part missing, see the log");
    QVERIFY(contentOfFile(path).contains("\n-- Missing: rows of table broken: "));
    QVERIFY(contentOfFile(path).contains("INSERT INTO `whole`"));
}

// An export that fails must leave an existing file as it was, whether it fails for want of rights,
// for its path or halfway through the rows.
void TestDatabaseDump::leavesTheOldFile()
{
    const TestEngine server("postgresql");
    server.look(
        "CREATE TABLE a (a int); CREATE TABLE b (a text); INSERT INTO b VALUES ('x'); CREATE "
        "ROLE blind_"
        + server.database() + " LOGIN PASSWORD 'b'");
    const QString path = m_folder.filePath("old.sql");
    QFile old(path);
    QVERIFY(old.open(QFile::WriteOnly) && old.write("old") == 3);
    old.close();
    ServerLogin login = server.login();
    login.username = "blind_" + server.database();
    login.password = "b";
    QVERIFY(exportTo(path, *server.connect(login)).startsWith("permission denied"));
    QCOMPARE(contentOfFile(path), "old");
    // Both paths are refused in words of our own and not with an error of the system.
    QCOMPARE(exportTo("/not/there/x.sql", *server.connect()), "There is no folder /not/there.");
    QCOMPARE(exportTo("/dev/full", *server.connect()), "/dev/full is no ordinary file.");

    // A disk that fills up.
    server.look("INSERT INTO b SELECT repeat('x', 1000) FROM generate_series(1, 100000)");
    // The rows come to about 100 MB and the limit is 1 MiB, so writing breaks off in the middle of
    // the table b. The limit stays up to the end of the test.
    const FullDisk disk(1 << 20);
    const QString told = exportTo(path, *server.connect());
    QVERIFY2(told.contains("File too large"), qPrintable(told));
    QCOMPARE(contentOfFile(path), "old");
    // Nothing half written may stay beside the old file under a name that begins alike.
    QCOMPARE(QDir(m_folder.path()).entryList({"old*"}, QDir::Files), QStringList("old.sql"));
}

// Reads nothing, and is cancelled right before it takes back what it had begun.
class CancelledLook : public EngineDdl
{
public:
    // Keeps a copy of the token. Copies share their state, so cancelling this one also cancels the
    // export of the test.
    explicit CancelledLook(CancelToken cancel)
        : m_cancel(std::move(cancel))
    { }

    DdlText read(EngineSession &session, const DdlScope &) const override
    {
        // Cancelled before the first statement, so one of those in the loop is bound to fail and
        // end it.
        m_cancel.cancel();
        try {
            while (true)
                session.execute("SELECT 1");
        } catch (const EngineError &) {
            // The error ends here and read returns normally with nothing. No exception tells the
            // export of the cancel, so it has to ask the token itself.
            session.goOnToCleanUp();
        }
        return {};
    }

private:
    const CancelToken m_cancel;
};

void TestDatabaseDump::hearsACancelBetweenTwoLooks()
{
    const TestEngine server("postgresql");
    const auto adapter = server.connect();
    const CancelToken cancel;
    const QString path = m_folder.filePath("cancelled.sql");
    // Built here and not by exportTo, as the test needs its own token and reader and the kind of
    // the error.
    const DatabaseDump dump{
        {adapter->row(), adapter->catalog(), std::make_shared<TransferNotes>(), cancel, path},
        std::make_shared<CancelledLook>(cancel),
        "source",
        {}};
    try {
        awaited(adapter->runExclusive(QString(), dump, std::chrono::seconds(0), cancel));
        QFAIL("it went on");
    } catch (const EngineError &error) {
        // Reaching this with any other kind of error would mean that the export failed for another
        // reason than the cancel.
        QCOMPARE(error.kind, EngineError::Cancelled);
    }
    // Even an empty file would look like a finished export.
    QVERIFY(!QFile::exists(path));
}

// No GUI is needed. The class stands in this .cpp file, so the code that moc makes for it has to
// be included below.
QTEST_GUILESS_MAIN(TestDatabaseDump)
#include "tst_database_dump.moc"
