/*
 * Runs whole scripts through ScriptImport and checks two things: the closing text that the user
 * would read, and what the server holds afterwards. A typical test prepares a TestEngine, stores
 * the script with write(), runs it with import() and looks at the tables over the server's own
 * access. import() turns both a regular end and a thrown EngineError into one string, so a single
 * comparison covers them. All scripts of the class share one path in m_folder, so an import has to
 * be over before the next script is written. Larger texts for dumps stand between the tests as raw
 * strings.
 */
#include "dumps.h"
#include "import_export/client_command.h"
#include "import_export/import_file.h"
#include "import_export/script_import.h"
#include "import_export/transfer_meter.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/ddl_sources.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/relay.h"
#include "testing/sqlserver/tds_server.h"

#include <QTest>

// Scripts do what they do in the server's own client, and the last line tells what happened.
class TestScriptImport : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls the slot ending in _data first and then runs the slot of the same name once
    // for each row it has added. The two names therefore have to change together.
    void tellsWhatHappened_data();
    void tellsWhatHappened();
    void bringsDumpsIn_data();
    void bringsDumpsIn();
    void goesWhereADumpLeads();
    void bringsDroppedDatabasesBack();
    void staysInItsSchema_data();
    void staysInItsSchema();
    void entersNoOldDatabase();
    void bringsNoRowsTwice();
    void tellsOfRowsWithoutParents();
    void keepsTheNumbersOfTheServer();
    void letsOldTriggersRun();
    void fillsOneTable();
    void fillsATableByTheNamesOfItsColumns();
    void fillsATableForAnOrdinaryRole();
    void leavesADatabaseInMemoryAsItWas();
    void sendsNothingTwice();
    void endsWhenCancelled();
    void tellsWhatIsDoneWhenAQuestionIsCancelled();
    void goesByNoFileThatChanges();
    void refusesWhatItCannotRun_data();
    void refusesWhatItCannotRun();
    void refusesCommandsOfTheClients();
    void listsNoVirtualTableTwice();
    void takesNoTextForAStatement();
    void sendsNoScriptAstray_data();
    void sendsNoScriptAstray();
    void followsClientCommands();
    void followsSqlPlus_data();
    void followsSqlPlus();
    void sendsWhatSqlPlusSends_data();
    void sendsWhatSqlPlusSends();
    void sendsWhatSqlcmdSends();
    void followsSqlcmd_data();
    void followsSqlcmd();
    void countsEqualErrors();
    void tellsHowFarItIs();

private:
    // Opening with WriteOnly empties the file, so each call replaces the script before it under
    // the same path. A short write ends the whole program, as a test on half a script would prove
    // nothing.
    QString write(const QByteArray &script)
    {
        const QString path = m_folder.filePath("script.sql");
        QFile file(path);
        if (!file.open(QFile::WriteOnly) || file.write(script) != script.size())
            qFatal("The script cannot be written");
        return path;
    }

    // The folder lives as long as the test object and is deleted with it, including the last
    // script.
    QTemporaryDir m_folder;
};

// Puts the key in brackets in front of the text. A success with a remark reads
// "[sql_file_executed_success]The script itself rolled back ...", while an end without a key is
// its bare text, such as "1 of 5 statements failed."
static QString textOf(const TransferEnd &end)
{
    const QString text = end.key.isEmpty() ? QString() : "[" + end.key + "]";
    return text + end.text;
}

// Where an import goes and how a test reaches it meanwhile. Left as it is, it names neither schema
// nor table, which stands for an import into the whole database.
struct Target
{
    QString schema;
    QString table;
    // Goes to the import and to the adapter alike. A test calls cancel() on it from a timer while
    // import() is still waiting.
    CancelToken cancel;
    // Shared with the running import, so that the notes can still be read with logOf() when the
    // import itself is gone.
    std::shared_ptr<TransferNotes> notes = std::make_shared<TransferNotes>();
};

// Runs one script and waits for its end. Without a target of its own, a call gets a fresh one that
// vanishes with the call, so a test that wants to see the log has to pass a Target and keep it.
static QString import(DatabaseAdapter &adapter, const QString &path, const Target &target = {})
{
    const ScriptImport import{{adapter.row(), adapter.catalog(), target.notes, target.cancel, path},
                              adapter.rules(),
                              target.schema,
                              target.table};
    try {
        return textOf(awaited(
            adapter.runExclusive(QString(), import, std::chrono::seconds(0), target.cancel)));
    } catch (const EngineError &error) {
        // The prefix separates scripts that ended with an exception from those that ended with a
        // result. "Import failed: ..." has no such prefix because it comes as a result.
        return "refused: " + error.message;
    }
}

// Cuts everything up to the first space from each line, so tests compare the message without its
// leading word. tellsWhatHappened() calls it once and keeps the text for both of its checks.
static QString logOf(const Target &target)
{
    QString log;
    for (const auto &[line, text] : target.notes->takeChanges())
        log += text.section(' ', 1) + '\n';
    return log;
}

// Every script here has to leave a table t with a column a, since the test reads it after each
// row. The expected rows are its sorted values with single spaces between them, and an empty text
// stands for an empty table.
void TestScriptImport::tellsWhatHappened_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("rows"); // of the table t
    QTest::addColumn<QString>("end");
    const auto row = [](const char *name, const char *engine, const QByteArray &script,
                        const char *rows, const char *end) {
        QTest::addRow("%s, %s", engine, name) << engine << script << rows << end;
    };
    const char *success = "[sql_file_executed_success]";
    for (const char *engine : {"postgresql", "mariadb", "sqlite", "mssql"}) {
        row("rows", engine,
            "CREATE TABLE t (a INT PRIMARY KEY);\nINSERT INTO t VALUES (1);\nINSERT INTO t VALUES "
            "(2);\nINSERT INTO t VALUES (3), (4)",
            "1 2 3 4", success);
        // The second 1 breaks the primary key. INSERTs are sent joined, so the refusal must not
        // take its neighbours along: five statements, one failed, and 1 2 3 are stored.
        row("a bad row among joined ones", engine,
            "CREATE TABLE t (a INT PRIMARY KEY);\nINSERT INTO t VALUES (1);\nINSERT INTO t VALUES "
            "(1);\nINSERT INTO t VALUES (2);\nINSERT INTO t VALUES (3);",
            "1 2 3", "1 of 5 statements failed.");
        row("no COMMIT", engine,
            "CREATE TABLE t (a INT);\n"
                + QByteArray(engine == QByteArray("mssql") ? "BEGIN TRAN" : "BEGIN")
                + ";\nINSERT INTO t VALUES (1);\nINSERT INTO t VALUES (2);",
            "",
            "The script did not end its transaction. Its changes since line 2 were rolled back.");
    }
    for (const char *engine : {"postgresql", "mariadb", "sqlite"}) {
        // A rollback that the script asks for is no error. The end keeps the key of success and
        // adds from which line on nothing stayed.
        row("a ROLLBACK", engine,
            "CREATE TABLE t (a INT);\nBEGIN;\nINSERT INTO t VALUES (1);\nROLLBACK; -- due to "
            "errors",
            "",
            "[sql_file_executed_success]The script itself rolled back its changes since line 2.");
        // "Enter password:" is no SQL and fails up to the semicolon in the next line; the double 1
        // in a is the second failure of eight. The DELETEs behind them still run, because a and t
        // were not there before the import and hold nothing old that could be lost.
        row("an error where nothing was there before", engine,
            "Enter password:\n;DROP TABLE IF EXISTS t;\nCREATE TABLE IF NOT EXISTS a (a INT "
            "PRIMARY KEY);\nDELETE FROM a;\n"
            "INSERT INTO a VALUES (1), (1);\nCREATE TABLE IF NOT EXISTS t (a INT PRIMARY KEY);\n"
            "DELETE FROM t;\nINSERT INTO t VALUES (1), (2);",
            "1 2", "2 of 8 statements failed.");
    }
    // Long lists arrive in parts, and still as one statement.
    QByteArray list;
    // Adds 2999 rows, each referring to the one before it. With (1, NULL) in front and (0, 1) at
    // the end, the table holds 3001, the number expected below.
    for (int i = 2; i <= 3000; ++i)
        list += "(" + QByteArray::number(i) + ", " + QByteArray::number(i - 1)
            + ", 'it''s', NULL),\n";
    // The role "origin" keeps the triggers of foreign keys at work in PostgreSQL, so the
    // references between the rows are really checked.
    const QByteArray create
        = "SET session_replication_role = origin;\nCREATE TABLE many (a int PRIMARY KEY, b int "
          "REFERENCES many, c bytea, d boolean);\n";
    const QByteArray first = "INSERT INTO many VALUES (1, NULL, '\\x27'::bytea, true),\n";
    const QByteArray count = ";\nCREATE TABLE t AS SELECT count(*) AS a FROM many;";
    row("a long list", "postgresql", create + first + list + "(0, 1, '', false)" + count, "3001",
        success);
    row("a long list in a transaction", "postgresql",
        create + "BEGIN;\n" + first + list + "(0, 1, '', false);\nCOMMIT" + count, "3001", success);
    // Row 1 refers to 0, which comes last. PostgreSQL checks such a key at the end of a statement,
    // so this passes only if the parts still count as one statement.
    row("a long list whose first row needs the last", "postgresql",
        create + "INSERT INTO many VALUES (1, 0, NULL, NULL), " + list + "(0, 1, '', false)"
            + count,
        "3001", success);
    // The last row repeats the key 1. The parts that came before it have to go too, as they would
    // with a single INSERT: the count is 0, and one of four statements failed.
    row("a long list with a bad row", "postgresql",
        create + first + list + "(1, 1, '', true)" + count, "0", "1 of 4 statements failed.");
    // Division by zero spoils the transaction, so the list and the COMMIT fail with it: three of
    // seven. The last statement stands behind the COMMIT and runs again, counting 0 rows.
    row("a long list in a failed transaction", "postgresql",
        create + "BEGIN;\nSELECT 1 / 0;\n" + first + list + "(0, 1, '', false);\nCOMMIT" + count,
        "0", "3 of 7 statements failed.");
    // Statements about owners, rights and settings often name what this server does not have.
    // Their refusal is counted apart and leaves the end a success, unless the script asks to stop
    // at errors, as a later row does.
    row("rights", "postgresql",
        "CREATE TABLE t (a int);\nALTER TABLE t OWNER TO nobody_here;\nGRANT SELECT ON t TO "
        "nobody_here;\nSET no_such_setting = 1;\nINSERT INTO t VALUES (1);",
        "1",
        "[sql_file_executed_success]3 statements about owners, rights or settings were refused.");
    // Here owner is a column. The failed RENAME has to count as a real error and not as a refused
    // statement about ownership.
    row("a column called owner", "postgresql",
        "CREATE TABLE t (a int);\nALTER TABLE t RENAME owner TO holder;\nINSERT INTO t VALUES (1);",
        "1", "1 of 3 statements failed.");
    // COALESCE turns the missing @id into 7, which shows that none of the failing SETs has given
    // it a value.
    row("variables", "mariadb",
        "CREATE TABLE t (a INT);\nSET @mode = @@no_such_setting;\nSET @id = no_such_function(1);\n"
        "SET @id = (SELECT a FROM gone);\nINSERT INTO t VALUES (COALESCE(@id, 7));",
        "7", "2 of 5 statements failed.");
    row("a bad row in a transaction", "postgresql",
        "CREATE TABLE t (a int PRIMARY KEY);\nBEGIN;\nINSERT INTO t VALUES (1);\nINSERT INTO t "
        "VALUES (1);\nCOMMIT;",
        "", "3 of 5 statements failed.");
    // With ON_ERROR_STOP, even a refused GRANT counts as a failure and ends the script. The \set
    // line itself is no statement, which leaves two.
    row("stop at refused rights", "postgresql",
        "\\set ON_ERROR_STOP on\nCREATE TABLE t (a int);\nGRANT SELECT ON t TO nobody_here;", "",
        "1 of 2 statements failed. Stopped at line 3.");
    row("stop at the first", "postgresql",
        "\\set ON_ERROR_STOP on\nCREATE TABLE t (a int);\n-- The\n-- end\nSELECT 1 / 0;\nINSERT "
        "INTO t VALUES (1);",
        "", "1 of 2 statements failed. Stopped at line 5.");
    // The byte E9 is é in Latin-1 and no valid UTF-8 by itself. It arrives whole only if the
    // script's own client_encoding is followed.
    row("another encoding", "postgresql",
        "SET client_encoding = 'LATIN1';\nCREATE TABLE t (a text);\nINSERT INTO t VALUES ('\xe9');",
        "é", success);
    // The text has 52 characters of two bytes each. The length has to be given because ASCII
    // letters in UTF-16 contain 0 bytes, at which a QByteArray made from a bare pointer would end.
    // The mark FF FE announces little-endian order.
    row("UTF-16", "postgresql",
        QByteArray("\xff\xfe")
            + QByteArray(reinterpret_cast<const char *>(
                             u"CREATE TABLE t (a text); INSERT INTO t VALUES ('é');"),
                         52 * 2),
        "é", success);
    // With the setting off, \' is a quote within the text, so DROP TABLE is data. With it on, '\'
    // is a complete string. Splitting the script has to follow each SET, or the DROP would run.
    row("backslashes that change", "postgresql",
        "CREATE TABLE t (a text);\nSET standard_conforming_strings = off;\nINSERT INTO t VALUES "
        "('\\'; DROP TABLE t; --');\nSET standard_conforming_strings = on;\nINSERT INTO t VALUES "
        "('\\');",
        "'; DROP TABLE t; -- \\", success);
    // MyISAM knows no rollback: rows of a joined INSERT that fails halfway stay. Sending the rows
    // again one by one must neither double nor lose any of them.
    row("rows that stay", "mariadb",
        "CREATE TABLE t (a INT PRIMARY KEY) ENGINE = MyISAM;\nINSERT INTO t VALUES (1);\nINSERT "
        "INTO t VALUES (1);\nINSERT INTO t VALUES (2);\nINSERT INTO t VALUES (3);",
        "1 2 3", "1 of 5 statements failed.");
    // Without strict mode, MariaDB refuses a NULL for a NOT NULL column in an INSERT of one row
    // but stores 0 in an INSERT of several. Joining must not turn the refusal into an additional
    // 0.
    row("a NULL among joined ones", "mariadb",
        "SET sql_mode = '';\nCREATE TABLE t (a INT NOT NULL);\nINSERT INTO t VALUES (1);\nINSERT "
        "INTO t VALUES (NULL);\nINSERT INTO t VALUES (2);\nINSERT INTO t VALUES (3);",
        "1 2 3", "1 of 6 statements failed.");
    // ROW_COUNT() tells of the statement right before it, here the UPDATE of one row. A question
    // asked in between, such as one about the warning for the shortened '777', would spoil the 1.
    row("a count behind a warning", "mariadb",
        "SET sql_mode = '';\nCREATE TABLE t (a CHAR(2));\nINSERT INTO t VALUES ('x');\nUPDATE t "
        "SET a = '777';\nINSERT INTO t VALUES (ROW_COUNT());",
        "1 77", success);
    row("raw bytes", "mariadb",
        "CREATE TABLE t (a BLOB);\nINSERT INTO t VALUES ('\xff\\0\xe9');\n"
        "UPDATE t SET a = HEX(a);",
        "FF00E9", success);
    // The semicolon stops being the end of a statement here, so the scripts built on this one can
    // send several statements in one text, each closed by //.
    const QByteArray archive = "CREATE TABLE t (a INT);\nINSERT INTO t VALUES (1);\nDELIMITER //\n";
    // There is 1 row and 1 < 5, so SIGNAL leaves the block before its DELETE. The row has to stay,
    // and the block counts as one failed statement.
    row("a block that ends early", "mariadb",
        archive
            + "BEGIN NOT ATOMIC\n IF (SELECT COUNT(*) FROM t) < 5 THEN SIGNAL SQLSTATE '45000'; "
              "END IF;\n DELETE FROM t;\nEND//",
        "1", "1 of 3 statements failed.");
    // attic does not exist, so the server gives up the first text at once. Its INSERT of 2 and its
    // DELETE are the two left out, and the next text runs in full: 1 3 4.
    row("several statements in one text", "mariadb",
        archive
            + "INSERT INTO attic SELECT * FROM t; INSERT INTO t VALUES (2); DELETE FROM t;//\n"
              "INSERT INTO t VALUES (3); INSERT INTO t VALUES (4)//",
        "1 3 4", "1 of 5 statements failed. Left out behind errors: 2.");
    // The missing table ends its batch, so the DELETE behind it does not run. The batch after GO
    // is a new one and adds 2.
    row("an error in a batch", "mssql",
        "CREATE TABLE t (a INT);\nINSERT INTO t VALUES (1);\nGO\nINSERT INTO attic SELECT * FROM "
        "t;\nDELETE FROM t;\nGO\n;INSERT INTO t VALUES (2);",
        "1 2", "1 of 4 statements failed. Left out behind errors: 1.");
    // With XACT_ABORT ON, the double 1 ends the batch and undoes the 2. INSERT 3 and COMMIT are
    // the two left out; the last batch still adds 4.
    row("a batch that ends at a refused row", "mssql",
        "CREATE TABLE t (a INT PRIMARY KEY);\nINSERT INTO t VALUES (1);\nGO\nSET XACT_ABORT ON;\n"
        "BEGIN TRAN;\nINSERT INTO t VALUES (2);\nINSERT INTO t VALUES (1);\n"
        "INSERT INTO t VALUES (3);\nCOMMIT;\nGO\nINSERT INTO t VALUES (4);",
        "1 4", "1 of 7 statements failed. Left out behind errors: 2.");
    // Three runs of the batch give 2, then 3 2, then 4 3 2, as each one adds a 1 and raises all
    // rows. "GO 2" follows an empty batch and therefore repeats nothing.
    row("a batch that runs several times", "mssql",
        "CREATE TABLE t (a INT);\nGO\nINSERT INTO t VALUES (1);\nUPDATE t SET a = a + 1;\ngo 3 -- "
        "x\n"
        "GO 2\nINSERT INTO t VALUES (9);",
        "2 3 4 9", success);
    // After the refused USE the session is still in the old database, where the DROP would hit a t
    // it was not meant for. It is left out instead.
    row("another database", "mariadb", "CREATE TABLE t (a INT);\nUSE not_there;\nDROP TABLE t;", "",
        "1 of 2 statements failed. Left out behind errors: 1.");
    // p is created after t and stays empty, so the 1 in t has no parent. The row is stored all the
    // same, and the test looks for the remark about it in the log.
    row("rows without a parent", "sqlite",
        "CREATE TABLE t (a INT REFERENCES p);\nCREATE TABLE p (id INTEGER PRIMARY KEY);\nCREATE "
        "TRIGGER r AFTER INSERT ON t BEGIN SELECT 1; END;\nINSERT INTO t VALUES (1);",
        "1", success);
}

// Each row gets its own TestEngine. The end is compared first, because its message shows the log,
// which explains a wrong table better than the rows do.
void TestScriptImport::tellsWhatHappened()
{
    QFETCH(QString, engine);
    QFETCH(QByteArray, script);
    QFETCH(QString, rows);
    QFETCH(QString, end);
    TestEngine server(engine);
    const auto adapter = server.connect();
    const Target target;
    const QString told = import(*adapter, write(script), target);
    const QString log = logOf(target);
    QVERIFY2(told == end, qPrintable(told + "\n" + log));
    QCOMPARE(server.look("SELECT a FROM t ORDER BY 1").split('\n').join(' ').trimmed(), rows);
    // Just one row of the table promises this remark, so it is picked by its full name, built from
    // engine and name. Renaming that row would silently switch the check off.
    if (QTest::currentDataTag() == QByteArray("sqlite, rows without a parent"))
        QVERIFY(log.contains("These tables have rows without a parent: t\n"));
    // What the script has set does not hold for the next statement.
    if (engine == "postgresql") {
        // Asks over the same adapter, in whose session the import may have changed the role. A
        // value left behind would keep foreign keys from being checked for the user's next
        // statements.
        const auto setting = awaited(adapter->queryIn({}, "SHOW session_replication_role"));
        QCOMPARE(rowsOf(*setting), "origin");
    }
}

// Full of text that looks like syntax: semicolons and quotes in names, \connect and the end mark
// of COPY within a value. The trigger comes last and writes to child, so running it too early
// during an import would leave additional rows there and show up as a difference.
static const char postgresSource[] = R"(
    CREATE TABLE "a;b""c" (id serial PRIMARY KEY, note text, picture bytea, at timestamptz);
    INSERT INTO "a;b""c" (note, picture, at) VALUES ('it''s; /* x', '\x00ff', '2024-02-29 12:00Z'),
        ('ends with \', NULL, 'infinity'), (E'a\n\\connect b\n\\.\nCOPY t FROM stdin;\n--', '', NULL),
        ('$$;$$ */ é	tab', '\x27', now());
    INSERT INTO "a;b""c" (note) SELECT repeat('x', n % 300) FROM generate_series(1, 5000) n;
    CREATE TABLE child (parent int REFERENCES "a;b""c" (id), "end" int);
    INSERT INTO child SELECT n, -n FROM generate_series(1, 2500) n;
    CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS $body$
        BEGIN /* a; */ INSERT INTO child VALUES (1, 2); RETURN new; END; $body$;
    CREATE TRIGGER t AFTER INSERT ON "a;b""c" FOR EACH ROW EXECUTE FUNCTION note();
)";

// Four rows with the numbers 1 to 4 come first, and seq % 4 + 1 picks just these as parents.
// Trigger, procedure and event have semicolons in their bodies, so their dump needs changes of
// DELIMITER.
static const char mariaDbSource[] = R"(
    CREATE TABLE `a;b``c` (id INT AUTO_INCREMENT PRIMARY KEY, note TEXT, picture BLOB);
    INSERT INTO `a;b``c` (note, picture) VALUES ('it''s; /* x', x'00ff27225c0a0d1a'), ('\\', NULL),
        ('a\nDELIMITER x\n-- ', ''), ('é\t😀', 'x');
    CREATE TABLE child (parent INT, FOREIGN KEY (parent) REFERENCES `a;b``c` (id));
    INSERT INTO child SELECT seq % 4 + 1 FROM seq_1_to_5000;
    DELIMITER //
    CREATE TRIGGER t AFTER INSERT ON child FOR EACH ROW BEGIN SET @a = 1; SET @b = 2; END//
    CREATE PROCEDURE work() BEGIN SELECT ';'; SELECT 2; END//
    CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO BEGIN SELECT 1; SELECT 2; END//
    DELIMITER ;
)";

// The columns have no type, so text, numbers and blobs stand side by side in them. FTS5 keeps its
// index in tables of its own, which a dump of the database has to bring back in working order.
static const char sqliteSource[] = R"(
    CREATE TABLE [a;b"c] (id INTEGER PRIMARY KEY AUTOINCREMENT, note, picture);
    INSERT INTO [a;b"c] (note, picture) VALUES ('it''s; /* x', x'00ff'), (1.5, NULL), ('é', '');
    INSERT INTO [a;b"c] (note) SELECT value FROM generate_series(1, 5000);
    CREATE VIRTUAL TABLE found USING fts5 (body); INSERT INTO found VALUES ('one two'), ('three');
    CREATE TRIGGER t AFTER INSERT ON [a;b"c] BEGIN SELECT 1; SELECT 2; END;
)";

void TestScriptImport::bringsDumpsIn_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QByteArray>("source");
    QTest::addColumn<QStringList>("options");
    // mariadb-dump writes routines and events only when asked to, so without these options the
    // comparison would say nothing about them.
    const QStringList all{"--routines", "--triggers", "--events"};
    QTest::newRow("pg_dump") << "postgresql" << QByteArray(postgresSource) << QStringList();
    QTest::newRow("pg_dump --inserts")
        << "postgresql" << QByteArray(postgresSource) << QStringList("--inserts");
    QTest::newRow("pg_dump, objects")
        << "postgresql" << QByteArray(postgresScript) << QStringList();
    QTest::newRow("mariadb-dump")
        << "mariadb" << MariaDbServer::adapted(QString::fromUtf8(mariaDbSource)).toUtf8() << all;
    QTest::newRow("mariadb-dump, objects")
        << "mariadb" << MariaDbServer::adapted(QString::fromUtf8(mariaDbScript)).toUtf8() << all;
    QTest::newRow(".dump") << "sqlite" << QByteArray(sqliteSource) << QStringList();
}

// The server's own client sets the standard: the same dump goes into one database through it and
// into another through the import, and the contents of the two must not differ. The original
// serves only as the source of the dump.
void TestScriptImport::bringsDumpsIn()
{
    QFETCH(QString, engine);
    QFETCH(QByteArray, source);
    QFETCH(QStringList, options);
    TestEngine server(engine);
    restore(server, server.database(), source);
    const QByteArray dump = dumpOf(server, server.database(), options);
    const QString byClient = server.anotherDatabase();
    restore(server, byClient, dump);

    ServerLogin login = server.login();
    login.database = server.anotherDatabase();
    const auto adapter = server.connect(login);
    const Target target;
    const QString told = import(*adapter, write(dump), target);
    QVERIFY2(told == "[sql_file_executed_success]", qPrintable(told + "\n" + logOf(target)));
    QCOMPARE(difference(contentOf(server, login.database), contentOf(server, byClient)), QString());

    // It takes nothing away, so that an error in front of it stops none of it.
    login.database = server.anotherDatabase();
    // A third database that is still empty. The failing INSERT in front is the single error
    // allowed, and an end in " failed." shows that the import neither stopped nor left anything
    // out.
    const Target broken;
    const QString end
        = import(*server.connect(login), write("INSERT INTO gone VALUES (1);\n" + dump), broken);
    QVERIFY2(end.startsWith("1 of ") && end.endsWith(" failed."),
             qPrintable(end + "\n" + logOf(broken)));
}

void TestScriptImport::goesWhereADumpLeads()
{
    const TestEngine server("postgresql");
    // Apostrophe, space and double quote in one name: the dump quotes it differently in its SQL
    // and in its \connect line, and both have to lead to the same database.
    const QString name = "it's \"" + server.database();
    const QString quoted = '"' + QString(name).replace('"', "\"\"") + '"';
    server.look("CREATE DATABASE " + quoted);
    server.look("CREATE TABLE t (a int PRIMARY KEY) PARTITION BY LIST (a); "
                "CREATE TABLE t5 PARTITION OF t FOR VALUES IN (5); INSERT INTO t VALUES (5); "
                "CREATE VIEW v AS SELECT a FROM t",
                name);
    // With -C, pg_dump writes CREATE DATABASE and \connect in front of the content, so the script
    // itself decides where its tables go.
    const QByteArray dump = dumpOf(server, name, {"-C"});
    server.look("DROP DATABASE " + quoted);
    const auto adapter = server.connect();
    const Target target;
    const QString told = import(*adapter, write(dump), target);
    QVERIFY2(told == "[sql_file_executed_success]", qPrintable(told + "\n" + logOf(target)));
    QCOMPARE(server.look("SELECT a FROM t", name).trimmed(), "5");
    // The t has to be in the database that the dump connects to and must not appear in the one
    // where the import began. "t" is how PostgreSQL prints true.
    QCOMPARE(server.look("SELECT to_regclass('t') IS NULL").trimmed(), "t");
    // An administrator has made the database, and the server refuses to.
    server.look("DROP TABLE t CASCADE", name);
    // The altered locale spoils CREATE DATABASE, but just the table was dropped and the database
    // is still there. The import has to go on into it and still end as a plain success.
    QCOMPARE(import(*adapter, write(QByteArray(dump).replace(" LOCALE = '", " LOCALE = 'no"))),
             "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT a FROM t", name).trimmed(), "5");

    TestEngine mariaDb("mariadb");
    mariaDb.look("CREATE TABLE t (a INT); INSERT INTO t VALUES (5)");
    const QByteArray databases = dumpOf(mariaDb, mariaDb.database(), {"--databases"});
    // Runs from the database mysql, as the login's usual one is about to vanish. The import below
    // starts from there for the same reason.
    mariaDb.look("DROP DATABASE " + mariaDb.database(), "mysql");
    ServerLogin login = mariaDb.login();
    login.database = "mysql";
    QCOMPARE(import(*mariaDb.connect(login), write(databases)), "[sql_file_executed_success]");
    QCOMPARE(mariaDb.look("SELECT a FROM t").trimmed(), "5");
    // One of several databases may be refused.
    const QString unwanted = mariaDb.anotherDatabase();
    mariaDb.look("CREATE TABLE t (a INT); INSERT INTO t VALUES (8)", unwanted);
    const QByteArray refused = unwanted.toUtf8();
    const QByteArray next = mariaDb.database().toUtf8();
    // USE gone and the CREATE DATABASE with an unknown collation fail. Left out are the INSERT of
    // 6 and the three statements meant for the refused database, whose 8 therefore survives. From
    // the DROP of the next database on, five statements run, so seven are counted.
    QCOMPARE(import(*mariaDb.connect(),
                    write("USE gone;\nINSERT INTO t VALUES (6);\nCREATE DATABASE IF NOT EXISTS "
                          + refused + " COLLATE gone;\nUSE " + refused
                          + ";\nDROP TABLE t;\nCREATE TABLE t (a TEXT COLLATE gone);\n"
                            "DROP DATABASE IF EXISTS "
                          + next + ";\nCREATE DATABASE " + next + ";\nUSE " + next
                          + ";\nCREATE TABLE t (a INT);\nINSERT INTO t VALUES (7);")),
             "2 of 7 statements failed. Left out behind errors: 4.");
    QCOMPARE(mariaDb.look("SELECT a FROM t").simplified(), "7");
    QCOMPARE(mariaDb.look("SELECT a FROM t", unwanted).trimmed(), "8");

    // A schema of the user's choice takes what names none.
    server.look("CREATE SCHEMA sales");
    import(*adapter, write("CREATE TABLE here (a int)"), {.schema = "sales"});
    QCOMPARE(server.look("SELECT to_regclass('sales.here')").trimmed(), "sales.here");
    // The choice of schema has to hold after \connect as well, where a new session begins with the
    // server's usual path.
    const QString other = PostgresServer::instance().createDatabase();
    server.look("CREATE SCHEMA sales", other);
    import(*adapter, write("\\connect " + other.toUtf8() + "\nCREATE TABLE there (a int);"),
           {.schema = "sales"});
    QCOMPARE(server.look("SELECT to_regclass('sales.there')", other).trimmed(), "sales.there");
    server.look(
        "CREATE TABLE sales.many (id serial PRIMARY KEY, parent int REFERENCES sales.many); "
        "INSERT INTO sales.many (parent) VALUES (1), (1)");
    // With --clean, the dump drops what it creates. The old rows are thus replaced, and the count
    // below stays 2.
    const QStringList ofSales{"--schema=sales", "--clean"};
    const Target sales{.schema = "sales"};
    const QString end = import(*adapter, write(dumpOf(server, server.database(), ofSales)), sales);
    QVERIFY2(end == "[sql_file_executed_success]", qPrintable(end + "\n" + logOf(sales)));
    QCOMPARE(server.look("SELECT count(*) FROM sales.many").trimmed(), "2");
}

// Dumps of whole servers drop all databases first, and then a role that is in use.
void TestScriptImport::bringsDroppedDatabasesBack()
{
    // Both databases have a t with 5, so it shows afterwards which one the script has touched.
    TestEngine server("postgresql");
    const QString dropped = server.anotherDatabase();
    for (const QString &database : {server.database(), dropped})
        server.look("CREATE TABLE t (a int); INSERT INTO t VALUES (5)", database);
    const QByteArray name = dropped.toUtf8();
    const Target target;
    // current_user cannot be dropped and postgres exists: these are the two failures. The DELETE
    // stands where the script believes its old databases gone, so it is left out and the connected
    // t keeps its 5. The \connect leads into the new database, which gets the 7.
    const QString told = import(*server.connect(),
                                write("DROP DATABASE " + name
                                      + ";\nDROP ROLE current_user;\nDELETE FROM t;\n"
                                        "CREATE DATABASE postgres;\n\\connect postgres\n"
                                        "CREATE DATABASE "
                                      + name + ";\n\\connect " + name
                                      + "\nCREATE TABLE t (a int);\nINSERT INTO t VALUES (7);"),
                                target);
    const QString log = logOf(target);
    QVERIFY2(told == "2 of 6 statements failed. Left out behind errors: 1.",
             qPrintable(told + "\n" + log));
    QCOMPARE(server.look("SELECT a FROM t", dropped).trimmed(), "7");
    QCOMPARE(server.look("SELECT a FROM t").trimmed(), "5");

    // Others drop each one in front of its tables.
    TestEngine mariaDb("mariadb");
    const QString second = mariaDb.anotherDatabase();
    mariaDb.look("CREATE TABLE t (a INT); INSERT INTO t VALUES (5)", second);
    const QByteArray dump
        = dumpOf(mariaDb, mariaDb.database(), {"--add-drop-database", "--databases", second});
    // Sets the rows apart from those in the dump. A 5 after the import proves that the database
    // was really dropped and filled again, although an error came first.
    mariaDb.look("UPDATE t SET a = 6", second);
    const QString end = import(*mariaDb.connect(), write("INSERT INTO gone VALUES (1);\n" + dump));
    QVERIFY2(end.startsWith("1 of ") && end.endsWith(" failed."), qPrintable(end));
    QCOMPARE(mariaDb.look("SELECT a FROM t", second).trimmed(), "5");
    // Not where the rows may have no copy.
    const QByteArray uncopied = "CREATE TABLE kept AS SELECT * FROM gone;\nDROP DATABASE %1;\n"
                                "CREATE DATABASE %1;";
    QVERIFY(import(*mariaDb.connect(), write(QByteArray(uncopied).replace("%1", second.toUtf8())))
                .contains("Stopped before line 2"));
}

// All scripts are imported into the schema sales of a database whose public schema has an orders
// of its own with two rows. The expected ends fall into three groups: done within sales, failed
// because sales lacks the table, or refused before anything runs.
void TestScriptImport::staysInItsSchema_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("end");
    const auto row = [](const char *name, const QByteArray &script, const char *end) {
        QTest::newRow(name) << script << QString(end);
    };
    const char *success = "[sql_file_executed_success]";
    // sales has no orders yet, so DROP ... IF EXISTS must find nothing and leave the one in public
    // alone. The type feeling and the function nice() still have to be found there.
    row("an old table",
        "DROP TABLE IF EXISTS orders CASCADE;\nDROP FUNCTION IF EXISTS total();\n"
        "CREATE TABLE orders (id int, word feeling DEFAULT nice());\n"
        "INSERT INTO orders (id) VALUES (5);\nUPDATE orders SET word = nice();\n"
        "TRUNCATE orders;\nINSERT INTO orders SELECT 1, nice();",
        success);
    // Each of the seven needs an orders in sales. Failing is right here: any success would mean
    // that the name was looked up in public.
    row("tables that it lacks",
        "DELETE FROM orders;\nINSERT INTO orders VALUES (6);\nINSERT INTO orders VALUES (7);\n"
        "CREATE INDEX i ON orders (id);\nCREATE TABLE part (id int REFERENCES orders);\n"
        "COMMENT ON TABLE orders IS 'x';\nALTER TABLE orders ADD COLUMN a int;",
        "7 of 7 statements failed.");
    // nice() stands behind the ROLLBACK, so it is found only if names are still looked up properly
    // after the script's transaction has been undone.
    row("within a transaction",
        "CREATE TABLE here (a int);\nBEGIN;\nDROP TABLE IF EXISTS orders;\nROLLBACK;\n"
        "INSERT INTO here VALUES (length(nice()::text));\nDROP TABLE IF EXISTS orders;",
        "[sql_file_executed_success]The script itself rolled back its changes since line 2.");
    row("behind a failed transaction",
        "BEGIN;\nINSERT INTO orders VALUES (6);\nCOMMIT;\nINSERT INTO orders VALUES (7);",
        "3 of 4 statements failed.");
    row("a temporary table",
        "CREATE TEMP TABLE t (id int, word feeling);\nINSERT INTO t VALUES (1, nice());\n"
        "DROP TABLE t;",
        success);
    row("a block", "DO $$ BEGIN DELETE FROM orders; END $$;", "1 of 1 statement failed.");
    row("a block that adds", "DO $$ BEGIN INSERT INTO orders VALUES (6); END $$;",
        "1 of 1 statement failed.");
    // parent belongs to sales, so the block may add to it. The length of 'good' is 4, which does
    // not clash with the key 1 that is there.
    row("a block that adds to its own",
        "DO $$ BEGIN INSERT INTO parent VALUES (length(nice()::text)); END $$;", success);
    row("a block that names another schema", "DO $$ BEGIN DELETE FROM public.orders; END $$;",
        "refused: Line 1 names schema public, and this import is for schema sales alone. Change "
        "the name there, or import the script into the database.");
    row("a schema that goes", "DROP SCHEMA sales;\nCREATE TABLE a (id int);",
        "1 of 2 statements failed.");
    // RESET would bring back the session's default path. It has to be the one of this import, so
    // that the DELETE finds the orders created just before.
    row("its own path",
        "SET search_path = sales, pg_catalog;\nCREATE TABLE orders (id int);\nRESET search_path;\n"
        "DELETE FROM orders;",
        success);
    row("another path", "CREATE TABLE a (id int);\nSET search_path = public;\nDROP TABLE orders;",
        "refused: Line 2 names schema public, and this import is for schema sales alone. Change "
        "the name there, or import the script into the database.");
    row("another schema", "CREATE TABLE a (id int);\nINSERT INTO public.orders VALUES (1);",
        "refused: Line 2 names schema public, and this import is for schema sales alone. Change "
        "the name there, or import the script into the database.");
    row("a function of another", "CREATE TABLE a (id int);\nSELECT public.total();",
        "refused: Line 2 names schema public, and this import is for schema sales alone. Change "
        "the name there, or import the script into the database.");
    const char *strays = "refused: Line 2 may change other schemas, and this import is for schema "
                         "sales alone. Import the script into the database.";
    // PostgreSQL passes a DELETE on a simple view on to the table below it, so a harmless name can
    // reach rows of another schema.
    row("a view on others", "CREATE VIEW late AS SELECT * FROM orders;\nDELETE FROM late;", strays);
    row("all that a role has", "CREATE TABLE a (id int);\nDROP OWNED BY current_user;", strays);
    // public.child refers to sales.parent, so CASCADE would empty a table outside sales without
    // naming it.
    row("rows that refer to its own", "CREATE TABLE a (id int);\nTRUNCATE parent CASCADE;", strays);
    // Naming public is allowed where it is merely referred to: a foreign key and a type change no
    // rows or definitions there.
    row("types and keys of another",
        "CREATE TABLE sales.a (id int REFERENCES public.orders, word public.feeling);", success);
}

// The types and functions of others are there for it, and nothing else.
void TestScriptImport::staysInItsSchema()
{
    QFETCH(QByteArray, script);
    const TestEngine server("postgresql");
    server.look("CREATE SCHEMA sales; CREATE TYPE feeling AS ENUM ('good', 'bad'); "
                "CREATE FUNCTION nice() RETURNS feeling LANGUAGE sql AS $$ SELECT 'good'::feeling "
                "$$; CREATE FUNCTION total() RETURNS int LANGUAGE sql AS 'SELECT 1'; "
                "CREATE TABLE orders (id int PRIMARY KEY); INSERT INTO orders VALUES (1), (2); "
                "CREATE TABLE sales.parent (id int PRIMARY KEY); INSERT INTO sales.parent VALUES "
                "(1); CREATE TABLE child (id int REFERENCES sales.parent); "
                "INSERT INTO child VALUES (1)");
    const QStringList ofPublic{"--schema=public", "--inserts"};
    const auto content = [&] {
        QString text = QString::fromUtf8(dumpOf(server, server.database(), ofPublic));
        return text.remove(QRegularExpression("\\\\(un)?restrict .*"));
    };
    const QString before = content();
    const auto adapter = server.connect();
    const Target target{.schema = "sales"};
    const QString told = import(*adapter, write(script), target);
    // Comes before the check of the end, because nothing that a script reports can excuse a change
    // in public.
    QCOMPARE(difference(content(), before), QString());
    QFETCH(QString, end);
    QVERIFY2(told == end, qPrintable(told + '\n' + logOf(target)));
}

// An archive is no place for statements that were meant for the present rows.
void TestScriptImport::entersNoOldDatabase()
{
    TestEngine server("mariadb");
    const QString archive = server.anotherDatabase();
    for (const QString &database : {server.database(), archive})
        server.look("CREATE TABLE orders (id INT); INSERT INTO orders VALUES (1), (2)", database);
    const auto adapter = server.connect();
    const QByteArray name = archive.toUtf8();
    // The archive exists, and IF NOT EXISTS makes that no error. It gets 3 and 4 under its own
    // name, while the DELETE without a database means the connected one, which ends up empty.
    QCOMPARE(import(*adapter,
                    write("CREATE DATABASE IF NOT EXISTS " + name + ";\nINSERT INTO " + name
                          + ".orders SELECT id + 2 FROM orders;\nDELETE FROM orders;")),
             "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT id FROM orders ORDER BY id", archive).simplified(), "1 2 3 4");
    QCOMPARE(server.look("SELECT id FROM orders"), "");
    // Without IF NOT EXISTS the statement fails, and the DELETE behind it may have been meant for
    // a new, empty database. It is left out rather than run on old rows.
    QCOMPARE(import(*adapter, write("CREATE DATABASE " + name + ";\nDELETE FROM orders;")),
             "1 of 1 statement failed. Left out behind errors: 1.");
    QCOMPARE(import(*adapter, write("CREATE DATABASE " + name + ";\nDROP DATABASE " + name + ";")),
             "1 of 1 statement failed. Left out behind errors: 1.");
    QCOMPARE(import(*adapter,
                    write("CREATE DATABASE " + name
                          + "_new;\nINSERT INTO gone VALUES (1);\n"
                            "DELETE FROM "
                          + name + ".orders;")),
             "1 of 2 statements failed. Stopped before line 3, which changes what was there before "
             "the import.");
    const QString other = archive + "_other";
    // CREATE DATABASE does not switch to the new database in MariaDB. The INSERT therefore goes to
    // the connected one, although the new one has an orders too.
    QCOMPARE(import(*adapter,
                    write("CREATE DATABASE " + other.toUtf8() + ";\nCREATE TABLE " + other.toUtf8()
                          + ".orders AS SELECT 7 AS id;\nINSERT INTO orders VALUES (8);")),
             "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT id FROM orders"), "8\n");
    const QString empty = server.anotherDatabase();
    // An existing database without tables may be filled, since nothing old can be hurt in it. USE
    // works without a semicolon, as its line ends it, and the DELIMITER in the next line has to be
    // seen nevertheless.
    QCOMPARE(import(*adapter,
                    write("CREATE DATABASE " + empty.toUtf8() + ";\nUSE " + empty.toUtf8()
                          + "\nDELIMITER //\nDROP TABLE IF EXISTS t//\nCREATE TABLE t (a INT)//")),
             "[sql_file_executed_success]");
    QCOMPARE(server.look("SHOW TABLES", empty), "t\n");
    TestEngine copied("postgresql");
    const QString source = copied.anotherDatabase();
    for (const QString &database : {copied.database(), source})
        copied.look("CREATE TABLE orders (id int); INSERT INTO orders VALUES (1)", database);
    const QString copy = source + "_copy";
    // Without \connect, PostgreSQL stays in the old database as well: the DELETE empties the
    // connected orders and the copy keeps its row.
    QCOMPARE(import(*copied.connect(),
                    write("CREATE DATABASE " + copy.toUtf8() + " TEMPLATE " + source.toUtf8()
                          + ";\nDELETE FROM orders;")),
             "[sql_file_executed_success]");
    QCOMPARE(copied.look("SELECT id FROM orders"), "");
    QCOMPARE(copied.look("SELECT id FROM orders", copy).trimmed(), "1");
    // One that only adds is told where to go on.
    QCOMPARE(import(*adapter, write("CREATE DATABASE " + name + ";\nCREATE TABLE more (a INT);")),
             "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT COUNT(*) FROM more", archive).trimmed(), "0");
}

// The old ones stay behind an error, so those that were to take their place are left out too.
void TestScriptImport::bringsNoRowsTwice()
{
    for (const char *engine : {"postgresql", "mariadb", "sqlite"}) {
        const TestEngine server(engine);
        server.look("CREATE TABLE fee (a INT); INSERT INTO fee VALUES (1)");
        // The failing SELECT puts the DELETE in doubt. With it go both INSERTs, three in all,
        // since the old 1 would otherwise stand beside the new 2 and 3. The view is new and
        // harmless, so it is created.
        QCOMPARE(import(*server.connect(),
                        write("DROP VIEW IF EXISTS late;\nSELECT * FROM gone;\nDELETE FROM fee;\n"
                              "INSERT INTO fee VALUES (2);\nINSERT INTO fee SELECT 3;\n"
                              "CREATE VIEW late AS SELECT a FROM fee;")),
                 "1 of 3 statements failed. Left out behind errors: 3.");
        QCOMPARE(server.look("SELECT * FROM late"), "1\n");
    }
}

void TestScriptImport::tellsOfRowsWithoutParents()
{
    const QByteArray tables = "CREATE TABLE parent (a INT, b INT, PRIMARY KEY (a, b));\n"
                              "CREATE TABLE child (a INT, b INT, FOREIGN KEY (a, b) REFERENCES "
                              "parent (a, b));\n";
    // A key with a NULL in it needs no parent, and (1, 2) gets its parent one statement later.
    // Neither may be reported, so the check has to wait for the end of the script and has to skip
    // NULLs.
    const QByteArray rows
        = "INSERT INTO child VALUES (1, NULL);\nINSERT INTO child VALUES (1, 2);\n"
          "INSERT INTO parent VALUES (1, 2);\n";
    for (const char *engine : {"postgresql", "mariadb", "sqlite"}) {
        const TestEngine server(engine);
        const auto adapter = server.connect();
        const Target good;
        QCOMPARE(import(*adapter, write(tables + rows), good), "[sql_file_executed_success]");
        QVERIFY(!logOf(good).contains("without a parent"));
        // The child goes first, since its foreign key would hold the parent back.
        server.look("DROP TABLE child; DROP TABLE parent;");
        const Target bad;
        QCOMPARE(import(*adapter, write(tables + rows + "INSERT INTO child VALUES (3, 4);"), bad),
                 "[sql_file_executed_success]");
        const QString log = logOf(bad);
        QVERIFY2(log.contains("These tables have rows without a parent: child\n"), qPrintable(log));
    }
}

// Though INSERTs travel together: the rows behind them name the numbers that each one got alone.
void TestScriptImport::keepsTheNumbersOfTheServer()
{
    // The refused second 'a' uses up the number 2, as a server does not take numbers back. Hence c
    // is 3 and d is 4. Trying a joined INSERT and then repeating it row by row would use up more.
    const QByteArray oneRefused = "INSERT INTO team (name) VALUES ('a');\n"
                                  "INSERT INTO team (name) VALUES ('a');\n"
                                  "INSERT INTO team (name) VALUES ('c');\n"
                                  "INSERT INTO team (name) VALUES ('d');\n";
    // One number is given and the others are NULL, so the server counts on from 1: b 2, c 3, d 4.
    // The SELECT parts the INSERTs, so a number reserved too many for the first ones would show in
    // d.
    const QByteArray oneGiven = "INSERT INTO team VALUES (1, 'a');\n"
                                "INSERT INTO team VALUES (NULL, 'b');\n"
                                "INSERT INTO team VALUES (NULL, 'c');\nSELECT 1;\n"
                                "INSERT INTO team VALUES (NULL, 'd');\n";
    const std::tuple<const char *, QByteArray, QByteArray> cases[]{
        {"postgresql", "serial", oneRefused},
        {"mariadb", "int AUTO_INCREMENT", oneRefused},
        {"mariadb", "int AUTO_INCREMENT", oneGiven}};
    for (const auto &[engine, numbered, rows] : cases) {
        const TestEngine server(engine);
        import(*server.connect(),
               write("CREATE TABLE team (id " + numbered
                     + " PRIMARY KEY, name varchar(9) UNIQUE);\n" + rows));
        const QString found = server.look("SELECT name FROM team WHERE id IN (3, 4) ORDER BY id");
        QCOMPARE(found.simplified(), "c d");
    }
}

// Those of PostgreSQL go off with the foreign keys, which is right for new tables alone.
void TestScriptImport::letsOldTriggersRun()
{
    // t is there already and has a trigger that sets b to 7, and a foreign key to parent. Both
    // have to stay at work for t, whereas the new table own needs its key left unchecked while it
    // is filled.
    const TestEngine server("postgresql");
    server.look("CREATE TABLE parent (a int PRIMARY KEY); CREATE TABLE t (a int REFERENCES parent, "
                "b int); CREATE FUNCTION f() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
                "new.b := 7; RETURN new; END $$; INSERT INTO parent VALUES (1); "
                "CREATE TRIGGER f BEFORE INSERT ON t FOR EACH ROW EXECUTE FUNCTION f()");
    const auto adapter = server.connect();
    // The two rows of own refer to each other, so neither could come first under a checked key.
    // CREATE TABLE t fails because t exists, and (2, 2) fails because parent has just 1: two of
    // six.
    QCOMPARE(import(*adapter,
                    write("CREATE TABLE own (a int PRIMARY KEY, b int REFERENCES own);\n"
                          "INSERT INTO own VALUES (1, 2);\nINSERT INTO own VALUES (2, 1);\n"
                          "CREATE TABLE t (a int, b int);\nINSERT INTO t (a) VALUES (1);\n"
                          "INSERT INTO t VALUES (2, 2);")),
             "2 of 6 statements failed.");
    QCOMPARE(server.look("SELECT a, b FROM t").simplified(), "1 7");
    QCOMPARE(server.look("SELECT count(*) FROM own").trimmed(), "2");
}

// With a table in the target, the rows of the script go there whatever the script calls its table.
// The tmp on the server is the trap: it must be neither filled nor dropped.
void TestScriptImport::fillsOneTable()
{
    const TestEngine server("postgresql");
    const auto adapter = server.connect();
    server.look("CREATE TABLE mine (a int PRIMARY KEY); CREATE TABLE tmp (a int)");
    const Target target{.schema = "public", .table = "mine"};
    const auto stored = [&server] {
        return server.look("SELECT a FROM mine ORDER BY 1").split('\n').join(' ').trimmed();
    };
    QCOMPARE(import(*adapter,
                    write("CREATE TABLE tmp (a int);\nINSERT INTO tmp VALUES (1);\nINSERT INTO tmp "
                          "VALUES (2);\nCOPY tmp (a) FROM stdin;\n3\n\\.\nDROP TABLE tmp;"),
                    target),
             "[sql_file_executed_success]");
    QCOMPARE(stored(), "1 2 3");
    QCOMPARE(server.look("SELECT count(*) FROM tmp").trimmed(), "0");
    const QString told = import(
        *adapter, write("INSERT INTO tmp VALUES (4);\nINSERT INTO tmp VALUES (5), (5);"), target);
    QVERIFY2(told.startsWith("Import failed: line 1: duplicate key")
                 && told.endsWith("\nNothing was imported."),
             qPrintable(told));
    QCOMPARE(stored(), "1 2 3");
    // No semicolon follows the DELETE, so it and the INSERT of 4 form one statement. Which part of
    // it to run is unclear, and the script is refused as a whole.
    QVERIFY(
        import(*adapter,
               write("DELETE FROM tmp\nINSERT INTO tmp VALUES (4);\nINSERT INTO tmp VALUES (5);"),
               target)
            .startsWith("Import failed: Line 1 begins several statements"));
    const TestEngine mariaDb("mariadb");
    mariaDb.look("CREATE TABLE mine (a INT)");
    // If the failing SET were passed over, @a would still be 1 and the second INSERT would store a
    // wrong row. So any such error undoes the import.
    QVERIFY(import(*mariaDb.connect(),
                   write("SET @a = 1;\nINSERT INTO t VALUES (@a);\nSET @a = (SELECT a FROM gone);\n"
                         "INSERT INTO t VALUES (@a);"),
                   {.table = "mine"})
                .endsWith("Nothing was imported."));
    QCOMPARE(import(*adapter, write("INSERT INTO a VALUES (4); INSERT INTO b VALUES (5);"), target),
             "Import failed: This script fills 2 tables. Import it into the database.\nNothing was "
             "imported.");
}

// Dumps leave them out, and may come from a table that has them in another order.
void TestScriptImport::fillsATableByTheNamesOfItsColumns()
{
    // The scripts put b in front of a, the server's table has them the other way round. In SQLite,
    // the generated column c takes no value and must not be counted, and the row for
    // sqlite_sequence must not pass for a second table that is filled.
    const std::pair<const char *, QByteArray> dumps[]{
        {"postgresql", "CREATE TABLE t (b int, a int);\n"},
        {"mariadb", "CREATE TABLE `t` (b decimal(9, 2), `a` int, PRIMARY KEY (b));\n"},
        {"sqlite",
         "CREATE TABLE 't' ('b' INTEGER PRIMARY KEY AUTOINCREMENT, c AS (b + 1), a INT);\n"
         "INSERT INTO sqlite_sequence VALUES ('t', 2);\n"}};
    for (const auto &[engine, start] : dumps) {
        const TestEngine server(engine);
        server.look("CREATE TABLE t (a INTEGER, b INTEGER)");
        const Target target{.schema = QString(engine) == "postgresql" ? "public" : "",
                            .table = "t"};
        QCOMPARE(
            import(*server.connect(), write(start + "INSERT INTO t VALUES (abs(-2), 1);"), target),
            "[sql_file_executed_success]");
        // VALUES (abs(-2), 1) means b = 2 and a = 1 by the script's own CREATE TABLE. Going by
        // position would give 2 and 1 instead.
        QCOMPARE(server.look("SELECT a, b FROM t"), "1\t2\n");
    }
}

// It may neither switch keys off, nor does the server know all settings of the script.
void TestScriptImport::fillsATableForAnOrdinaryRole()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int PRIMARY KEY, parent int REFERENCES t DEFERRABLE)");
    const auto adapter = server.connect(server.loginOfRole("ALL ON t TO %1"));
    const Target target{.schema = "public", .table = "t"};
    // Row 2 refers to row 1, which comes later. The key is DEFERRABLE, so its check can wait until
    // the end without special rights. The refused setting in between must not undo the rows.
    QCOMPARE(import(*adapter,
                    write("INSERT INTO t VALUES (2, 1);\nSET no_such_setting = 1;\nINSERT INTO t "
                          "VALUES (1, NULL);"),
                    target),
             "[sql_file_executed_success]1 statement about owners, rights or settings was "
             "refused.");
    QCOMPARE(server.look("SELECT a FROM t ORDER BY 1").split('\n').join(' ').trimmed(), "1 2");
    // There is no row 4, so the delayed check fails at the end and takes the row with it.
    const QString told = import(*adapter, write("INSERT INTO t VALUES (3, 4);"), target);
    QVERIFY2(told.endsWith("\nNothing was imported."), qPrintable(told));
}

// It has one session for everybody.
void TestScriptImport::leavesADatabaseInMemoryAsItWas()
{
    const TestEngine server("sqlite");
    ServerLogin login = server.login();
    login.database = ":memory:";
    const auto adapter = server.connect(login);
    // Leaves a transaction of the user open on purpose. The import would share it in the one
    // session, so it is refused until the user has ended it.
    awaited(adapter->run("PRAGMA foreign_keys = ON; CREATE TABLE t (a); BEGIN"));
    const QString script = write("INSERT INTO t VALUES (1); BEGIN; INSERT INTO t VALUES (2);");
    QCOMPARE(import(*adapter, script), "refused: Commit or roll back first.");
    awaited(adapter->run("COMMIT"));
    // The 1 comes before the script's BEGIN and stays; the 2 behind it is rolled back.
    QVERIFY(import(*adapter, script).startsWith("The script did not end its transaction."));
    // The second value is the setting for foreign keys, which was on before the import and has to
    // be on again.
    QCOMPARE(rowsOf(awaited(adapter->run("SELECT a, (SELECT foreign_keys FROM "
                                         "pragma_foreign_keys) FROM t"))),
             "1|1");
}

void TestScriptImport::sendsNothingTwice()
{
    const TestEngine server("postgresql");
    server.look("CREATE TABLE t (a int)");
    // The adapter talks to the server through this relay, which can cut the line at a chosen text.
    // The tables are looked at over the server's own login, which the cut does not touch.
    Relay relay(server.login().port);
    ServerLogin login = server.login();
    login.port = relay.port();
    const auto adapter = server.connect(login);
    // The INSERT of 2 reaches the server and only its answer is lost. The import cannot know
    // whether it ran, so it has to say so and must not send it again on a new connection.
    relay.breakAfter(Relay::ToServer, "VALUES (2)", Relay::CutAnswer);
    QCOMPARE(import(*adapter,
                    write("INSERT INTO t VALUES (1);\nSELECT 1;\nINSERT INTO t VALUES (2);\n"
                          "SELECT 2;\nINSERT INTO t VALUES (3);")),
             "Connection lost at line 3. That statement may have been carried out.");
    // Tried repeatedly, as the server may finish the statement a moment after the line is gone.
    QTRY_COMPARE(server.look("SELECT a FROM t").split('\n').join(' ').trimmed(), "1 2");

    // This time a transaction is open. A server rolls it back when its client is lost, so the end
    // can be definite: neither 4 nor 5 is stored.
    relay.breakAfter(Relay::ToServer, "VALUES (5)", Relay::Cut);
    QCOMPARE(import(*adapter,
                    write("SELECT 1;\nBEGIN;\nINSERT INTO t VALUES (4);\nSELECT 2;\n"
                          "INSERT INTO t VALUES (5);\nCOMMIT;")),
             "Connection lost at line 5. Its changes since line 2 were rolled back.");
    QTRY_COMPARE(server.look("SELECT a FROM t").split('\n').join(' ').trimmed(), "1 2");
}

void TestScriptImport::endsWhenCancelled()
{
    const TestEngine server("postgresql");
    const auto adapter = server.connect();
    const Target target;
    // Runs as soon as import() waits and lets events through. It cancels when the server shows the
    // sleeping statement, since an earlier cancel would end the import at another line.
    QTimer::singleShot(0, this, [&] {
        QTRY_COMPARE(server
                         .look("SELECT count(*) FROM pg_stat_activity WHERE query LIKE "
                               "'SELECT pg_sleep%' AND datname = current_database()")
                         .trimmed(),
                     "1");
        target.cancel.cancel();
    });
    QCOMPARE(import(*adapter, write("CREATE TABLE t (a int);\nSELECT pg_sleep(60);\nDROP TABLE t"),
                    target),
             "Cancelled at line 2. What ran before it stays done.");
    QCOMPARE(server.look("SELECT count(*) FROM t").trimmed(), "0");
    // The statement has to end on the server too. A session that is not idle would mean that the
    // sleep goes on although the user was told it was over.
    QTRY_COMPARE(server
                     .look("SELECT count(*) FROM pg_stat_activity WHERE application_name = "
                           "'KORVEL' AND state <> 'idle' AND datname = current_database()")
                     .trimmed(),
                 "0");
}

// The program itself asks about the table before it joins its INSERTs.
void TestScriptImport::tellsWhatIsDoneWhenAQuestionIsCancelled()
{
    const TestEngine server("mariadb");
    server.look("CREATE TABLE t (a INT)");
    const auto holder = server.connect();
    // The lock makes any other session wait at t, so the question about the table hangs and can be
    // cancelled at a known point.
    awaited(holder->run("LOCK TABLES t WRITE"));
    const auto adapter = server.connect();
    const Target target;
    QTimer::singleShot(0, this, [&] {
        // A run that nobody ends would hold up the whole test.
        const auto end = qScopeGuard([&target] { target.cancel.cancel(); });
        QTRY_VERIFY_WITH_TIMEOUT(server.look("SHOW PROCESSLIST", "mysql").contains("metadata lock"),
                                 60'000);
    });
    QCOMPARE(import(*adapter,
                    write("CREATE TABLE done (a INT);\nINSERT INTO t VALUES (1);\n"
                          "INSERT INTO t VALUES (2);\nINSERT INTO t VALUES (3);"),
                    target),
             "Cancelled at line 2. What ran before it stays done.");
    QCOMPARE(server.look("SELECT count(*) FROM done").trimmed(), "0");
}

// The object is made from the first text and the file is then replaced by a longer one. Reading
// has to throw, as a check made on the old content says nothing about the new.
void TestScriptImport::goesByNoFileThatChanges()
{
    ImportFile file(write("DELETE FROM t"));
    write("DELETE FROM t WHERE a = 1");
    QVERIFY_THROWS_EXCEPTION(EngineError, file.read());
}

// Most scripts begin with a DROP of t. The test then finds t still there, which shows that the
// whole file is looked through before its first statement is sent.
void TestScriptImport::refusesWhatItCannotRun_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("refusal");
    QTest::newRow("packed") << QByteArray("\x1f\x8b\x08x")
                            << "This file is packed. Unpack it first.";
    // The length of 11 is given because the text ends with a 0 byte, which would otherwise be
    // taken for the end of the literal: ten characters and the 0.
    QTest::newRow("a 0 byte") << QByteArray("SELECT 1;\n\0", 11)
                              << "Line 2 holds a 0 byte: this is no SQL script.";
    QTest::newRow("of another server") << QByteArray("-- MariaDB dump 10.19\nDROP TABLE t;")
                                       << "This script was written for MariaDB.";
    QTest::newRow("a client command")
        << QByteArray("DROP TABLE t;\n\\i more.sql\n")
        << "Line 2: \\i is a command of the server's own command-line client that cannot be "
           "followed here.";
    QTest::newRow("a command behind a statement")
        << QByteArray("DROP TABLE t;\nSELECT 'DROP TABLE t' \\gexec\n")
        << "Line 2: \\gexec is a command of the server's own command-line client that cannot be "
           "followed here.";
    QTest::newRow("half a dump") << QByteArray("DROP TABLE t;\nCOPY a (b) FROM stdin;\nwhole\nhal")
                                 << "The data of the COPY in line 2 has no end. The file may be "
                                    "cut off; else write \\. in a "
                                    "line behind the last row.";
    QTest::newRow("empty") << QByteArray() << m_folder.filePath("script.sql") + " is empty.";
}

void TestScriptImport::refusesWhatItCannotRun()
{
    QFETCH(QByteArray, script);
    QFETCH(QString, refusal);
    // One server for all rows, as none of the scripts gets to run. That is why t is created with
    // IF NOT EXISTS.
    static const TestEngine server("postgresql");
    const auto adapter = server.connect();
    server.look("CREATE TABLE IF NOT EXISTS t (a int)");
    QCOMPARE(import(*adapter, write(script)), "refused: " + refusal);
    QCOMPARE(server.look("SELECT to_regclass('t')").trimmed(), "t");
    QCOMPARE(import(*adapter, "/not/there"), "refused: File not found: /not/there");
    QCOMPARE(import(*adapter, "/tmp"), "refused: /tmp is a folder.");
    QCOMPARE(import(*adapter, "/dev/null"), "refused: /dev/null is no ordinary file.");
}

void TestScriptImport::refusesCommandsOfTheClients()
{
    const TestEngine mariaDb("mariadb");
    const TestEngine sqlite("sqlite");
    const auto check = [this](const TestEngine &server, const QByteArray &script, int line,
                              const QString &command) {
        const auto adapter = server.connect();
        QCOMPARE(
            import(*adapter, write("DROP TABLE t;" + script + "\nDROP TABLE t;")),
            QString("refused: Line %1: %2 is a command of the server's own command-line client "
                    "that cannot be followed here.")
                .arg(line)
                .arg(command));
    };
    check(mariaDb, "\n\\d //\nCREATE PROCEDURE p() BEGIN DELETE FROM t; END//", 2, "\\d");
    check(mariaDb, "\nInsert INTO t VALUES ('\\\\G'),\n(1)\\G", 3, "\\G");
    check(mariaDb, "/*!\\u other */", 1, "\\u");
    check(mariaDb, "-- a\nconnect other", 2, "connect");
    check(mariaDb, "SOURCE a.sql;", 1, "SOURCE");
    check(
        mariaDb,
        "\nCREATE PROCEDURE p() BEGIN a; END\nDELIMITER //\nCREATE PROCEDURE q() BEGIN b; c; END//",
        3, "DELIMITER");
    check(sqlite, "\n.open other.db", 2, ".open");
    check(sqlite, " -- a\n.headers on", 2, ".headers");

    // From here on, words that merely look like commands: a column called source on a line of its
    // own, DELIMITER and connect within strings, \N for NULL and \G in a comment. Three rows have
    // to arrive.
    mariaDb.look("CREATE TABLE t (source VARCHAR(30))");
    QCOMPARE(import(*mariaDb.connect(),
                    write("/*!\\C utf8mb4 */;\nUSE " + mariaDb.login().database.toUtf8()
                          + ";\nINSERT INTO t (\nsource\n) VALUES ('\nDELIMITER //\n'), (\\N), "
                            "('\nconnect b\n\\\\u b'); "
                            "-- \\u b\nSELECT /* \\G */ source FROM t;")),
             "[sql_file_executed_success]");
    QCOMPARE(mariaDb.look("SELECT COUNT(*) FROM t").trimmed(), "3");
    // A line with a dot in front is a command for the SQLite shell only outside a statement. Here
    // one is text and the other the number .5.
    QCOMPARE(import(*sqlite.connect(),
                    write("CREATE TABLE t (a);\nINSERT INTO t VALUES ('\n.open b\n'),\n(\n.5);")),
             "[sql_file_executed_success]");
    QCOMPARE(sqlite.look("SELECT COUNT(*) FROM t").trimmed(), "2");
}

// Nobody could open the file any more.
void TestScriptImport::listsNoVirtualTableTwice()
{
    const TestEngine server("sqlite");
    server.look("CREATE VIRTUAL TABLE texts USING fts5(a); INSERT INTO texts VALUES ('b')");
    const QByteArray dump = dumpOf(server, server.database(), {});
    const auto adapter = server.connect();
    // The table is there already, and a second entry for it would damage the file's schema. So the
    // clash has to be found before the dump begins.
    QCOMPARE(import(*adapter, write(dump)),
             "refused: Line 4 makes the virtual table texts, which is there already. Drop it "
             "first.");
    // With the DROP in front, the name is free when the dump gets there. The search with MATCH
    // shows that the index came along and not just the rows.
    QCOMPARE(import(*adapter, write("DROP TABLE texts;\n" + dump)), "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT a FROM texts WHERE texts MATCH 'b'").trimmed(), "b");
}

// In some encodings the second half of a letter looks like a backslash.
void TestScriptImport::takesNoTextForAStatement()
{
    const TestEngine server("mariadb");
    server.look("CREATE TABLE t (a VARCHAR(30) CHARSET utf8mb4)");
    const auto adapter = server.connect();
    const QString told
        = import(*adapter,
                 write("/*!40101 SET NAMES sjis */;\nINSERT INTO t VALUES ('\x83\x5c');\n"
                       "INSERT INTO t VALUES ('; DROP TABLE t; -- ');"));
    QCOMPARE(server.look("SELECT COUNT(*) FROM t").trimmed(), "0");
    QVERIFY2(told.startsWith("refused: Line 2 "), qPrintable(told));
    // The expected bytes show each part: E382A2 for 83 41, 27 for the escaped quote, EFBDB1 for B1
    // and 27 again. Real backslashes therefore still work next to letters of two bytes.
    QCOMPARE(
        import(*adapter, write("SET NAMES sjis;\nINSERT INTO t VALUES ('\x83\x41\\'\xb1\\'');")),
        "[sql_file_executed_success]");
    QCOMPARE(server.look("SELECT HEX(a) FROM t").trimmed(), "E382A227EFBDB127");
}

// In each refused row a good INSERT stands first or the bad name comes at once. The test finds
// sales.t empty afterwards, so the refusal has to come before anything is sent.
void TestScriptImport::sendsNoScriptAstray_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("end");
    const auto row = [](const char *name, const QByteArray &script, const char *end) {
        QTest::newRow(name) << script << QString(end);
    };
    row("with schemas", "INSERT INTO [sales].t VALUES (1);\nDELETE FROM sales.t;\n",
        "[sql_file_executed_success]");
    row("without one", "INSERT INTO sales.t VALUES (1);\nDELETE FROM t;\n",
        "refused: Line 2 names t without a schema, so it would go to dbo. Write the schema before "
        "such names.");
    row("a table without one", "CREATE TABLE [u v] (a int);\n",
        "refused: Line 1 names [u v] without a schema, so it would go to dbo. Write the schema "
        "before such names.");
    row("another encoding", "INSERT INTO sales.t VALUES (1);\nINSERT INTO sales.t VALUES ('\xe9');",
        "refused: The statement in line 2 is neither UTF-8 nor UTF-16. Save the script in one of "
        "them.");
}

// No setting of SQL Server leads names into one schema, and its client takes one encoding.
void TestScriptImport::sendsNoScriptAstray()
{
    QFETCH(QByteArray, script);
    const TestEngine server("mssql");
    server.look("CREATE SCHEMA sales");
    // A second t in dbo, the default schema, holds a 7. Any statement that loses its schema on the
    // way would change it.
    server.look("CREATE TABLE sales.t (a int); CREATE TABLE t (a int); INSERT INTO t VALUES (7)");
    const auto adapter = server.connect();
    QTEST(import(*adapter, write(script), {.schema = "sales"}), "end");
    QCOMPARE(server.look("SELECT a FROM t").trimmed(), "7");
    QCOMPARE(server.look("SELECT a FROM sales.t"), "");
}

void TestScriptImport::followsClientCommands()
{
    // A \connect to another database can be followed, one with another user or host cannot, as it
    // would leave the login that was chosen; "- -" keeps both. ON_ERROR_STOP without a value
    // counts as on.
    const struct
    {
        const char *line;
        ClientCommand::Kind kind;
        const char *name;
    } cases[] = {
        {"\\connect shop", ClientCommand::Connect, "shop"},
        {"\\c \"My shop\"", ClientCommand::Connect, "My shop"},
        {"\\connect -reuse-previous=on \"dbname='it\\'s'\"", ClientCommand::Connect, "it's"},
        {"\\connect shop - -", ClientCommand::Connect, "shop"},
        {"\\connect shop somebody", ClientCommand::Unknown, ""},
        {"\\connect \"host=evil dbname=shop\"", ClientCommand::Unknown, ""},
        {"\\encoding SQL_ASCII", ClientCommand::Encoding, "SQL_ASCII"},
        {"\\restrict x1", ClientCommand::Nothing, ""},
        {"\\set ON_ERROR_STOP", ClientCommand::StopOnError, ""},
        {"\\set ON_ERROR_STOP off", ClientCommand::GoOnAfterError, ""},
        {"\\set name 'x'", ClientCommand::Unknown, ""},
        {"\\i other.sql", ClientCommand::Unknown, ""},
    };
    for (const auto &[line, kind, name] : cases) {
        const ClientCommand command = clientCommand(line);
        QCOMPARE(command.kind, kind);
        QCOMPARE(command.name, QString(name));
    }
}

void TestScriptImport::followsSqlPlus_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("rows"); // of t, which has one with 1
    QTest::addColumn<QString>("end");
    const auto row
        = [](const char *name, const QByteArray &script, const char *rows, const char *end) {
              QTest::newRow(name) << script << QString(rows) << QString(end);
          };
    const char *success = "[sql_file_executed_success]";
    // The apostrophe behind rem begins no string. The block keeps its inner semicolons and ends at
    // the slash, its condition is false, and so 1 stays. EXEC adds 3, and exit keeps BAD from
    // being sent.
    row("a guarded block behind a line for the client",
        "rem it's old\nSET FEEDBACK 1\nPROMPT Cleaning up\nBEGIN\n  IF 1 = 2 THEN\n"
        "    DELETE FROM t;\n    DELETE FROM t;\n  END IF;\nEND;\n/\n"
        "Prompt Filling\nINSERT INTO t VALUES (2);\nEXEC INSERT INTO t VALUES (3)\nexit\nBAD;",
        "1 2 3", success);
    row("errors are passed over", "INSERT INTO t VALUES (2);\nBAD;\nINSERT INTO t VALUES (3);",
        "1 2 3", "1 of 3 statements failed.");
    row("WHENEVER",
        "WHENEVER SQLERROR EXIT FAILURE ROLLBACK\nINSERT INTO t VALUES (2);\nBAD;\n"
        "INSERT INTO t VALUES (3);",
        "1",
        "1 of 2 statements failed. Stopped at line 3. Its changes since line 2 were rolled back.");
    // The copy into attic fails, and the DELETE would then remove the rows for good. Compare the
    // next row: there a DROP of nothing fails, which puts no old rows at risk, and the UPDATE
    // runs.
    row("a copy that fails", "INSERT INTO attic SELECT * FROM t;\nDELETE FROM t;", "1",
        "1 of 1 statement failed. Stopped before line 2, which changes what was there before the "
        "import.");
    row("a DROP of nothing",
        "DROP TABLE attic;\nCREATE TABLE attic (a NUMBER);\nUPDATE t SET a = 2;", "2",
        "1 of 3 statements failed.");
    row("EXIT ROLLBACK", "INSERT INTO t VALUES (2);\nEXIT ROLLBACK\n", "1", success);
    row("another file", "DELETE FROM t;\n@more.sql\n", "1",
        "refused: Line 2: @more.sql is a command of SQL*Plus that cannot be followed here.");
    // SQL*Plus would ask the user for &1. The line stands behind a DELETE that must not have run
    // when the script is refused, so t keeps its 1.
    row("a variable", "DELETE FROM t;\nDELETE FROM &1;\n", "1",
        "refused: Line 2: The statement holds a variable of SQL*Plus (&name), which nobody fills "
        "in here. Put its value there, or SET DEFINE OFF in front of the statement.");
}

void TestScriptImport::followsSqlPlus()
{
    QFETCH(QByteArray, script);
    const TestEngine server("oracle");
    server.look("CREATE TABLE t (a NUMBER); INSERT INTO t VALUES (1)");
    const auto adapter = server.connect();
    QTEST(import(*adapter, write(script)), "end");
    QTEST(server.look("SELECT a FROM t ORDER BY a").simplified(), "rows");
}

void TestScriptImport::sendsWhatSqlPlusSends_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QStringList>("sent");
    // A slash ends a statement only when it is alone on its line and outside a string: the one
    // within the COMMENT is text, and the one before 2 divides. An empty line does not end CREATE
    // TABLE. What stands behind EXIT is missing from the expected list.
    QTest::newRow("tables with data")
        << QByteArray(R"(REM ==================================================
REM $Id: shop.sql 1.4 $  it's for "SHOP"; run it there
SET ECHO OFF FEEDBACK 1 LINESIZE 80
SET DEFINE OFF
SPOOL shop.log
WHENEVER OSERROR EXIT FAILURE
PROMPT ****** Dropping; errors are fine
/* once;
   PROMPT no */
DROP TABLE orders;

CREATE TABLE orders
  ( id   NUMBER(10)   -- the key; it's new

  , note VARCHAR2(40)
  ) ;
COMMENT ON TABLE orders IS 'R&D; see
/
there'
/
Insert into orders values (1, q'[it's; here]');
/
set constraints all deferred;
COL note FORMAT A30 HEADING 'It''s'
DESC orders
SELECT 8
  / 2 FROM dual; -- four
SPOOL OFF
EXIT SUCCESS
DROP TABLE orders;
)")
        << QStringList{"/* once; PROMPT no */ DROP TABLE orders",
                       "CREATE TABLE orders ( id NUMBER(10) -- the key; it's new , note "
                       "VARCHAR2(40) )",
                       "COMMENT ON TABLE orders IS 'R&D; see / there'",
                       "Insert into orders values (1, q'[it's; here]')",
                       "set constraints all deferred",
                       "SELECT 8 / 2 FROM dual"};
    // Packages, triggers and blocks go up to the slash and keep their last semicolon, while ALTER
    // TRIGGER loses it. A hyphen at the end of a line joins the next one: FALSE goes to the
    // execute, and the DROP TABLE belongs to the REM and is not sent.
    QTest::newRow("code")
        << QByteArray(R"(-- Code of the shop
CREATE OR REPLACE PACKAGE shop AS
  PROCEDURE clean(p_all IN BOOLEAN DEFAULT FALSE);
END shop;
/
SHOW ERRORS
CREATE OR REPLACE PACKAGE BODY shop AS
  PROCEDURE clean(p_all IN BOOLEAN DEFAULT FALSE) IS
  BEGIN
    IF p_all THEN
      DELETE FROM orders;
      DELETE FROM log;
    END IF; -- prompt
  END clean;
END shop;
/
show err
CREATE TRIGGER first_number BEFORE INSERT ON orders FOR EACH ROW
BEGIN
  :new.id := 1;
END;
/
-- behind it
ALTER TRIGGER first_number ENABLE;
EXEC shop.clean
execute shop.clean(p_all => -
  FALSE);
REM the next line belongs here -
DROP TABLE orders;
begin
  shop.clean;
end;
/
)")
        << QStringList{"-- Code of the shop CREATE OR REPLACE PACKAGE shop AS PROCEDURE "
                       "clean(p_all IN BOOLEAN DEFAULT FALSE); END shop;",
                       "CREATE OR REPLACE PACKAGE BODY shop AS PROCEDURE clean(p_all IN BOOLEAN "
                       "DEFAULT FALSE) IS BEGIN IF p_all THEN DELETE FROM orders; DELETE FROM log; "
                       "END IF; -- prompt END clean; END shop;",
                       "CREATE TRIGGER first_number BEFORE INSERT ON orders FOR EACH ROW BEGIN "
                       ":new.id := 1; END;",
                       "-- behind it ALTER TRIGGER first_number ENABLE",
                       "BEGIN shop.clean; END;",
                       "BEGIN shop.clean(p_all => FALSE); END;",
                       "begin shop.clean; end;"};
}

// Each statement of a script that somebody keeps, whole and no other, by both roads.
void TestScriptImport::sendsWhatSqlPlusSends()
{
    QFETCH(QByteArray, script);
    const TestEngine server("oracle");
    const auto adapter = server.connect();
    OracleServer &oracle = OracleServer::instance();
    oracle.answer(QString(), OracleAnswer());
    // Counts the statements before the run and returns what came after, without those that the
    // program adds for itself. Whitespace is evened out, as just the statements and their borders
    // matter here.
    const auto sentBy = [&](const auto &run) {
        const qsizetype before = oracle.statements().size();
        run();
        QStringList sent = oracle.statements().mid(before);
        sent.removeIf([](const QString &sql) {
            return sql.contains("LOCAL_TRANSACTION_ID") || sql.contains("all_errors")
                || sql == "COMMIT";
        });
        for (QString &sql : sent)
            sql = sql.simplified();
        return sent;
    };
    const Target target;
    QTEST(sentBy([&] { import(*adapter, write(script), target); }), "sent");
    QCOMPARE(logOf(target).contains("Line 22: The statement in front of this \"/\" ran once"),
             script.contains("Insert into"));
    // The same script typed into the program goes through run() instead of an import and has to be
    // cut up in the same way.
    QTEST(sentBy([&] { awaited(adapter->run(QString::fromUtf8(script))); }), "sent");
    oracle.forget();
}

void TestScriptImport::sendsWhatSqlcmdSends()
{
    // GO parts batches only on a line of its own and outside comments and strings, in any case and
    // with a count or comment behind it. The last GO closes an empty batch, which is not sent.
    const char script[] = R"(/* made by hand
GO
*/
SET ANSI_NULLS ON
GO
CREATE PROCEDURE p AS
SELECT id FROM t;
DELETE FROM t WHERE id < 0;
GO -- once
PRINT N'it''s
GO
';
Go
INSERT INTO t VALUES (1)
  go 2 /* twice */
DECLARE @i int = 2;
WHILE @i > 0 BEGIN SET @i -= 1; END
GO
GO
)";
    const QStringList expected{
        "/* made by hand GO */ SET ANSI_NULLS ON",
        "CREATE PROCEDURE p AS SELECT id FROM t; DELETE FROM t WHERE id < 0;",
        "PRINT N'it''s GO ';",
        "INSERT INTO t VALUES (1)",
        "INSERT INTO t VALUES (1)",
        "DECLARE @i int = 2; WHILE @i > 0 BEGIN SET @i -= 1; END"};
    const TestEngine server("mssql");
    server.look("CREATE TABLE t (id int)");
    TdsServer &standIn = TdsServer::instance();
    // These two batches get a prepared answer that does nothing but report the end. The test is
    // about what is sent, not about its result.
    for (const char *beyondIt : {"PROCEDURE p", "WHILE @i"})
        standIn.answer(beyondIt, {{.tokens = TdsTokens().done()}});
    const auto adapter = server.connect();
    const auto sentBy = [&](const auto &run) {
        const qsizetype before = standIn.batches().size();
        run();
        QStringList sent;
        for (const QString &batch : standIn.batches().mid(before)) {
            // Batches with @@ or " sys." or with SET TEXTSIZE in front are taken for the program's
            // own. The script above must therefore contain none of these, or its batches would be
            // missing from the list.
            const bool isOurs = batch.contains("@@") || batch.contains(" sys.")
                || batch.startsWith("SET TEXTSIZE");
            if (!isOurs)
                sent.append(batch.simplified());
        }
        return sent;
    };
    QCOMPARE(sentBy([&] { awaited(adapter->run(script)); }), expected);
    QCOMPARE(sentBy([&] { import(*adapter, write(script)); }), expected);
    standIn.forget();
}

void TestScriptImport::followsSqlcmd_data()
{
    QTest::addColumn<QByteArray>("script");
    QTest::addColumn<QString>("rows"); // of t, which has one with 1
    QTest::addColumn<QString>("end");
    const auto refused = [](const char *name, const char *script, const char *command) {
        QTest::newRow(name) << QByteArray(script) << "1"
                            << QString("refused: Line 3: %1 is a command of the server's own "
                                       "command-line client that cannot be followed here.")
                                   .arg(command);
    };
    refused("another file", "DELETE FROM t\nGO\n:r more.sql\nGO\n", ":r");
    refused("a variable", "DELETE FROM t\nGO\n  :setvar Db a\nDELETE FROM [$(Db)].dbo.t",
            ":setvar");
    refused("a program", "DELETE FROM t\nGO\n!!dir\n", "!!dir");
    // A line that begins with :on is a command for sqlcmd even in the middle of an open
    // parenthesis, so it may not pass as part of the DELETE.
    refused("within a statement", "DELETE FROM t\nWHERE a = (\n:on error exit\n2)", ":on");
    QTest::newRow("a copy that fails")
        << QByteArray("INSERT INTO attic SELECT * FROM t\nGO\nDELETE FROM t\n") << "1"
        << "1 of 1 statement failed. Stopped before line 3, which changes what was there before "
           "the import.";
    QTest::newRow("errors end the script")
        << QByteArray("-- a\n:On Error exit\nINSERT INTO t VALUES (2)\nGO\nBAD\nGO\n"
                      "INSERT INTO t VALUES (3)\n")
        << "1 2"
        << "1 of 2 statements failed. Stopped at line 5.";
}

void TestScriptImport::followsSqlcmd()
{
    QFETCH(QByteArray, script);
    const TestEngine server("mssql");
    server.look("CREATE TABLE t (a int); INSERT INTO t VALUES (1)");
    const auto adapter = server.connect();
    QTEST(import(*adapter, write(script)), "end");
    QTEST(server.look("SELECT a FROM t ORDER BY a").simplified(), "rows");
}

void TestScriptImport::countsEqualErrors()
{
    TransferNotes notes;
    notes.logError(3, "no such table: a");
    notes.logError(4, "no such table: a");
    notes.logError(5, "no such table: b");
    const auto lines = notes.takeChanges();
    QCOMPARE(lines.size(), 2);
    QVERIFY(lines[0].second.endsWith("line 3: no such table: a (2 times)"));
}

void TestScriptImport::tellsHowFarItIs()
{
    constexpr qint64 megabyte = 1 << 20;
    TransferMeter meter;
    // The file is still being looked through: 120 of 500 MB are checked and nothing is sent, so
    // the share done has to stay 0.
    TransferFigures figures{.total = 500 * megabyte, .checked = 120 * megabyte, .bytes = -1};
    meter.note(0, figures);
    QCOMPARE(meter.text(), "Checking 120 of 500 MB");
    QCOMPARE(meter.fraction(), 0);
    figures.checked = 0;
    // Ten seconds at an even 41 MB and 100,000 rows each. After the first second no speed is shown
    // yet. At the end 410 MB are done, and the remaining 90 at 41 MB/s take about 2.2 seconds,
    // told as 3.
    for (int second = 0; second <= 10; ++second) {
        figures.done = second * 41 * megabyte;
        figures.rows = second * 100'000;
        meter.note(second * 1000, figures);
        if (second == 1)
            QCOMPARE(meter.text(), "41 of 500 MB · 100,000 rows");
    }
    QCOMPARE(meter.text(), "410 of 500 MB · 1,000,000 rows · 41 MB/s · 3 s left");
    // The data of a COPY moves on; an index does not.
    figures.statement = "CREATE INDEX orders_at";
    figures.statementTime = 42'000;
    // A tenth of a second without progress still counts as moving, so the time left stays. After a
    // whole second, the running statement takes its place, with its 42,000 ms shown as 0:42.
    meter.note(10'100, figures);
    QVERIFY(meter.text().endsWith(" left"));
    meter.note(11'000, figures);
    QCOMPARE(meter.text(), "410 of 500 MB · 1,000,000 rows · CREATE INDEX orders_at … 0:42");
}

QTEST_GUILESS_MAIN(TestScriptImport)
#include "tst_script_import.moc"
