#include "schema/insert_row_form.h"
#include "schema/table_statements.h"
#include "sessions/tests/profile_fixture.h"
#include "sql/names.h"
#include "testing/run_in_tab.h"
#include "testing/view_window.h"
#include "testing/workspace_fixture.h"

#include <QProcess>
#include <QTest>

// Changes objects from the tree, in the program's own pages and dialogs; another client tells what
// is really there.
class TestObjectActions : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        m_workspace.giveTo(m_window.view.engine());
        m_workspace.ui.pageRegistry.add("workspace.results", {}); // of a room above this one
    }
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void copies_awkward_tables_data();
    void copies_awkward_tables();
    void copies_whole_or_not_at_all();
    void runs_the_statement_of_a_form();
    void inserts_a_row_and_shows_it();
    void gives_up_behind_a_lock();
    void takes_objects_away_data();
    void takes_objects_away();

private:
    DatabaseSession *open(const QString &engine)
    {
        m_profile = engine == "SQLite" ? m_workspace.sqliteProfile(QUuid::createUuid().toString())
            : engine == "MariaDB"      ? mariaDbProfile()
                                       : postgresProfile();
        if (engine == "MariaDB")
            m_profile.database = MariaDbServer::instance().createDatabase();
        else if (engine == "PostgreSQL")
            m_profile.database = PostgresServer::instance().createDatabase();
        DatabaseSession *session = m_workspace.open(m_profile);
        if (!session->errorText().isEmpty())
            qFatal("%s", qPrintable(session->errorText()));
        return session;
    }

    // By the engine's own client.
    QString stored(const QString &sql) const
    {
        if (m_profile.engine == EngineType::MariaDb)
            return MariaDbServer::instance().query(sql, m_profile.database).trimmed();
        if (m_profile.engine == EngineType::PostgreSql)
            return PostgresServer::instance().query(sql, m_profile.database).trimmed();
        QProcess client;
        client.start("sqlite3", {"-batch", "-separator", "\t", m_profile.database, sql});
        client.waitForFinished();
        return QString::fromUtf8(client.readAll() + client.readAllStandardError()).trimmed();
    }

    // A menu entry of the last node of that name, once the tree shows it.
    void choose(DatabaseSession *session, const QString &node, const QString &entry)
    {
        SchemaExplorerState &explorer = *m_workspace.explorers.explorerOf(session);
        int row = -1;
        const auto find = [&] {
            const QList<SchemaRow> &rows = explorer.rows()->rows();
            for (row = int(rows.size()) - 1; row >= 0 && rows[row].text != node;)
                --row;
            return row >= 0;
        };
        QVERIFY2(QTest::qWaitFor(find), qPrintable(node));
        const QList<SchemaMenuEntry> entries = explorer.menu(row);
        for (int i = 0; i < entries.size(); ++i) {
            if (entries[i].text == entry) {
                explorer.choose(row, i);
                return;
            }
        }
        QFAIL(qPrintable(entry));
    }
    void openGroup(DatabaseSession *session, const QString &name)
    {
        SchemaExplorerState &explorer = *m_workspace.explorers.explorerOf(session);
        const auto rowOf = [&] {
            const QList<SchemaRow> &rows = explorer.rows()->rows();
            for (int i = 0; i < rows.size(); ++i) {
                if (rows[i].text == name)
                    return i;
            }
            return -1;
        };
        QTRY_VERIFY(rowOf() >= 0);
        explorer.activate(rowOf());
    }
    void type(const QString &text)
    {
        for (const QChar letter : text)
            QTest::keyClick(&m_window.view, letter.toLatin1());
    }

    WorkspaceFixture m_workspace;
    ViewWindow m_window{m_workspace.ui};
    ConnectionSettings m_profile;
};

static QString duplicateSql(DatabaseSession *session, const QString &database,
                            const QString &schema, const QString &table, const QString &newName,
                            bool withIndexes)
{
    TableStatements source;
    source.setProperty("session", QVariant::fromValue(session));
    source.setProperty("database", database);
    source.setProperty("schema", schema);
    source.setProperty("table", table);
    source.componentComplete();
    if (!QTest::qWaitFor([&] { return source.isLoaded(); }))
        qFatal("%s", qPrintable(source.errorText()));
    return source.duplicate(newName, true, withIndexes);
}

void TestObjectActions::copies_awkward_tables_data()
{
    QTest::addColumn<QString>("create");
    QTest::addColumn<QString>("insert"); // %1 is the table
    QTest::addColumn<QString>("look");
    QTest::addColumn<QString>("rows");
    QTest::newRow("PostgreSQL")
        << R"(CREATE TABLE "Or.ders" (id serial PRIMARY KEY, "N""o" int GENERATED ALWAYS AS IDENTITY,
                  a int, b int GENERATED ALWAYS AS (a * 2) STORED, kind text[] DEFAULT '{x}');
              INSERT INTO "Or.ders" (a) VALUES (1), (2))"
        << R"(INSERT INTO %1 (a) VALUES (3))"
        << R"(SELECT id, "N""o", b FROM %1 ORDER BY id)"
        << "1\t1\t2\n2\t2\t4\n3\t3\t6";
    QTest::newRow("MariaDB")
        << "SET sql_mode = 'NO_AUTO_VALUE_ON_ZERO'; CREATE TABLE `Or.ders` "
           "(id int AUTO_INCREMENT PRIMARY KEY, a int INVISIBLE, b int AS (a * 2) STORED);"
           "INSERT INTO `Or.ders` (id, a) VALUES (0, 1), (2, 2)"
        << "INSERT INTO %1 (a) VALUES (3)"
        << "SELECT id, a, b FROM %1 ORDER BY id"
        << "0\t1\t2\n2\t2\t4\n3\t3\t6";
    QTest::newRow("SQLite")
        << "CREATE TABLE [Or.ders] (id INTEGER PRIMARY KEY AUTOINCREMENT, a, b AS (a * 2), "
           "c CHECK (c <> ')'));"
           "INSERT INTO [Or.ders] (a) VALUES (1), (2)"
        << "INSERT INTO %1 (a) VALUES (3)"
        << "SELECT id, a, b FROM %1 ORDER BY id"
        << "1\t1\t2\n2\t2\t4\n3\t3\t6";
}

void TestObjectActions::copies_awkward_tables()
{
    QFETCH(QString, create);
    QFETCH(QString, insert);
    QFETCH(QString, look);
    QFETCH(QString, rows);
    const QString engine = QTest::currentDataTag();
    DatabaseSession *session = open(engine);
    stored(create);
    const QString schema = engine == "PostgreSQL" ? "public" : m_profile.database;
    const Dialect dialect = session->dialect();
    const QString original = quoteIdentifier(dialect, u"Or.ders");
    const QString copy = quoteIdentifier(dialect, u"a copy");

    const QString sql
        = duplicateSql(session, m_profile.database, schema, "Or.ders", "a copy", true);
    const QString database = engine == "SQLite" ? QString() : m_profile.database;
    QCOMPARE(awaited(session->adapter()->runIn(database, sql)).last().error.has_value(), false);
    for (const QString &table : {original, copy}) {
        stored(insert.arg(table));
        QCOMPARE(stored(look.arg(table)), rows);
    }
    stored("DROP TABLE " + original);
    QCOMPARE(stored(look.arg(copy)), rows);

    // The bare copy has plain columns in place of computed ones.
    const QString bare = duplicateSql(session, m_profile.database, schema, "a copy", "bare", false);
    const QList<StatementOutcome> outcomes = awaited(session->adapter()->runIn(database, bare));
    QVERIFY2(!outcomes.last().error, qPrintable(bare));
    QCOMPARE(stored(look.arg("bare")), rows);
}

void TestObjectActions::copies_whole_or_not_at_all()
{
    DatabaseSession *session = open("PostgreSQL");
    stored("CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    openGroup(session, "Tables");
    choose(session, "item", "Duplicate Table...");
    QTRY_VERIFY(m_window.shown("Duplicate") && m_window.shown("Duplicate")->isEnabled());
    auto *page = m_window.shownType("DuplicateTableDialog");
    QMetaObject::invokeMethod(page, "showStatement",
                              Q_ARG(QString, "CREATE TABLE one (a int); SELECT 1 / 0"));
    QVERIFY(m_window.press("Duplicate"));
    QTRY_VERIFY(m_window.shown("Execution Failed"));
    QVERIFY(m_window.press("OK"));
    QCOMPARE(stored("SELECT to_regclass('one') IS NULL"), "t");
    QVERIFY(m_window.shown("Duplicate Table"));
    m_window.key(Qt::Key_Escape);
}

void TestObjectActions::inserts_a_row_and_shows_it()
{
    DatabaseSession *session = open("PostgreSQL");
    stored("CREATE TABLE person (number serial, surname text, born date, note text DEFAULT 'new')");
    m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    openGroup(session, "Tables");
    choose(session, "person", "Insert Data...");
    QTRY_VERIFY(m_window.shownType("InsertRowField"));
    const QQuickItem *page = m_window.shownType("InsertRowDialog");
    QCOMPARE(page->property("statement").toString(),
             "INSERT INTO \"public\".\"person\" (\"surname\", \"born\", \"note\")\n"
             "VALUES (NULL, NULL, NULL);");
    auto *form = page->findChild<InsertRowForm *>();
    form->setValue(1, "Null");
    form->setValue(2, "2024-02-29");
    form->applyPreset(3, 1); // DEFAULT
    QVERIFY(m_window.press("Insert"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Row inserted successfully");
    QCOMPARE(stored("SELECT * FROM person"), "1\tNull\t2024-02-29\tnew");
    QTRY_COMPARE(m_workspace.editors.editorOf(session)->currentTab()->result().count(), 1);
}

void TestObjectActions::runs_the_statement_of_a_form()
{
    DatabaseSession *session = open("PostgreSQL");
    stored("CREATE TABLE item (id int); INSERT INTO item VALUES (1), (2), (3)");
    m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    choose(session, m_profile.database, "Create Schema...");
    QTRY_VERIFY(m_window.shown("Create Schema"));
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("Schema name is required"));
    type("Sales");
    // The second press finds the first one's run.
    m_window.key(Qt::Key_Return);
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Schema \"Sales\" created successfully");
    QVERIFY(!m_window.shown("Execution Failed"));
    QTRY_VERIFY(!m_window.shown("Create Schema"));

    openGroup(session, "Tables");
    choose(session, "item", "SELECT * ...");
    QTRY_VERIFY(m_window.shown("Run Query"));
    QTRY_VERIFY(m_window.shown("id"));
    type("2");
    m_window.key(Qt::Key_Return);
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    QTRY_COMPARE(editor.currentTab()->document()->text().simplified(),
                 "SELECT * FROM \"public\".\"item\" LIMIT 2;");
    QTRY_COMPARE(editor.currentTab()->result().count(), 2);
}

void TestObjectActions::gives_up_behind_a_lock()
{
    DatabaseSession *session = open("PostgreSQL");
    stored("CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    editor.setAutoCommit(false);
    run(editor, "UPDATE item SET a = 2");
    openGroup(session, "Tables");
    choose(session, "item", "Drop Table");
    QTRY_VERIFY(m_window.shown("Delete Table"));
    type("ITEM");
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("This tab has changes that are not committed. "
                               "The server may be waiting for them."));
    const QString waiting = "SELECT count(*) FROM pg_stat_activity "
                            "WHERE datname = current_database() AND wait_event_type = 'Lock'";
    QTRY_COMPARE(stored(waiting), "1");
    m_window.key(Qt::Key_Escape);
    QTRY_COMPARE(stored(waiting), "0");
    QTRY_COMPARE(m_window.focused(), "ITEM"); // the dialog stays, ready for another try
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Delete Table"));
    QVERIFY(editor.isTransactionOpen());
    editor.commitTransaction();
    QTRY_COMPARE(stored("SELECT a FROM item"), "2");
}

void TestObjectActions::takes_objects_away_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("create");
    QTest::addColumn<QString>("group");
    QTest::addColumn<QString>("node");
    QTest::addColumn<QString>("entry");
    QTest::addColumn<QString>("name");
    QTest::addColumn<QString>("look");
    const QString postgres = "PostgreSQL";
    QTest::newRow("overloads") << postgres
                               << "CREATE FUNCTION f(a int) RETURNS int RETURN 1;"
                                  "CREATE FUNCTION f(a text, b int[]) RETURNS int RETURN 1"
                               << "Routines"
                               << "f"
                               << "Drop FUNCTION"
                               << "f"
                               << "SELECT count(*) FROM pg_proc WHERE proname = 'f'";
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
    QTest::newRow("column") << postgres << "CREATE TABLE t (a int, \"b\"\"c\" int)"
                            << "Tables"
                            << "t"
                            << ""
                            << "b\"c"
                            << "SELECT count(*) FROM pg_attribute WHERE attname = 'b\"c'";
    QTest::newRow("view") << "MariaDB"
                          << "CREATE VIEW v AS SELECT 1"
                          << "Views"
                          << "v"
                          << "Drop View"
                          << "v"
                          << "SELECT count(*) FROM information_schema.tables "
                             "WHERE table_schema = database()";
    QTest::newRow("rows of SQLite")
        << "SQLite"
        << "CREATE TABLE t (a INTEGER PRIMARY KEY AUTOINCREMENT); INSERT INTO t VALUES (7)"
        << "Tables"
        << "t"
        << "Truncate"
        << "t"
        << "SELECT (SELECT count(*) FROM t) + (SELECT count(*) FROM sqlite_sequence)";
    QTest::newRow("rows without a counter") << "SQLite"
                                            << "CREATE TABLE t (a); INSERT INTO t VALUES (7)"
                                            << "Tables"
                                            << "t"
                                            << "Truncate"
                                            << "t"
                                            << "SELECT count(*) FROM t";
}

void TestObjectActions::takes_objects_away()
{
    QFETCH(QString, engine);
    QFETCH(QString, create);
    QFETCH(QString, group);
    QFETCH(QString, node);
    QFETCH(QString, entry);
    QFETCH(QString, name);
    QFETCH(QString, look);
    DatabaseSession *session = open(engine);
    stored(create);
    m_workspace.sessions.parts.databasesOf(session)->refreshSchema();
    m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    m_workspace.ui.snackBar.show({});
    if (!group.isEmpty())
        openGroup(session, group);
    if (entry.isEmpty()) {
        openGroup(session, node);
        choose(session, name, "Drop Column");
    } else {
        choose(session, node, entry);
    }
    QTRY_VERIFY(m_window.shownType("DropDatabaseDialog") || m_window.shown(" below:"));
    type("x");
    m_window.key(Qt::Key_Return); // another name does nothing
    m_window.key(Qt::Key_Backspace);
    QVERIFY(stored(look) != "0");
    type(name);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY2(m_workspace.ui.snackBar.text().contains(QRegularExpression("dropped|truncated")),
                 qPrintable(m_workspace.ui.snackBar.text()));
    QCOMPARE(stored(look), "0");
}

QTEST_MAIN(TestObjectActions)
#include "tst_object_actions.moc"
