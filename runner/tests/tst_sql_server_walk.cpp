#include "connection_steps.h"
#include "place.h"
#include "testing/tds_server.h"

#include <QGuiApplication>
#include <QTest>

static const QString editor("SQL EDITOR");

// A SQL Server in the real program, from the form to the rows: a stand-in that speaks its protocol.
class TestSqlServerWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void opensAServerAndRunsSql();
};

static void runInEditor(ProgramProcess &program, const QString &sql)
{
    QVERIFY(program.click(editor));
    QVERIFY(program.focuses(editor));
    program.press({"ctrl+a"});
    program.type(sql);
    program.press({"ctrl+Return"});
}

static bool isInTree(ProgramProcess &program, const QString &name)
{
    return !program.placeOf(name, program.placeOf("Schema tree")).isNull();
}

void TestSqlServerWalk::opensAServerAndRunsSql()
{
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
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
    program.press({"ctrl+t"});
    QVERIFY(program.shows("Connection Successful"));
    QVERIFY(program.focuses("Close"));
    program.press({"Return"});
    program.press({"ctrl+s"});
    QVERIFY(program.shows("CONNECTED"));

    for (const char *node : {"dbo", "Tables", "item"}) {
        QVERIFY(isInTree(program, node));
        QVERIFY(program.click(node));
    }
    for (const char *text : {"price", "money", "nvarchar(20)", "PK"})
        QVERIFY2(isInTree(program, text), text);

    runInEditor(program,
                "CREATE TABLE bill (a int)\nGO\nDECLARE @least int = 3;\n"
                "SELECT name FROM item WHERE price > @least");
    QVERIFY(program.shows("1 rows"));
    QVERIFY(program.shows("ink"));
    runInEditor(program, "-- all\n-- of it\nSELECT nobody FROM item");
    QVERIFY(program.holds("SQL Error", "Invalid column name 'nobody'.\nLine 3, column 1"));

    QVERIFY(program.click(editor));
    program.press({"ctrl+a"});
    program.type("DELETE FROM item");
    QVERIFY(program.click("Explain"));
    QVERIFY(program.shows("StmtText"));
    QCOMPARE(stored("SELECT count(*) FROM item"), "2");

    {
        const auto lock = server.lock(database);
        runInEditor(program, "DELETE FROM item");
        QVERIFY(program.shows("Executing SQL Query"));
        QVERIFY(program.click("Cancel"));
        QVERIFY(program.hides("Executing SQL Query"));
    }
    QCOMPARE(stored("SELECT count(*) FROM item"), "2");
    QCOMPARE(server.faults(), QStringList());
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QGuiApplication application(argc, argv);
    TestSqlServerWalk test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_sql_server_walk.moc"
