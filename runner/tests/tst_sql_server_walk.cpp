/*
 * Takes the program through a SQL Server connection, and asks the server directly what really
 * happened to the data. The first test fills in the connection form by hand, then reads the tree,
 * runs batches, provokes an error, asks for a plan and cancels a statement. The second saves its
 * two profiles beforehand, builds a table through the tree's menus and moves it by an exported
 * file into another database, with a second run of the program.
 */
#include "connection_steps.h"
#include "database_steps.h"
#include "testing/sqlserver/tds_server.h"

static const QString editor("SQL EDITOR");

// A SQL Server in the real program, from the form to the rows: a stand-in that speaks its protocol.
class TestSqlServerWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void opensAServerAndRunsSql();
    void carriesADatabaseOver();
};

static bool isInTree(ProgramProcess &program, const QString &name)
{
    return !program.placeOf(name, program.placeOf("Schema tree")).isNull();
}

void TestSqlServerWalk::opensAServerAndRunsSql()
{
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
    // Goes past the program, so the counts below tell what the database holds and not what the
    // window shows.
    const auto stored = [&](const char *sql) { return server.query(sql, database).trimmed(); };
    server.query("CREATE TABLE item (id int IDENTITY(1,1) PRIMARY KEY, name nvarchar(20), "
                 "price money); INSERT INTO item (name, price) VALUES ('pen', 2), ('ink', 7)",
                 database);

    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.tabTo("Add Connection"));
    program.press({"Return"});
    QVERIFY(program.focuses("Database Type"));
    program.press({"Down"});
    program.type("mss");
    program.press({"Return"});
    QVERIFY(fill(program, "Connection Name", "Stock"));
    QVERIFY(fill(program, "Host", "localhost"));
    QVERIFY(fill(program, "Port", QString::number(server.port())));
    QVERIFY(fill(program, "Database Name", database));
    QVERIFY(fill(program, "Username", server.user()));
    QVERIFY(fill(program, "Password", server.password()));
    // The connection is tried first, and its message has to be closed before the form gets the
    // keys that save and connect.
    program.press({"ctrl+t"});
    QVERIFY(program.shows("Connection Successful"));
    QVERIFY(program.focuses("Close"));
    program.press({"Return"});
    program.press({"ctrl+s"});
    QVERIFY(program.shows("CONNECTED"));

    // A click opens the level in which the next name stands, so the order runs from schema to
    // table.
    for (const char *node : {"dbo", "Tables", "item"}) {
        QVERIFY(isInTree(program, node));
        QVERIFY(program.click(node));
    }
    for (const char *text : {"price", "money", "nvarchar(20)", "PK"})
        QVERIFY2(isInTree(program, text), text);

    // GO is a separator for clients and not SQL, so the program has to cut the text there. The
    // variable lives within its batch, so DECLARE and SELECT must travel together. With 3 as the
    // limit, pen at 2 drops out and ink at 7 is the one row.
    runInEditor(program,
                "CREATE TABLE bill (a int)\nGO\nDECLARE @least int = 3;\n"
                "SELECT name FROM item WHERE price > @least");
    QVERIFY(program.shows("1 row"));
    QVERIFY(program.shows("ink"));
    runInEditor(program, "-- all\n-- of it\nSELECT nobody FROM item");
    QVERIFY(program.holds("SQL Error", "Invalid column name 'nobody'.\nLine 3, column 1"));

    QVERIFY(program.click(editor));
    // Selects the old text, so that typing replaces it.
    program.press({"ctrl+a"});
    program.type("DELETE FROM item");
    QVERIFY(program.click("Explain"));
    QVERIFY(program.shows("StmtText"));
    // Explain must show the plan without running the DELETE, so both rows are still there.
    QCOMPARE(stored("SELECT count(*) FROM item"), "2");

    {
        // The lock lasts to the end of this block. It keeps the DELETE waiting, which leaves time
        // to press Cancel.
        const auto lock = server.lock(database);
        runInEditor(program, "DELETE FROM item");
        QVERIFY(program.shows("Executing SQL Query"));
        QVERIFY(program.click("Cancel"));
        QVERIFY(program.hides("Executing SQL Query"));
    }
    // The lock is gone by now. A DELETE that was hidden in the window but still alive on the
    // server could go ahead and empty the table.
    QCOMPARE(stored("SELECT count(*) FROM item"), "2");
    QCOMPARE(server.faults(), QStringList());
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// A new table, a column more, and all of the database by a file into an empty one.
void TestSqlServerWalk::carriesADatabaseOver()
{
    const Place place = placeOn(TdsServer::instance(), "MSSQL");
    Place empty = placeOn(TdsServer::instance(), "MSSQL");
    // Both places come from the same call. A name of its own keeps the second profile apart from
    // the first.
    empty.profile.name = "Empty";
    QVERIFY(saveProfile(place.profile) && saveProfile(empty.profile));
    const QString file = QDir::home().filePath("made.sql");
    {
        // The block ends the first program before the next one starts on the same data folder.
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(openWorkspace(program, place));
        QVERIFY(chooseInTree(program, "dbo", "Create Table..."));
        QVERIFY(program.focuses("Table name"));
        // Just the name is typed. The id column that the rows below fill is the one the form
        // brings along.
        program.type("made");
        program.press({"Return"});
        QVERIFY(program.shows("Table \"made\" created successfully"));
        for (const char *node : {"dbo", "Tables"}) {
            QVERIFY(isInTree(program, node));
            QVERIFY(program.click(node));
        }
        QVERIFY(chooseInTree(program, "made", "Create Column..."));
        QVERIFY(program.focuses("Column name"));
        program.type("note");
        program.press({"Return"});
        QVERIFY(program.shows("Column \"note\" added successfully"));
        QFile rows(QDir::home().filePath("rows.csv"));
        // Two rows with a catch each: the apostrophe has to survive being written as SQL, and the
        // empty field after 7 has to arrive as NULL.
        QVERIFY(rows.open(QFile::WriteOnly) && rows.write("id,note\n4,it's\n7,\n") > 0);
        // Closing writes the buffered text to disk before the program reads the file.
        rows.close();
        QVERIFY(chooseInTree(program, "made", "Import Data..."));
        QVERIFY(program.focuses("Data file"));
        program.type(rows.fileName());
        program.press({"Return"});
        QVERIFY(program.shows("Imported 2 rows*"));
        QVERIFY(program.click("Close"));

        QVERIFY(chooseInTree(program, place.profile.database, "Export Database..."));
        QVERIFY(program.focuses("Save to file"));
        program.type(file);
        program.press({"Return"});
        QVERIFY(program.shows("Database exported to*"));
        QVERIFY(program.click("Close"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, empty));
    QVERIFY(chooseInTree(program, empty.profile.database, "Import Database..."));
    QVERIFY(program.focuses("SQL file"));
    program.type(file);
    program.press({"Return"});
    QVERIFY(program.shows("SQL file executed successfully."));
    // Without ORDER BY the server may return the rows in any order, and the texts could differ by
    // chance.
    const QString rows("SELECT id, note FROM made ORDER BY id");
    QCOMPARE(empty.witness(rows), "4\tit's\n7\tNULL");
    // The source is read again as well, so the export must have left it as it was.
    QCOMPARE(place.witness(rows), empty.witness(rows));
    QVERIFY(program.click("Close"));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

WALK_MAIN(TestSqlServerWalk)
#include "tst_sql_server_walk.moc"
