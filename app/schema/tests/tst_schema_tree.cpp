/*
 * Drives a SchemaExplorerState through clicks, key steps, searches and refreshes, and compares its
 * rows with small text drawings. drawn() turns the rows into text, SHOWS waits until that text
 * equals the wanted one, and click() waits for a row by its name before it activates it, because
 * lists arrive some time after they are asked for. The SQLite tests change the file behind the
 * session's back with the sqlite3 client. The PostgreSQL tests hold answers back with a sleeping
 * query, a table lock or a relay, so that a step falls in the middle of a reading. The test
 * functions share one workspace, whose sessions are closed after each of them.
 */
#include "schema/drop_request.h"
#include "schema/schema_explorers.h"
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/workspace_fixture.h"
#include "testing/servers/relay.h"

#include <QAbstractItemModelTester>
#include <QProcess>
#include <QTest>

using namespace Qt::StringLiterals;

// One line a row, as deep as it stands: "-" open, "+" closed, "!" failed, "." a note, "~" loading;
// "<" marks the selected one.
static QString drawn(SchemaExplorerState &explorer)
{
    QStringList lines;
    for (const SchemaRow &row : explorer.rows()->rows()) {
        // Indexed by the row's type, so the order of the signs has to follow the values of the
        // type: 0 leaves a blank, which is why a column at depth 3 is drawn behind four spaces.
        const QString signs = u" .~!"_s;
        QString line(row.depth, u' ');
        line += row.canOpen ? QChar(row.isOpen ? u'-' : u'+') : signs[row.type];
        line += row.text;
        if (!row.detail.isEmpty())
            line += u' ' + row.detail;
        if (row.isPrimaryKey)
            line += " PK";
        if (row.isForeignKey)
            line += " FK";
        // The line is not appended yet, so the size of the list is the index of the row at hand.
        if (lines.size() == explorer.currentRow())
            line += " <";
        lines.append(line);
    }
    // A tree without rows gives an empty string, which is how a search that finds nothing is
    // checked.
    return lines.join(u'\n');
}

// The last row of that name: those of the same name above it are what it stands in.
static int rowOf(SchemaExplorerState &explorer, const QString &text)
{
    // Searching from the end matters where a table and a column share a name, or where several
    // databases each show a "Tables": the one opened last in the drawing is meant. Without a match
    // the result is -1, so callers test for >= 0, or for > 0 where the top row cannot be it.
    const QList<SchemaRow> &rows = explorer.rows()->rows();
    for (int i = int(rows.size()) - 1; i >= 0; --i) {
        if (rows[i].text == text)
            return i;
    }
    return -1;
}

// Opens a closed row and closes an open one, so two clicks on the same name undo each other. On a
// timeout the message holds the whole drawing.
static void click(SchemaExplorerState &explorer, const QString &text)
{
    QTRY_VERIFY2(rowOf(explorer, text) >= 0, qPrintable(text + "\n" + drawn(explorer)));
    explorer.activate(rowOf(explorer, text));
}

// A macro and not a function, because QFAIL returns from the function it stands in and so has to
// stand in the test itself. The wait ends at the first match: if the drawing is already the wanted
// one, it passes at once and does not prove that a pending step is over. Only the wanted text is
// trimmed, not the drawing.
#define SHOWS(explorer, lines) \
    do { \
        const QString wanted = QString::fromUtf8(lines).trimmed(); \
        if (!QTest::qWaitFor([&] { return drawn(explorer) == wanted; })) \
            QFAIL(qPrintable("shows\n" + drawn(explorer) + "\nin place of\n" + wanted)); \
    } while (false)

// Runs the client to its end, so the change is in the file when the next line of the test runs.
// With -bail the client stops at the first statement that fails, and the exit code then fails the
// check.
static void inFile(const QString &file, const QString &sql)
{
    QProcess client;
    client.start("sqlite3", {"-bail", file, sql});
    QVERIFY(client.waitForFinished() && client.exitCode() == 0);
}

// What the tree shows after each step, against real servers and files, without a window.
class TestSchemaTree : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this after each test function, also after a failed one, so no session reaches
    // into the next test.
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void showsWhatEveryStepLeaves();
    void searchesWhatWasRead();
    void staysOnARenamedTable();
    void forgetsAnotherServer();
    void showsAllDatabasesWhenTheProfileDoes();
    void refreshesWhatHasNoList();
    void callsNoClosedConnectionAFailure();
    void givesUpWhatIsClosed();
    void readsWhatWasGivenUpInASearch();
    void leavesTheEditorAlone();
    void asksLittle();
    void showsAChangeThatCameDuringAReading();
    void offersWhatANodeCanDo();

private:
    SchemaExplorerState &explorerOf(DatabaseSession *session)
    {
        // The tester checks the model's signals and indexes at every change for the rest of the
        // test. It is a child of the model and goes with it. Call this once for a session, as each
        // call adds another tester.
        SchemaExplorerState &explorer = *m_workspace.explorers.explorerOf(session);
        new QAbstractItemModelTester(explorer.rows(), explorer.rows());
        return explorer;
    }

    WorkspaceFixture m_workspace;
};

// SQLite lets a view outlive the table it reads, so "late" is listed like any view but its columns
// cannot be read. The column bill.item has the name of the table item, and both tables have a
// price, which the searches make use of.
static const char shop[] = "CREATE TABLE item (id INTEGER PRIMARY KEY, price INT);"
                           "CREATE TABLE bill (item INT REFERENCES item, price INT);"
                           "CREATE TABLE gone (a); CREATE VIEW late AS SELECT a FROM gone;"
                           "DROP TABLE gone";

void TestSchemaTree::showsWhatEveryStepLeaves()
{
    const ConnectionSettings profile = m_workspace.sqliteProfile("shop");
    inFile(profile.database, shop);
    DatabaseSession *session = m_workspace.open(profile);
    SchemaExplorerState &explorer = explorerOf(session);
    // An opened file shows its groups closed and without a number, since nothing in them has been
    // read. The number comes with the list.
    SHOWS(explorer, "-shop.db\n +Tables\n +Views");

    click(explorer, "Tables");
    SHOWS(explorer, "-shop.db\n -Tables 2 <\n  +bill\n  +item\n +Views");
    // Typing moves the selection from Tables to the first match, item, and stepping in opens it
    // without leaving it.
    explorer.typeAhead("i");
    explorer.stepIn();
    SHOWS(explorer,
          "-shop.db\n -Tables 2\n  +bill\n  -item 2 <\n    id INTEGER PK\n    price INT\n +Views");
    // On an open row, stepping in goes to its first child, id. The three steps out then go back to
    // item, close it, and go up to Tables. The number 2 stays, as the columns remain known.
    explorer.stepIn();
    explorer.stepOut();
    explorer.stepOut();
    explorer.stepOut();
    SHOWS(explorer, "-shop.db\n -Tables 2 <\n  +bill\n  +item 2\n +Views");

    // What fails says so at its place, until it is tried again.
    click(explorer, "Views");
    click(explorer, "late");
    SHOWS(explorer,
          "-shop.db\n -Tables 2\n  +bill\n  +item 2\n -Views 1\n  -late <\n"
          "   !Failed to load columns: no such table: main.gone");
    // With the table back, the view can be read. Activating the failure row below "late" tries
    // again, and the column takes the same place, so the selection ends on it.
    inFile(profile.database, "CREATE TABLE gone (a INT)");
    explorer.activate(explorer.currentRow() + 1);
    SHOWS(explorer, "-shop.db\n -Tables 2\n  +bill\n  +item 2\n -Views 1\n  -late 1\n    a INT <");

    // The selection goes to what takes the place of a dropped table.
    click(explorer, "late");
    click(explorer, "Views");
    // The refresh of a group reports the database that holds it. Tables grows from 2 to 3 by the
    // table made outside, while the selection stays on Views.
    explorer.refresh(rowOf(explorer, "Tables"));
    SHOWS(explorer, "-shop.db\n -Tables 3\n  +bill\n  +gone\n  +item 2\n +Views 1 <");
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Refreshed shop.db");
    // The selected table is dropped outside along with the view. After the refresh item stands
    // where gone stood and gets the selection, and the empty Views shows no number rather than 0.
    explorer.select(rowOf(explorer, "gone"));
    inFile(profile.database, "DROP VIEW late; DROP TABLE gone");
    explorer.refreshAll();
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Schema tree refreshed");
    SHOWS(explorer, "-shop.db\n -Tables 2\n  +bill\n  +item 2 <\n +Views");

    // A run of the editor refreshes the tree by itself.
    run(*m_workspace.editors.editorOf(session), "CREATE TABLE added (a INT)");
    SHOWS(explorer, "-shop.db\n -Tables 3\n  +added\n  +bill\n  +item 2 <\n +Views");

    // What was read stays in the tree after the session closes. The columns of bill were never
    // read, so opening it can only leave a note, which is no failure.
    session->close();
    click(explorer, "bill");
    SHOWS(explorer,
          "-shop.db\n -Tables 3\n  +added\n  -bill <\n   .Not connected\n  +item 2\n +Views");
    // Both actions need a connection, and each has to say so instead of doing anything.
    for (const SchemaMenuEntry &entry : explorer.menu(rowOf(explorer, "item"))) {
        if (entry.action != SchemaAction::Refresh && entry.action != SchemaAction::Drop)
            continue;
        // Emptied first, or the message of the entry before would satisfy the wait.
        m_workspace.ui.snackBar.show({});
        explorer.choose(entry);
        QTRY_COMPARE(m_workspace.ui.snackBar.text(), notConnectedError().message);
    }
    // Since bill was left open, its columns are read by themselves once the session is connected
    // again.
    awaited(session->connectToDatabase());
    SHOWS(explorer,
          "-shop.db\n -Tables 3\n  +added\n  -bill 2 <\n    item INT FK\n    price INT\n"
          "  +item 2\n +Views");
}

void TestSchemaTree::searchesWhatWasRead()
{
    const ConnectionSettings profile = m_workspace.sqliteProfile("prices");
    inFile(profile.database, shop);
    SchemaExplorerState &explorer = explorerOf(m_workspace.open(profile));
    // Opens item so that its columns are known, then steps from price out to item and closes it.
    // The columns of bill stay unread.
    click(explorer, "Tables");
    click(explorer, "item");
    click(explorer, "price");
    explorer.stepOut();
    explorer.stepOut();
    const char before[] = "-prices.db\n -Tables 2\n  +bill\n  +item 2 <\n +Views";
    SHOWS(explorer, before);

    // Of bill no column is loaded; the file's own name does not show all that is in it.
    explorer.setSearch(" PRICE ");
    // Blanks around the text and its case do not count. Tables shows the number of matches, 1,
    // while item keeps its 2 columns although only one of them is drawn.
    SHOWS(explorer, "-prices.db\n -Tables 1\n  -item 2 <\n    price INT");
    explorer.setSearch("item");
    // The match is the table's own name, so it stays closed. Opening it by hand then shows all its
    // columns, not just matching ones.
    SHOWS(explorer, "-prices.db\n -Tables 1\n  +item 2 <");
    explorer.stepIn();
    SHOWS(explorer, "-prices.db\n -Tables 1\n  -item 2 <\n    id INTEGER PK\n    price INT");
    explorer.setSearch("");
    // Opening item during the search does not last: without the search the tree is as it was
    // before.
    SHOWS(explorer, before);
    explorer.setSearch("prices");
    SHOWS(explorer, before);
    explorer.setSearch("nothing");
    SHOWS(explorer, "");

    // What was found in a closed group stays in sight.
    explorer.setSearch("");
    // This closes the group. The search finds bill in it all the same, and as bill is selected
    // when the search ends, the group has to be open then.
    click(explorer, "Tables");
    explorer.setSearch("bill");
    explorer.select(rowOf(explorer, "bill"));
    explorer.setSearch("");
    SHOWS(explorer, "-prices.db\n -Tables 2\n  +bill <\n  +item 2\n +Views");

    // What was found in a closed database is still found after a change.
    click(explorer, "prices.db");
    explorer.setSearch("bill");
    explorer.refreshAll();
    // The drawing alone could match before the refresh has ended, so the message is awaited first.
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Schema tree refreshed");
    SHOWS(explorer, "-prices.db <\n -Tables 1\n  +bill");

    // All that there is can be searched, if the user says so.
    explorer.setSearch("gone.a");
    QVERIFY(!explorer.searchesAll());
    explorer.readAll();
    QTRY_VERIFY(!explorer.isReadingAll());
    QVERIFY(explorer.searchesAll());
    // The same search found only item before. Now that everything has been read, bill is found by
    // its price column too.
    explorer.setSearch("price");
    QVERIFY(rowOf(explorer, "bill") > 0);
}

void TestSchemaTree::staysOnARenamedTable()
{
    const ConnectionSettings profile = m_workspace.sqliteProfile("names");
    inFile(profile.database, shop);
    SchemaExplorerState &explorer = explorerOf(m_workspace.open(profile));
    click(explorer, "Tables");
    QTRY_VERIFY(rowOf(explorer, "bill") > 0);
    explorer.select(rowOf(explorer, "bill"));
    // Taken from the row itself, because the tree of a file has no row that shows the schema.
    const QString schema = explorer.rows()->rows()[explorer.currentRow()].key.schema;
    explorer.renameTable({}, schema, "bill", "invoice");
    // Compared without waiting: the new name has to be in the rows, and still selected, when
    // renameTable returns.
    QCOMPARE(drawn(explorer), "-names.db\n -Tables 2\n  +invoice <\n  +item\n +Views");
}

void TestSchemaTree::forgetsAnotherServer()
{
    ConnectionSettings profile = m_workspace.sqliteProfile("one");
    inFile(profile.database, shop);
    DatabaseSession *session = m_workspace.open(profile);
    SchemaExplorerState &explorer = explorerOf(session);
    click(explorer, "Tables");
    SHOWS(explorer, "-one.db\n -Tables 2 <\n  +bill\n  +item\n +Views");
    // Connecting again with the same profile keeps what was read and what was open.
    awaited(session->connectToDatabase());
    SHOWS(explorer, "-one.db\n -Tables 2 <\n  +bill\n  +item\n +Views");

    // Another file under the same session counts as another server, so the tree starts anew with
    // closed groups.
    profile.database = m_workspace.sqliteProfile("two").database;
    session->updateProfile(profile);
    awaited(session->connectToDatabase());
    SHOWS(explorer, "-two.db\n +Tables\n +Views");
}

static ConnectionSettings profileOf(const QString &database)
{
    ConnectionSettings profile = postgresProfile();
    profile.database = database;
    return profile;
}

void TestSchemaTree::readsWhatWasGivenUpInASearch()
{
    const ConnectionSettings profile = profileOf(PostgresServer::instance().createDatabase());
    DatabaseSession *session = m_workspace.open(profile);
    SchemaExplorerState &explorer = explorerOf(session);
    QTRY_VERIFY(rowOf(explorer, "Tables") > 0);
    const CancelToken import;
    // Keeps the connection busy, so that the list of tables asked for next has to wait. Cancelling
    // the token ends the query long before its 600 seconds.
    session->adapter()->queryIn(QString(), "SELECT pg_sleep(600)", import);
    click(explorer, "Tables");
    explorer.setSearch(profile.database);
    // The click falls on the filtered tree while the list is still awaited. After the search is
    // cleared and the query cancelled, the group must not stay without an answer: "No tables" has
    // to come.
    click(explorer, profile.database);
    explorer.setSearch("");
    import.cancel();
    QTRY_VERIFY(rowOf(explorer, "No tables") > 0);
}

void TestSchemaTree::leavesTheEditorAlone()
{
    PostgresServer &server = PostgresServer::instance();
    const QString databases[]
        = {server.createDatabase(), server.createDatabase(), server.createDatabase()};
    // The only column has the name of its database, so its row tells from which database the
    // columns were read.
    for (const QString &database : databases)
        server.query(QString("CREATE TABLE same (%1 INT)").arg(database), database);
    ConnectionSettings profile = profileOf(databases[0]);
    profile.allDatabases = true;
    DatabaseSession *session = m_workspace.open(profile);
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    editor.setActiveTabDatabase(databases[0]);
    // Without auto-commit the new table exists only inside the editor's open transaction. If the
    // tree read through that connection, it would see "fresh", and could end the transaction or
    // change its database.
    editor.setAutoCommit(false);
    QVERIFY(!run(editor, "CREATE TABLE fresh (a INT); INSERT INTO fresh VALUES (7)").failed());

    SchemaExplorerState &explorer = explorerOf(session);
    click(explorer, "postgres");
    for (const QString &database : databases) {
        click(explorer, database);
        click(explorer, "public");
        click(explorer, "Tables");
        click(explorer, "same");
        QTRY_VERIFY(rowOf(explorer, database) > rowOf(explorer, "same")); // the column of that name
        QCOMPARE(rowOf(explorer, "fresh"), -1); // nobody else can see it yet
        // Closes Tables, which selects it. With the database at row n, public is n + 1 and Tables
        // n + 2, so two rows up is the database. It is closed too, so that the next round finds
        // its own "public" and "Tables".
        click(explorer, "Tables");
        explorer.activate(explorer.currentRow() - 2);
    }
    QVERIFY(editor.isTransactionOpen());
    QCOMPARE(session->currentDatabase(), databases[0]);
    editor.commitTransaction();
    QTRY_VERIFY(!editor.isTransactionOpen());
    QCOMPARE(server.query("SELECT a FROM fresh", databases[0]), "7\n");
    // This list was read before the commit, yet it has to hold the new table now without a refresh
    // by hand.
    click(explorer, databases[0]);
    click(explorer, "Tables");
    QTRY_VERIFY(rowOf(explorer, "fresh") > 0);
}

void TestSchemaTree::showsAllDatabasesWhenTheProfileDoes()
{
    DatabaseSession *session
        = m_workspace.open(profileOf(PostgresServer::instance().createDatabase()));
    SchemaExplorerState &explorer = explorerOf(session);
    click(explorer, "Tables");
    QTRY_VERIFY(rowOf(explorer, "No tables") > 0);
    ConnectionSettings profile = session->profile();
    // The row "postgres" stands for the other databases: it comes with true and goes with false.
    // What was read of the profile's own database has to survive both changes.
    for (const bool all : {true, false}) {
        profile.allDatabases = all;
        session->updateProfile(profile);
        QTRY_COMPARE(rowOf(explorer, "postgres") >= 0, all);
        QVERIFY(rowOf(explorer, "No tables") > 0);
    }

    // An answer that comes late does not bring the others back.
    const CancelToken import;
    // Holds the connection, so the list of databases asked for with true cannot be answered before
    // the profile is back at false.
    session->adapter()->queryIn(QString(), "SELECT pg_sleep(600)", import);
    for (const bool all : {true, false}) {
        profile.allDatabases = all;
        session->updateProfile(profile);
    }
    import.cancel();
    // That something does not appear cannot be awaited. Another query on the same adapter has to
    // be answered first, and then 50 ms are left for a late answer to reach the tree.
    awaited(session->adapter()->queryIn(QString(), "SELECT 1"));
    QTest::qWait(50);
    QCOMPARE(rowOf(explorer, "postgres"), -1);
}

void TestSchemaTree::refreshesWhatHasNoList()
{
    PostgresServer &server = PostgresServer::instance();
    const ConnectionSettings profile = profileOf(server.createDatabase());
    server.query("CREATE SCHEMA other; CREATE SEQUENCE a", profile.database);
    SchemaExplorerState &explorer = explorerOf(m_workspace.open(profile));
    click(explorer, "Sequences");
    QTRY_VERIFY(rowOf(explorer, "a") > 0);
    // Nothing was opened in this schema, so there is no list to read again. The refresh still has
    // to end with its message.
    explorer.refresh(rowOf(explorer, "other"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Refreshed " + profile.database + ".other");
    server.query("CREATE SEQUENCE b", profile.database);
    // A sequence has nothing below it, so refreshing it has to read the list it stands in. Only
    // then does b appear.
    explorer.refresh(rowOf(explorer, "a"));
    QTRY_VERIFY(rowOf(explorer, "b") > 0);
}

void TestSchemaTree::callsNoClosedConnectionAFailure()
{
    ConnectionSettings profile = profileOf(PostgresServer::instance().createDatabase());
    profile.allDatabases = true;
    DatabaseSession *session = m_workspace.open(profile);
    SchemaExplorerState &explorer = explorerOf(session);
    QTRY_VERIFY(rowOf(explorer, profile.database) >= 0);
    // Turns null when the adapter is destroyed, which shows that the closed connection is really
    // gone.
    const QPointer<DatabaseAdapter> adapter(session->adapter());
    // Keeps the refresh waiting, so that the session closes in the middle of it. What is cut off
    // in this way must not be drawn as a failed row.
    adapter->queryIn(QString(), "SELECT pg_sleep(600)");
    explorer.refreshAll();
    session->close();
    QTRY_VERIFY(!adapter);
    QTest::qWait(50);
    QVERIFY2(!drawn(explorer).contains(u'!'), qPrintable(drawn(explorer)));
}

void TestSchemaTree::givesUpWhatIsClosed()
{
    PostgresServer &server = PostgresServer::instance();
    const ConnectionSettings profile = profileOf(server.createDatabase());
    SchemaExplorerState &explorer = explorerOf(m_workspace.open(profile));
    click(explorer, "Sequences");
    QTRY_VERIFY(rowOf(explorer, "No sequences") > 0);

    // The list waits for a lock that somebody else holds.
    QProcess other;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // Keeps psql from asking for the password.
    environment.insert("PGPASSWORD", server.password());
    other.setProcessEnvironment(environment);
    other.start("psql",
                {"-X", "-h", "127.0.0.1", "-p", QString::number(server.port()), "-U", server.user(),
                 profile.database});
    // This lock shuts out readers as well. "held" is printed only after the lock is granted, so
    // the loop below does not go on too early.
    other.write("BEGIN; LOCK pg_proc IN ACCESS EXCLUSIVE MODE; SELECT 'held';\n");
    while (!other.readAllStandardOutput().contains("held"))
        QVERIFY(other.waitForReadyRead());
    click(explorer, "Routines");
    // Routines is the last group, so the row that says it is loading is the last of the tree.
    QTRY_COMPARE(explorer.rows()->rows().last().type, SchemaRow::Loading);
    // Closing the group has to give up its reading. The list of tables then arrives while the lock
    // is still held.
    click(explorer, "Routines");
    click(explorer, "Tables"); // would wait behind it
    QTRY_VERIFY(rowOf(explorer, "No tables") > 0);
    // Asks for the routines again and this time closes the schema above them, which has to give up
    // the reading too.
    click(explorer, "Routines");
    click(explorer, "public");
    // The end of its input ends psql, and with it the open transaction and the lock. Routines is
    // still open inside public, so opening public has to ask for the list anew.
    other.closeWriteChannel();
    QVERIFY(other.waitForFinished());
    click(explorer, "public");
    QTRY_VERIFY(rowOf(explorer, "No routines") > 0);
}

void TestSchemaTree::asksLittle()
{
    PostgresServer &server = PostgresServer::instance();
    const QStringList databases{server.createDatabase(), server.createDatabase()};
    for (const QString &database : databases) {
        server.query("DO $$ BEGIN FOR i IN 1..15 LOOP "
                     "EXECUTE format('CREATE TABLE t%s (a INT)', i); END LOOP; END $$",
                     database);
        server.logStatements(database);
    }
    int known = 0;
    // Counts the SELECTs logged since the last call, leaving out those with set_config.
    // std::exchange stores the new total and hands back the old: with 3 known and 4 logged, the
    // result is 1. Each call therefore starts the count afresh.
    const auto asked = [&] {
        int count = 0;
        for (const QString &database : databases) {
            for (const QString &statement : server.loggedStatements(database))
                count += statement.contains("SELECT") && !statement.contains("set_config");
        }
        return count - std::exchange(known, count);
    };
    ConnectionSettings profile = profileOf(databases[0]);
    SchemaExplorerState &explorer = explorerOf(m_workspace.open(profile));
    SHOWS(explorer,
          QString("-%1 1\n -public\n  +Tables\n  +Views\n  +Sequences\n  +Routines")
              .arg(databases[0])
              .toUtf8());
    QCOMPARE(asked(), 1);
    // Closing and opening again what is known costs no query.
    click(explorer, "public");
    click(explorer, "public");
    QCOMPARE(asked(), 0);
    for (const char *group : {"Tables", "Views", "Sequences", "Routines"}) {
        click(explorer, group);
        const int row = rowOf(explorer, group);
        // The database is at depth 0, public at 1 and the group at 2, so depth 3 is something
        // inside the group. value() gives a default row where the group is the last one, instead
        // of reading past the end.
        QTRY_VERIFY(explorer.rows()->rows().value(row + 1).depth == 3); // a table, or "No views"
        QCOMPARE(asked(), 1);
    }
    click(explorer, "t7");
    QTRY_VERIFY(rowOf(explorer, "a") > 0);
    QCOMPARE(asked(), 1);
    // Searching works on what is loaded, so it asks the server nothing.
    explorer.setSearch("T7");
    SHOWS(explorer, QString("-%1 1\n -public\n  -Tables 1\n   +t7 1 <").arg(databases[0]).toUtf8());
    QCOMPARE(asked(), 0);
    m_workspace.sessions.sessions.closeAll();

    profile.allDatabases = true;
    SchemaExplorerState &all = explorerOf(m_workspace.open(profile));
    click(all, "postgres");
    for (const QString &database : databases) {
        click(all, database);
        click(all, "public");
        click(all, "Routines");
        click(all, "Tables");
        for (int i = 1; i <= 15; ++i) {
            click(all, QString("t%1").arg(i));
            QTRY_COMPARE(all.rows()->rows()[rowOf(all, QString("t%1").arg(i))].detail, "1");
        }
        all.activate(rowOf(all, database)); // its rows would be taken for those of the next
    }
    // Opens both databases again, with their tables still open inside, so that the drawing below
    // holds all the columns.
    for (const QString &database : databases)
        all.activate(rowOf(all, database));
    // Called for its effect alone: the queries up to here are left out of the next count.
    asked();
    all.refreshAll();
    QTRY_VERIFY(!all.isRefreshing());
    // 2 databases with 15 tables of one column each make 30 rows. Asking table by table would take
    // 30 queries for the columns alone, so the limit of 9 holds only if they are read together.
    QVERIFY(drawn(all).count(" a integer") == 30);
    const int count = asked();
    QVERIFY2(count <= 9, qPrintable(QString::number(count))); // and the names of the databases
}

void TestSchemaTree::showsAChangeThatCameDuringAReading()
{
    PostgresServer &server = PostgresServer::instance();
    Relay relay(server.port());
    ConnectionSettings profile = profileOf(server.createDatabase());
    server.query("CREATE TABLE first (a INT)", profile.database);
    // Only the session goes through the relay. server.query() reaches the server directly and
    // still works while the relay stalls.
    profile.port = relay.port();
    DatabaseSession *session = m_workspace.open(profile);
    SchemaExplorerState &explorer = explorerOf(session);
    click(explorer, "Tables");
    QTRY_VERIFY(rowOf(explorer, "first") > 0);

    // The traffic stops once a statement that names pg_class passes, so the refresh stays under
    // way. The 200 ms below give that statement time to get there.
    relay.breakAfter(Relay::ToServer, "pg_class", Relay::Stall);
    explorer.refreshAll();
    QTRY_VERIFY(explorer.isRefreshing());
    QTest::qWait(200);
    server.query("CREATE TABLE second (a INT)", profile.database);
    // Reports a change while the older reading is still stuck. The rows known so far have to stay
    // meanwhile.
    m_workspace.sessions.parts.databasesOf(session)->refreshSchema();
    QVERIFY(rowOf(explorer, "first") > 0);
    // Ends the stuck reading by cutting its connection. The tree has to read again, find the
    // second table and show no failure.
    relay.cutAll();
    QTRY_VERIFY(rowOf(explorer, "second") > 0);
    QVERIFY(!drawn(explorer).contains(u'!'));

    // A tab whose tree waits for the server closes like any other.
    relay.breakAfter(Relay::ToServer, "pg_class", Relay::Stall);
    explorer.refreshAll();
    QTest::qWait(200);
    m_workspace.sessions.sessions.closeAll();
    // Checked without waiting: closing must not depend on an answer from the stalled server.
    QCOMPARE(m_workspace.sessions.sessions.count(), 0);
}

void TestSchemaTree::offersWhatANodeCanDo()
{
    // The keys are built by hand, so the menus are checked without a connection.
    const NodeKey database = NodeKey::ofDatabase("shop");
    const NodeKey schema = database.toSchema("public");
    const auto object = [&](ObjectKind kind) { return schema.toGroup(kind).toObject("x"); };
    // On an engine with schemas, and on one without where that differs.
    const struct
    {
        NodeKey node;
        QString entries;
        // Left empty where the menu is the same with and without schemas.
        QString flat;
    } cases[] = {
        {database,
         "Create Database..., Create Schema..., Modify Database..., Import Database..., "
         "Export Database..., Generate DDL..., View Diagram..., -, Disconnect, Drop Database, -, "
         "Refresh",
         "Create Database..., Create Table..., Modify Database..., Import Database..., "
         "Export Database..., Generate DDL..., View Diagram..., -, Disconnect, Drop Database, -, "
         "Refresh"},
        {schema,
         "Create Table..., Import Schema..., Export Schema..., Generate DDL..., View Diagram..., "
         "-, "
         "Refresh, -, Drop Schema",
         "Create Table..., Generate DDL..., View Diagram..., -, Refresh"},
        {schema.toGroup(ObjectKind::Table), "", ""},
        {object(ObjectKind::Table),
         "SELECT * ..., Insert Data..., Modify Table/Column..., Create Column..., "
         "Duplicate Table..., -, Import Data..., Export Data..., Generate DDL..., -, Refresh, -, "
         "Truncate, Drop Table",
         ""},
        {object(ObjectKind::View), "SELECT * ..., Generate DDL..., -, Drop View", ""},
        {object(ObjectKind::Table).toColumn("a"),
         "Modify Column..., Duplicate Column..., -, Refresh, -, Drop Column", ""},
        {object(ObjectKind::View).toColumn("a"), "Refresh", ""},
        {schema.toGroup(ObjectKind::Routine).toObject("f", "FUNCTION"),
         "Generate DDL..., Drop FUNCTION", ""},
        {object(ObjectKind::Sequence), "Generate DDL..., Drop Sequence", ""},
    };
    for (const char *engine : {"postgres", "mssql", "mysql", "sqlite"}) {
        for (const auto &one : cases) {
            QStringList entries;
            for (const SchemaMenuEntry &entry :
                 schemaMenu(one.node, *dialectFor(QString(engine)))) {
                // The dash goes before the entry that begins a part, so "Refresh, -, Drop Schema"
                // means that Drop Schema has the mark.
                if (entry.beginsPart)
                    entries.append("-");
                entries.append(entry.text);
            }
            // A file has no server around it, so its menu lacks creating or dropping databases and
            // disconnecting. It fits neither column of the table.
            if (one.node == database && engine == QByteArray("sqlite")) {
                QCOMPARE(entries.join(", "),
                         "Create Table..., Modify Database..., Import Database..., "
                         "Export Database..., Generate DDL..., View Diagram..., -, Refresh");
                continue;
            }
            // The second text counts only if the engine has no schemas and the case gives one. A
            // view, for example, has none and is compared with the first text on all four engines.
            const bool isFlat = !hasSchemas(*dialectFor(QString(engine))) && !one.flat.isEmpty();
            QCOMPARE(entries.join(", "), isFlat ? one.flat : one.entries);
        }
    }
    const Dialect oracle = *dialectFor(u"oracle"); // its schemas are users
    QCOMPARE(schemaMenu(schema, oracle).last().text, "Drop User");
    // For the schema public this is DROP USER "public" CASCADE; with the name in quotes.
    QCOMPARE(dropRequest(oracle, schema, false).statement,
             u"DROP USER \"%1\" CASCADE;"_s.arg(schema.schema));
}

// Makes the application object and the main function. The .moc file has to be included here
// because the Q_OBJECT class is declared in a source file and not in a header.
QTEST_MAIN(TestSchemaTree)
#include "tst_schema_tree.moc"
