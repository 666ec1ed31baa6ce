/*
 * Compares SqlScriptSplitter with the real tools of PostgreSQL, MariaDB and SQLite. Each test
 * fills a database with names, texts and routine bodies that hold semicolons, quotes and comment
 * signs, and dumps it. The dump is then cut twice: by the splitter, and by the client or library
 * that restores it, whose statements are taken from the server's log or from the parser's end
 * position. Both lists go through addCode, so comments in front of a statement cannot make them
 * differ.
 */
#include "sql/script.h"
#include "testing/servers/client_tools.h"

#include <QFile>
#include <QTemporaryDir>
#include <QTest>

#include <sqlite3.h>

// Dumps are restored by the server's own client, and cut here: both must send the same.
class TestDumps : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void postgres();
    void mariaDb();
    void sqlite();
};

// Clients differ in what they do with the comments in front of a statement.
static void addCode(QByteArrayList &statements, const Dialect &dialect, QByteArrayView text)
{
    if (!isCommentOnly(dialect, text))
        statements << stripLeadingComments(dialect, text).toByteArray();
}

// Keeps only the pieces that are statements; what the script says to the client itself never
// reaches a server and would have no partner in the other list.
static QByteArrayList statementsOf(const Dialect &dialect, const QByteArray &script)
{
    QByteArrayList statements;
    SqlScriptSplitter splitter(dialect);
    for (const SqlPiece &piece : splitter.split(script, true)) {
        if (piece.kind == PieceKind::Statement)
            addCode(statements, dialect, splitter.text(piece));
    }
    return statements;
}

void TestDumps::postgres()
{
    const PostgresServer &server = PostgresServer::instance();
    const Dialect dialect{EngineId::Postgres, false};
    const QString source = PostgresServer::instance().createDatabase();
    // The names and values are chosen to mislead a splitter: a quoted name with a semicolon, a
    // text that ends with a backslash, lines that look like psql commands, and a function body in
    // BEGIN ATOMIC whose semicolons do not end the statement.
    server.query(R"(
        CREATE TABLE "a;b""c" (id int PRIMARY KEY, note text, picture bytea);
        INSERT INTO "a;b""c" VALUES (1, 'it''s; /* x', '\x00ff'), (2, 'ends with \', NULL),
            (3, E'a\n\\connect b\n\\.\nCOPY t FROM stdin;\n--', ''), (4, '$$;$$ */ é', '\x27');
        COMMENT ON TABLE "a;b""c" IS 'a; -- b';
        CREATE TABLE log (id int, "end" int);
        CREATE RULE two AS ON DELETE TO log
            DO ALSO (INSERT INTO log VALUES (1, 2); UPDATE log SET id = 3);
        CREATE FUNCTION count_both(a int) RETURNS int BEGIN ATOMIC
            SELECT CASE WHEN a = 1 THEN 2 END;
            SELECT l."end" FROM log l;
        END;
        CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS $body$
            BEGIN /* a; */ INSERT INTO log VALUES (1, 2); RETURN new; END; $body$;
        CREATE TRIGGER t AFTER INSERT ON "a;b""c" FOR EACH ROW EXECUTE FUNCTION note();
    )",
                 source);
    const QStringList link{"--host=127.0.0.1", QString("--port=%1").arg(server.port()),
                           "--username=" + server.user()};
    // With --inserts the rows come as INSERT statements instead of COPY data, so they appear in
    // the log as statements too.
    const QByteArray dump = toolOutput("pg_dump", link + QStringList{"--inserts", source});

    const QString target = PostgresServer::instance().createDatabase();
    // The setting belongs to the new database and takes effect for sessions that start later, so
    // it has to be made before psql connects.
    server.query("ALTER DATABASE " + target + " SET log_statement = 'all'");
    QFile log(server.filePath("server.log"));
    QVERIFY(log.open(QFile::ReadOnly));
    // Skips what the server logged before the restore.
    log.seek(log.size());
    toolOutput("psql",
               link + QStringList{"--no-psqlrc", "--set=ON_ERROR_STOP=1", "--quiet", target}, dump);

    // The log indents the lines behind the first one by a tab.
    QByteArray entries = log.readAll().replace("\n\t", "\v");
    QByteArrayList sent;
    for (QByteArray &entry : entries.split('\n')) {
        const qsizetype start = entry.indexOf("LOG:  statement: ");
        if (start < 0)
            continue;
        // 17 is the length of the prefix searched for above, with its two blanks behind LOG: and
        // one at the end.
        QByteArray statement = entry.sliced(start + 17).replace('\v', '\n');
        // psql sends the semicolon along, but the splitter's text is compared without it.
        if (statement.endsWith(';'))
            statement.chop(1);
        addCode(sent, dialect, statement);
    }
    // Makes sure that the log was really read and the dump was not nearly empty.
    QVERIFY(sent.size() > 20);
    QCOMPARE(statementsOf(dialect, dump), sent);
}

void TestDumps::mariaDb()
{
    const MariaDbServer &server = MariaDbServer::instance();
    const Dialect dialect{EngineId::MySql, true};
    const QString source = MariaDbServer::instance().createDatabase();
    // Here begin and end are also names of columns and of a parameter, so a splitter cannot simply
    // count these words to find the end of a body.
    server.query(R"(
        CREATE TABLE `a;b``c` (id int PRIMARY KEY, note text, picture blob) COMMENT 'a; -- b';
        INSERT INTO `a;b``c` VALUES (1, 'it''s; /* x', x'00275c'), (2, 'ends with \\', NULL),
            (3, 'a\nDELIMITER $$\n-- "', ''), (4, '*/; # é', '\'');
        CREATE TABLE log (begin int, end int);
        CREATE VIEW v AS SELECT ';' AS a;
        DELIMITER //
        CREATE TRIGGER t AFTER INSERT ON `a;b``c` FOR EACH ROW BEGIN
            SET @a = '*/;'; /* a; */ -- b;
            INSERT INTO log VALUES (1, 2);
        END//
        CREATE PROCEDURE p(IN begin int) COMMENT 'a;' BEGIN
            DECLARE EXIT HANDLER FOR NOT FOUND BEGIN END;
            IF begin = 1 THEN SELECT begin, end FROM log; END IF;
        END//
        CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO BEGIN DELETE FROM log; END//
    )",
                 source);
    const QStringList link{"--no-defaults", "--host=127.0.0.1",
                           QString("--port=%1").arg(server.port()), "--user=" + server.user()};
    const QByteArray dump = toolOutput(
        "mariadb-dump", link + QStringList{"--routines", "--triggers", "--events", source});

    const QString target = MariaDbServer::instance().createDatabase();
    // Sends the log to a table that can be queried. Both settings are global, so they must be in
    // place before the client connects.
    server.query("SET GLOBAL log_output = 'TABLE'; SET GLOBAL general_log = 1;");
    // With --comments the client passes comments on to the server instead of removing them, which
    // keeps those inside statements comparable.
    toolOutput("mariadb",
               link + QStringList{"--default-character-set=utf8mb4", "--comments", target}, dump);
    // Stops the log before it is read, or the query below would be logged as well.
    server.query("SET GLOBAL general_log = 0;");

    // HEX keeps line ends within a statement from looking like new rows. The log covers the whole
    // server, so the thread is found by its Connect entry, which names the target database; only
    // the restoring client connected to it.
    const QString entries
        = server.query("SELECT HEX(argument) FROM mysql.general_log WHERE command_type = 'Query' "
                       "AND thread_id = (SELECT thread_id FROM mysql.general_log "
                       "WHERE command_type = 'Connect' AND argument LIKE '% on "
                       + target + " %')");
    QByteArrayList sent;
    for (const QByteArray &entry : entries.toLatin1().split('\n'))
        addCode(sent, dialect, QByteArray::fromHex(entry));
    QVERIFY(sent.size() > 20);
    QCOMPARE(statementsOf(dialect, dump), sent);
}

void TestDumps::sqlite()
{
    const Dialect dialect{EngineId::Sqlite, false};
    QTemporaryDir folder;
    const QString file = folder.filePath("a.db");
    toolOutput("sqlite3", {"-batch", "-bail", file}, R"(
        CREATE TABLE [a;b"c] (id INTEGER PRIMARY KEY, note TEXT, picture BLOB DEFAULT ';'); -- a;
        INSERT INTO [a;b"c] VALUES (1, 'it''s; /* x', x'00ff'), (2, 'ends with \', NULL),
            (3, 'a' || char(10) || 'END;' || char(13, 10) || '--', ''), (4, '*/ [ ` " é', 1e300);
        CREATE TABLE log (a, `b;`);
        CREATE VIEW v AS SELECT ';' /* ; */ AS a;
        CREATE TRIGGER t AFTER INSERT ON log BEGIN
            SELECT CASE WHEN 1 THEN 2 END; -- END;
            DELETE FROM log; /* a; */ END;
    )");

    const QByteArray dump = toolOutput("sqlite3", {file, ".dump"});

    sqlite3 *database = nullptr;
    QCOMPARE(sqlite3_open(":memory:", &database), SQLITE_OK);
    QByteArrayList read;
    // SQLite's own parser does the cutting: it compiles one statement and leaves tail behind it,
    // where the next round starts, until the closing zero byte is reached.
    for (const char *rest = dump.constData(); *rest;) {
        const char *tail = nullptr;
        sqlite3_stmt *statement = nullptr;
        QCOMPARE(sqlite3_prepare_v2(database, rest, -1, &statement, &tail), SQLITE_OK);
        // Runs the statement, since later ones need its effect: an INSERT does not compile before
        // its table exists. For a rest of only blanks or comments the statement is null, and
        // finalize accepts that.
        sqlite3_step(statement);
        QCOMPARE(sqlite3_finalize(statement), SQLITE_OK);
        // The text from rest to tail includes the semicolon and the blanks in front, which the
        // splitter's text does not have.
        QByteArray text = QByteArray(rest, tail - rest).trimmed();
        if (text.endsWith(';'))
            text.chop(1);
        addCode(read, dialect, text.trimmed());
        rest = tail;
    }
    sqlite3_close(database);
    QVERIFY(read.size() > 8);
    QCOMPARE(statementsOf(dialect, dump), read);
}

QTEST_GUILESS_MAIN(TestDumps)
#include "tst_dumps.moc"
