#include "place.h"
#include "program_process.h"

#include <QGuiApplication>
#include <QTest>

// Steps check for themselves; a failed one ends the walk.
#define STEP(step) \
    do { \
        step; \
        if (QTest::currentTestFailed()) \
            return; \
    } while (false)

static const QString search("Search tables or columns...");

// Scripts, rows and whole databases, in and out of the real program; a second client is the
// witness.
class TestTransferWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void bringsDataInAndOut_data();
    void bringsDataInAndOut();

private:
    static QString write(const QString &name, const QByteArray &content);
    static void openPage(ProgramProcess &program, const QString &entry);
    static void importDump(ProgramProcess &program, const Place &place);
    static void cancelImport(ProgramProcess &program, const Place &place);
    static void importRows(ProgramProcess &program, const Place &place);
    static void exportAndRestore(ProgramProcess &program, const Place &place);

    QMap<QString, Place> m_places;
};

void TestTransferWalk::initTestCase()
{
    m_places = {{"PostgreSQL", placeOn(PostgresServer::instance(), "PostgreSQL")},
                {"MariaDB", placeOn(MariaDbServer::instance(), "MariaDB")},
                {"SQLite", placeInFile()}};
    for (const Place &place : std::as_const(m_places)) {
        if (place.profile.engine.isFile())
            place.witness("VACUUM");
        QVERIFY(saveProfile(place.profile));
    }
}

void TestTransferWalk::bringsDataInAndOut_data()
{
    QTest::addColumn<QString>("engine");
    for (const char *engine : {"PostgreSQL", "MariaDB", "SQLite"})
        QTest::newRow(engine) << QString(engine);
}

void TestTransferWalk::bringsDataInAndOut()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click(place.profile.name));
    QVERIFY(program.shows("CONNECTED"));
    STEP(importDump(program, place));
    STEP(cancelImport(program, place));
    STEP(importRows(program, place));
    STEP(exportAndRestore(program, place));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

QString TestTransferWalk::write(const QString &name, const QByteArray &content)
{
    QFile file(QDir::home().filePath(name));
    if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
        qFatal("A file cannot be written");
    return file.fileName();
}

// From the menu of the database, the first node of the tree.
void TestTransferWalk::openPage(ProgramProcess &program, const QString &entry)
{
    QVERIFY(program.click(search));
    QVERIFY(program.focuses(search));
    program.press({"Down", "Home", "Menu"});
    QVERIFY(program.click(entry));
}

void TestTransferWalk::importDump(ProgramProcess &program, const Place &place)
{
    QByteArray script = "CREATE TABLE item (id INT PRIMARY KEY, price INT);\n";
    for (int id = 1; id <= 5000; ++id)
        script += "INSERT INTO item VALUES (" + QByteArray::number(id) + ", 1);\n";
    STEP(openPage(program, "Import Database..."));
    QVERIFY(program.focuses("SQL file"));
    program.type(write("dump.sql", script));
    program.press({"Return"});
    QVERIFY(program.shows("SQL file executed successfully."));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "5000");
    program.press({"Escape"});
    QVERIFY(program.hides("Import Database"));
}

// The question of the closing window stops nothing, the button does.
void TestTransferWalk::cancelImport(ProgramProcess &program, const Place &place)
{
    const QByteArray wait = place.profile.engine == EngineType::PostgreSql ? "SELECT pg_sleep(100);"
        : place.profile.engine == EngineType::MariaDb
        ? "SELECT count(*) FROM seq_1_to_1000000 a, seq_1_to_1000000 b;"
        : "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n;";
    STEP(openPage(program, "Import Database..."));
    QVERIFY(program.focuses("SQL file"));
    program.type(write("long.sql", "CREATE TABLE half (a INT);\n" + wait + "\nDROP TABLE half;"));
    program.press({"Return"});
    QVERIFY(program.shows("*Executing: CREATE TABLE half (a INT)"));
    program.press({"alt+F4"});
    QVERIFY(program.shows("Import Running"));
    QVERIFY(program.focuses("Keep Running"));
    program.press({"Return"});
    QVERIFY(program.hides("Import Running"));
    QVERIFY(program.shows("Importing..."));
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.shows("Cancelled at line 2. What ran before it stays done."));
    QTRY_COMPARE(place.witness("SELECT count(*) FROM half"), "0");
    program.press({"Escape"});
    QVERIFY(program.hides("Import Database"));
}

void TestTransferWalk::importRows(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.click(search));
    program.press({"Down", "Home"});
    if (place.profile.engine == EngineType::PostgreSql) {
        program.type("public");
        QVERIFY(program.focuses("public"));
        program.press({"Right"});
    }
    program.type("tab");
    QVERIFY(program.focuses("Tables"));
    program.press({"Right"});
    program.type("it");
    QVERIFY(program.focuses("item"));
    program.press({"Menu"});
    QVERIFY(program.click("Import Data..."));
    QVERIFY(program.focuses("Data file"));
    program.type(write("rows.csv", "id,price\n6001,7\n6002,8\n1,9\n"));
    program.press({"Return"});
    QVERIFY(program.shows("Import failed: line 4*Nothing was imported."));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "5000");
    write("rows.csv", "id,price\n6001,7\n6002,8\n6003,9\n");
    program.press({"Return"});
    QVERIFY(program.shows("Imported 3 rows successfully."));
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

    place.witness("DELETE FROM item");
    STEP(openPage(program, "Import Database..."));
    QVERIFY(program.focuses("SQL file"));
    program.type(path);
    program.press({"Return"});
    QVERIFY(program.shows("SQL file executed successfully."));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "5003");
    program.press({"Escape"});
    QVERIFY(program.hides("Import Database"));
}

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QGuiApplication application(argc, argv);
    TestTransferWalk test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_transfer_walk.moc"
