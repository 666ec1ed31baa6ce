/*
 * Moves rows between files and tables on several database engines and checks both what the
 * transfer reports and what the tables then hold. A case sets up its tables through a TestEngine,
 * connects an adapter and hands it a work object: a CSV import, a script import or an export,
 * which the helpers run to its end. Results are read back through the TestEngine and not through
 * the adapter under test. The Oracle and SQL Server singletons keep prepared answers between
 * calls, so the cases that prepare some drop them when done. Settings made for a whole server or
 * database have to come before the connect that should feel them.
 */
#include "import_export/csv_import.h"
#include "import_export/script_import.h"
#include "import_export/table_export.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/relay.h"
#include "testing/sqlserver/tds_server.h"

#include <QTest>

using namespace Qt::StringLiterals;

// The rows of one table, from a file and to a file: whole or not at all.
class TestTableTransfer : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsFiles_data();
    void readsFiles();
    void passesOverHiddenColumns();
    void treatsRowsThatAreThere_data();
    void treatsRowsThatAreThere();
    void comesBack_data();
    void comesBack();
    void leavesEverythingAfterALostCommit();
    void goesOnWithTheNextNumber();
    void writesTextsAsTheServerReadsThem();
    void keepsTheNumbersOfASqlServer();
    void goesByTheRulesOfASqliteTable();
    void givesUpBehindALock();
    void waitsOnceForALock();
    void doesWithoutCopyWhereTheServerRefusesIt();
    void tellsWhatACsvFileCannotKeep();
    void tellsOfColumnsThatAreHidden();
    void keepsColumnsWhoseTypeIsHidden();
    void cutsNoText();
    void clearsATableByTheRightsOfTheRole();
    void clearsNoTableThatInherits();
    void namesTheLineWhereNothingRollsBack();
    void sendsNoMoreAtOnceThanTheServerTakes();
    void bringsNumbersThatOracleCountsAlone();

private:
    // Each call overwrites the same t.csv, so a path from an earlier call then leads to the newer
    // content. The content is on disk when the caller gets the path, because the QFile closes as
    // it goes out of scope. A failed write ends the whole run, since no result after it would mean
    // anything.
    QString write(const QByteArray &content)
    {
        QFile file(m_folder.filePath("t.csv"));
        if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
            qFatal("The file cannot be written");
        return file.fileName();
    }

    // Shared by the cases of the class and removed together with it. Cases reuse names such as
    // "rows" in it, so a file has to be written before it is read in the same case.
    QTemporaryDir m_folder;
};

// What a case wants to differ from a plain import into t. The cases name just the fields they
// change, and designated initialisers have to follow the order of declaration: hasHeader,
// conflict, table.
struct Wish
{
    bool hasHeader = true;
    CsvImport::Conflict conflict = CsvImport::Fail;
    QString table = "t";
};

// Finds the schema under which the engine's catalogue lists a table that was created without one.
static TableName tableIn(const TestEngine &server, const QString &table)
{
    // The port tells the two singleton servers apart before any SQL is sent.
    if (server.login().port == TdsServer::instance().port())
        return {"dbo", table};
    // Oracle folds unquoted names to upper case and puts a table into the schema of its user, so
    // "t" is found as T.
    if (server.login().port == OracleServer::instance().port())
        return {server.login().username, table.toUpper()};
    // The order of the conditions matters: the version is asked for last, so a file database,
    // where SQLite knows no VERSION(), is not asked. Engines that are not PostgreSQL get the name
    // of the database as their schema.
    return {server.login().username == "tester" && !server.isFile()
                    && server.look("SELECT VERSION()").startsWith("PostgreSQL")
                ? QString("public")
                : server.database(),
            table};
}

// Runs the work on the adapter and blocks until its end is there. The work's own cancel token is
// also handed to the adapter, so one cancel() reaches both the code that runs and the wait around
// it. Timers still fire meanwhile, which givesUpBehindALock needs.
template <typename Work> static TransferEnd endOf(DatabaseAdapter &adapter, const Work &work)
{
    return awaited(adapter.runExclusive(QString(), work, std::chrono::seconds(0), work.cancel));
}

// The notes are dropped with the call. A case that wants to read them builds its TableExport
// itself, as tellsWhatACsvFileCannotKeep does.
static TransferEnd exportTo(const QString &path, DatabaseAdapter &adapter, const TableName &table,
                            bool asSql = false, char delimiter = ',')
{
    const auto notes = std::make_shared<TransferNotes>();
    return endOf(
        adapter,
        TableExport{adapter.row(), adapter.catalog(), notes, {}, path, table, asSql, delimiter});
}

// The table given here is the one that takes the rows of an exported script, even if the script
// was made from another: cases export t and expect its rows in copy.
static TransferEnd importScript(const QString &path, DatabaseAdapter &adapter,
                                const TableName &table)
{
    const auto notes = std::make_shared<TransferNotes>();
    return endOf(adapter,
                 ScriptImport{{adapter.row(), adapter.catalog(), notes, {}, path},
                              adapter.rules(),
                              table.schema,
                              table.name});
}

// The end, with the log behind it where that tells more.
static QString import(const TestEngine &server, DatabaseAdapter &adapter, const QString &path,
                      const Wish &wish = {})
{
    const auto notes = std::make_shared<TransferNotes>();
    const TransferEnd end = endOf(adapter,
                                  CsvImport{adapter.row(),
                                            adapter.catalog(),
                                            notes,
                                            {},
                                            path,
                                            tableIn(server, wish.table),
                                            wish.hasHeader,
                                            wish.conflict});
    // An end without a key carries a finished message, and one with a key carries a count. Cases
    // can therefore compare one string: "2" means two rows went in, anything longer is the
    // message.
    return end.key.isEmpty() ? end.text : end.values.value("count").toString();
}

// Puts a result on one line: fields are parted by a space, rows by a slash. An empty text shows as
// two spaces in a row, as in "2  NULL". Tabs and line breaks within values get lost, so comesBack
// compares the raw output instead.
static QString stored(const TestEngine &server, const QString &sql)
{
    return server.look(sql).trimmed().replace('\t', ' ').replace('\n', '/');
}

void TestTableTransfer::readsFiles_data()
{
    QTest::addColumn<QByteArray>("file");
    QTest::addColumn<bool>("hasHeader");
    QTest::addColumn<QString>("end");
    QTest::addColumn<QString>("rows");
    // Streams the values in the order of the addColumn calls above, which QTest requires. The flag
    // comes last among the parameters merely so that it can have a default.
    const auto row
        = [](const char *name, const QByteArray &file, const char *end, const char *rows,
             bool hasHeader = true) { QTest::newRow(name) << file << hasHeader << end << rows; };
    // t (id serial, name text, price numeric, twice generated)
    row("a header", "Price;NAME\n1,5;x\n",
        "Import failed: line 2, column price: invalid input "
        "syntax for type numeric: \"1,5\"\nNothing was imported.",
        "");
    // The semicolon is recognised as delimiter, and the one that ends the header names no column.
    // In the second row the price is missing and becomes NULL, while the quoted "" is an empty
    // text. The two lines of bare delimiters at the end count as no rows, hence 2.
    row("names in any case", "Price;NAME;\n1.5;x;\n;\"\"\n;;\n;;\n", "2", "1 x 1.5/2  NULL");
    // Fields missing at the end of a line become NULL.
    row("a short line", "name,price\na\nb,2\n", "2", "1 a NULL/2 b 2");
    // Unlike at the end of a file, an empty line between others is a row: it takes the id 2 and
    // leaves name and price NULL.
    row("an empty line within", "name,price\na,1\n,\nb,2\n", "3", "1 a 1/2 NULL NULL/3 b 2");
    row("a long line", "name,price\na,1\nb,2,3\n",
        "Import failed: line 3: there are more fields than columns.\nNothing was imported.", "");
    row("an unknown column", "name,prize\na,1\n",
        "Import failed: \"public\".\"t\" has no column prize. Its columns are id, name, price, "
        "twice.\nNothing was imported.",
        "");
    // The 99 for the generated column is passed over, but the 7 for id is kept, since a serial is
    // just a default that a file may override.
    row("computed columns", "id,name,price,twice\n7,a,1,99\n", "1", "7 a 1");
    // Without a header the number of fields decides which columns are meant. Four fields are all
    // columns, three leave out the generated one, and two leave out the id as well, which then
    // counts from 1.
    row("without a header", "5,a,1,2\n6,b,2,4\n", "2", "5 a 1/6 b 2", false);
    row("without header and computed columns", "5,a,1\n", "1", "5 a 1", false);
    row("without header and keys", "a,1\nb,2\n", "2", "1 a 1/2 b 2", false);
    row("a header alone", "name,price\n",
        "Import failed: No data rows found or imported\nNothing was imported.", "");
    row("a bad last row", "id,name\n" + QByteArray("1,a\n2,b\n3,c\n") + "1,d\n",
        "Import failed: line 5: duplicate key value violates unique constraint \"t_pkey\"\nNothing "
        "was imported.",
        "");
    row("a bad row far behind", "price\n" + QByteArray("1\n").repeated(25000) + "x\n",
        "Import failed: line 25002, column price: invalid input syntax for type numeric: "
        "\"x\"\nNothing was imported.",
        "");
    row("an open quote", "name\n\"a\n",
        "Import failed: The quote that opens in line 2 is not closed.\nNothing was imported.", "");
}

void TestTableTransfer::readsFiles()
{
    QFETCH(QByteArray, file);
    QFETCH(bool, hasHeader);
    QFETCH(QString, end);
    QFETCH(QString, rows);
    const TestEngine server("postgresql");
    // Three kinds of column in one table: id fills itself but can be given, name and price are
    // plain, and twice refuses values from outside.
    server.look("CREATE TABLE t (id serial PRIMARY KEY, name text, price numeric, twice numeric "
                "GENERATED ALWAYS AS (price * 2) STORED)");
    const auto adapter = server.connect();
    QCOMPARE(import(server, *adapter, write(file), {.hasHeader = hasHeader}), end);
    // Read after failures too: an empty result there proves that the rows before the bad line were
    // taken back.
    QCOMPARE(stored(server, "SELECT id, name, price FROM t ORDER BY id"), rows);
}

// Whoever exports all columns of a table gets none of those.
void TestTableTransfer::passesOverHiddenColumns()
{
    const TestEngine server("mariadb");
    server.look("CREATE TABLE t (id INT PRIMARY KEY, hidden INT INVISIBLE DEFAULT 7, name TEXT)");
    const auto adapter = server.connect();
    // Two fields for three columns: the invisible one is left out and takes its default 7.
    QCOMPARE(import(server, *adapter, write("1,a\n"), {.hasHeader = false}), "1");
    // With three fields the hidden column is counted in and gets the 8.
    QCOMPARE(import(server, *adapter, write("2,8,b\n"), {.hasHeader = false}), "1");
    QCOMPARE(stored(server, "SELECT id, hidden, name FROM t ORDER BY id"), "1 7 a/2 8 b");
}

void TestTableTransfer::treatsRowsThatAreThere_data()
{
    QTest::addColumn<QString>("engine");
    for (const char *engine : {"postgresql", "mariadb", "sqlite", "mssql", "oracle"})
        QTest::newRow(engine) << engine;
}

void TestTableTransfer::treatsRowsThatAreThere()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    // The default of b marks rows that were newly inserted, while 'old' marks the row that was
    // there. The child row refers to row 1 with a cascade, so clearing t would silently take it
    // along.
    server.look("CREATE TABLE t (id INT PRIMARY KEY, a INT NOT NULL, b VARCHAR(9) DEFAULT 'new');"
                "CREATE TABLE child (t INT, FOREIGN KEY (t) REFERENCES t (id) ON DELETE CASCADE);"
                "INSERT INTO t VALUES (1, 10, 'old'); INSERT INTO child VALUES (1)");
    const auto adapter = server.connect();
    const QString all = "SELECT * FROM t ORDER BY id";
    // Row 1 clashes with the stored one and row 2 is new, so the three modes below give three
    // different results.
    const QString path = write("id,a\n1,11\n2,22\n");
    QVERIFY(import(server, *adapter, path).endsWith("\nNothing was imported."));
    QCOMPARE(stored(server, all), "1 10 old");
    // Counts the rows that went in, not those of the file: row 1 was skipped.
    QCOMPARE(import(server, *adapter, path, {.conflict = CsvImport::Ignore}), "1");
    QCOMPARE(stored(server, all), "1 10 old/2 22 new");
    // Changes the columns of the file alone. That b still says 'old' in row 1 shows that the row
    // was not deleted and inserted anew.
    QCOMPARE(import(server, *adapter, path, {.conflict = CsvImport::Update}), "2");
    QCOMPARE(stored(server, all), "1 11 old/2 22 new");
    // Errors of other sorts are errors in every mode.
    const QByteArray bad = "id,a\n4,1\n3,\n";
    for (const CsvImport::Conflict conflict : {CsvImport::Ignore, CsvImport::Update}) {
        QVERIFY(import(server, *adapter, write(bad), {.conflict = conflict})
                    .startsWith(engine == "oracle" ? "Import failed: line 3: ORA-01400: "
                                                   : "Import failed: line 3, column a: "));
    }
    // Row 4 came before the bad line and must not have stayed.
    QCOMPARE(stored(server, all), "1 11 old/2 22 new");

    // A row is found by its key alone: another one with the same mail is not the one that was
    // meant.
    server.look("CREATE TABLE people (id INT PRIMARY KEY, mail VARCHAR(9) UNIQUE, c INT);"
                "INSERT INTO people VALUES (1, 'x', 1), (2, 'y', 2)");
    const Wish updatePeople{.conflict = CsvImport::Update, .table = "people"};
    const QString refusal
        = import(server, *adapter, write("id,mail,c\n1,z,5\n3,y,6\n"), updatePeople);
    QVERIFY2(refusal.startsWith("Import failed: line 3"), qPrintable(refusal));
    QCOMPARE(stored(server, "SELECT * FROM people ORDER BY id"), "1 x 1/2 y 2");

    // Half a key finds no row.
    server.look("CREATE TABLE pairs (a INT NOT NULL, b INT NOT NULL, c INT, PRIMARY KEY (a, b));"
                "INSERT INTO pairs VALUES (1, 1, 1), (1, 2, 2)");
    const Wish updatePairs{.conflict = CsvImport::Update, .table = "pairs"};
    // The file has a but not b, and a = 1 fits both stored rows, so there is no telling which one
    // to change.
    QVERIFY(import(server, *adapter, write("a,c\n1,9\n"), updatePairs).contains("failed"));
    QCOMPARE(stored(server, "SELECT * FROM pairs ORDER BY b"), "1 1 1/1 2 2");

    // The rows of other tables are not taken along.
    if (engine != "sqlite") {
        // Replacing clears t first, and the cascade would then delete the row of child.
        const QString told
            = import(server, *adapter, write("id,a\n9,9\n"), {.conflict = CsvImport::Replace});
        QVERIFY2(told.endsWith("\nNothing was imported."), qPrintable(told));
        QCOMPARE(stored(server, all), "1 11 old/2 22 new");
    }
    // With no table left that refers to t, replacing is allowed from here on.
    server.look("DROP TABLE child");
    QVERIFY(import(server, *adapter, write(bad), {.conflict = CsvImport::Replace})
                .endsWith("\nNothing was imported."));
    QCOMPARE(stored(server, all), "1 11 old/2 22 new");
    QCOMPARE(import(server, *adapter, write("id,a\n9,9\n"), {.conflict = CsvImport::Replace}), "1");
    QCOMPARE(stored(server, all), "9 9 new");
}

void TestTableTransfer::comesBack_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("columns");
    QTest::addColumn<QString>("values");
    // Row 1 gathers what can break a CSV field: both quotes, both delimiters, a line break, a
    // backslash and a space at the end. Its bytes include a zero and one that is not valid UTF-8.
    // Rows 2 and 3 part the empty text from NULL. NaN, infinity and an array with a NULL inside
    // have to return as they were.
    QTest::newRow("PostgreSQL")
        << "postgresql"
        << "id int PRIMARY KEY, a text, b bytea, c timestamptz, d boolean, e int[], f real, "
           "g information_schema.character_data, h tsvector, i bit varying(5)"
        << R"((1, E'it''s ";,\n \\ ', '\x00ff', '2024-02-29 12:00Z', true, '{1,NULL}', 0.1, '', '', ''),
            (2, '', '', NULL, NULL, NULL, 'NaN', NULL, NULL, NULL),
            (3, NULL, NULL, 'infinity', false, '{}', -0.0, 'x', 'a:1', '101'))";
    // Here ~0 sets the 64 bits of d, which is more than a signed 64-bit number holds. The empty
    // SET and the empty ENUM member have to stay apart from NULL, and 16777216 has more digits
    // than a FLOAT shows.
    QTest::newRow("MariaDB")
        << "mariadb"
        << "id INT PRIMARY KEY, a TEXT, b BLOB, c TIMESTAMP NULL, d BIT(64), e DECIMAL(9, 3), f "
           "FLOAT UNSIGNED, g SET('a', 'b'), h POINT, i ENUM('a', ''), j POINT"
        << R"((0, 'it''s ";,\n \\ ', x'00ff', '2024-02-29 12:00', b'101', -1.5, 16777216, '',
            POINT(1, 2.5), '', NULL), (2, '', '', NULL, NULL, NULL, 0.1, 'a,b', NULL, 'a', NULL),
            (3, NULL, NULL, NULL, ~0, 0, 0, NULL, NULL, NULL, NULL))";
    // T-SQL knows no backslash escapes, so the line break stands in the literal itself. 0x is a
    // value of no bytes and must not come back as NULL.
    QTest::newRow("SQL Server")
        << "mssql"
        << "id int PRIMARY KEY, a nvarchar(40), b varbinary(9), c datetime2, d bit, e "
           "decimal(9, 3), f float"
        << R"((1, 'it''s ";,
 \ ', 0x00ff, '2024-02-29T12:00:00.0000000', 1, -1.5, 0.1), (2, '', 0x, NULL, NULL, NULL, NULL),
            (3, NULL, NULL, NULL, 0, 0, 1e300))";
    // Oracle stores an empty text as NULL, so there is no row that parts the two. 1e300 fits a
    // BINARY_DOUBLE but is beyond the range of NUMBER.
    QTest::newRow("Oracle")
        << "oracle"
        << "id NUMBER PRIMARY KEY, a VARCHAR2(40), b RAW(9), c TIMESTAMP(6), d DATE, e "
           "NUMBER(9, 3), f BINARY_DOUBLE"
        << R"((1, 'it''s ";,
 \ ', x'00ff', '2024-02-29 12:00:00.5', '2024-02-29 12:00:00', -1.5, 0.1),
            (2, NULL, NULL, NULL, NULL, 0, 1e300))";
    // SQLite gives the type to the value and not to the column. The texts 0xff, 0x and 0xfg look
    // like bytes written in hex and stand beside real blobs in the same columns. 9e999 overflows
    // to infinity.
    QTest::newRow("SQLite")
        << "sqlite"
        << "id INTEGER PRIMARY KEY, a TEXT, b BLOB, c, d BOOLEAN, e REAL, f INT, "
           "g BLOB"
        << R"((1, 'it''s ";,
 \ ', x'00ff', 'x', 1, 0.1, 5, x''), (2, '', NULL, '', NULL, 9e999, NULL, NULL),
            (3, '0xff', x'ff', '0xff', 0, 1, 1, '0xfg'), (4, '0x', x'ff', x'ff', 0, 1, 1, NULL))";
}

void TestTableTransfer::comesBack()
{
    QFETCH(QString, engine);
    QFETCH(QString, columns);
    QFETCH(QString, values);
    const TestEngine server(engine);
    // Passing both texts to one arg() call replaces them in a single pass, so a percent sign
    // within the values could not be taken for a place marker. %1 is filled in twice, which gives
    // both tables the same columns.
    server.look(QString("CREATE TABLE t (%1); CREATE TABLE copy (%1); INSERT INTO t VALUES %2")
                    .arg(columns, values));
    const auto adapter = server.connect();
    // The import is not told the delimiter and has to find it. The second round overwrites the
    // first file, so the tab version is what remains after the loop.
    for (const char delimiter : {',', '\t'}) {
        const QString path = m_folder.filePath("copy.csv");
        const TransferEnd end = exportTo(path, *adapter, tableIn(server, "t"), false, delimiter);
        QCOMPARE(end.key, "table_exported_success");
        // Replace empties copy, so the second round does not clash with the keys of the first. The
        // import has to count as many rows as the export did.
        QCOMPARE(import(server, *adapter, path, {.conflict = CsvImport::Replace, .table = "copy"}),
                 end.values.value("count").toString());
        QCOMPARE(server.look("SELECT * FROM copy ORDER BY id"),
                 server.look("SELECT * FROM t ORDER BY id"));
    }
    if (engine == "mariadb") {
        // MariaDB shows a FLOAT with about six digits, so 16777216 would read 16777200 on both
        // sides and hide a loss. Adding 0e0 turns it into a double, which shows the stored value.
        QCOMPARE(server.look("SELECT f + 0e0 FROM copy"), server.look("SELECT f + 0e0 FROM t"));
        QFile file(m_folder.filePath("copy.csv"));
        // The file should say 0.1 and not the long decimal form of the nearest float. The tabs
        // around it come from the last round.
        QVERIFY(file.open(QFile::ReadOnly) && file.readAll().contains("\t0.1\t"));
    }
}

void TestTableTransfer::leavesEverythingAfterALostCommit()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int); INSERT INTO t VALUES (1)");
    // The adapter connects through the relay, while the checks go straight to the server and
    // survive the cuts.
    Relay relay(server.login().port);
    ServerLogin login = server.login();
    login.port = relay.port();
    const auto adapter = server.connect(login);
    const Wish replace{.conflict = CsvImport::Replace};
    // COMMIT reaches the server but its answer is lost. The importer cannot know whether the rows
    // are in, so its message may claim neither.
    relay.breakAfter(Relay::ToServer, "COMMIT", Relay::CutAnswer);
    QCOMPARE(import(server, *adapter, write("a\n2\n"), replace),
             "Connection lost. The rows may have been imported.");
    // Tried repeatedly, because the server may finish the commit a moment after the client has
    // lost the connection.
    QTRY_COMPARE(stored(server, "SELECT a FROM t"), "2");
    // Cut before any COMMIT was sent, the import can say for certain that nothing stayed, and the
    // 2 from before is still there.
    relay.breakAfter(Relay::ToServer, "COPY", Relay::Cut);
    QCOMPARE(import(server, *adapter, write("a\n3\n"), replace),
             "Import failed: Connection lost.\nNothing was imported.");
    QTRY_COMPARE(stored(server, "SELECT a FROM t"), "2");
}

void TestTableTransfer::bringsNumbersThatOracleCountsAlone()
{
    const TestEngine server("oracle");
    OracleServer &oracle = OracleServer::instance();
    server.look("CREATE TABLE t (id NUMBER GENERATED ALWAYS AS IDENTITY PRIMARY KEY, a NUMBER)");
    const char counted[] = "UPDATE SYS.ALL_TAB_IDENTITY_COLS SET GENERATION_TYPE = 'ALWAYS'";
    // Marks id as GENERATED ALWAYS in the catalogue, the kind of identity that refuses a value
    // from outside.
    oracle.setCatalogueRows(counted);
    const auto adapter = server.connect();
    const QString path = write("id,a\n7,1\n");
    // The second round lets the insert fail after the column was already changed, to see that it
    // is changed back then too.
    for (const bool fails : {false, true}) {
        oracle.answer("MODIFY", OracleAnswer());
        if (fails)
            oracle.answer("INSERT INTO", {.error = 1400, .message = "cannot insert NULL"});
        // The refusal holds for the first insert, so the attempt after the MODIFY gets past it: in
        // the first round it succeeds, in the second it meets ORA-01400.
        oracle.answer(
            "INSERT INTO",
            {.error = 32795, .message = "cannot insert into a generated always identity column"},
            1);
        const qsizetype before = oracle.statements().size();
        const QString end = import(server, *adapter, path);
        QVERIFY2(fails ? end.contains("ORA-01400") : end == "1", qPrintable(end));
        // Looks at the statements of this round alone. The first change opens the column for given
        // values and the last one closes it again, whether or not the insert worked.
        QStringList changes = oracle.statements().mid(before).filter("MODIFY");
        QVERIFY(changes.first().endsWith("GENERATED BY DEFAULT AS IDENTITY"));
        QVERIFY(changes.last().contains("GENERATED ALWAYS AS IDENTITY"));
        // Holds after both rounds: the failed second one adds nothing to the row of the first.
        QCOMPARE(stored(server, "SELECT id, a FROM t"), "7 1");
    }

    // The script of an export says so itself, for whatever client runs it.
    const QString script = m_folder.filePath("numbers.sql");
    exportTo(script, *adapter, tableIn(server, "t"), true);
    QFile file(script);
    QVERIFY(file.open(QFile::ReadOnly));
    const QByteArray text = file.readAll();
    const qsizetype row = text.indexOf("INSERT INTO");
    const qsizetype change = text.indexOf("GENERATED BY DEFAULT AS IDENTITY;");
    // The script has to open the column before its first INSERT and close it behind. indexOf gives
    // -1 for a text that is not there, which fails both comparisons with the row.
    QVERIFY2(change > 0 && change < row && text.indexOf("GENERATED ALWAYS AS IDENTITY") > row,
             text.constData());
    server.look("DELETE FROM t");
    oracle.forget();
    oracle.setCatalogueRows(counted);
    oracle.answer("MODIFY", OracleAnswer());
    oracle.answer("INSERT INTO", {.error = 32795, .message = "generated always"}, 1);
    const TransferEnd end = importScript(script, *adapter, tableIn(server, "t"));
    // Joining key and text checks two things at once: the key is right and there is no message. If
    // it fails, the message is shown in the output.
    QCOMPARE(end.key + end.text, "sql_file_executed_success");
    QCOMPARE(stored(server, "SELECT id, a FROM t"), "7 1");
    // The singleton outlives this case, so its prepared answers must not reach the next one.
    oracle.forget();
}

void TestTableTransfer::goesOnWithTheNextNumber()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (id serial, a int); CREATE TABLE copy (id serial, a int)");
    const auto adapter = server.connect();
    import(server, *adapter, write("id,a\n7,1\n"));
    // An explicit id does not move the sequence of a serial by itself. Had the import not set it
    // behind 7, this row would get 1.
    server.look("INSERT INTO t (a) VALUES (2)");
    QCOMPARE(stored(server, "SELECT id FROM t ORDER BY 1"), "7/8");

    // The same by a script, here and in the server's own client.
    const QString path = m_folder.filePath("rows.sql");
    exportTo(path, *adapter, {"public", "t"}, true);
    importScript(path, *adapter, {"public", "copy"});
    server.look("INSERT INTO copy (a) VALUES (3)");
    // 7 and 8 come from the script, and 9 shows that the script moved the sequence of copy and not
    // merely that of t.
    QCOMPARE(stored(server, "SELECT id FROM copy ORDER BY 1"), "7/8/9");

    QFile file(path);
    QVERIFY(file.open(QFile::ReadOnly));
    // Sets the sequence back to 1, so the 9 below can only come from what the script does to it.
    server.look("TRUNCATE t RESTART IDENTITY");
    // The server runs the text as it stands, without the importer, which proves that the script is
    // complete on its own.
    server.look(QString::fromUtf8(file.readAll()) + "INSERT INTO t (a) VALUES (3)");
    QCOMPARE(stored(server, "SELECT id FROM t ORDER BY 1"), "7/8/9");
}

// Redshift takes a backslash for the beginning of an escape, whatever a script would set.
void TestTableTransfer::writesTextsAsTheServerReadsThem()
{
    const TestEngine server("postgresql");
    // With this setting off PostgreSQL reads a backslash in a plain literal as an escape too,
    // which lets it play the part of Redshift. It applies to new sessions and is therefore set
    // before the connect.
    server.look("ALTER DATABASE " + server.database() + " SET standard_conforming_strings = off");
    server.look("CREATE TABLE t (a text); INSERT INTO t VALUES ($$\\'; DROP TABLE t; --$$)");
    const auto adapter = server.connect();
    // Built by hand because exportTo takes the engine from the adapter. Here the rules are those
    // of Redshift while the connection and the catalogue are those of PostgreSQL.
    const TableExport rows{EngineType(EngineType::Redshift).row(),
                           adapter->catalog(),
                           std::make_shared<TransferNotes>(),
                           {},
                           m_folder.filePath("texts"),
                           {"public", "t"},
                           true};
    endOf(*adapter, rows);
    QFile file(rows.path);
    QVERIFY(file.open(QFile::ReadOnly));
    server.look(QString::fromUtf8(file.readAll()));
    // The script adds its row to the table it came from, so the text stands there twice. With the
    // backslash left single, the literal would end too late or too early and the DROP TABLE could
    // become a statement.
    QCOMPARE(stored(server, "SELECT a FROM t"), "\\'; DROP TABLE t; --/\\'; DROP TABLE t; --");
}

// Rows as SQL have them, rows as CSV get new ones.
void TestTableTransfer::keepsTheNumbersOfASqlServer()
{
    const TestEngine server("mssql");
    // Deleting row 1 leaves a row with the number 2. A copy that counted anew would give it 1, so
    // the numbers tell the two ways apart.
    server.look("CREATE TABLE t (id int IDENTITY PRIMARY KEY, a nvarchar(9)); "
                "CREATE TABLE copy (id int IDENTITY PRIMARY KEY, a nvarchar(9)); "
                "INSERT INTO t (a) VALUES ('x'), ('y'); DELETE FROM t WHERE id = 1");
    const auto adapter = server.connect();
    const QString path = m_folder.filePath("rows");
    const auto exported = [&](bool asSql) {
        exportTo(path, *adapter, {"dbo", "t"}, asSql);
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    // The CSV file leaves out the identity column altogether.
    QCOMPARE(exported(false), "a\ny\n");
    // The server takes given identity values just while this is on, and the setting stands in a
    // batch of its own.
    QVERIFY(exported(true).contains("SET IDENTITY_INSERT [dbo].[t] ON;\nGO\n"));
    const TransferEnd end = importScript(path, *adapter, {"dbo", "copy"});
    QCOMPARE(end.key + end.text, "sql_file_executed_success");
    QCOMPARE(stored(server, "SELECT * FROM copy"), "2 y");

    // All rows go there, or none.
    const QString crowded
        = write("INSERT [dbo].[t] (a) VALUES (N'one')\nINSERT [dbo].[t] (a) VALUES (N'two')\nGO\n");
    // Two statements share one batch, which the import refuses.
    const TransferEnd refused = importScript(crowded, *adapter, {"dbo", "copy"});
    QVERIFY2(refused.text.startsWith("Import failed: Line 1 "), qPrintable(refused.text));
    // Just the row y from above is there, so neither of the two went in.
    QCOMPARE(stored(server, "SELECT count(*) FROM t"), "1");
}

// SQLite writes several rows at once.
void TestTableTransfer::goesByTheRulesOfASqliteTable()
{
    const TestEngine server("sqlite");
    // Table own resolves its clashes by itself, and so does seen, which the trigger fills. A
    // conflict clause in the INSERT of the import, such as OR ABORT, would override both rules.
    server.look(
        "CREATE TABLE t (a INT PRIMARY KEY, b REAL CHECK (b < 100));"
        "CREATE TABLE own (a INT PRIMARY KEY ON CONFLICT REPLACE, b REAL);"
        "CREATE TABLE seen (a UNIQUE ON CONFLICT IGNORE);"
        "CREATE TRIGGER r AFTER INSERT ON own BEGIN INSERT INTO seen VALUES (new.a % 7); END");
    const auto adapter = server.connect();
    QByteArray file = "a,b\n";
    for (int i = 1; i <= 50; ++i)
        file += QByteArray::number(i % 45) + ',' + QByteArray::number(i) + ".675732\n";
    // The line has to be exact although the failing statement carries several rows.
    QCOMPARE(
        import(server, *adapter, write(file)),
        "Import failed: line 47, column a: UNIQUE constraint failed: t.a\nNothing was imported.");
    QCOMPARE(import(server, *adapter, write("a,b\n1,2\n2,100.5\n")),
             "Import failed: line 3: CHECK constraint failed: b < 100\nNothing was imported.");
    // The 50 rows are counted as taken, even though five of them replace earlier ones.
    QCOMPARE(import(server, *adapter, write(file), {.table = "own"}), "50");
    // 45 keys remain, the row with a = 1 is the later one with 46.675732, and the remainders by 7
    // leave 7 different values in seen.
    QCOMPARE(stored(server,
                    "SELECT count(*), sum(a = 1 AND b > 46), (SELECT count(*) FROM seen) FROM own"),
             "45 1 7");
}

void TestTableTransfer::givesUpBehindALock()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int); INSERT INTO t VALUES (1)");
    const auto adapter = server.connect();
    // The open transaction keeps a read lock on t until its COMMIT. The import has to wait behind
    // it, which it can only do from another connection, as a session does not block itself.
    awaited(adapter->run("BEGIN; SELECT * FROM t"));
    // Copied into the import below. The copies share their state, so cancelling this one stops the
    // work.
    const CancelToken cancel;
    const CsvImport import{adapter->row(), adapter->catalog(), std::make_shared<TransferNotes>(),
                           cancel,         write("a\n2\n"),    {"public", "t"},
                           true,           CsvImport::Replace};
    // Fires while endOf waits further down. It cancels once the server reports a session waiting
    // for a lock, so the cancel meets the import in that wait and not before it.
    QTimer::singleShot(0, this, [&] {
        QTRY_COMPARE(stored(server,
                            "SELECT count(*) FROM pg_stat_activity WHERE datname = "
                            "current_database() AND wait_event_type = 'Lock'"),
                     "1");
        cancel.cancel();
    });
    QCOMPARE(endOf(*adapter, import).text, "Cancelled. Nothing was imported.");
    awaited(adapter->run("COMMIT"));
    QCOMPARE(stored(server, "SELECT a FROM t"), "1");
}

void TestTableTransfer::waitsOnceForALock()
{
    const TestEngine server("mariadb");
    // New sessions take the global value when they connect, so it is lowered to one second before
    // the adapter exists.
    server.look("CREATE TABLE t (a INT PRIMARY KEY); SET GLOBAL innodb_lock_wait_timeout = 1");
    const auto adapter = server.connect();
    // The uncommitted row holds the lock on key 3 that the import will run into.
    awaited(adapter->run("BEGIN; INSERT INTO t VALUES (3)"));
    const QString told = import(server, *adapter, write("a\n1\n2\n3\n4\n"));
    // Put back ahead of the checks, since a failing one returns from the function at once.
    server.look("SET GLOBAL innodb_lock_wait_timeout = DEFAULT");
    // The rows went as one statement, so the range of its lines is named. Trying them one by one
    // to find the line would mean waiting for the same lock again.
    QVERIFY2(told.startsWith("Import failed: lines 2 to 5: Lock wait timeout"), qPrintable(told));
    awaited(adapter->run("ROLLBACK"));
    QCOMPARE(stored(server, "SELECT a FROM t"), "");
}

void TestTableTransfer::doesWithoutCopyWhereTheServerRefusesIt()
{
    const TestEngine server("postgresql");
    // PostgreSQL refuses COPY into a table whose row policies apply to the role. They do not apply
    // to the owner, which is why the import below logs in as another role.
    server.look("CREATE TABLE t (a int); ALTER TABLE t ENABLE ROW LEVEL SECURITY; CREATE POLICY p "
                "ON t USING (a < 9)");
    const auto adapter = server.connect(server.loginOfRole("ALL ON t TO %1"));
    QCOMPARE(import(server, *adapter, write("a\n1\n2\n")), "2");
    QVERIFY(import(server, *adapter, write("a\n3\n9\n")).startsWith("Import failed: line 3"));
    QCOMPARE(stored(server, "SELECT a FROM t"), "1/2");
}

void TestTableTransfer::tellsWhatACsvFileCannotKeep()
{
    const TestEngine server("sqlite");
    // Both columns hold a text and bytes, but a is declared TEXT while b has no type.
    server.look("CREATE TABLE t (a TEXT, b); INSERT INTO t VALUES ('x', x'ff'), (x'ff', 'x')");
    const auto adapter = server.connect();
    const auto notes = std::make_shared<TransferNotes>();
    // Built here and not through exportTo, because the notes are read afterwards.
    endOf(*adapter,
          TableExport{adapter->row(),
                      adapter->catalog(),
                      notes,
                      {},
                      m_folder.filePath("csv"),
                      {"main", "t"}});
    QStringList log;
    for (const auto &[line, text] : notes->takeChanges())
        log.append(text);
    QCOMPARE(log.filter("holds bytes").size(), 1);
    // Together with the line above: there is a single note, and it is about a. Column b is not
    // mentioned.
    QCOMPARE(log.filter("Column a holds bytes").size(), 1);
}

void TestTableTransfer::tellsOfColumnsThatAreHidden()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int, b int); INSERT INTO t VALUES (1, 2)");
    // The role may read a and not b, so the export cannot be whole.
    const auto adapter = server.connect(server.loginOfRole("SELECT (a) ON t TO %1"));
    const TransferEnd end = exportTo(m_folder.filePath("hidden"), *adapter, {"public", "t"});
    // A file was written, but an end of plain success would let the gap go unnoticed.
    QCOMPARE(end.kind, TransferEnd::Incomplete);
    QCOMPARE(end.text, "Columns that this role may not read are missing.");
}

// On SQL Server a type has rights of its own, which a right on the table does not bring along.
void TestTableTransfer::keepsColumnsWhoseTypeIsHidden()
{
    const TestEngine server("mssql");
    server.look("CREATE TABLE t (id int IDENTITY PRIMARY KEY, mail nvarchar(40))");
    TdsServer &standIn = TdsServer::instance();
    // Adds two types of the user's own and points the columns at them, id at 257 and mail at 258.
    standIn.setCatalogueRows(
        "INSERT INTO sys.types VALUES ('number', 56, 257, 1, 4, 10, 0, 0, 1, 0, 0), "
        "('address', 231, 258, 1, 80, 0, 0, 1, 1, 0, 0); "
        "UPDATE sys.columns SET user_type_id = CASE name WHEN 'id' THEN 257 ELSE 258 END");
    standIn.hideDefinitions();
    // Runs on every way out, also when a check fails and returns early, so the changed catalogue
    // does not reach other cases that use the singleton.
    const auto forget = qScopeGuard([&standIn] {
        standIn.setCatalogueRows({});
        standIn.forget();
    });
    const auto adapter = server.connect();
    QCOMPARE(import(server, *adapter, write("id,mail\n7,a\n")), "1");
    // Proves that id was still seen as an identity column although its type is hidden.
    QVERIFY(!standIn.batches().filter("SET IDENTITY_INSERT").isEmpty());
    const QString path = m_folder.filePath("rows");
    for (const bool asSql : {false, true}) {
        exportTo(path, *adapter, {"dbo", "t"}, asSql);
        QFile file(path);
        QVERIFY(file.open(QFile::ReadOnly));
        const QByteArray text = file.readAll();
        // The script keeps the number 7. The CSV file leaves the identity column out, so its
        // header is mail alone.
        QVERIFY2(text.contains(asSql ? "(7, 'a')" : "mail\na\n"), text.constData());
    }
}

void TestTableTransfer::cutsNoText()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int PRIMARY KEY, b text)");
    // The length is given because the content has a zero byte in it: without the 10, the array
    // would end after the x.
    const QString path = write(QByteArray("a,b\n1,x\0y\n", 10));
    const auto adapter = server.connect();
    // The modes may send rows in different ways, and none may end the text at the zero byte and
    // store a mere x. PostgreSQL text cannot hold that byte, so refusing the line is what remains.
    for (const auto conflict : {CsvImport::Fail, CsvImport::Ignore, CsvImport::Update}) {
        const QString told = import(server, *adapter, path, {.conflict = conflict});
        QVERIFY2(told.startsWith("Import failed: line 2"), qPrintable(told));
    }
}

void TestTableTransfer::clearsATableByTheRightsOfTheRole()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int PRIMARY KEY); INSERT INTO t VALUES (1);"
                "CREATE TABLE log (a int)");
    // The role has DELETE but not TRUNCATE on t, so clearing has to do with DELETE. On log it has
    // nothing but INSERT.
    const auto adapter = server.connect(
        server.loginOfRole("SELECT, INSERT, DELETE ON t TO %1; GRANT INSERT ON log TO %1"));
    // Whoever writes it need not read it.
    QCOMPARE(import(server, *adapter, write("a\n1\n"), {.table = "log"}), "1");
    const Wish replace{.conflict = CsvImport::Replace};
    QCOMPARE(import(server, *adapter, write("a\n2\n"), replace), "1");
    QCOMPARE(stored(server, "SELECT a FROM t"), "2");
    server.look("CREATE TABLE child (a int REFERENCES t ON DELETE CASCADE)");
    // The child has no rows yet, but the cascade in its definition is enough for the refusal.
    QCOMPARE(import(server, *adapter, write("a\n3\n"), replace),
             "Import failed: The table cannot be cleared: table public.child refers to its "
             "rows.\nNothing was imported.");

    const TestEngine other("mssql");
    other.look("CREATE TABLE t (a int PRIMARY KEY); INSERT INTO t VALUES (1)");
    const auto refusal = u"Cannot find the object \"t\" or you do not have permissions."_s;
    // Answers TRUNCATE with the error for a missing right, so the import has to clear the table
    // another way and still report 1.
    TdsServer::instance().answer(
        "TRUNCATE TABLE", {{.tokens = TdsTokens().error(1088, refusal).done(TdsTokens::Failed)}});
    const auto forget = qScopeGuard([] { TdsServer::instance().forget(); });
    QCOMPARE(import(other, *other.connect(), write("a\n2\n"), replace), "1");
    QCOMPARE(stored(other, "SELECT a FROM t"), "2");
    other.look("CREATE TABLE child (a int, FOREIGN KEY (a) REFERENCES t (a) ON DELETE CASCADE)");
    QCOMPARE(import(other, *other.connect(), write("a\n3\n"), replace),
             "Import failed: The table cannot be cleared: table dbo.child refers to its "
             "rows.\nNothing was imported.");
}

// Its partitions are the table itself.
void TestTableTransfer::clearsNoTableThatInherits()
{
    const TestEngine server("postgresql");
    // A plain SELECT on t also shows the rows of heir. The partitioned table keeps its row in
    // part, yet that row belongs to whole.
    server.look("CREATE TABLE t (a int); CREATE TABLE heir () INHERITS (t); INSERT INTO t VALUES "
                "(1); INSERT INTO heir VALUES (2); CREATE TABLE whole (a int) PARTITION BY LIST "
                "(a); CREATE TABLE part PARTITION OF whole DEFAULT; INSERT INTO whole VALUES (1)");
    const auto owner = server.connect();
    const auto guest = server.connect(server.loginOfRole(
        "SELECT, INSERT, DELETE ON t TO %1; GRANT SELECT, INSERT, DELETE ON whole TO %1"));
    // The owner may truncate and the guest may just delete, so both ways of clearing are tried.
    // The pointers are raw because a list of these owning ones could not be copied from.
    for (const auto &adapter : {owner.get(), guest.get()}) {
        for (const char *table : {"t", "whole"}) {
            QCOMPARE(import(server, *adapter, write("a\n3\n"),
                            {.conflict = CsvImport::Replace, .table = table}),
                     "1");
        }
        // The 2 belongs to heir and has to survive, while the 1 of t itself is gone. After the
        // second round it is the same, with the 3 replaced by another 3.
        QCOMPARE(stored(server, "SELECT a FROM t ORDER BY a"), "2/3");
        QCOMPARE(stored(server, "SELECT a FROM whole"), "3");
    }
    // Nor does an export take rows that such a table keeps.
    for (const char *table : {"t", "whole"}) {
        const TransferEnd end
            = exportTo(m_folder.filePath("own.sql"), *owner, {"public", table}, true);
        // For t that is its own 3 without the 2 of heir, for whole it is the row that lies in its
        // partition.
        QCOMPARE(end.values.value("count").toInt(), 1);
    }
}

void TestTableTransfer::namesTheLineWhereNothingRollsBack()
{
    const TestEngine server("mariadb");
    // MyISAM has no transactions, so rows written before an error cannot be taken back and the
    // message must not say that nothing was imported.
    server.look("CREATE TABLE t (a INT PRIMARY KEY) ENGINE = MyISAM");
    const QString told = import(server, *server.connect(), write("a\n1\n2\n1\n3\n"));
    QVERIFY2(told.startsWith("Import failed: line 4")
                 && told.endsWith("\nThe rows before it stay."),
             qPrintable(told));
    QCOMPARE(stored(server, "SELECT a FROM t"), "1/2");

    // A letter would be stored as its bits, and so would the numbers beside it.
    server.look("CREATE TABLE flags (a INT, b BIT(8))");
    QCOMPARE(
        import(server, *server.connect(), write("a,b\n1,5\n2,x\n"), {.table = "flags"}),
        "Import failed: line 3, column b: the bits have to be a number.\nNothing was imported.");
    // Numbers and truth words mixed in one column: 2.0 becomes 2, true becomes 1 and false 0, in
    // upper or lower case, for the INT as for the BIT.
    const QString flags = write("a,b\n1,5\n2.0,true\nFALSE,TRUE\n");
    QCOMPARE(import(server, *server.connect(), flags, {.table = "flags"}), "3");
    QCOMPARE(stored(server, "SELECT a, b + 0 FROM flags"), "1 5/2 1/0 1");

    // A file without rows takes none away.
    import(server, *server.connect(), write("a\n"), {.conflict = CsvImport::Replace});
    // Clearing this table could not be undone, so the import has to know that there are rows
    // before it clears.
    QCOMPARE(stored(server, "SELECT a FROM t"), "1/2");

    const QString script = write("INSERT INTO t VALUES (3);\nINSERT INTO t VALUES (1);\n");
    const TransferEnd end = importScript(script, *server.connect(), {server.database(), "t"});
    QVERIFY2(end.text.startsWith("Import failed: line 2")
                 && end.text.endsWith("\nThe rows before it stay."),
             qPrintable(end.text));
    QCOMPARE(stored(server, "SELECT a FROM t"), "1/2/3");
}

void TestTableTransfer::sendsNoMoreAtOnceThanTheServerTakes()
{
    const TestEngine server("mariadb");
    // The limit of 1 MiB is for one statement and is taken over by sessions that connect later.
    server.look("CREATE TABLE t (a LONGTEXT); SET @@GLOBAL.max_allowed_packet = 1048576");
    const auto adapter = server.connect();
    // 600 lines of 2001 bytes are about 1.2 MB, more than one statement may have, so the import
    // has to split them.
    const QByteArray rows = "a\n" + (QByteArray(2000, 'x') + '\n').repeated(600);
    QCOMPARE(import(server, *adapter, write(rows)), "600");
    const QString told = import(server, *adapter, write(rows + QByteArray(1'100'000, 'x')));
    const QString script = m_folder.filePath("t.sql");
    exportTo(script, *adapter, tableIn(server, "t"), true);
    // The table has no key, so the script can add its rows to the table they came from. Its
    // statements have to be within the limit as well.
    const TransferEnd end = importScript(script, *adapter, tableIn(server, "t"));
    // Restored before the two checks below, which would return early if they failed.
    server.look("SET @@GLOBAL.max_allowed_packet = DEFAULT");
    QVERIFY2(told.startsWith("Import failed: line 602: The statement has 11000"), qPrintable(told));
    QVERIFY2(end.kind == TransferEnd::Success, qPrintable(end.text));
}

// The cases need the event loop of a core application, but no display.
QTEST_GUILESS_MAIN(TestTableTransfer)
#include "tst_table_transfer.moc"
