/*
 * Runs one long walk for each engine: a dump written by the engine's own tool is imported, an
 * import is cancelled halfway, rows come from a CSV file, and an export is read back twice. The
 * dialogs of the program do the work, while place.witness() asks the database directly what has
 * really changed. The steps hand the tables on to one another, from 2500 rows after the dump to
 * 2503 after the CSV file, so they can be neither reordered nor run alone.
 */
#include "database_steps.h"

static const QString search("Search tables or columns...");

// Scripts, rows and whole databases, in and out of the real program; a second client is the
// witness.
class TestTransferWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void bringsDataInAndOut_data() { addEngineRows(); }
    void bringsDataInAndOut();

private:
    static QString write(const QString &name, const QByteArray &content);
    static void choose(ProgramProcess &program, const QString &entry);
    static void openPage(ProgramProcess &program, const QString &entry);
    static void importScript(ProgramProcess &program, const QByteArray &script);
    static void importDump(ProgramProcess &program, const Place &place, const QByteArray &dump);
    static void cancelImport(ProgramProcess &program, const Place &place, const QByteArray &dump);
    static void importRows(ProgramProcess &program, const Place &place);
    static void exportAndRestore(ProgramProcess &program, const Place &place);

    // Filled once in initTestCase and keyed by engine name, the same name that a data row gives as
    // "engine"; the test then only looks its place up.
    QMap<QString, Place> m_places;
};

void TestTransferWalk::initTestCase()
{
    m_places = placesOnAllEngines();
    for (const Place &place : std::as_const(m_places)) {
        if (place.profile.engine.isFile())
            place.witness("VACUUM");
        QVERIFY(saveProfile(place.profile));
    }
}

// What the server's own tool writes of two tables. The database is empty again afterwards.
static QByteArray dumpOf(const Place &place)
{
    // The recursion yields 0 to 49, and paired with itself 50 * 50 = 2500 rows, whose ids a.i * 50
    // + b.i run from 0 to 49 * 50 + 49 = 2499 without a gap. The table kind stays empty and comes
    // after item in the dump, on which cancelImport relies.
    place.witness("CREATE TABLE item (id INT PRIMARY KEY, price INT);"
                  "CREATE TABLE kind (id INT PRIMARY KEY);"
                  "INSERT INTO item WITH RECURSIVE n(i) AS "
                  "(SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 49) "
                  "SELECT a.i * 50 + b.i, 1 FROM n a, n b");
    const ConnectionSettings &profile = place.profile;
    const bool isPostgres = profile.engine == EngineType::PostgreSql;
    QProcess tool;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // With the password in the environment the server tools need not ask for it.
    environment.insert(isPostgres ? "PGPASSWORD" : "MYSQL_PWD", profile.password);
    tool.setProcessEnvironment(environment);
    if (profile.engine.isFile()) {
        tool.start("sqlite3", {profile.database, ".dump"});
    } else {
        // An address instead of localhost, for which the MariaDB client would take the socket and
        // leave the port aside.
        tool.start(isPostgres ? "pg_dump" : "mariadb-dump",
                   {"--host=127.0.0.1", QString("--port=%1").arg(profile.port),
                    (isPostgres ? "--username=" : "--user=") + profile.username, profile.database});
    }
    tool.waitForFinished();
    place.witness("DROP TABLE item; DROP TABLE kind");
    // Errors go to the other channel, so a tool that fails early or never starts gives a text
    // without CREATE TABLE, which the caller checks.
    return tool.readAllStandardOutput();
}

void TestTransferWalk::bringsDataInAndOut()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    const QByteArray dump = dumpOf(place);
    QVERIFY(dump.contains("CREATE TABLE"));
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(importDump(program, place, dump));
    STEP(cancelImport(program, place, dump));
    STEP(importRows(program, place));
    STEP(exportAndRestore(program, place));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

QString TestTransferWalk::write(const QString &name, const QByteArray &content)
{
    // Replaces a file of that name and closes it on return, before the program is told the path.
    QFile file(QDir::home().filePath(name));
    if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
        qFatal("A file cannot be written");
    return file.fileName();
}

// From the menu of the database, the first node of the tree, with the keyboard in the tree's
// search.
void TestTransferWalk::choose(ProgramProcess &program, const QString &entry)
{
    program.press({"Down", "Home", "Menu"});
    QVERIFY(program.arrowTo(entry));
    program.press({"Return"});
}

void TestTransferWalk::openPage(ProgramProcess &program, const QString &entry)
{
    QVERIFY(program.click(search));
    QVERIFY(program.focuses(search));
    STEP(choose(program, entry));
}

// Wants the import page open with the focus in its file field, and leaves the page closed.
void TestTransferWalk::importScript(ProgramProcess &program, const QByteArray &script)
{
    QVERIFY(program.focuses("SQL file"));
    program.type(write("dump.sql", script));
    program.press({"Return"});
    QVERIFY(program.shows("SQL file executed successfully."));
    program.press({"Escape"});
    QVERIFY(program.hides("Import Database"));
}

// By keyboard alone.
void TestTransferWalk::importDump(ProgramProcess &program, const Place &place,
                                  const QByteArray &dump)
{
    program.press({"ctrl+Tab"});
    QVERIFY(program.tabTo(search));
    STEP(choose(program, "Import Database..."));
    STEP(importScript(program, dump));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "2500");
    // PostgreSQL has a schema between database and tables, which must be opened first. Typed
    // letters jump to a node of the tree, Right opens it.
    if (place.profile.engine == EngineType::PostgreSql) {
        program.type("public");
        QVERIFY(program.focuses("public"));
        program.press({"Right"});
    }
    program.type("Tables");
    QVERIFY(program.focuses("Tables"));
    program.press({"Right"});
    QVERIFY(program.shows("item"));
    QVERIFY(program.shows("kind"));
}

// The question of the closing window stops nothing, the button does.
void TestTransferWalk::cancelImport(ProgramProcess &program, const Place &place,
                                    const QByteArray &dump)
{
    const bool isPostgres = place.profile.engine == EngineType::PostgreSql;
    const bool isFile = place.profile.engine.isFile();
    // A statement that is still running when Cancel comes. SQLite has no sleep in its SQL, so it
    // counts a recursion without end. In the last one the sleep stands in a WHERE, as an
    // interrupted bare SELECT sleep() returns 1 like a statement that has finished.
    const QByteArray wait = isPostgres ? "SELECT pg_sleep(100)"
        : isFile ? "WITH RECURSIVE n AS (SELECT 1 UNION ALL SELECT 1 FROM n) SELECT count(*) FROM n"
                 : "SELECT 1 FROM information_schema.ENGINES WHERE sleep(100) = 0";
    const qsizetype middle = dump.lastIndexOf("\nCREATE TABLE") + 1;
    const qint64 line = dump.first(middle).count('\n') + 1;
    place.witness("DROP TABLE item; DROP TABLE kind");

    STEP(openPage(program, "Import Database..."));
    QVERIFY(program.focuses("SQL file"));
    program.type(write("long.sql", QByteArray(dump).insert(middle, wait + ";\n")));
    program.press({"Return"});
    QVERIFY(program.shows("*Executing: " + wait));
    program.press({"alt+F4"});
    QVERIFY(program.shows("Import Running"));
    QVERIFY(program.focuses("Keep Running"));
    program.press({"Return"});
    QVERIFY(program.hides("Import Running"));
    QVERIFY(program.shows("Importing..."));
    QVERIFY(program.click("Cancel"));
    // The dump of a file is one transaction.
    QVERIFY(program.shows(QString("Cancelled at line %1. ").arg(line)
                          + (isFile ? "Its changes since line 2 were rolled back."
                                    : "What ran before it stays done.")));
    const QString tables = isPostgres ? "SELECT string_agg(relname, ' ') FROM pg_stat_user_tables"
        : isFile                      ? "SELECT count(*) FROM sqlite_master"
                                      : "SHOW TABLES";
    QCOMPARE(place.witness(tables), isFile ? "0" : "item");
    if (!isFile) {
        // The server itself must have stopped the statement too, which may take a moment. The
        // witness leaves out its own connection, or it would count itself and never see 0.
        QTRY_COMPARE(place.witness(isPostgres
                                       ? "SELECT count(*) FROM pg_stat_activity WHERE datname = "
                                         "current_database() AND state = 'active' AND pid <> "
                                         "pg_backend_pid()"
                                       : "SELECT count(*) FROM information_schema.PROCESSLIST "
                                         "WHERE DB = DATABASE() AND COMMAND = 'Query' AND "
                                         "ID <> CONNECTION_ID()"),
                     "0");
        // Back to an empty database for the full import below; the rollback has left the file
        // empty already.
        place.witness("DROP TABLE item");
    }
    program.press({"Escape"});
    QVERIFY(program.hides("Import Database"));
    STEP(openPage(program, "Import Database..."));
    STEP(importScript(program, dump));
}

void TestTransferWalk::importRows(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.click(search));
    program.press({"Down", "Home"});
    program.type("item");
    QVERIFY(program.focuses("item"));
    program.press({"Menu"});
    QVERIFY(program.click("Import Data..."));
    QVERIFY(program.focuses("Data file"));
    program.type(write("rows.csv", "id,price\n6001,7\n6002,8\n1,9\n"));
    program.press({"Return"});
    QVERIFY(program.shows("Import failed: line 4*Nothing was imported."));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "2500");
    // The path stays the same, so the field need not be filled again.
    write("rows.csv", "id,price\n6001,7\n6002,8\n6003,9\n");
    program.press({"End", "Return"}); // no second press of a double one
    QVERIFY(program.shows("Imported 3 rows successfully."));
    // 7 + 8 + 9 = 24; the ids from the dump end at 2499 and do not count here.
    QCOMPARE(place.witness("SELECT sum(price) FROM item WHERE id > 6000"), "24");
    program.press({"Escape"});
    QVERIFY(program.hides("Import Data"));
    QVERIFY(program.shows("100 rows")); // the first ones, in the editor
}

void TestTransferWalk::exportAndRestore(ProgramProcess &program, const Place &place)
{
    const QString path = QDir::home().filePath(place.profile.engine.text() + ".sql");
    STEP(openPage(program, "Export Database..."));
    QVERIFY(program.focuses("Save to file"));
    program.type(path);
    program.press({"Return"});
    QVERIFY(program.shows("Database exported to " + path));
    program.press({"Escape"});
    QVERIFY(program.hides("Export Database"));

    // Into an empty database, then over one that has changed.
    for (const char *change : {"DROP TABLE item; DROP TABLE kind", "DELETE FROM item"}) {
        // The first time the tables are missing, the second time they exist and item is empty, so
        // the exported script has to cope with tables that are there. Both times the count is the
        // 2500 rows of the dump and the 3 of the CSV file.
        place.witness(change);
        STEP(openPage(program, "Import Database..."));
        QVERIFY(program.focuses("SQL file"));
        program.type(path);
        QVERIFY(program.hides("SQL file executed successfully.")); // the message of the last one
        program.press({"Return"});
        QVERIFY(program.shows("SQL file executed successfully."));
        QCOMPARE(place.witness("SELECT count(*) FROM item"), "2503");
        program.press({"Escape"});
        QVERIFY(program.hides("Import Database"));
    }
}

WALK_MAIN(TestTransferWalk)
#include "tst_transfer_walk.moc"
