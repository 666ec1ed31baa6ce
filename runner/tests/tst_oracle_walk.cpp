/*
 * Walks the real program through work on an Oracle database and compares what the window shows
 * with what a second client, the witness, reads from the same tables. The first test types its
 * connections into the form; the others save a profile directly and open a workspace from it.
 * Where a statement needs a prepared result, server().answer lays it down beforehand under a piece
 * of the statement's text. The server is shared by the whole run, so the answers given at the
 * start serve the later tests too. Its list of faults is checked after each test.
 */
#include "connection_steps.h"
#include "database_steps.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/ssh_servers.h"

static const QString editor("SQL EDITOR");

// An Oracle server in the real program: a stand-in that speaks its protocol, whose tables a second
// client reads as well.
class TestOracleWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void cleanup();
    void savesConnections();
    void changesRowsAndCommits();
    void changesTheSchema();
    void carriesRowsOver();
};

static OracleServer &server()
{
    return OracleServer::instance();
}

// A long text comes in 16 pieces a row.
static OracleAnswer textAnswer(const QString &text)
{
    // The whole text goes into P0, and the other fifteen columns get a null each, so that the row
    // is as wide as its list of columns. The first value is already in the row, hence the
    // condition on the piece. The text is not split and has to fit into the 4000 of P0.
    OracleAnswer answer{.rows = {{text}}};
    for (int piece = 0; piece < 16; ++piece) {
        answer.columns.append({"VARCHAR2(4000)", QString("P%1").arg(piece)});
        if (piece > 0)
            answer.rows[0].append(QVariant());
    }
    return answer;
}

void TestOracleWalk::initTestCase()
{
    // A space and both kinds of quotes: each login in these tests also shows that they survive the
    // way from the form or the profile to the server.
    server().setManner({.password = "Ora 'pass\""}); // there is a key for each letter
    server().answer("SET_TRANSFORM_PARAM", OracleAnswer());
    // Oracle raises 31608 when a table has no dependent objects of the type asked for. The program
    // has to take it as an empty result and not as a failure.
    server().answer("GET_DEPENDENT_DDL",
                    {.error = 31608, .message = "specified object of type X not found"});
    // The key stops before the closing bracket and so leaves open which arguments follow the name.
    server().answer("GET_DDL('TABLE', 'ITEM'",
                    textAnswer("CREATE TABLE \"TESTER\".\"ITEM\" (\"ID\" NUMBER);"));
}

void TestOracleWalk::cleanup()
{
    // A fault noted by the server fails the test just run, even where the window looked right.
    QCOMPARE(server().faults(), QStringList());
}

// A descriptor names host and port itself.
static void openForm(ProgramProcess &program, const QString &name, const QString &service)
{
    // A failed QVERIFY returns from this function only, not from the test. The tests therefore
    // call this and the other void helpers through STEP.
    QVERIFY(program.tabTo("Add Connection"));
    program.press({"Return"});
    QVERIFY(program.focuses("Database Type"));
    // The type is chosen before anything is filled in, because the field for the service name
    // belongs to this type. Three letters are enough to find it in the list.
    program.press({"Down"});
    program.type("ora");
    program.press({"Return"});
    QVERIFY(fill(program, "Connection Name", name));
    if (!service.startsWith('(')) {
        QVERIFY(fill(program, "Host", "localhost"));
        QVERIFY(fill(program, "Port", QString::number(server().port())));
    }
    QVERIFY(fill(program, "Service Name / SID", service));
    QVERIFY(fill(program, "Username", server().user()));
    QVERIFY(fill(program, "Password", server().password()));
}

// By its service, and by a whole descriptor behind an SSH server, which asks for TLS as well.
void TestOracleWalk::savesConnections()
{
    const QString service = server().createDatabase();
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    STEP(openForm(program, "Stock", service));
    program.press({"ctrl+t"});
    QVERIFY(program.shows("Connection Successful"));
    QVERIFY(program.focuses("Close"));
    program.press({"Return"});
    program.press({"ctrl+s"});
    QVERIFY(program.shows("CONNECTED"));
    QVERIFY(program.shows(service));
    QVERIFY(leaveConnection(program));

    const SshServers &ssh = SshServers::instance();
    // TCPS asks for TLS, and the database is named by SID here, where the form's first connection
    // gave a service. Both values are put in by one call of arg, so a percent sign in the second
    // could not be mistaken for a placeholder.
    const QString descriptor = QString("(DESCRIPTION=(ADDRESS=(PROTOCOL=TCPS)(HOST=localhost)"
                                       "(PORT=%1))(CONNECT_DATA=(SID=%2)))")
                                   .arg(QString::number(server().port()), service);
    STEP(openForm(program, "Far", descriptor));
    QVERIFY(program.tabTo("SSH Tunnel"));
    program.press({"space"});
    QVERIFY(program.tabTo("Use SSH Tunnel"));
    program.press({"space"});
    QVERIFY(fill(program, "SSH Host", "127.0.0.1"));
    QVERIFY(fill(program, "SSH Port", QString::number(ssh.port(SshServers::Password))));
    QVERIFY(fill(program, "SSH Username", SshServers::user()));
    QVERIFY(fill(program, "SSH Password", SshServers::password()));
    program.press({"ctrl+t"});
    QVERIFY(program.focuses("Cancel"));
    QVERIFY(program.tabTo("Trust & Connect"));
    program.press({"Return"});
    QVERIFY(program.shows("Connection Successful"));
    QVERIFY(program.shows("Successfully connected to SSH tunnel"));
    QVERIFY(program.focuses("Close"));
    program.press({"Return"});
    program.press({"ctrl+s"});
    QVERIFY(program.shows("Create Linked Profiles?"));
    QVERIFY(program.focuses("Save"));
    // The trial has left logins in this log already, so they are counted before saving. Only a
    // further one shows that the session itself goes through the tunnel.
    const qsizetype before = ssh.log(SshServers::Password).count("Accepted ");
    program.press({"Return"});
    QVERIFY(program.shows("CONNECTED"));
    QVERIFY(program.shows(QString("localhost:%1").arg(server().port()))); // on the editor's tab
    QVERIFY(ssh.log(SshServers::Password).count("Accepted ") > before);
    // The last login is the session's own; those of the trials came before it. It has to name the
    // database from the descriptor and to have used TLS inside the tunnel.
    QCOMPARE(server().logins().last().service, service);
    QVERIFY(server().logins().last().wasEncrypted);
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

static Place newPlace(const char *name)
{
    // Each test gets a database of its own, since the same table is created every time. The later
    // counts start from these two rows.
    Place place = placeOn(server(), "Oracle");
    place.profile.name = name;
    place.witness("CREATE TABLE item (id NUMBER PRIMARY KEY, name VARCHAR2(20));"
                  "INSERT INTO item VALUES (1, 'pen'), (2, 'ink')");
    return place;
}

static void openTables(ProgramProcess &program)
{
    // From the outside in: Tables can be found only after TESTER has been opened. Search and click
    // are limited to the tree, because the same words may stand elsewhere in the window.
    for (const char *node : {"TESTER", "Tables"}) {
        QVERIFY(!program.placeOf(node, program.placeOf("Schema tree")).isNull());
        QVERIFY(program.click(node, "Schema tree"));
    }
}

void TestOracleWalk::changesRowsAndCommits()
{
    const Place place = newPlace("Rows");
    QVERIFY(saveProfile(place.profile));
    // Asks through the second client, which does not see what the program has changed but not
    // committed. This is what tells an open transaction from a finished one further down.
    const auto stored = [&place] { return place.witness("SELECT name FROM item WHERE id = 2"); };
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(openTables(program));
    QVERIFY(program.click("ITEM"));
    for (const char *text : {"NAME", "VARCHAR2(20)", "PK"})
        QVERIFY2(!program.placeOf(text, program.placeOf("Schema tree")).isNull(), text);

    QVERIFY(chooseInTree(program, "ITEM", "SELECT * ..."));
    QVERIFY(program.focuses("Row limit"));
    program.press({"Return"});
    QVERIFY(program.shows("2 rows"));
    QVERIFY(program.click("ink"));
    QVERIFY(program.focuses("Edit NAME"));
    program.type("glue");
    // Ends the edit in the cell but sends nothing: the window now holds one changed row. It
    // reaches the table only after Apply Changes and the question that follows.
    program.press({"ctrl+Return"});
    QVERIFY(program.shows("1 row edited"));
    QVERIFY(program.click("Apply Changes"));
    QVERIFY(program.shows("Are you sure you want to apply *"));
    QVERIFY(program.click("Apply"));
    QVERIFY(program.hides("1 row edited"));
    QCOMPARE(stored(), "glue");

    QVERIFY(chooseInTree(program, "ITEM", "Insert Data..."));
    QVERIFY(program.shows("Insert Row"));
    QVERIFY(program.tabTo("ID")); // the server makes no such key: it is marked
    program.type("3");
    QVERIFY(program.tabTo("NAME"));
    program.type("cap");
    QVERIFY(program.click("Insert"));
    QVERIFY(program.shows("Row inserted successfully"));
    QCOMPARE(place.witness("SELECT name FROM item WHERE id = 3"), "cap");
    QVERIFY(program.shows("3 rows"));
    QVERIFY(program.click("Select row 3"));
    QVERIFY(program.click("Delete"));
    QVERIFY(program.shows("Delete Rows?"));
    // The button that opened the question has the same name. Tab moves from the focus inside the
    // question and so reaches the right one.
    QVERIFY(program.tabTo("Delete"));
    program.press({"Return"});
    QVERIFY(program.shows("2 rows"));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "2");

    // What a failed script has done before stays done.
    STEP(runInEditor(program, "DELETE FROM item WHERE id = 1;SELECT nobody FROM item"));
    QVERIFY(program.shows("SQL Error"));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "1");
    // Puts back the row that the script deleted. The explain step below needs two rows at its
    // start, for its count proves that the explained DELETE was not run.
    place.witness("INSERT INTO item VALUES (1, 'pen')");

    // A plan takes two statements: one stores it, the other reads it as text through DBMS_XPLAN.
    // Both get a prepared answer.
    server().answer("EXPLAIN PLAN FOR", OracleAnswer());
    server().answer(
        "DBMS_XPLAN",
        {.columns = {{"VARCHAR2(300)", "PLAN_TABLE_OUTPUT"}}, .rows = {{"DELETE STATEMENT"}}});
    QVERIFY(program.click(editor));
    // Selects the script of the step before, so that typing replaces it and does not add to it.
    program.press({"ctrl+a"});
    program.type("DELETE FROM item");
    QVERIFY(program.click("Explain"));
    QVERIFY(program.shows("DELETE STATEMENT"));
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "2");

    // A switch: this turns it off, and it stays off to the end of this test. From here a change
    // waits for Commit or Rollback.
    QVERIFY(program.click("Auto Commit"));
    STEP(runInEditor(program, "UPDATE item SET name = 'tape' WHERE id = 2"));
    QVERIFY(program.shows("Transaction open"));
    QCOMPARE(stored(), "glue");
    QVERIFY(program.click("Rollback"));
    QVERIFY(program.shows("Transaction Rolled Back"));
    program.press({"Return"});
    QVERIFY(program.hides("Transaction open"));
    STEP(runInEditor(program, "UPDATE item SET name = 'clip' WHERE id = 2"));
    QVERIFY(program.shows("Transaction open"));
    QVERIFY(program.click("Commit"));
    QVERIFY(program.shows("Transaction committed successfully"));
    QCOMPARE(stored(), "clip");

    // The word in the statement below leads to this answer, which is silence. The query stays open
    // until it is cancelled, however long the click takes.
    server().answer("slow", {OracleServer::Step{.kind = OracleServer::Step::Silence}});
    STEP(runInEditor(program, "SELECT slow FROM item"));
    QVERIFY(program.shows("Executing SQL Query"));
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.hides("Executing SQL Query"));
    // Hiding the message alone would not do: the cancel has to have reached the server as a break.
    QVERIFY(server().breaks() > 0);

    // One row has a text in its CLOB and one has a null. The program does not read such values,
    // and a click has to say so.
    server().answer("letters",
                    {.columns = {{"NUMBER", "ID"}, {"CLOB", "TEXT"}},
                     .rows = {{1, "Dear Ada"}, {2, QVariant()}}});
    STEP(runInEditor(program, "SELECT * FROM letters"));
    QVERIFY(program.click("CLOB"));
    QVERIFY(program.shows("A value of the type CLOB is not read here.*"));
    program.press({"Escape"});
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

static void drop(ProgramProcess &program, const QString &node, const QString &entry)
{
    // For entries that want the object's name typed as a confirmation, here Drop Table, Drop User
    // and Truncate. The field carries that name as its own, so the focus check also shows that the
    // question is about the right object. The outcome is left to the caller, since it may be an
    // error.
    QVERIFY(chooseInTree(program, node, entry));
    QVERIFY(program.focuses(node)); // the field for its name
    program.type(node);
    program.press({"Return"});
}

void TestOracleWalk::changesTheSchema()
{
    const Place place = newPlace("Schema");
    // Oracle cannot copy a LONG column with CREATE TABLE AS SELECT. This table is there for the
    // refusal that is expected further down.
    place.witness("CREATE TABLE letter (note LONG)");
    QVERIFY(saveProfile(place.profile));
    // Oracle creates a procedure even if its body does not compile, and keeps the errors in
    // ALL_ERRORS. The row must stand there before the script runs, as the program looks for it
    // right after. The doubled quotes belong to the SQL literal; the message shows single ones.
    server().setCatalogueRows(
        "INSERT INTO SYS.ALL_ERRORS VALUES ('TESTER', 'PAY', 'PROCEDURE', 1, 3, 3, "
        "'PLS-00201: identifier ''NOTHING'' must be declared', 'ERROR', 201)");
    server().answer("PROCEDURE pay", OracleAnswer());
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(runInEditor(program, "CREATE OR REPLACE PROCEDURE pay AS\nBEGIN\n  nothing;\nEND;\n/"));
    QVERIFY(program.shows("PROCEDURE PAY was compiled with errors:\n"
                          "Line 3, column 3: PLS-00201: identifier 'NOTHING' must be declared"));

    STEP(openTables(program));
    QVERIFY(chooseInTree(program, "ITEM", "Generate DDL..."));
    QVERIFY(program.focuses("DDL VIEW"));
    // The prepared text under a heading, and nothing after it, since the question for dependent
    // objects was answered with 31608.
    QVERIFY(program.holds("DDL VIEW",
                          "-- Table TESTER.ITEM\nCREATE TABLE \"TESTER\".\"ITEM\" (\"ID\" "
                          "NUMBER);\n"));
    program.press({"Escape"});

    QVERIFY(chooseInTree(program, "TESTER", "Create Table..."));
    QVERIFY(program.focuses("Table name"));
    program.type("MADE");
    program.press({"Return"});
    QVERIFY(program.shows("Table \"MADE\" created successfully"));
    // The number 0 can come only from a table that exists and is empty.
    QCOMPARE(place.witness("SELECT count(*) FROM made"), "0");

    QVERIFY(chooseInTree(program, "ITEM", "Create Column..."));
    QVERIFY(program.focuses("Column name"));
    program.type("NOTE");
    program.press({"Return"});
    QVERIFY(program.shows("Column \"NOTE\" added successfully"));
    QVERIFY(chooseInTree(program, "ITEM", "Modify Table/Column..."));
    QVERIFY(program.focuses("Table name"));
    program.press({"ctrl+a"});
    program.type("GOODS");
    program.press({"Return"});
    QVERIFY(program.shows("Table modified successfully"));
    // Checks two steps at once: the rows are found under the new name, and the added column is
    // null in both.
    QCOMPARE(place.witness("SELECT count(*) FROM goods WHERE note IS NULL"), "2");

    server().answer("ADD PRIMARY KEY", OracleAnswer()); // which SQLite cannot do later
    QVERIFY(chooseInTree(program, "GOODS", "Duplicate Table..."));
    QVERIFY(program.focuses("New table name"));
    program.press({"ctrl+a"});
    program.type("TWIN");
    program.press({"Return"});
    QVERIFY(program.shows("Duplicated to \"TWIN\" successfully"));
    QCOMPARE(place.witness("SELECT count(*) FROM twin"), "2");

    QVERIFY(chooseInTree(program, "LETTER", "Duplicate Table..."));
    QVERIFY(program.shows("The server copies no columns of the type LONG, such as NOTE."));
    program.press({"Escape"});

    // The server does not wait for the rows that the editor holds.
    QVERIFY(program.click("Auto Commit"));
    STEP(runInEditor(program, "DELETE FROM twin"));
    QVERIFY(program.shows("Transaction open"));
    // Oracle reports error 54 when it cannot get a lock on the table. The uncommitted DELETE in
    // this tab gives the program its reason to add the hint to the server's message.
    server().answer("DROP TABLE", {.error = 54, .message = "resource busy"});
    STEP(drop(program, "TWIN", "Drop Table"));
    QVERIFY(program.shows("ORA-00054: resource busy\nThis tab has changes that are not committed. "
                          "The server may be waiting for them."));
    program.press({"Escape"});
    QVERIFY(program.hides("Delete Table"));
    QVERIFY(program.click("Rollback"));
    QVERIFY(program.shows("Transaction Rolled Back"));
    program.press({"Return"});
    QVERIFY(program.hides("Transaction Rolled Back"));
    // The second click turns the switch on again, so the following steps commit by themselves as
    // at the start of the test.
    QVERIFY(program.click("Auto Commit"));

    // A word that occurs nowhere else. It must arrive in the statement for the server, yet show up
    // neither in the window nor in the log.
    const QString secret("Sesame-4711");
    QVERIFY(chooseInTree(program, place.profile.database, "Create Schema..."));
    QVERIFY(program.focuses("Schema / User Name"));
    program.type("tester"); // there is one
    QVERIFY(program.tabTo("Password"));
    program.type(secret);
    program.press({"Return"});
    qInfo() << program.names();
    QVERIFY(program.holds("Execution Failed",
                          "ORA-01920: user name 'TESTER' conflicts with "
                          "another user or role name"));
    program.press({"Escape"});
    // The form is back with what was typed. Only the name is changed below, and the statement
    // checked afterwards still has the password.
    QVERIFY(program.focuses("Password"));
    QVERIFY(program.tabTo("Schema / User Name"));
    program.press({"ctrl+a"});
    // Typed in small letters, created in capitals: the statement quotes SALES, and the tree shows
    // it that way.
    program.type("sales");
    program.press({"Return"});
    QVERIFY(program.shows("Schema \"sales\" created successfully"));
    QVERIFY(program.shows("SALES"));
    QVERIFY(
        server().statements().contains("CREATE USER \"SALES\" IDENTIFIED BY \"" + secret + '"'));
    STEP(drop(program, "SALES", "Drop User"));
    QVERIFY(program.shows("Schema SALES dropped successfully"));
    QVERIFY(program.hides("SALES"));
    STEP(drop(program, "GOODS", "Truncate"));
    QVERIFY(program.shows("Table *truncated successfully"));
    QCOMPARE(place.witness("SELECT count(*) FROM goods"), "0");
    QVERIFY(program.click("History"));
    QVERIFY(program.shows("CREATE OR REPLACE PROCEDURE pay*"));
    // The history is open while these texts are collected, so the statements kept there are
    // searched as well.
    for (const QString &text : program.sayings())
        QVERIFY2(!text.contains(secret), qPrintable(text));
    QVERIFY(!program.log().contains(secret));
    program.press({"Escape"});
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

void TestOracleWalk::carriesRowsOver()
{
    const Place place = newPlace("Transfer");
    QVERIFY(saveProfile(place.profile));
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(openTables(program));
    QFile rows(QDir::home().filePath("rows.csv"));
    // The quote in the first row would end an SQL literal if it were pasted in as it is. The empty
    // field in the second has to arrive as a null.
    QVERIFY(rows.open(QFile::WriteOnly) && rows.write("ID,NAME\n4,it's\n7,\n") > 0);
    // Closing writes out what is still buffered, before the program reads the file.
    rows.close();
    QVERIFY(chooseInTree(program, "ITEM", "Import Data..."));
    QVERIFY(program.focuses("Data file"));
    program.type(rows.fileName());
    program.press({"Return"});
    QVERIFY(program.shows("Imported 2 rows*"));
    QVERIFY(program.click("Close"));
    // Rows 1 and 2 were there before and are left out. The witness puts tabs between columns and
    // line breaks between rows.
    QCOMPARE(place.witness("SELECT id, name FROM item WHERE id > 3 ORDER BY id"),
             "4\tit's\n7\tNULL");

    const QString path = QDir::home().filePath("tester.sql");
    QVERIFY(chooseInTree(program, "TESTER", "Export Schema..."));
    QVERIFY(program.focuses("Save to file"));
    program.type(path);
    program.press({"Return"});
    QVERIFY(program.shows("*exported to " + path));
    QVERIFY(program.click("Close"));
    // Read only after the message about the export, when the program has finished writing.
    QFile script(path);
    QVERIFY(script.open(QFile::ReadOnly));
    const QByteArray text = script.readAll();
    // One piece from each half of the export: the table's definition, which comes from the answer
    // prepared at the start, and a row read from the table.
    for (const char *part : {"CREATE TABLE \"TESTER\".\"ITEM\"", "(2, 'ink')"})
        QVERIFY2(text.contains(part), text.constData());
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

WALK_MAIN(TestOracleWalk)
#include "tst_oracle_walk.moc"
