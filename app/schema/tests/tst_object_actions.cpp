/*
 * Duplicates, fills, creates and drops objects through the tree's pages, or through the form
 * classes behind them, and compares what the other client then finds on the server. A typical test
 * creates its objects with that client, opens the group in the tree, chooses an entry and waits
 * for a message in the page or the snack bar. Others hold a lock, keep a connection busy or cut
 * the link, to see what the pages say when a statement waits, is cancelled or ends unknown.
 * Objects created after the session has opened may need a schema refresh before the tree shows
 * them.
 */
#include "schema/insert_row_form.h"
#include "schema/table_statements.h"
#include "sql/names.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/tree_window.h"
#include "testing/servers/relay.h"

#include <QRegularExpression>

// Changes objects from the tree, in the program's own pages and dialogs; another client tells what
// is really there.
class TestObjectActions : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void copiesAwkwardTables_data();
    void copiesAwkwardTables();
    void copiesWholeOrNotAtAll();
    void goesOnBehindWhatIsDone();
    void saysWhatACancelLeavesDone();
    void runsTheStatementOfAForm();
    void runsWhatWasTypedIntoThePreview();
    void insertsARowAndShowsIt();
    void quotesForTheSessionThatInserts();
    void asksForAKeyThatTheServerCannotMake_data();
    void asksForAKeyThatTheServerCannotMake();
    void givesUpBehindALock();
    void saysWhenTheEndIsOpen();
    void namesWhatGoesWithASchema();
    void leadsBackIntoTheTree();
    void keepsTheKeyboardInASearch();
    void actsOnTheNodeOfAnOpenMenu();
    void endsAWaitBehindOtherWork();
    void takesObjectsAway_data();
    void takesObjectsAway();

private:
    TreeWindow m_tree;
    WorkspaceFixture &m_workspace = m_tree.workspace;
    ViewWindow &m_window = m_tree.window;
};

// As a page does.
template <typename Form>
static void begin(Form &form, DatabaseSession *session, const QString &database,
                  const QString &schema, const QString &table)
{
    // The properties are set by name, and all four before componentComplete(), which tells the
    // form that its settings are there.
    form.setProperty("session", QVariant::fromValue(session));
    form.setProperty("database", database);
    form.setProperty("schema", schema);
    form.setProperty("table", table);
    form.componentComplete();
}

// Waits for the columns, because duplicate() gives an empty text until they are loaded. The rows
// are included in both uses.
static QString duplicateSql(DatabaseSession *session, const QString &database,
                            const QString &schema, const QString &table, const QString &newName,
                            bool withIndexes)
{
    TableStatements source;
    begin(source, session, database, schema, table);
    if (!QTest::qWaitFor([&] { return source.isLoaded(); }))
        qFatal("%s", qPrintable(source.errorText()));
    return source.duplicate(newName, true, withIndexes);
}

void TestObjectActions::copiesAwkwardTables_data()
{
    QTest::addColumn<QString>("create");
    QTest::addColumn<QString>("insert"); // %1 is the table
    QTest::addColumn<QString>("look");
    QTest::addColumn<QString>("rows");
    // The name holds a dot and a capital, one column a quote, and an identity column GENERATED
    // ALWAYS refuses plain values. The third row is inserted later without its numbers: 3 and 3
    // show that both counters go on behind the copied rows, and b is 3 * 2 = 6.
    QTest::newRow("PostgreSQL")
        << R"(CREATE TABLE "Or.ders" (id serial PRIMARY KEY, "N""o" int GENERATED ALWAYS AS IDENTITY,
                  a int, b int GENERATED ALWAYS AS (a * 2) STORED, kind text[] DEFAULT '{x}');
              INSERT INTO "Or.ders" (a) VALUES (1), (2))"
        << R"(INSERT INTO %1 (a) VALUES (3))"
        << R"(SELECT id, "N""o", b FROM %1 ORDER BY id)"
        << "1\t1\t2\n2\t2\t4\n3\t3\t6";
    // In this mode a 0 is stored as it is; otherwise AUTO_INCREMENT would replace it with a new
    // number, and the copy would differ in its first row. SELECT * leaves out the invisible column
    // a, so a copy of the rows has to name it.
    QTest::newRow("MariaDB")
        << "SET sql_mode = 'NO_AUTO_VALUE_ON_ZERO'; CREATE TABLE `Or.ders` "
           "(id int AUTO_INCREMENT PRIMARY KEY, a int INVISIBLE, b int AS (a * 2) STORED);"
           "INSERT INTO `Or.ders` (id, a) VALUES (0, 1), (2, 2)"
        << "INSERT INTO %1 (a) VALUES (3)"
        << "SELECT id, a, b FROM %1 ORDER BY id"
        << "0\t1\t2\n2\t2\t4\n3\t3\t6";
    // The closing parenthesis within the string literal must not be taken for the end of the
    // column list. Column c stays null, which a CHECK lets pass.
    QTest::newRow("SQLite")
        << "CREATE TABLE [Or.ders] (id INTEGER PRIMARY KEY AUTOINCREMENT, a, b AS (a * 2), "
           "c CHECK (c <> ')'));"
           "INSERT INTO [Or.ders] (a) VALUES (1), (2)"
        << "INSERT INTO %1 (a) VALUES (3)"
        << "SELECT id, a, b FROM %1 ORDER BY id"
        << "1\t1\t2\n2\t2\t4\n3\t3\t6";
}

void TestObjectActions::copiesAwkwardTables()
{
    QFETCH(QString, create);
    QFETCH(QString, insert);
    QFETCH(QString, look);
    QFETCH(QString, rows);
    const QString engine = QTest::currentDataTag();
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored(create);
    // Outside PostgreSQL the database takes the place of the schema.
    const QString schema = engine == "PostgreSQL" ? "public" : m_tree.profile.database;
    const Dialect dialect = session->dialect();
    // The dot belongs to the name, so it is quoted as one identifier and not as a schema and a
    // table.
    const QString original = quoteIdentifier(dialect, u"Or.ders");
    const QString copy = quoteIdentifier(dialect, u"a copy");

    const QString sql
        = duplicateSql(session, m_tree.profile.database, schema, "Or.ders", "a copy", true);
    // For SQLite the statements run under an empty name instead of the file's.
    const QString database = engine == "SQLite" ? QString() : m_tree.profile.database;
    QCOMPARE(awaited(session->adapter()->runIn(database, sql)).last().error.has_value(), false);
    // Both tables get the new row and must number it alike, so the copy's counter has to stand
    // where the original's does.
    for (const QString &table : {original, copy}) {
        m_tree.stored(insert.arg(table));
        QCOMPARE(m_tree.stored(look.arg(table)), rows);
    }
    // The copy must still hold its rows after the original is dropped.
    m_tree.stored("DROP TABLE " + original);
    QCOMPARE(m_tree.stored(look.arg(copy)), rows);

    // The bare copy has plain columns in place of computed ones.
    const QString bare
        = duplicateSql(session, m_tree.profile.database, schema, "a copy", "bare", false);
    const QList<StatementOutcome> outcomes = awaited(session->adapter()->runIn(database, bare));
    QVERIFY2(!outcomes.last().error, qPrintable(bare));
    // No row is inserted this time: with b a plain column, nothing would compute its value.
    QCOMPARE(m_tree.stored(look.arg("bare")), rows);
}

void TestObjectActions::copiesWholeOrNotAtAll()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    // Column b refers to the table itself, so the page has to name it among the foreign keys that
    // the copy lacks.
    m_tree.stored("CREATE TABLE item (a int UNIQUE, b int REFERENCES item (a));"
                  "INSERT INTO item VALUES (1)");
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Duplicate Table...");
    QTRY_VERIFY(m_window.shown("Duplicate") && m_window.shown("Duplicate")->isEnabled());
    QVERIFY(m_window.shown("The copy does not get the foreign keys of: b."));
    auto *page = m_window.shownType("DuplicateTableDialog");
    // Puts two statements of the test's own into the page. The first would succeed, the second
    // fails with a division by zero.
    QMetaObject::invokeMethod(page, "showStatement",
                              Q_ARG(QString, "CREATE TABLE one (a int); SELECT 1 / 0"));
    QVERIFY(m_window.press("Duplicate"));
    QTRY_VERIFY(m_window.shown("Execution Failed"));
    QVERIFY(m_window.press("OK"));
    // to_regclass gives NULL for a table that does not exist. So the first statement was undone
    // along with the second.
    QCOMPARE(m_tree.stored("SELECT to_regclass('one') IS NULL"), "t");
    QVERIFY(m_window.shown("Duplicate Table"));
    m_window.key(Qt::Key_Escape);
}

// MariaDB takes no table back: the next press must not meet its own copy.
void TestObjectActions::goesOnBehindWhatIsDone()
{
    // The setup needs check_constraint_checks, a MariaDB variable, to store a row that breaks its
    // constraint.
    if (MariaDbServer::isMySql())
        QSKIP("No row gets past its checks there");
    DatabaseSession *session = m_tree.open("MariaDB");
    // With the checks off, 20 gets past a < 9. The copy has the constraint too, so its CREATE
    // TABLE succeeds and the INSERT that follows fails on that row.
    m_tree.stored("CREATE TABLE item (a int, CHECK (a < 9)); SET check_constraint_checks = OFF;"
                  "INSERT INTO item VALUES (1), (20)");
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Duplicate Table...");
    QTRY_VERIFY(m_window.shown("Duplicate") && m_window.shown("Duplicate")->isEnabled());
    QVERIFY(m_window.press("Duplicate"));
    QTRY_VERIFY(m_window.shown("Execution Failed"));
    QVERIFY(m_window.press("OK"));
    QTRY_VERIFY(m_window.shown("1 of 2 statements is done. The rest is below."));
    // The table is there and empty: MariaDB commits a CREATE TABLE at once, while the failed
    // INSERT leaves none of its rows.
    QCOMPARE(m_tree.stored("SELECT count(*) FROM item_copy"), "0");

    m_tree.stored("DELETE FROM item WHERE a = 20");
    // Runs just the INSERT that is left. Creating item_copy a second time would fail, as it
    // already exists.
    QVERIFY(m_window.press("Duplicate"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Duplicated to \"item_copy\" successfully");
    QCOMPARE(m_tree.stored("SELECT * FROM item_copy"), "1");
}

void TestObjectActions::saysWhatACancelLeavesDone()
{
    DatabaseSession *session = m_tree.open("MariaDB");
    m_tree.stored("CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    m_tree.show();
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    // Without auto commit the UPDATE below keeps its row locked until the commit near the end.
    editor.setAutoCommit(false);
    run(editor, "UPDATE item SET a = 2"); // the copy waits for this row
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Duplicate Table...");
    QTRY_VERIFY(m_window.shown("Duplicate") && m_window.shown("Duplicate")->isEnabled());
    QVERIFY(m_window.press("Duplicate"));
    // Finds the INSERT that waits. The query's own text begins with SELECT, so it does not count
    // itself.
    const QString waiting = "SELECT count(*) FROM information_schema.processlist "
                            "WHERE db = database() AND info LIKE 'INSERT%'";
    // Cancelling before the INSERT has reached the server could leave another number of statements
    // done than the page is expected to tell.
    QTRY_COMPARE(m_tree.stored(waiting), "1");
    QVERIFY(m_window.press("Cancel"));
    QTRY_VERIFY(m_window.shown("1 of 2 statements is done. The rest is below."));
    QCOMPARE(m_tree.stored("SELECT count(*) FROM item_copy"), "0");
    // Frees the row, so the rest can run. The copy then holds the committed 2 and not the 1 from
    // before.
    editor.commitTransaction();
    QTRY_VERIFY(!editor.isTransactionOpen());
    QVERIFY(m_window.press("Duplicate"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Duplicated to \"item_copy\" successfully");
    QCOMPARE(m_tree.stored("SELECT * FROM item_copy"), "2");
}

void TestObjectActions::runsWhatWasTypedIntoThePreview()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Create Schema...");
    QTRY_VERIFY(m_window.shown("Create Schema"));
    // Selects the whole text first, so that typing replaces the form's statement, then runs it
    // with Ctrl+Return.
    const auto run = [this](const QString &sql) {
        QMetaObject::invokeMethod(m_window.shownType("SqlTextEditor"), "focusText");
        QTest::keyClick(&m_window.view, Qt::Key_A, Qt::ControlModifier);
        m_window.type(sql);
        QTest::keyClick(&m_window.view, Qt::Key_Return, Qt::ControlModifier);
    };
    // A comment alone is no statement: the page has to say so instead of sending it.
    run("-- nothing yet");
    QTRY_VERIFY(m_window.shown("There is no statement to run."));
    run("CREATE TABLE by_hand (a int)");
    // The typed statement creates a table and no schema, so the message is a general one and not
    // the form's usual one about a created schema.
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Executed successfully");
    QCOMPARE(m_tree.stored("SELECT count(*) FROM by_hand"), "0");
}

void TestObjectActions::insertsARowAndShowsIt()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    // The serial column is missing from the expected statements because the server numbers it. The
    // others start as NULL, even note, which has a default.
    m_tree.stored(
        "CREATE TABLE person (number serial, surname text, born date, note text DEFAULT 'new')");
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "person", "Insert Data...");
    QTRY_VERIFY(m_window.shownType("InsertRowField"));
    const QQuickItem *page = m_window.shownType("InsertRowDialog");
    QCOMPARE(page->property("statement").toString(),
             "INSERT INTO \"public\".\"person\" (\"surname\", \"born\", \"note\")\n"
             "VALUES (NULL, NULL, NULL);");
    auto *form = page->findChild<InsertRowForm *>();
    // Typed letters are text: this becomes the string 'Null' and not the keyword.
    m_window.type("Null"); // into the first value
    // Tab leads from one value to the next, here from surname to born to note.
    for (const char *value : {"2024-02-29", "a b"}) {
        m_window.key(Qt::Key_Tab);
        m_window.type(value);
    }
    QCOMPARE(form->statement(),
             "INSERT INTO \"public\".\"person\" (\"surname\", \"born\", \"note\")\n"
             "VALUES ('Null', '2024-02-29', 'a b');");
    form->setValue(2, "2024-02-29");
    // Indexes count the left-out column too: number is 0, surname 1, born 2 and note 3. With
    // DEFAULT in place of 'a b' the server puts in 'new'.
    form->applyPreset(3, 1); // DEFAULT
    QVERIFY(m_window.press("Insert"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Row inserted successfully");
    QCOMPARE(m_tree.stored("SELECT * FROM person"), "1\tNull\t2024-02-29\tnew");
    QueryTab &tab = *m_workspace.editors.editorOf(session)->currentTab();
    // After the insert the editor's tab shows the table's rows, here the single new one.
    QTRY_COMPARE(tab.result().count(), 1);
    QTRY_VERIFY(!m_workspace.editors.editorOf(session)->results()->isRunning());
    // The keyboard must be in the editor's text before typing, or the letters would go elsewhere.
    QTRY_VERIFY(m_window.focused().startsWith("SELECT"));
    m_window.type("WITH"); // not a search in the tree
    QVERIFY(tab.document()->text().contains("WITH"));
}

void TestObjectActions::runsTheStatementOfAForm()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE TABLE item (id int); INSERT INTO item VALUES (1), (2), (3)");
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Create Schema...");
    QTRY_VERIFY(m_window.shown("Create Schema"));
    // Return on an empty name gives a message and leaves the page open.
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("Schema name is required"));
    // A quote in the name would end the identifier if it were not doubled, and the rest would run
    // as a statement that drops item. The SELECT further down needs that table.
    const QString name = "x\"; DROP TABLE item; --";
    m_window.type(name);
    // The second press finds the first one's run.
    m_window.key(Qt::Key_Return);
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Schema \"" + name + "\" created successfully");
    // A second run would have failed, because the schema exists after the first.
    QVERIFY(!m_window.shown("Execution Failed"));
    QTRY_VERIFY(!m_window.shown("Create Schema"));

    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "SELECT * ...");
    QTRY_VERIFY(m_window.shown("Run Query"));
    // Waits until the page has the table's columns.
    QTRY_VERIFY(m_window.shown("id"));
    m_window.type("2");
    m_window.key(Qt::Key_Return);
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    // Line breaks and repeated blanks are folded to one blank before the comparison. Of the three
    // rows the limit lets two through.
    QTRY_COMPARE(editor.currentTab()->document()->text().simplified(),
                 "SELECT * FROM \"public\".\"item\" LIMIT 2;");
    QTRY_COMPARE(editor.currentTab()->result().count(), 2);
}

// Not for the editor's, where the user may have changed how a backslash is read.
void TestObjectActions::quotesForTheSessionThatInserts()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE TABLE path (name text)");
    // In the editor's session a backslash now escapes the next character, so 'C:\' would be left
    // open there. The form's statement runs in another session, where the standard reading holds
    // and a doubled backslash would be stored as two.
    run(*m_workspace.editors.editorOf(session), "SET standard_conforming_strings = off");
    InsertRowForm form;
    begin(form, session, m_tree.profile.database, "public", "path");
    QTRY_COMPARE(form.rowCount(), 1);
    form.setValue(0, "C:\\");
    QVERIFY2(form.statement().endsWith("VALUES ('C:\\');"), qPrintable(form.statement()));
}

void TestObjectActions::asksForAKeyThatTheServerCannotMake_data()
{
    QTest::addColumn<QString>("create");
    QTest::addColumn<QString>("row"); // of which only the 7 was typed
    // Of the three key columns code alone has neither a default nor a sequence, so it has to be
    // asked for. The others fill themselves: made 5, uuid 3 and number 1.
    QTest::newRow("PostgreSQL") << "CREATE TABLE item (code int, made int NOT NULL DEFAULT 5, "
                                   "uuid int DEFAULT 3, number serial, "
                                   "PRIMARY KEY (code, uuid, number))"
                                << "7\t5\t3\t1";
    // Here the column that needs a value is not in the key at all: it is NOT NULL without a
    // default, while the key counts by itself.
    QTest::newRow("MariaDB") << "CREATE TABLE item (id int NOT NULL, made int NOT NULL DEFAULT 5, "
                                "number int AUTO_INCREMENT PRIMARY KEY)"
                             << "7\t5\t1";
    // SQLite numbers a key by itself where its type is exactly INTEGER. With int it does not, so
    // the value must come from the user.
    QTest::newRow("SQLite")
        << "CREATE TABLE item (code int PRIMARY KEY, made int NOT NULL DEFAULT 5)"
        << "7\t5";
}

void TestObjectActions::asksForAKeyThatTheServerCannotMake()
{
    QFETCH(QString, create);
    const QString engine = QTest::currentDataTag();
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored(create);
    const QString schema = engine == "PostgreSQL" ? "public" : m_tree.profile.database;
    InsertRowForm form;
    begin(form, session, m_tree.profile.database, schema, "item");
    QTRY_VERIFY(!form.isLoading());
    // Sets the first column the form puts into its statement, which must be the one without a
    // value of its own. The rest is left as the form proposes it.
    form.setValue(form.firstIncluded(), "7");
    m_tree.stored(form.statement());
    QTEST(m_tree.stored("SELECT * FROM item"), "row");
}

void TestObjectActions::givesUpBehindALock()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    m_tree.show();
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    editor.setAutoCommit(false);
    // The open transaction keeps a lock on the table that DROP TABLE cannot share, so the drop
    // waits on the server.
    run(editor, "UPDATE item SET a = 2");
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Drop Table");
    QTRY_VERIFY(m_window.shown("Delete Table"));
    // The name to confirm is accepted in another case.
    m_window.type("ITEM");
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("This tab has changes that are not committed. "
                               "The server may be waiting for them."));
    const QString waiting = "SELECT count(*) FROM pg_stat_activity "
                            "WHERE datname = current_database() AND wait_event_type = 'Lock'";
    QTRY_COMPARE(m_tree.stored(waiting), "1");
    m_window.key(Qt::Key_Escape);
    // The wait has to end on the server too; a page that merely closed would leave a DROP to run
    // after the commit.
    QTRY_COMPARE(m_tree.stored(waiting), "0");
    QTRY_VERIFY(m_window.shown("Cancelled. Nothing was changed."));
    QCOMPARE(m_window.focused(), ""); // another try has to be meant
    // With the keyboard nowhere, Return must not start the drop again.
    m_window.key(Qt::Key_Return);
    QVERIFY(!m_window.shown("This tab has changes that are not committed. "
                            "The server may be waiting for them."));
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Delete Table"));
    // Cancelling the drop ends neither the editor's transaction nor its change, and the table is
    // still there to be read.
    QVERIFY(editor.isTransactionOpen());
    editor.commitTransaction();
    QTRY_COMPARE(m_tree.stored("SELECT a FROM item"), "2");
}

void TestObjectActions::saysWhenTheEndIsOpen()
{
    m_tree.profile = postgresProfile();
    m_tree.profile.database = PostgresServer::instance().createDatabase();
    m_tree.stored("CREATE TABLE item (a int)");
    // Stands between the program and the server. The other client goes to the server directly, so
    // it is not touched when the link breaks.
    Relay relay(quint16(m_tree.profile.port));
    m_tree.profile.port = relay.port();
    DatabaseSession *session = m_tree.open();
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Drop Table");
    QTRY_VERIFY(m_window.shown("Delete Table"));
    m_window.type("item");
    // Set after the session has connected and the page is open, so that it meets the drop's own
    // COMMIT. The server gets the COMMIT, but the answer is cut off, and the program cannot tell
    // whether the table is gone.
    relay.breakAfter(Relay::ToServer, "COMMIT", Relay::CutAnswer);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("The link was lost. The statement may have been carried out."));
    m_window.key(Qt::Key_Return); // it must not run again
    QVERIFY(!m_window.shown("Dropping..."));
    QVERIFY(m_window.press("Close"));
    QTRY_VERIFY(!m_window.shown("Delete Table"));
    // After closing, the tree shows what the server really holds: the drop had been carried out.
    QTRY_VERIFY(m_window.shown("No tables"));
}

void TestObjectActions::namesWhatGoesWithASchema()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    // Each object in public depends on the schema in its own way: by a column's type, plain or as
    // an array, as a partition, by a foreign key, by a partition key or through a view on a lost
    // column. The table own lies within the schema, so the list does not name it.
    m_tree.stored(
        "CREATE SCHEMA kinds; CREATE DOMAIN kinds.mail AS text;"
        "CREATE TABLE kinds.visit (at int PRIMARY KEY) PARTITION BY RANGE (at);"
        "CREATE TABLE kinds.own (mail kinds.mail);"
        "CREATE TABLE \"Old\" PARTITION OF kinds.visit FOR VALUES FROM (1) TO (9);"
        "CREATE TABLE customer (id int PRIMARY KEY, mail kinds.mail, others kinds.mail[]);"
        "CREATE TABLE seen (id int REFERENCES kinds.visit);"
        "CREATE TABLE sent (id kinds.mail) PARTITION BY LIST (id);" // which goes with its key
        "CREATE VIEW mails AS SELECT mail FROM customer");
    m_workspace.sessions.parts.databasesOf(session)->refreshSchema();
    m_tree.show();
    m_tree.choose(session, "kinds", "Drop Schema");
    QTRY_VERIFY(m_window.shown(
        "Schema \"kinds\" and all its tables, views, and functions will be permanently dropped."
        "\n\nIn other schemas, these go with it:\n"
        "column mail of public.customer\ncolumn others of public.customer\n"
        "table public.\"Old\"\ntable public.sent\n"
        "foreign key seen_id_fkey of public.seen\nview public.mails"));
    m_window.type("kinds");
    m_window.key(Qt::Key_Return);
    // Lists the columns of the ordinary tables left in public. What remains is id of customer and
    // id of seen: their tables stay, and just the dependent columns and the foreign key are gone.
    QTRY_COMPARE(
        m_tree.stored("SELECT string_agg(attname, ' ') FROM pg_attribute a JOIN pg_class c "
                      "ON c.oid = attrelid AND relkind = 'r' AND attnum > 0 AND NOT "
                      "attisdropped WHERE relnamespace = 'public'::regnamespace"),
        "id id");
}

// By keyboard alone, from the node's menu to the node that takes the place.
void TestObjectActions::leadsBackIntoTheTree()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE TABLE a (a int); CREATE TABLE b (a int); CREATE TABLE c (a int)");
    m_tree.show();
    m_tree.activate(session, "Tables");
    SchemaExplorerState &explorer = *m_workspace.explorers.explorerOf(session);
    explorer.select(m_tree.rowOf(session, "b"));
    QQuickItem *tree = m_window.shownType("AppListView");
    QVERIFY(tree);
    tree->forceActiveFocus(Qt::TabFocusReason);
    // Opens the menu of the current row by keyboard. No entry is marked at first, so Down is
    // pressed once for each entry up to and including the wanted one: three times for the third.
    const auto choose = [&](const QString &text) {
        QTest::keyClick(&m_window.view, Qt::Key_F10, Qt::ShiftModifier);
        QVERIFY(QTest::qWaitFor([&] { return m_window.shown(text); }));
        for (const SchemaMenuEntry &entry : explorer.menu(explorer.currentRow())) {
            m_window.key(Qt::Key_Down);
            if (entry.text == text)
                break;
        }
        m_window.key(Qt::Key_Return);
    };

    choose("Drop Table");
    QTRY_VERIFY(m_window.shown("Delete Table"));
    // The field gets the keyboard a little after the page appears; a letter typed earlier would go
    // elsewhere.
    QTRY_VERIFY(m_window.view.activeFocusItem()->inherits("QQuickTextField"));
    m_window.type("b");
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Table \"public\".\"b\" dropped successfully");
    QTRY_VERIFY(tree->hasActiveFocus());
    // When b goes, c moves up to its place and becomes the current row, so the keyboard user can
    // go on from there.
    QTRY_COMPARE(explorer.rows()->rows()[explorer.currentRow()].text, "c");

    choose("Duplicate Table...");
    QTRY_VERIFY(m_window.shown("New table name"));
    // Leaving a page without doing anything must lead back to the tree as well.
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("New table name"));
    QTRY_VERIFY(tree->hasActiveFocus());
}

void TestObjectActions::keepsTheKeyboardInASearch()
{
    DatabaseSession *session = m_tree.open("SQLite");
    m_tree.stored("CREATE TABLE item (price int)");
    m_tree.show();
    m_tree.rowOf(session, "Tables");
    QQuickItem *tree = m_window.shownType("AppListView");
    const auto search = [&](const QString &text) {
        tree->forceActiveFocus(Qt::TabFocusReason);
        QTest::keyClick(&m_window.view, Qt::Key_F, Qt::ControlModifier);
        m_window.type(text);
    };
    search("price");
    // The column lies in a table that has not been opened, so the tree's loaded rows do not hold
    // it and the wider search is needed.
    QVERIFY(m_window.press("Search Everything"));
    m_tree.rowOf(session, "price");
    QTRY_VERIFY(!m_window.shown("Search Everything"));
    // The button vanishes after its press. The keyboard has to be in the search field again and
    // not lost with the button.
    QCOMPARE(m_window.focused(), "price");
    m_window.key(Qt::Key_Down);
    QVERIFY(tree->hasActiveFocus());

    search("nothing");
    QTRY_VERIFY(m_window.shown("No matches"));
    // Without a match there is no row to go to, so both keys leave the keyboard in the field.
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) {
        m_window.key(key);
        QCOMPARE(m_window.focused(), "nothing");
    }
}

// The tree may change beneath the menu.
void TestObjectActions::actsOnTheNodeOfAnOpenMenu()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE TABLE b (a int); CREATE TABLE c (a int)");
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_workspace.explorers.explorerOf(session)->select(m_tree.rowOf(session, "c"));
    m_window.shownType("AppListView")->forceActiveFocus(Qt::TabFocusReason);
    QTest::keyClick(&m_window.view, Qt::Key_F10, Qt::ShiftModifier);
    QTRY_VERIFY(m_window.shown("Drop Table"));
    // The new table sorts before b and c and moves both down by one. The row where c was then
    // holds b, so a menu that kept the row number would drop the wrong table.
    m_tree.stored("CREATE TABLE a (a int)");
    m_workspace.sessions.parts.databasesOf(session)->refreshSchema();
    m_tree.rowOf(session, "a");
    m_window.click("Drop Table");
    QTRY_VERIFY(m_window.shown("\"c\""));
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("\"c\""));

    // Choosing the entry twice must open one page. After Escape and a short wait no second one may
    // turn up.
    for (int press = 0; press < 2; ++press)
        m_tree.choose(session, "c", "Drop Table");
    QTRY_VERIFY(m_window.shown("\"c\""));
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("\"c\""));
    QTest::qWait(50);
    QVERIFY(!m_window.shown("\"c\""));
}

void TestObjectActions::endsAWaitBehindOtherWork()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.stored("CREATE FUNCTION f(a int) RETURNS int RETURN 1");
    m_tree.show();
    m_tree.activate(session, "Routines");
    m_tree.rowOf(session, "f");
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    const CancelToken import;
    // Keeps the connection busy for ten minutes unless it is cancelled, so that what the tree asks
    // for has to wait behind it.
    const auto work
        = session->adapter()->queryIn(m_tree.profile.database, "SELECT pg_sleep(600)", import);

    const auto drop = [&] { m_tree.choose(session, "f", "Drop FUNCTION"); };
    const auto openText = [&] { m_tree.activate(session, "f"); };
    // Opening a text and starting a drop both show the wait, and Escape has to end it in either
    // case.
    for (const std::function<void()> &start : {std::function<void()>(openText), {drop}}) {
        start();
        QTRY_VERIFY(m_window.shown("Waiting for the Server"));
        m_window.key(Qt::Key_Escape);
        QTRY_VERIFY(!m_window.shown("Waiting for the Server"));
    }
    // Tried again at each poll, as the cancelled drop may still be ending and the new page does
    // not open until then. It is not chosen while the page is already there.
    const auto asks = [&] { // once the drop before has ended
        if (!m_window.shown(" below:"))
            m_tree.choose(session, m_tree.profile.database, "Drop Database");
        return m_window.shown(" below:");
    };
    QVERIFY(QTest::qWaitFor(asks));
    m_window.type(m_tree.profile.database);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("Dropping..."));
    // The first Escape cancels the waiting drop and the second closes its page.
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Dropping..."));
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown(" below:"));

    openText();
    QTRY_VERIFY(m_window.shown("Waiting for the Server"));
    // The text asked for earlier was given up and must not have arrived in the tab.
    QVERIFY(editor.currentTab()->isBlank());
    import.cancel();
    // Once the long query is cancelled, the request still waiting goes through by itself and fills
    // the blank tab.
    QTRY_VERIFY(editor.currentTab()->document()->text().contains("FUNCTION public.f(a integer)"));
    QTRY_VERIFY(!m_window.shown("Waiting for the Server"));
    QVERIFY(!m_window.shown(" below:"));
}

void TestObjectActions::takesObjectsAway_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("create");
    QTest::addColumn<QString>("group");
    QTest::addColumn<QString>("node");
    QTest::addColumn<QString>("entry");
    QTest::addColumn<QString>("name");
    // Counts what is to go: the result must differ from 0 before the action and be 0 after it.
    QTest::addColumn<QString>("look");
    const QString postgres = "PostgreSQL";
    // Two functions share the name, and the count has to reach 0, so one drop takes both.
    QTest::newRow("overloads") << postgres
                               << "CREATE FUNCTION f(a int) RETURNS int RETURN 1;"
                                  "CREATE FUNCTION f(a text, b int[]) RETURNS int RETURN 1"
                               << "Routines"
                               << "f"
                               << "Drop FUNCTION"
                               << "f"
                               << "SELECT count(*) FROM pg_proc WHERE proname = 'f'";
    // The group is empty because the schema's node needs no group opened first. The dot is part of
    // its name.
    QTest::newRow("schema") << postgres << "CREATE SCHEMA \"a.b\"; CREATE TABLE \"a.b\".t (a int)"
                            << ""
                            << "a.b"
                            << "Drop Schema"
                            << "a.b"
                            << "SELECT count(*) FROM pg_namespace WHERE nspname = 'a.b'";
    QTest::newRow("sequence") << postgres << "CREATE SEQUENCE \"s.1\""
                              << "Sequences"
                              << "s.1"
                              << "Drop Sequence"
                              << "\"s.1\""
                              << "SELECT count(*) FROM pg_class WHERE relname = 's.1'";
    // A name of a single blank has to be typed with its quotes, which tells it from an empty
    // field.
    QTest::newRow("name of blanks") << postgres << "CREATE TABLE \" \" (a int)"
                                    << "Tables"
                                    << " "
                                    << "Drop Table"
                                    << "\" \""
                                    << "SELECT count(*) FROM pg_class WHERE relname = ' '";
    // An empty entry stands for a column: the table's node is opened, and the column is dropped
    // from its own menu.
    QTest::newRow("column") << postgres << "CREATE TABLE t (a int, \"b\"\"c\" int)"
                            << "Tables"
                            << "t"
                            << ""
                            << "b\"c"
                            << "SELECT count(*) FROM pg_attribute WHERE attname = 'b\"c'";
    // SQLite refuses to drop a column that an index uses, so the index has to go first.
    QTest::newRow("column with an index")
        << "SQLite"
        << "CREATE TABLE t (a, b); CREATE UNIQUE INDEX ib ON t (a, b)"
        << "Tables"
        << "t"
        << ""
        << "b"
        << "SELECT count(*) FROM pragma_table_info('t') WHERE name = 'b'";
    QTest::newRow("view") << "MariaDB"
                          << "CREATE VIEW v AS SELECT 1"
                          << "Views"
                          << "v"
                          << "Drop View"
                          << "v"
                          << "SELECT count(*) FROM information_schema.tables "
                             "WHERE table_schema = database()";
    // Adds the rows and the counters: 1 + 1 = 2 before. It reaches 0 just when the AUTOINCREMENT
    // counter is cleared along with the table.
    QTest::newRow("rows of SQLite")
        << "SQLite"
        << "CREATE TABLE t (a INTEGER PRIMARY KEY AUTOINCREMENT); INSERT INTO t VALUES (7)"
        << "Tables"
        << "t"
        << "Truncate"
        << "t"
        << "SELECT (SELECT count(*) FROM t) + (SELECT count(*) FROM sqlite_sequence)";
    // A SELECT on t also reads the heir's row, so the result is 2 - 1 = 1 before. Emptying t alone
    // gives 1 - 1 = 0; emptying the heir too would give -1.
    QTest::newRow("rows of a table that others inherit from")
        << postgres
        << "CREATE TABLE t (a int); CREATE TABLE heir () INHERITS (t); "
           "INSERT INTO t VALUES (1); INSERT INTO heir VALUES (2)"
        << "Tables"
        << "t"
        << "Truncate"
        << "t"
        << "SELECT count(*) - 1 FROM t";
    // SQLite makes sqlite_sequence with the first AUTOINCREMENT table. This database has none, so
    // clearing a counter here would fail.
    QTest::newRow("rows without a counter") << "SQLite"
                                            << "CREATE TABLE t (a); INSERT INTO t VALUES (7)"
                                            << "Tables"
                                            << "t"
                                            << "Truncate"
                                            << "t"
                                            << "SELECT count(*) FROM t";
}

void TestObjectActions::takesObjectsAway()
{
    QFETCH(QString, engine);
    QFETCH(QString, create);
    QFETCH(QString, group);
    QFETCH(QString, node);
    QFETCH(QString, entry);
    QFETCH(QString, name);
    QFETCH(QString, look);
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored(create);
    m_workspace.sessions.parts.databasesOf(session)->refreshSchema();
    m_tree.show();
    // Takes away the message of the row before, which would satisfy the check for "dropped" or
    // "truncated" too early.
    m_workspace.ui.snackBar.show({});
    if (!group.isEmpty())
        m_tree.activate(session, group);
    if (entry.isEmpty()) {
        m_tree.activate(session, node);
        m_tree.choose(session, name, "Drop Column");
    } else {
        m_tree.choose(session, node, entry);
    }
    QTRY_VERIFY(m_window.shown(" below:"));
    m_window.key(Qt::Key_Return); // neither no name does anything
    m_window.type("x");
    m_window.key(Qt::Key_Return); // nor another one
    // Removes the wrong letter again, so that the field holds the right name and nothing else.
    m_window.key(Qt::Key_Backspace);
    // The object is still there after both attempts, which also shows that the query can find it.
    QVERIFY(m_tree.stored(look) != "0");
    m_window.type(name);
    m_window.key(Qt::Key_Return);
    // QTRY_VERIFY2 waits for the message, as the statement runs in the background and the count
    // below is taken once.
    QTRY_VERIFY2(m_workspace.ui.snackBar.text().contains(QRegularExpression("dropped|truncated")),
                 qPrintable(m_workspace.ui.snackBar.text()));
    QCOMPARE(m_tree.stored(look), "0");
}

QTEST_MAIN(TestObjectActions)
#include "tst_object_actions.moc"
