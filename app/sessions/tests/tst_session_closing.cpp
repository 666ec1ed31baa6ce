/*
 * Drives the ways out of a session against real PostgreSQL and SSH servers and answers the
 * questions that come up. A test opens a session with open(), brings it into a state worth asking
 * about, closes it and picks the answers with m_window.choose(). Workspace, window and database
 * are shared by all tests, so cleanup() has to take away the database tab that a test leaves
 * behind. Since the questions appear while the event loop runs, most results are waited for with
 * QTRY checks.
 */
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/relay.h"

// Whatever ends a session asks about its open transaction first. Answered by keyboard in a window;
// a second client tells what became of the rows.
class TestSessionClosing : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        m_workspace.giveTo(m_window.view.engine());
        m_window.show("QtQuick", "Item");
        // Made once for all tests, so a test that looks at the rows has to fill the table itself.
        m_database = PostgresServer::instance().createDatabase();
        PostgresServer::instance().query("CREATE TABLE account (balance int)", m_database);
    }

    // Qt Test calls this after each test and each data row, and the loop below calls it between
    // answers. The rollback comes first so that closeSession() finds no transaction to ask about;
    // nobody would answer a question here.
    void cleanup()
    {
        if (DatabaseSession *session = m_sessions.sessions.activeDatabase()) {
            awaited(resultsOf(session)->rollback());
            m_sessions.closing.closeSession(tabId());
        }
        QTRY_COMPARE(m_ui.pages.depth(), 0);
    }

    // The tags are more than labels: end() picks the way by them and treats one it does not know
    // like "window".
    void asksBeforeChangesAreLost_data()
    {
        QTest::addColumn<QString>("confirmed"); // the button of the question before
        QTest::addColumn<bool>("endsSession");
        QTest::newRow("cross") << QString() << true;
        QTest::newRow("way back") << "Yes, close" << true;
        QTest::newRow("close connection") << "Yes" << true;
        QTest::newRow("window") << QString() << false; // the process does
        QTest::newRow("reconnect") << QString() << true;
        QTest::newRow("deleted profile") << QString() << true;
    }

    void asksBeforeChangesAreLost()
    {
        QFETCH(QString, confirmed);
        QFETCH(bool, endsSession);
        const QString way = QString::fromLatin1(QTest::currentDataTag());
        // Each answer starts with a stored 500 and an uncommitted 400, so the balance read at the
        // end tells whether the change was kept.
        for (const QString answer : {"Cancel", "Rollback", "Commit"}) {
            PostgresServer::instance().query("TRUNCATE account; INSERT INTO account VALUES (500)",
                                             m_database);
            const ConnectionSettings profile = open(postgresProfile());
            const QPointer<DatabaseSession> session = m_sessions.sessions.activeDatabase();
            const QueryRequest change{.sql = "UPDATE account SET balance = 400",
                                      .autoCommit = false};
            QVERIFY(!awaited(resultsOf(session)->execute(change)).failed());
            QVERIFY(session->hasOpenTransaction());
            // A reconnect replaces the connection and need not end the session, so the adapter is
            // watched to see that the old connection is gone.
            const QPointer<DatabaseAdapter> adapter(session->adapter());

            // Only the "window" way fills this, from a callback that holds a reference to it, so
            // it has to live until the answer is in.
            std::optional<bool> mayClose;
            end(way, profile, mayClose);
            // These ways first ask whether to close at all; the question about the transaction
            // comes after that one.
            if (!confirmed.isEmpty())
                m_window.choose("No", confirmed);
            m_window.choose("Cancel", answer);

            if (answer == "Cancel") {
                // Gives a second question the time to show up.
                QTest::qWait(50);
                QVERIFY(session && session->hasOpenTransaction());
                QVERIFY(m_window.focused() != "Cancel"); // asked once
                QCOMPARE(mayClose.value_or(false), false);
                // The next answer opens a session of its own, and tabId() takes the first in the
                // list, so this one has to go now.
                cleanup();
                continue;
            }
            if (endsSession)
                QTRY_VERIFY(!adapter);
            else
                QTRY_VERIFY(mayClose == true);
            // After "window" the tab is still there, and its connection too; both must be gone
            // before the next round.
            cleanup();
            // An error instead of the row would tell of a lock that is left.
            QTRY_COMPARE(PostgresServer::instance()
                             .query("SELECT balance FROM account FOR UPDATE NOWAIT", m_database)
                             .trimmed(),
                         answer == "Commit" ? "400" : "500");
        }
    }

    void asksNothingBehindMereReading()
    {
        open(postgresProfile());
        const QPointer<DatabaseSession> session = m_sessions.sessions.activeDatabase();
        awaited(resultsOf(session)->execute({.sql = "BEGIN; SELECT version()"}));
        QVERIFY(session->hasOpenTransaction());
        // No choose() follows, although a transaction is open: if a question came up, the session
        // would wait for it and the check below would time out.
        m_sessions.closing.closeSession(tabId());
        QTRY_VERIFY(!session);
    }

    void staysOpenWhenTheCommitFails()
    {
        open(postgresProfile());
        const QPointer<DatabaseSession> session = m_sessions.sessions.activeDatabase();
        const QueryRequest slow{.sql = "SELECT pg_sleep(600)", .autoCommit = false};
        // Not awaited, as the statement sleeps for ten minutes. A second client tells when it has
        // really begun; the count is 1 only if nobody else sleeps on that server.
        const QCoro::Task<QueryResultState> run = resultsOf(session)->execute(slow);
        QTRY_COMPARE(
            PostgresServer::instance()
                .query("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep'")
                .trimmed(),
            "1");
        m_sessions.closing.closeSession(tabId());
        m_window.choose("Keep Running", "Keep Running");
        // Keep Running has to leave the statement alone: neither ended nor about to be cancelled.
        QVERIFY(resultsOf(session)->isRunning() && !resultsOf(session)->isCancelling());
        m_sessions.closing.closeSession(tabId());
        m_window.choose("Keep Running", "Stop"); // which fails its transaction
        // PostgreSQL answers COMMIT in a failed transaction by rolling back. This is reported as a
        // failed commit, and the session stays with its connection but without a transaction.
        m_window.choose("Cancel", "Commit");
        QTRY_VERIFY(m_ui.snackBar.text().startsWith("Commit failed: "));
        QVERIFY(session && session->adapter() && !session->hasOpenTransaction());
    }

    void closesOnAServerThatNoLongerAnswers()
    {
        Relay relay(PostgresServer::instance().port());
        // Set before the session opens: connecting passes through, and the link falls silent only
        // once the text of the statement comes by.
        relay.breakAfter(Relay::ToServer, "pg_sleep", Relay::Stall);
        ConnectionSettings profile = postgresProfile();
        profile.port = relay.port();
        open(profile);
        const QueryRequest slow{.sql = "SELECT pg_sleep(600)"};
        const QCoro::Task<QueryResultState> run
            = resultsOf(m_sessions.sessions.activeDatabase())->execute(slow);
        // Lets the statement reach the relay, so that Stop meets a link that is silent already.
        QTest::qWait(50);
        m_sessions.closing.closeSession(tabId());
        m_window.choose("Keep Running", "Stop");
        // Stop gets no reply here, so the end may take longer than the five seconds QTRY_COMPARE
        // allows.
        QTRY_COMPARE_WITH_TIMEOUT(m_sessions.sessions.count(), 0, 30000);
    }

    void asksBeforeAnEditorOnAServerEnds()
    {
        SshClientSave save;
        save.name = "Web";
        save.route.server = sshLogin(SshServers::Password);
        const QString id = m_workspace.store.sshClients.saveClient(save).id;
        m_sessions.openers.openSshTerminalTab(id);
        TerminalSession *terminal = m_sessions.sessions.sessions().first().terminal;
        terminal->resize({});
        m_window.choose("Cancel", "Trust & Connect");
        QTRY_COMPARE(terminal->state(), TerminalSession::Connected);
        // smcup switches to the alternate screen, as editors do when they start, so no real editor
        // is needed.
        terminal->type("tput smcup\r");
        QTRY_VERIFY(terminal->runsFullScreenProgram());

        std::optional<bool> mayClose;
        // Asks as a closing window would. Keep Running turns the answer into false and leaves the
        // tab, so closing the tab afterwards asks again.
        m_ui.closingSteps.askAll().then([&mayClose](bool answer) { mayClose = answer; });
        m_window.choose("Keep Running", "Keep Running");
        QTRY_VERIFY(mayClose == false);
        m_sessions.closing.closeSession(tabId());
        m_window.choose("Keep Running", "Close");
        QTRY_COMPARE(m_sessions.sessions.count(), 0);
    }

private:
    QueryResultsNotifier *resultsOf(DatabaseSession *session)
    {
        return m_sessions.parts.resultsOf(session);
    }

    // Needs at least one session. The tests keep to a single tab, so the first is the one they
    // mean.
    QString tabId() const { return m_sessions.sessions.sessions().first().id; }

    // Returns the profile as it was stored, with the id by which end() can delete it.
    ConnectionSettings open(ConnectionSettings profile)
    {
        profile.database = m_database;
        profile = m_workspace.save(profile);
        m_sessions.openers.openConnectionSession(profile.id);
        const DatabaseSession *session = m_sessions.sessions.activeDatabase();
        // QVERIFY returns without a value, which a function with a result does not allow, so a
        // failure ends the whole program here.
        if (!QTest::qWaitFor([=] { return session->status() == DatabaseSession::Connected; }))
            qFatal("The session does not connect");
        return profile;
    }

    void end(const QString &way, const ConnectionSettings &profile, std::optional<bool> &mayClose)
    {
        if (way == "cross") {
            // Two closes in a row, as from a double click, must lead to a single question.
            m_sessions.closing.closeSession(tabId());
            m_sessions.closing.closeSession(tabId());
        } else if (way == "way back")
            m_sessions.closing.leaveWorkspace();
        else if (way == "close connection")
            m_sessions.closing.closeConnection(tabId());
        else if (way == "reconnect")
            m_sessions.closing.reconnect(m_sessions.sessions.activeDatabase());
        else if (way == "deleted profile")
            m_workspace.store.connections.deleteConnection(profile.id);
        else
            m_ui.closingSteps.askAll().then([&mayClose](bool answer) { mayClose = answer; });
    }

    // Declared first, since the references and the window below are built from it; it is also
    // destroyed after them.
    SessionsFixture m_workspace;
    UiHolders &m_ui = m_workspace.ui;
    SessionHolders &m_sessions = m_workspace.sessions;
    ViewWindow m_window{m_ui};
    QString m_database;
};

QTEST_MAIN(TestSessionClosing)
#include "tst_session_closing.moc"
