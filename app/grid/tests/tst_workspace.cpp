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
        m_workspace.sessions.sessions.removeSessionAt(m_workspace.sessions.sessions.count() - 1);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);

        const int index = m_workspace.sessions.sessions.openSession(stored, false);
        session = m_workspace.sessions.sessions.sessions().at(index).database;
        editor = m_workspace.editors.editorOf(session);
        QCOMPARE(editor->count(), 2);
        QCOMPARE(editor->tab(0)->document()->text(), "SELECT 'a\u00a0b'");
        QCOMPARE(editor->tab(1)->document()->text(), "-- typed last");
        m_workspace.sessions.history.loadAll();
        QCOMPARE(m_workspace.sessions.history.entries().first().connectionName, "notes");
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
