/*
 * Copies, creates, renames and drops tables and databases through the tree of the running program,
 * and has a second client check the results on the server. changesTheSchema passes one program
 * through steps that build on each other: item is copied to twin, the DDL of twin is left in the
 * editor and run in a new database, and the later steps lock and drop what came of it. goTo moves
 * the focus to a node and choose opens the menu there, so choose acts on whatever was focused
 * before.
 */
#include "database_steps.h"

#include <future>

static const QString editor("SQL EDITOR");
static const QString search("Search tables or columns...");

// Changes the schema of a server from the tree of the real program, by keyboard; a second client is
// the witness.
class TestSchemaChangesWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void changesTheSchema_data() { addRowsWithSqlServer(); }
    void changesTheSchema();

private:
    static void copyTable(ProgramProcess &program, const Place &place);
    static void bringTableBack(ProgramProcess &program, const Place &place);
    static void moveToNewDatabase(ProgramProcess &program, const Place &place);
    static void renameDatabase(ProgramProcess &program, const Place &place);
    static void cancelBehindOwnLock(ProgramProcess &program, const Place &place);
    static void dropDatabaseUnderfoot(ProgramProcess &program, const Place &place);

    QMap<QString, Place> m_places;
};

void TestSchemaChangesWalk::initTestCase()
{
    m_places = placesWithSqlServer();
    for (const Place &place : std::as_const(m_places)) {
        const QString number = place.profile.engine.isFile() ? "INTEGER"
            : place.profile.engine == EngineType::SqlServer  ? "INT IDENTITY"
                                                             : "SERIAL";
        place.witness("CREATE TABLE item (id " + number
                      + " PRIMARY KEY, name VARCHAR(20));"
                        "INSERT INTO item (name) VALUES ('pen'), ('ink'), ('paper')");
        QVERIFY(saveProfile(place.profile));
    }
}

void TestSchemaChangesWalk::changesTheSchema()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(copyTable(program, place));
    STEP(bringTableBack(program, place));
    if (!place.profile.engine.isFile()) {
        STEP(moveToNewDatabase(program, place));
        if (place.profile.engine == EngineType::PostgreSql)
            STEP(renameDatabase(program, place));
        STEP(cancelBehindOwnLock(program, place));
        if (place.profile.engine != EngineType::SqlServer) // whose stand-in ends no other sessions
            STEP(dropDatabaseUnderfoot(program, place));
    }
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// From the editor, too. The tree opens what lies above a table.
static void goTo(ProgramProcess &program, const Place &place, const QString &node)
{
    program.press({"ctrl+Tab"});
    QVERIFY(program.tabTo(search));
    program.press({"Down", "Home"});
    // Built from the bottom up: for item this gives public, Tables, item on PostgreSQL, dbo,
    // Tables, item on SQL Server and Tables, item elsewhere. Another node, such as a database, is
    // looked for directly by its name.
    QStringList way{node};
    if (node == "item" || node == "twin") {
        way.prepend("Tables");
        if (place.profile.engine == EngineType::PostgreSql)
            way.prepend("public");
        if (place.profile.engine == EngineType::SqlServer)
            way.prepend("dbo");
    }
    for (const QString &name : std::as_const(way)) {
        program.type(name);
        QVERIFY(program.focuses(name));
        if (name != node)
            program.press({"Right"});
    }
}

static void choose(ProgramProcess &program, const QString &entry)
{
    program.press({"shift+F10"});
    QVERIFY(program.arrowTo(entry));
    program.press({"Return"});
}

void TestSchemaChangesWalk::copyTable(ProgramProcess &program, const Place &place)
{
    STEP(goTo(program, place, "item"));
    STEP(choose(program, "SELECT * ..."));
    QVERIFY(program.focuses("Row limit"));
    program.type("2");
    program.press({"Return"});
    QVERIFY(program.shows("2 rows"));
    QVERIFY(program.focuses("item"));

    STEP(choose(program, "Duplicate Table..."));
    QVERIFY(program.focuses("New table name"));
    program.type("twin");
    program.press({"Return"});
    QVERIFY(program.shows("Duplicated to \"twin\" successfully"));
    // The row comes without an id, so the copy must have kept the automatic numbering. With the 3
    // copied rows it makes the 4 that are counted below, after item is dropped: twin must not
    // depend on its original.
    place.witness("INSERT INTO twin (name) VALUES ('glue')");
    QVERIFY(program.focuses("item"));
    STEP(choose(program, "Drop Table"));
    QVERIFY(program.focuses("item"));
    program.type("item");
    program.press({"Return"});
    QVERIFY(program.shows("Table *dropped successfully"));
    QCOMPARE(place.witness("SELECT count(*) FROM twin"), "4");
}

void TestSchemaChangesWalk::bringTableBack(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.focuses("twin"));
    STEP(choose(program, "Generate DDL..."));
    QVERIFY(program.focuses("DDL VIEW"));
    QVERIFY(program.tabTo("Open in Editor"));
    program.press({"Return"});
    QVERIFY(program.focuses("twin"));
    if (!place.profile.engine.isFile())
        return; // it is run in another database
    // The DDL holds the structure without the data, so the table comes back with 0 rows instead of
    // 4.
    place.witness("DROP TABLE twin");
    QVERIFY(program.click(editor));
    program.press({"ctrl+Return"});
    QTRY_COMPARE(place.witness("SELECT count(*) FROM twin"), "0");
}

void TestSchemaChangesWalk::moveToNewDatabase(ProgramProcess &program, const Place &place)
{
    STEP(goTo(program, place, place.profile.database));
    STEP(choose(program, "Create Database..."));
    QVERIFY(program.focuses("Database name"));
    // PostgreSQL folds unquoted names to lower case, so the capitals survive only if the program
    // quotes the name. The witness later connects with exactly this spelling.
    program.type("NewShop");
    program.press({"Return"});
    QVERIFY(program.shows("New Database Created"));
    QVERIFY(program.tabTo("Switch Database"));
    program.press({"Return"});
    QVERIFY(program.hides("New Database Created"));
    QVERIFY(program.shows("NewShop"));
    // The editor still holds the DDL of twin from bringTableBack. Run after the switch, it must
    // make the table in NewShop, empty again.
    QVERIFY(program.click(editor));
    program.press({"ctrl+Return"});
    QTRY_COMPARE(place.witness("SELECT count(*) FROM twin", "NewShop"), "0");
}

void TestSchemaChangesWalk::renameDatabase(ProgramProcess &program, const Place &place)
{
    // PostgreSQL refuses to rename a database that is in use, and the program was just switched to
    // NewShop, so its own sessions there have to give way first.
    STEP(goTo(program, place, "NewShop"));
    STEP(choose(program, "Modify Database..."));
    QVERIFY(program.focuses("Rename to (optional)"));
    program.type("BestShop");
    program.press({"Return"});
    QVERIFY(program.shows("Database updated successfully"));
    QVERIFY(program.focuses("BestShop"));
    QVERIFY(program.hides("NewShop"));
}

static QString newName(const Place &place)
{
    return place.profile.engine == EngineType::PostgreSql ? "BestShop" : "NewShop";
}

void TestSchemaChangesWalk::cancelBehindOwnLock(ProgramProcess &program, const Place &place)
{
    const QString database = newName(place);
    // Each query asks the server itself, in the terms of its engine, whether the drop is under way
    // or held up, so the test doesn't rely on what the dialog says.
    const QString waiting = place.profile.engine == EngineType::PostgreSql
        ? "SELECT count(*) FROM pg_stat_activity WHERE wait_event_type = 'Lock'"
        : place.profile.engine == EngineType::SqlServer
        ? "SELECT count(*) FROM sys.dm_exec_requests WHERE command = 'DROP'"
        : "SELECT count(*) FROM information_schema.processlist WHERE state LIKE '%metadata lock%'";
    QVERIFY(program.click("Auto Commit"));
    // The uncommitted row keeps a lock on twin, so the drop, which runs in another session, has to
    // wait for it.
    STEP(runInEditor(program, "INSERT INTO twin (name) VALUES ('late')"));
    QVERIFY(program.shows("SQL Success"));
    STEP(goTo(program, place, "twin"));
    STEP(choose(program, "Drop Table"));
    QVERIFY(program.focuses("twin"));
    program.type("twin");
    program.press({"Return"});
    QVERIFY(program.shows("This tab has changes that are not committed. The server may be waiting "
                          "for them."));
    // Waiting for 1 makes sure that Escape comes while the drop is blocked. The 0 after it shows
    // that the server gave up the statement, not merely that the dialog stopped waiting.
    QTRY_COMPARE(place.witness(waiting, database), "1");
    program.press({"Escape"});
    QTRY_COMPARE(place.witness(waiting, database), "0");
    QVERIFY(program.focuses("twin")); // the dialog stays, ready for another try
    program.press({"Escape"});
    QVERIFY(program.hides("Delete Table"));
    QVERIFY(program.click("Commit"));
    QVERIFY(program.shows("Transaction committed successfully"));
    QCOMPARE(place.witness("SELECT name FROM twin", database), "late");
    QVERIFY(program.click("Auto Commit"));
}

void TestSchemaChangesWalk::dropDatabaseUnderfoot(ProgramProcess &program, const Place &place)
{
    const QString database = newName(place);
    const bool isPostgres = place.profile.engine == EngineType::PostgreSql;
    // Gives true when the witness throws, which is how an ended session shows, and false when the
    // sleep runs out. Holding place by reference works because the future from std::async waits
    // for its thread when destroyed, even if a failed check leaves the function early.
    const auto stay = [&place, database, isPostgres] {
        try {
            place.witness(isPostgres ? "SELECT pg_sleep(100)" : "SELECT sleep(100)", database);
        } catch (const std::runtime_error &) {
            return true;
        }
        return false;
    };
    // The patterns are tied to the start of the statement, so this query, which begins with SELECT
    // count, doesn't count itself.
    const QString guests = isPostgres
        ? "SELECT count(*) FROM pg_stat_activity WHERE query LIKE 'SELECT pg_sleep%'"
        : "SELECT count(*) FROM information_schema.processlist WHERE info LIKE 'SELECT sleep%'";
    STEP(goTo(program, place, database));
    STEP(choose(program, "Disconnect"));
    QVERIFY(program.shows("Disconnect Sessions"));
    // It stays for a minute at most.
    std::future<bool> other = std::async(std::launch::async, stay);
    // The session must be at work before Disconnect is pressed, or there would be none to end and
    // the message would not say 1.
    QTRY_COMPARE(place.witness(guests), "1");
    QVERIFY(program.tabTo("Disconnect"));
    program.press({"Return"});
    QVERIFY(program.shows("Disconnected 1 session(s) from *"));
    QVERIFY(other.get());

    QVERIFY(program.focuses(database));
    STEP(choose(program, "Drop Database"));
    program.type(database);
    program.press({"Return"});
    QVERIFY(program.shows("Database *dropped successfully"));
    QVERIFY(program.click(editor));
    // The workspace had been switched to the database just dropped, so the new tab must get its
    // connection elsewhere.
    program.press({"ctrl+t"});
    STEP(runInEditor(program, "SELECT 'still here' AS answer"));
    QVERIFY(program.shows("still here"));
}

WALK_MAIN(TestSchemaChangesWalk)
#include "tst_schema_changes_walk.moc"
