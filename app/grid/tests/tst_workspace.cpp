#include "sessions/tests/profile_fixture.h"
#include "testing/standins.h"
#include "testing/workspace_fixture.h"

#include <QProcess>
#include <QTest>

// Runs SQL in editor tabs against real servers; a second client tells what is really stored.
class TestWorkspace : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void runsAndEndsTransactions_data()
    {
        QTest::addColumn<QString>("slow");
        QTest::newRow("PostgreSQL") << "SELECT pg_sleep(60)";
        QTest::newRow("MariaDB") << "SELECT sleep(60)";
        QTest::newRow("SQLite")
            << "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
               "SELECT max(i) FROM n";
    }

    void runsAndEndsTransactions()
    {
        QFETCH(QString, slow);
        const QString engine = QString::fromLatin1(QTest::currentDataTag());
        ConnectionSettings profile = makeProfile(engine);
        DatabaseSession *session = m_workspace.open(profile);
        QCOMPARE(session->errorText(), QString());
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);

        QVERIFY(!run(editor,
                     "CREATE TABLE account (id int PRIMARY KEY, balance int);\n"
                     "INSERT INTO account VALUES (1, 500)")
                     .failed());
        QCOMPARE(run(editor, "SELECT balance FROM account").count(), 1);
        const QueryResultState mistake = run(editor, "SELECT 1;\nSELECT * FORM account");
        QVERIFY(mistake.failed());
        QVERIFY2(mistake.errorText().contains("Line 2"), qPrintable(mistake.errorText()));

        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = balance - 100");
        QVERIFY(editor.isTransactionOpen() && editor.currentTab()->hasOpenChanges());
        QCOMPARE(stored(engine, profile), "500");
        editor.commitTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QCOMPARE(stored(engine, profile), "400");
        QVERIFY(!editor.currentTab()->hasOpenChanges());

        run(editor, "UPDATE account SET balance = balance - 100");
        editor.rollbackTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QTest::qWait(50); // nothing may run again behind the rollback
        QCOMPARE(stored(engine, profile), "400");

        editor.currentTab()->document()->replaceText(slow);
        editor.runActiveTab();
        QTest::qWait(100);
        editor.results()->cancel();
        QTRY_VERIFY(!editor.results()->isRunning());
        QVERIFY(editor.currentTab()->result().failed());
        // A function may write, so its SELECT had opened a transaction, which PostgreSQL now
        // refuses.
        if (editor.isTransactionOpen())
            awaited(editor.results()->rollback());
        QCOMPARE(run(editor, "SELECT balance FROM account").count(), 1);
    }

    void tabsAndHistoryOutlastTheSession()
    {
        const ConnectionSettings profile = m_workspace.sqliteProfile("notes");
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState *editor = m_workspace.editors.editorOf(session);
        run(*editor, "SELECT 'a\u00a0b'");
        editor->newTab();
        editor->currentTab()->document()->replaceText("-- typed last");
        const QJsonObject stored = m_workspace.sessions.sessions.sessions().last().profile;
        editor = reopened(stored);
        QCOMPARE(editor->count(), 2);
        QCOMPARE(editor->tab(0)->document()->text(), "SELECT 'a\u00a0b'");
        QCOMPARE(editor->tab(1)->document()->text(), "-- typed last");
        m_workspace.sessions.history.loadAll();
        QCOMPARE(m_workspace.sessions.history.entries().first().connectionName, "notes");
    }

    void keepsSavedTabsThatCannotBeRead()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("kept"));
        m_workspace.editors.editorOf(session)->currentTab()->document()->replaceText("-- old");
        const QJsonObject stored = m_workspace.sessions.sessions.sessions().last().profile;
        SqliteDatabase &store = m_workspace.store.store.database();
        m_workspace.sessions.sessions.removeSessionAt(m_workspace.sessions.sessions.count() - 1);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        store.run("ALTER TABLE query_tabs_table RENAME TO hidden");
        QueryEditorState *editor = reopened(stored);
        QVERIFY(m_ui.snackBar.text().startsWith("Your saved tabs could not be read."));
        editor->currentTab()->document()->replaceText("-- new");
        QTest::qWait(600); // a save that must fail
        QCOMPARE(editor->count(), 1);

        store.run("ALTER TABLE hidden RENAME TO query_tabs_table");
        editor->currentTab()->document()->replaceText("-- newer");
        QTRY_COMPARE(editor->count(), 2);
        QCOMPARE(editor->currentTab()->document()->text(), "-- newer");
        editor = reopened(stored);
        QCOMPARE(editor->tab(0)->document()->text(), "-- old");
        QCOMPARE(editor->tab(1)->document()->text(), "-- newer");
    }

    void allTabsShareOneTransaction()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor,
            "CREATE TABLE account (id int PRIMARY KEY, balance int);\n"
            "INSERT INTO account VALUES (1, 500)");
        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = 400");
        editor.newTab();
        QVERIFY(editor.currentTab()->autoCommit());
        QVERIFY(!run(editor, "INSERT INTO account VALUES (2, 7)").failed());
        QVERIFY(editor.isTransactionOpen());
        QVERIFY(editor.tab(0)->hasOpenChanges() && editor.tab(1)->hasOpenChanges());
        QCOMPARE(stored("PostgreSQL", profile), "500");
        editor.commitTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QVERIFY(!editor.tab(0)->hasOpenChanges() && !editor.tab(1)->hasOpenChanges());
        QCOMPARE(stored("PostgreSQL", profile).split('\n').size(), 2);

        editor.selectTab(0);
        run(editor, "DELETE FROM account");
        QVERIFY(run(editor, "SELECT * FORM account").failed());
        editor.commitTransaction();
        QTRY_VERIFY(m_ui.snackBar.text().startsWith("Commit failed: "));
        QVERIFY(!editor.isTransactionOpen());
        QCOMPARE(stored("PostgreSQL", profile).split('\n').size(), 2);
    }

    void tellsThatAStatementEndedTheTransaction()
    {
        const ConnectionSettings profile = makeProfile("MariaDB");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE account (balance int); INSERT INTO account VALUES (500)");
        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = 400");
        run(editor, "CREATE TABLE other (id int)");
        QCOMPARE(m_ui.snackBar.text(), "The statement ended the open transaction.");
        QVERIFY(!editor.isTransactionOpen() && !editor.currentTab()->hasOpenChanges());
        QCOMPARE(stored("MariaDB", profile), "400");
    }

    void runsInTheDatabaseThatIsShown()
    {
        const MariaDbServer &server = MariaDbServer::instance();
        ConnectionSettings profile = makeProfile("MariaDB");
        const QString shop = profile.database;
        const QString trial = MariaDbServer::instance().createDatabase();
        for (const QString &database : {shop, trial})
            server.query("CREATE TABLE item (id int); INSERT INTO item VALUES (1)", database);
        const auto rows = [&server](const QString &database) {
            return server.query("SELECT count(*) FROM item", database).trimmed();
        };
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        QCOMPARE(run(editor, "SELECT id FROM item").database(), shop);

        editor.newTab();
        editor.setActiveTabDatabase(trial);
        QCOMPARE(run(editor, "DELETE FROM item").database(), trial);
        QCOMPARE(rows(shop) + rows(trial), "10");
        editor.selectTab(0);
        editor.executeAgain();
        QTRY_VERIFY(!editor.results()->isRunning());
        QCOMPARE(editor.currentTab()->result().database(), shop);
        QCOMPARE(editor.currentTab()->result().count(), 1);

        // A tab without a database of its own runs where the session stands.
        run(editor, "USE " + trial);
        QCOMPARE(editor.currentTab()->database(), trial);
        editor.newTab();
        QCOMPARE(editor.sessionDatabase(), trial);
        editor.setAutoCommit(false);
        QCOMPARE(run(editor, "INSERT INTO item VALUES (2)").database(), trial);

        editor.newTab();
        editor.setActiveTabDatabase(shop);
        const QueryResultState refused = run(editor, "DELETE FROM item");
        QCOMPARE(refused.errorText(), "Commit or roll back first.");
        QCOMPARE(refused.database(), shop);
        QCOMPARE(rows(shop), "1");
        editor.rollbackTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());

        run(editor, "CREATE DATABASE " + trial + "_new");
        QCOMPARE(m_ui.snackBar.text(), "New Database Created: \"" + trial + "_new\"");
        const DatabaseNames *names = m_workspace.sessions.parts.databasesOf(
            m_workspace.sessions.sessions.activeDatabase());
        QTRY_VERIFY(names->names().contains(trial + "_new"));
    }

    void connectsAgainForTheNextRun()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        const QString other = PostgresServer::instance().createDatabase();
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        editor.setActiveTabDatabase(other);
        run(editor, "SELECT 1");
        editor.setActiveTabDatabase({});
        const QueryResultState lost = run(editor, "SELECT pg_terminate_backend(pg_backend_pid())");
        QVERIFY(lost.failed());
        QCOMPARE(session->status(), DatabaseSession::Disconnected);
        QCOMPARE(editor.sessionDatabase(), other);

        const QueryResultState next = run(editor, "SELECT 1");
        QCOMPARE(next.errorText(), QString());
        QCOMPARE(next.database(), other);
        QCOMPARE(session->status(), DatabaseSession::Connected);
    }

    void explainRunsNothingElse()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("plans"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        run(editor, "CREATE TABLE t (a); INSERT INTO t VALUES (1)");
        editor.currentTab()->document()->replaceText("SELECT 1; DELETE FROM t");
        editor.explainActiveTab();
        QCOMPARE(m_ui.snackBar.text(), "Explain failed: only one statement can be explained.");
        QCOMPARE(run(editor, "SELECT a FROM t").count(), 1);
    }

private:
    // Closes the last tab, if it is the profile's, and opens it anew.
    QueryEditorState *reopened(const QJsonObject &profile)
    {
        WorkspaceSessionsNotifier &sessions = m_workspace.sessions.sessions;
        sessions.removeSessionAt(sessions.indexOfProfile(profile["id"].toString()));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        const int index = sessions.openSession(profile, false);
        return m_workspace.editors.editorOf(sessions.sessions().at(index).database);
    }

    ConnectionSettings makeProfile(const QString &engine) const
    {
        if (engine == "SQLite")
            return m_workspace.sqliteProfile("bank");
        const bool isPostgres = engine == "PostgreSQL";
        ConnectionSettings profile = isPostgres ? postgresProfile() : mariaDbProfile();
        profile.database = isPostgres ? PostgresServer::instance().createDatabase()
                                      : MariaDbServer::instance().createDatabase();
        return profile;
    }

    // What a second client reads.
    static QString stored(const QString &engine, const ConnectionSettings &profile)
    {
        const QString sql = "SELECT balance FROM account";
        if (engine == "PostgreSQL")
            return PostgresServer::instance().query(sql, profile.database).trimmed();
        if (engine == "MariaDB")
            return MariaDbServer::instance().query(sql, profile.database).trimmed();
        QProcess client;
        client.start("sqlite3", {profile.database, sql});
        client.waitForFinished();
        return QString::fromUtf8(client.readAllStandardOutput()).trimmed();
    }

    static QueryResultState run(QueryEditorState &editor, const QString &sql)
    {
        editor.currentTab()->document()->replaceText(sql);
        editor.runActiveTab();
        if (!QTest::qWaitFor([&editor] { return !editor.results()->isRunning(); }, 30000))
            qFatal("A statement does not end");
        return editor.currentTab()->result();
    }

    StandInPreferences m_preferences;
    UiHolders m_ui{m_preferences, nullptr, nullptr};
    WorkspaceFixture m_workspace{m_ui, m_preferences};
};

QTEST_MAIN(TestWorkspace)
#include "tst_workspace.moc"
