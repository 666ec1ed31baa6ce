/*
 * Runs database creation, renaming, dropping and disconnecting through the tree's dialogs, then
 * compares the saved profile, the session, the editor tabs and the server itself. Most tests open
 * a session on a new database, show the window, choose a menu entry on the database's node and
 * type into the dialog that follows. Two tests call disconnectSessions() directly with a
 * restricted login, as the outcome depends on what that login may see. The window, the profile
 * store and the servers are shared by all tests, so changes to them are taken back.
 */
#include "engines/database_admin.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/tree_window.h"

// Creates, renames and drops databases from the tree, while the session itself stands in them.
class TestDatabaseChanges : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Runs after each test and each data row. The window and the store live on, so without this
    // the next test would start beside the old sessions.
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void leadsIntoACreatedDatabase();
    void leavesTheSessionWhereItStands();
    void tellsWhenTheProfileIsNotSaved();
    void followsANewName();
    void savesNothingWhereNothingCanChange();
    void endsTheSessionsOfOthers_data();
    void endsTheSessionsOfOthers();
    void leavesTheWorkOfTheServerAlone();
    void doesNotCallHiddenSessionsNone();
    void dropsWhereTheEditorStands_data();
    void dropsWhereTheEditorStands();
    void showsAllToARoleBarredFromTheUsualDatabase();

private:
    // Reads the profile from the store at each call, so it can be polled while a save is under
    // way. It needs an active database.
    ConnectionSettings saved()
    {
        const QString id = m_workspace.sessions.sessions.activeDatabase()->profileId();
        return ConnectionSettings::fromMap(m_workspace.store.connections.find(id)->map());
    }
    // Leaves the dialog that reports the new database open: the caller has to press one of its
    // buttons. The tree must be shown and a session open on the profile's database.
    void createFromTree(DatabaseSession *session, const QString &name)
    {
        m_tree.choose(session, m_tree.profile.database, "Create Database...");
        QTRY_VERIFY(m_window.shown("Database name"));
        m_window.type(name);
        m_window.key(Qt::Key_Return);
        QTRY_VERIFY(m_window.shown("New Database Created"));
    }
    // Gives "Db" and 12 hex digits. PostgreSQL folds unquoted names to lower case, so the capital
    // D is kept there just where the name is quoted.
    static QString newName() { return "Db" + QUuid::createUuid().toString(QUuid::Id128).left(12); }

    TreeWindow m_tree;
    WorkspaceFixture &m_workspace = m_tree.workspace;
    ViewWindow &m_window = m_tree.window;
};

void TestDatabaseChanges::leadsIntoACreatedDatabase()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.show();
    const QString name = newName();
    createFromTree(session, name);
    QVERIFY(m_window.press("Switch Database"));
    QTRY_COMPARE(session->currentDatabase(), name);
    QTRY_COMPARE(session->status(), DatabaseSession::Connected);
    QCOMPARE(saved().database, name);
    // The table is made through the editor and counted by the other client in the new database,
    // which shows that the tab's statements went there and not merely that a label changed.
    QVERIFY(!run(*m_workspace.editors.editorOf(session), "CREATE TABLE item (a int)").failed());
    QCOMPARE(m_tree.stored("SELECT count(*) FROM item", name), "0");

    // And to wherever the connection is led next.
    m_workspace.store.connections.changeKeys(session->profileId(),
                                             {{"dbName", m_tree.profile.database}});
    const QueryTab &tab = *m_workspace.editors.editorOf(session)->currentTab();
    QTRY_COMPARE(tab.database(), m_tree.profile.database);
    // The tab has to be stored as following the profile, not as bound to the database it shows at
    // the moment.
    QVERIFY(tab.toStored(0).followsProfile);
}

void TestDatabaseChanges::leavesTheSessionWhereItStands()
{
    DatabaseSession *session = m_tree.open("MariaDB");
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    const QString other = MariaDbServer::instance().createDatabase();
    editor.newTab();
    // Moves the second tab's connection by a statement. The tab's own database is then set to an
    // empty name, so what the last run reports cannot come from that setting.
    run(editor, "USE " + other);
    editor.setActiveTabDatabase({});
    // The first tab is the active one while the database is created; the second is looked at again
    // after "Stay".
    editor.selectTab(0);
    m_tree.show();
    createFromTree(session, newName());
    QVERIFY(m_window.press("Stay"));
    editor.selectTab(1);
    QCOMPARE(run(editor, "SELECT 1").database(), other);
}

void TestDatabaseChanges::tellsWhenTheProfileIsNotSaved()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.show();
    SqliteDatabase &store = m_workspace.store.store.database();
    // RAISE(ABORT) makes an UPDATE of the table fail with the given text. The new database itself
    // is still created on the server, so just the saving of the profile goes wrong.
    store.execute("CREATE TRIGGER full BEFORE UPDATE ON connections_table"
                  " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    // Drops the trigger even when a check returns early, since later tests save to the same store.
    const auto goOn = qScopeGuard([&store] { store.execute("DROP TRIGGER full"); });
    createFromTree(session, newName());
    QVERIFY(m_window.press("Show All"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "The connection was not saved: disk full");
}

void TestDatabaseChanges::followsANewName()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    m_tree.show();
    m_tree.activate(session, "Tables");
    const QString name = newName();
    // Keeps the new table in an open transaction. PostgreSQL renames no database while another
    // session is connected to it, so the first try below has to fail, and it must not cost the
    // user this transaction.
    editor.setAutoCommit(false);
    run(editor, "CREATE TABLE item (a int)");
    run(editor, "SELECT a FROM item");
    editor.newTab();
    // Binds the second tab to the old name, which has to be replaced by the new one after the
    // renaming.
    editor.setActiveTabDatabase(m_tree.profile.database);

    m_tree.choose(session, m_tree.profile.database, "Modify Database...");
    QTRY_VERIFY(m_window.shown("Modify Database"));
    m_window.type(name);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("Execution Failed"));
    QVERIFY(m_window.shownType("AppTextArea"));
    QVERIFY(m_window.press("OK"));
    QVERIFY(editor.isTransactionOpen());
    editor.commitTransaction();
    // The commit runs in the background; the next try has to wait until neither the transaction
    // nor a run is left.
    QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());

    // The dialog is still open with the typed name, so pressing the button repeats the same
    // renaming.
    QVERIFY(m_window.press("Save Changes"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Database updated successfully");
    QTRY_COMPARE(editor.currentTab()->database(), name);
    QCOMPARE(session->status(), DatabaseSession::Connected);
    QCOMPARE(saved().database, name);
    m_tree.rowOf(session, name);
    m_tree.rowOf(session, "item"); // the group is still open
    QVERIFY(!run(editor, "INSERT INTO item VALUES (1)").failed());
    editor.selectTab(0); // its result is from before
    // The first tab's SELECT ran before the row was inserted. Running it again gives 1 row, which
    // shows that this tab, too, reaches the renamed database.
    editor.refresh();
    QTRY_VERIFY(!editor.results()->isRunning() && editor.currentTab()->result().count() == 1);
}

void TestDatabaseChanges::savesNothingWhereNothingCanChange()
{
    // MariaDB has no statement that renames a database, so the page opens but its button stays
    // disabled.
    DatabaseSession *session = m_tree.open("MariaDB");
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Modify Database...");
    QTRY_VERIFY(m_window.shown("Save Changes"));
    QVERIFY(!m_window.shown("Save Changes")->isEnabled());
}

void TestDatabaseChanges::endsTheSessionsOfOthers_data()
{
    // Sixty seconds outlast the waits of the test, so the statement ends in time just when its
    // session is ended from outside.
    QTest::addColumn<QString>("sleep");
    QTest::newRow("PostgreSQL") << "SELECT pg_sleep(60)";
    QTest::newRow("MariaDB") << "SELECT sleep(60)";
}

void TestDatabaseChanges::endsTheSessionsOfOthers()
{
    QFETCH(QString, sleep);
    // The name of the data row is also the name of the engine.
    DatabaseSession *session = m_tree.open(QTest::currentDataTag());
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    editor.setAutoCommit(false);
    run(editor, "CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    // A connection of its own beside the session's. It plays the other user whose work is to be
    // ended.
    const auto witness = createDatabaseAdapter(m_tree.profile.engine.text());
    ServerLogin login;
    login.host = "127.0.0.1";
    login.port = quint16(m_tree.profile.port);
    login.username = m_tree.profile.username;
    login.password = m_tree.profile.password;
    login.database = m_tree.profile.database;
    awaited(witness->connect(login));
    // Started but not awaited, so that it is still running when the dialog is used.
    QCoro::Task<QList<StatementOutcome>> sleeping = witness->run(sleep);
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Disconnect");
    QTRY_VERIFY(m_window.shown("Disconnect Sessions"));
    QVERIFY(m_window.press("Disconnect"));
    // The editor's connection stands in the same database, yet the count is 1: the program's own
    // connections are neither ended nor counted.
    QTRY_COMPARE(m_workspace.ui.snackBar.text(),
                 "Disconnected 1 session(s) from \"" + m_tree.profile.database + "\"");
    QVERIFY(awaited(std::move(sleeping)).last().error);
    // The uncommitted row must have survived. After the commit the other client can see it.
    QVERIFY(editor.isTransactionOpen());
    editor.commitTransaction();
    QTRY_COMPARE(m_tree.stored("SELECT a FROM item"), "1");
}

void TestDatabaseChanges::leavesTheWorkOfTheServerAlone()
{
    PostgresServer &server = PostgresServer::instance();
    const QString database = server.createDatabase();
    const QString role = newName().toLower();
    server.query("CREATE ROLE " + role + " LOGIN PASSWORD 'x'");
    // Lets the server look for tables to vacuum once a second, so that a worker comes soon.
    server.query("ALTER SYSTEM SET autovacuum_naptime = 1");
    server.query("SELECT pg_reload_conf()");
    // A threshold and a scale factor of 0 make a few dead rows enough to call for a vacuum. A cost
    // limit of 1 with a delay of 100 ms slows it down, so that it is still at work during the
    // checks.
    server.query("CREATE TABLE item (a int, b text) WITH (autovacuum_vacuum_cost_delay = 100, "
                 "autovacuum_vacuum_cost_limit = 1, autovacuum_vacuum_threshold = 0, "
                 "autovacuum_vacuum_scale_factor = 0);"
                 "INSERT INTO item SELECT n, repeat('x', 100) FROM generate_series(1, 100000) n",
                 database);
    // Leaves 33,333 of the 100,000 rows dead.
    server.query("DELETE FROM item WHERE a % 3 = 0", database);
    // A background worker has no user name in pg_stat_activity, but an autovacuum worker does have
    // a database. The answer is not trimmed here, hence the line break in the comparison.
    const auto isAtWork = [&] {
        return server.query("SELECT count(*) FROM pg_stat_activity WHERE usename IS NULL "
                            "AND datname = current_database()",
                            database)
            != "0\n";
    };
    QVERIFY(QTest::qWaitFor(isAtWork, 60'000));

    const auto adapter = createDatabaseAdapter(u"PostgreSQL");
    ServerLogin login;
    login.host = "127.0.0.1";
    login.port = server.port();
    // A plain role may not end the server's own processes, so counting the worker among the
    // sessions would lead to an error instead of 0.
    login.username = role;
    login.password = "x";
    login.database = database;
    awaited(adapter->connect(login));
    QCOMPARE(awaited(disconnectSessions(*adapter, database, CancelToken())), 0);
    QVERIFY(isAtWork());
    server.query("DROP TABLE item", database);
    // ALTER SYSTEM outlives the connection and holds for the whole server, so it is reset and
    // loaded again.
    server.query("ALTER SYSTEM RESET autovacuum_naptime");
    server.query("SELECT pg_reload_conf()");
}

void TestDatabaseChanges::doesNotCallHiddenSessionsNone()
{
    MariaDbServer &server = MariaDbServer::instance();
    const QString database = server.createDatabase();
    // Without the PROCESS privilege MariaDB shows a user just their own threads. A count of 0
    // would then be a guess, so an error has to name the missing privilege.
    server.query("CREATE USER joe@'%' IDENTIFIED BY 'x'; GRANT ALL ON " + database
                 + ".* TO joe@'%'");
    const auto adapter = createDatabaseAdapter(u"MariaDB");
    ServerLogin login;
    login.host = "127.0.0.1";
    login.port = server.port();
    login.username = "joe";
    login.password = "x";
    login.database = database;
    awaited(adapter->connect(login));
    QString failure;
    try {
        awaited(disconnectSessions(*adapter, database, CancelToken()));
    } catch (const EngineError &error) {
        failure = error.message;
    }
    // If nothing is thrown the text stays empty, and this fails as well.
    QVERIFY2(failure.contains("PROCESS"), qPrintable(failure));
}

void TestDatabaseChanges::dropsWhereTheEditorStands_data()
{
    QTest::addColumn<QString>("look");
    QTest::newRow("PostgreSQL") << "SELECT count(*) FROM pg_database WHERE datname = '%1'";
    QTest::newRow("MariaDB")
        << "SELECT count(*) FROM information_schema.schemata WHERE schema_name = '%1'";
}

void TestDatabaseChanges::dropsWhereTheEditorStands()
{
    QFETCH(QString, look);
    DatabaseSession *session = m_tree.open(QTest::currentDataTag());
    QueryEditorState &editor = *m_workspace.editors.editorOf(session);
    const QString name = m_tree.profile.database;
    // The editor's connection now stands in the database. PostgreSQL refuses to drop a database
    // with sessions in it, so this one has to leave first.
    QVERIFY(!run(editor, "CREATE TABLE item (a int)").failed());
    m_tree.show();
    m_tree.choose(session, name, "Drop Database");
    QTRY_VERIFY(m_window.shown("Drop Database"));
    m_window.type(name);
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Database \"" + name + "\" dropped successfully");
    // Asked without a database, as the one in the profile is gone.
    QCOMPARE(m_tree.stored(look.arg(name), {}), "0");
    QTRY_VERIFY(saved().database != name);
    // The tab keeps its name, so that nothing runs in another database unseen.
    QVERIFY(run(editor, "CREATE TABLE item (a int)").failed());
    // A new tab starts from the saved profile, which names another database by now, and so it can
    // run.
    editor.newTab();
    QVERIFY(!run(editor, "SELECT 1").failed());
}

void TestDatabaseChanges::showsAllToARoleBarredFromTheUsualDatabase()
{
    PostgresServer &server = PostgresServer::instance();
    DatabaseSession *session = m_tree.open("PostgreSQL");
    // The first session serves to create this database; the role made below connects to it later.
    const QString home = m_tree.profile.database;
    // In lower case, because the statements name the role unquoted while the login passes the name
    // as it is.
    const QString role = newName().toLower();
    server.query("CREATE ROLE " + role + " LOGIN CREATEDB PASSWORD 'x'");
    // An ordinary role gets its right to connect through PUBLIC, so this bars it from the database
    // "postgres". Superusers are not affected.
    server.query("REVOKE CONNECT ON DATABASE postgres FROM PUBLIC");
    const auto letAllIn
        = qScopeGuard([&] { server.query("GRANT CONNECT ON DATABASE postgres TO PUBLIC"); });
    m_workspace.sessions.sessions.closeAll();
    m_tree.profile.username = role;
    m_tree.profile.password = "x";
    session = m_tree.open();
    m_tree.show();
    createFromTree(session, newName());
    QVERIFY(m_window.press("Show All"));
    // Showing all databases sets a flag in the profile and leaves its database as it was.
    QTRY_VERIFY(saved().allDatabases);
    QCOMPARE(saved().database, home);
    // The barred database is still listed, as PostgreSQL lets a role see names it may not connect
    // to.
    m_tree.rowOf(session, "postgres");
    const QString another = newName();
    run(*m_workspace.editors.editorOf(session), "CREATE DATABASE \"" + another + "\"");
    QCOMPARE(m_workspace.ui.snackBar.text(), "New Database Created: \"" + another + "\"");
    run(*m_workspace.editors.editorOf(session), "SELECT 1"); // back where the tab points
    // Connecting again must succeed in the profile's database, with no detour through the barred
    // one.
    awaited(session->connectToDatabase());
    QCOMPARE(session->errorText(), QString());
    QCOMPARE(session->currentDatabase(), home);
}

QTEST_MAIN(TestDatabaseChanges)
#include "tst_database_changes.moc"
