/*
 * Walks the schema tree in one running program for a chosen engine, while SQL sent through the
 * place's witness changes the database from outside. The set-up gives the places the same two
 * tables and saves their profiles before a program starts. The steps share that one process, so a
 * step begins with the tree, focus and editor that the step before it left behind, and their order
 * matters. Two further steps run where the profile calls for them: a database that refuses
 * connections, and a file locked by another process.
 */
#include "database_steps.h"
#include "testing/oracle/oracle_server.h"

static const QString search("Search tables or columns...");

// Through the schema of a server in the real program, by keyboard; a second client is the witness.
class TestSchemaWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void looksThroughTheSchema_data();
    void looksThroughTheSchema();

private:
    static void openTable(ProgramProcess &program, const Place &place);
    static void createTables(ProgramProcess &program, const Place &place);
    static void refreshTables(ProgramProcess &program, const Place &place);
    static void searchColumn(ProgramProcess &program, const Place &place);
    static void retrySchemas(ProgramProcess &program, const Place &place);
    static void retryViews(ProgramProcess &program, const Place &place);

    // Keyed by the name of the data row. The places are changed in initTestCase before the test
    // copies one out.
    QMap<QString, Place> m_places;
};

void TestSchemaWalk::initTestCase()
{
    m_places = placesWithSqlServer();
    m_places.insert("Oracle", placeOn(OracleServer::instance(), "Oracle"));
    // A reference, so that allDatabases lands in the map: the loop below saves it with the
    // profile, and openTable and retrySchemas read it later.
    Place &postgres = m_places["PostgreSQL"];
    postgres.profile.allDatabases = true;
    postgres.witness("CREATE DATABASE shut");
    postgres.witness("ALTER DATABASE shut ALLOW_CONNECTIONS false");
    for (const Place &place : std::as_const(m_places)) {
        // item comes first because bill refers to it. Of these columns price has a name that
        // stands in one table, which searchColumn counts on.
        place.witness("CREATE TABLE item (id INT PRIMARY KEY, name VARCHAR(20), price INT);"
                      "INSERT INTO item VALUES (1, 'pen', 2), (2, 'ink', 7), (3, 'paper', 4);"
                      "CREATE TABLE bill (number INT PRIMARY KEY,"
                      "item INT, FOREIGN KEY (item) REFERENCES item (id));");
        QVERIFY(saveProfile(place.profile));
    }
}

void TestSchemaWalk::looksThroughTheSchema_data()
{
    addRowsWithSqlServer();
    // The text must equal the key given to m_places, since operator[] would answer an unknown name
    // with a new, empty Place.
    QTest::newRow("Oracle") << "Oracle";
}

void TestSchemaWalk::looksThroughTheSchema()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(openTable(program, place));
    STEP(createTables(program, place));
    STEP(refreshTables(program, place));
    STEP(searchColumn(program, place));
    if (place.profile.allDatabases)
        STEP(retrySchemas(program, place));
    if (place.profile.engine.isFile())
        STEP(retryViews(program, place));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// The second argument limits the search to the tree, so the same name in the editor or in a result
// does not count.
static bool isInTree(ProgramProcess &program, const QString &name)
{
    return !program.placeOf(name, program.placeOf("Schema tree")).isNull();
}

// Into the tree, down to the columns, and back with the rows.
void TestSchemaWalk::openTable(ProgramProcess &program, const Place &place)
{
    program.press({"ctrl+Tab"});
    QVERIFY(program.tabTo(search));
    program.press({"Down"});
    // The depth of the tree differs: database, schema and Tables with all databases; schema and
    // Tables for SQL Server and Oracle; for the others Tables is reached at once.
    if (place.profile.allDatabases) {
        const QString database = place.profile.database;
        program.type(database);
        QVERIFY(program.focuses(database));
        program.press({"Right"});
        QVERIFY(isInTree(program, "public"));
        program.type("public");
        QVERIFY(program.focuses("public"));
        program.press({"Right"});
    } else if (place.profile.engine == EngineType::SqlServer
               || place.profile.engine == EngineType::Oracle) {
        const QString schema = place.profile.engine == EngineType::Oracle ? "TESTER" : "dbo";
        program.type(schema);
        QVERIFY(program.focuses(schema));
        program.press({"Right"});
    }
    program.type("tab");
    QVERIFY(program.focuses("Tables"));
    program.press({"Return"});
    QVERIFY(isInTree(program, kept(place, "item")));
    // Typed letters move the focus to the node that begins with them. "it" fits item and not bill.
    program.type("it");
    QVERIFY(program.focuses(kept(place, "item")));
    program.press({"Return"});
    for (const char *column : {"id", "name", "price"})
        QVERIFY2(isInTree(program, kept(place, column)), column);
    QVERIFY(isInTree(program, "PK"));
    // The type reads as the engine reports it: a file engine keeps the declared spelling, Oracle
    // turns VARCHAR into VARCHAR2, and the others answer in small letters.
    QVERIFY(isInTree(program,
                     place.profile.engine.isFile()                    ? "VARCHAR(20)"
                         : place.profile.engine == EngineType::Oracle ? "VARCHAR2(20)"
                                                                      : "varchar(20)"));

    // Fetches the rows without leaving the tree: "paper" is the name in the third row, and the
    // focus must still be on item.
    program.press({"ctrl+Return"});
    QVERIFY(program.shows("3 rows"));
    QVERIFY(program.shows("paper"));
    QVERIFY(program.focuses(kept(place, "item")));
    program.press({"Left"});
}

void TestSchemaWalk::createTables(ProgramProcess &program, const Place &place)
{
    STEP(runInEditor(program, "CREATE TABLE at_once (a INT)"));
    QVERIFY(program.focuses("SQL EDITOR"));
    // No F5 here: a table made by the program's own editor has to appear by itself, and the focus
    // stays in the editor meanwhile.
    QTRY_VERIFY(isInTree(program, kept(place, "at_once")));
    // Both commit by themselves at a CREATE TABLE, so Commit would have nothing left to do. As
    // Oracle leaves here, with_commit can be looked up below without kept().
    if (place.profile.engine == EngineType::MariaDb || place.profile.engine == EngineType::Oracle)
        return; // where no transaction holds a table back
    QVERIFY(program.click("Auto Commit"));
    STEP(runInEditor(program, "CREATE TABLE with_commit (a INT)"));
    QVERIFY(program.click("Commit"));
    QTRY_VERIFY(isInTree(program, "with_commit"));
}

void TestSchemaWalk::refreshTables(ProgramProcess &program, const Place &place)
{
    // Made behind the program's back, so the tree learns of it from the F5 below.
    place.witness("CREATE TABLE by_others (a INT)");
    QVERIFY(program.click(kept(place, "item"), "Schema tree"));
    QVERIFY(program.focuses(kept(place, "item")));
    program.press({"Left", "Left"});
    QVERIFY(program.focuses("Tables"));
    program.press({"F5"});
    QTRY_VERIFY(isInTree(program, kept(place, "by_others")));
}

void TestSchemaWalk::searchColumn(ProgramProcess &program, const Place &place)
{
    const auto prices = [&] { return program.names().count(kept(place, "price")); };
    // Names are counted in the whole window. If the rows of item still show a price heading,
    // before is 1, the search makes it 2, and leaving the search must bring it back to 1.
    const qsizetype before = prices(); // a result may have the column, too
    program.press({"ctrl+f"});
    QVERIFY(program.focuses(search));
    program.type("price");
    QTRY_COMPARE(prices(), before + 1);
    // by_others has just a column "a", so the filter has to drop it.
    QVERIFY(program.hides(kept(place, "by_others")));
    program.press({"Down"});
    program.type("it");
    QVERIFY(program.focuses(kept(place, "item")));
    // Escape in the search field has to do three things: end the filter, bring by_others back and
    // return the focus to item.
    program.press({"ctrl+f", "Escape"});
    QVERIFY(program.focuses(kept(place, "item")));
    QVERIFY(isInTree(program, kept(place, "by_others")));
    QTRY_COMPARE(prices(), before);
}

// A database that lets nobody in, until it does.
void TestSchemaWalk::retrySchemas(ProgramProcess &program, const Place &place)
{
    const QString failure("Failed to load schemas: *");
    program.type("shut");
    QVERIFY(program.focuses("shut"));
    program.press({"Right"});
    QVERIFY(program.shows(failure));
    // From here the same node can be loaded. A new PostgreSQL database has a schema public, so the
    // focus on it shows that the retry worked in place.
    place.witness("ALTER DATABASE shut ALLOW_CONNECTIONS true");
    program.press({"Right", "Return"});
    QVERIFY(program.hides(failure));
    QVERIFY(program.focuses("public"));
}

// A file that somebody else holds.
void TestSchemaWalk::retryViews(ProgramProcess &program, const Place &place)
{
    const QString failure("Failed to load views: *");
    QProcess other;
    other.start("sqlite3", {place.profile.database});
    // The SELECT prints after BEGIN EXCLUSIVE has run. Waiting for that output keeps the program
    // from opening Views before the lock was asked for.
    other.write("BEGIN EXCLUSIVE;\nSELECT 'held';\n");
    QVERIFY(other.waitForReadyRead());
    program.type("views");
    QVERIFY(program.focuses("Views"));
    program.press({"Return"});
    QVERIFY(program.shows(failure));
    // The end of its input makes sqlite3 quit, and its open transaction goes with it. The wait
    // makes sure that the file is free before the retry.
    other.closeWriteChannel();
    QVERIFY(other.waitForFinished());
    program.press({"Right", "Return"});
    QVERIFY(program.hides(failure));
    QVERIFY(program.shows("No views"));
}

WALK_MAIN(TestSchemaWalk)
#include "tst_schema_walk.moc"
