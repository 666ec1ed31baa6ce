/*
 * Opens sessions through m_sessions.openers and follows the page stack: depth 0 is outside the
 * workspace, 1 is the workspace, 2 a form above it. Most tests open a tab, wait for its
 * connection, and leave with the button "Back to My Connections", which has to bring the depth
 * back to 0. Window, workspace and the stored SQLite profile are shared, so a test that changes
 * the profile or opens pages must restore both for the next one.
 */
#include "testing/fixtures/sessions_fixture.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

#include <QSignalSpy>
#include <QTcpServer>

// The way into the workspace and out of it, in a window.
class TestSessionOpeners : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        m_workspace.giveTo(m_window.view.engine());
        m_window.show("QtQuick", "Item");
        m_profile = m_workspace.save(m_workspace.sqliteProfile("shop"));
    }

    // Makes any warning a failure, those of QML included. Qt Test forgets this at the end of each
    // test function, so it is set anew before each.
    void init() { QTest::failOnWarning(QRegularExpression(".*")); }

    void connectsWhatItOpens()
    {
        m_sessions.openers.openConnectionSession(m_profile.id);
        QCOMPARE(m_ui.pages.depth(), 1);
        const QPointer<DatabaseSession> session = m_sessions.sessions.activeDatabase();
        QTRY_COMPARE(session->status(), DatabaseSession::Connected);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
        QCOMPARE(m_sessions.sessions.count(), 0);
        // The session object may outlive its tab for a moment, hence the wait although the count
        // is 0 already.
        QTRY_VERIFY(!session);
    }

    // Its button stands on a page of its own tab: the others are none of its business.
    void leavesOnlyWithTheLastTab()
    {
        ConnectionSettings broken;
        broken.name = "No session";
        broken.engine = EngineType::MongoDb;
        WorkspaceSessionsNotifier &sessions = m_sessions.sessions;
        // An unsaved profile has no id, so saving broken twice stores two profiles. The tabs are
        // then broken, shop, broken, with the last one in front.
        sessions.openSession(m_workspace.save(broken).toMap(), false);
        sessions.openSession(m_profile.toMap(), false);
        m_sessions.openers.openConnectionSession(m_workspace.save(broken).id);
        QCOMPARE(sessions.count(), 3);
        // Leaves through the error page of the active tab: Tab leads from "Try Again" to the
        // button beside it, and Return presses it. No question follows, as these tabs have no
        // connection.
        const auto goBack = [this, &sessions] {
            QTRY_COMPARE(sessions.activeDatabase()->errorText(),
                         "MongoDB connections are not supported.");
            QVERIFY(m_window.shown("Try Again"));
            m_window.shown("Try Again")->forceActiveFocus(Qt::TabFocusReason);
            m_window.key(Qt::Key_Tab);
            QCOMPARE(m_window.focused(), "Back to My Connections");
            m_window.key(Qt::Key_Return);
        };
        goBack();
        QTRY_COMPARE(sessions.count(), 2);
        // With the last tab gone, its neighbour comes to the front and connects.
        QCOMPARE(sessions.activeDatabase()->profileId(), m_profile.id);
        QTRY_COMPARE(sessions.activeDatabase()->status(), DatabaseSession::Connected);
        // Closing the connected shop tab leaves one broken tab, so the workspace stays; only the
        // next goBack() closes the last tab and the page with it.
        m_sessions.closing.closeSession(sessions.sessions().last().id);
        QTRY_COMPARE(sessions.count(), 1);
        QCOMPARE(m_ui.pages.depth(), 1);
        goBack();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
        QCOMPARE(sessions.count(), 0);
    }

    void connectsOnlyAfterAnEditThatLeadsElsewhere()
    {
        // A small page takes the place of the real form: the test saves the profile itself and
        // needs only something that opens and closes.
        QFile form(m_workspace.folder.filePath("Form.qml"));
        QVERIFY(form.open(QFile::WriteOnly));
        form.write("import Korvel.Ui\nAppPage { property string profileId; title: 'Form' }");
        form.close();
        m_ui.pageRegistry.add("connection.form", QUrl::fromLocalFile(form.fileName()));

        m_sessions.openers.openConnectionSession(m_profile.id);
        DatabaseSession *session = m_sessions.sessions.activeDatabase();
        QTRY_COMPARE(session->status(), DatabaseSession::Connected);
        session->close();
        // Watches from here on, so the first connection and the close are not counted.
        const QSignalSpy changes(session, &DatabaseSession::statusChanged);
        ConnectionSettings profile = m_profile;
        profile.name = "Renamed";
        // The first round changes only the name and must not connect; the second leads to another
        // file and must.
        for (const QString &database :
             {m_profile.database, m_workspace.sqliteProfile("other").database}) {
            m_sessions.openers.editConnection(m_profile.id);
            QTRY_COMPARE(m_ui.pages.depth(), 2);
            profile.database = database;
            m_workspace.save(profile);
            m_window.key(Qt::Key_Escape);
            QTRY_COMPARE(m_ui.pages.depth(), 1);
        }
        QTRY_COMPARE(session->status(), DatabaseSession::Connected);
        // Connecting and Connected make 2; any attempt after the first edit would add to this.
        QCOMPARE(changes.count(), 2); // for the second edit it began and ended
        QCOMPARE(session->adapter()->currentDatabase(), profile.database);
        // The other tests use the same stored profile, so its old name and database are put back.
        m_workspace.save(m_profile);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
    }

    void editsNoDeletedConnection()
    {
        const ConnectionSettings deleted = m_workspace.save(m_workspace.sqliteProfile("deleted"));
        m_workspace.store.connections.deleteConnection(deleted.id);
        m_sessions.openers.editConnection(deleted.id);
        QTRY_VERIFY(m_ui.snackBar.text().contains("deleted"));
        QCOMPARE(m_ui.pages.depth(), 0);
    }

    void connectsAChosenTerminalInItsTab()
    {
        m_ui.pageRegistry.add("workspace.ssh", moduleFile(u"Ssh", u"TerminalScreen"));
        // Listens on a free port but never speaks, which keeps an SSH client in Connecting for as
        // long as the test needs.
        QTcpServer silent;
        QVERIFY(silent.listen(QHostAddress::LocalHost));
        SshClientSave save{{}, "Web"};
        // Port 1 has no listener, so the first attempt fails soon.
        save.route.server
            = {.host = "127.0.0.1", .port = 1, .username = "ada", .password = "secret"};
        SshClientsNotifier &clients = m_workspace.store.sshClients;
        // With the id kept in save, the later saveClient() changes this client and adds no second
        // one.
        save.id = clients.saveClient(save).id;
        m_sessions.openers.openSshTerminalTab(save.id);
        WorkspaceSessionsNotifier &sessions = m_sessions.sessions;
        TerminalSession *terminal = sessions.sessions().constFirst().terminal;
        QVERIFY(terminal);
        QTRY_COMPARE(terminal->state(), TerminalSession::Failed);

        // The newest profile counts, and one that connects already is left alone.
        save.name = "Web 1";
        save.route.server.port = silent.serverPort();
        QVERIFY(clients.saveClient(save).result.isOk());
        QCOMPARE(sessions.index(0).data(WorkspaceSessionsNotifier::Name).toString(), "Web 1");
        // The first choice starts the failed terminal again, now with the new port; the second
        // finds it connecting and must not begin anew.
        for (int choice = 0; choice < 2; ++choice) {
            m_sessions.openers.openSshTerminalTab(save.id);
            QCOMPARE(terminal->state(), TerminalSession::Connecting);
        }
        QTRY_VERIFY(silent.hasPendingConnections());
        silent.nextPendingConnection();
        // One connection was taken above. Another within 200 ms would mean that the second choice
        // had connected too.
        QVERIFY(!silent.waitForNewConnection(200));
        QCOMPARE(sessions.count(), 1);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
    }

    void takesThePlaceOfTheForm()
    {
        m_ui.pages.show(moduleFile(u"Ui", u"AppPage"), {{"title", "Form"}});
        // The focus lies somewhere inside the page, so the page itself is found by climbing up to
        // the item with its title.
        QQuickItem *form = m_window.view.activeFocusItem();
        while (form && form->property("title") != "Form")
            form = form->parentItem();
        QVERIFY(form);
        m_sessions.openers.openSavedConnectionSession(m_profile.toMap());
        // Emits the signal with which the form reports its end. A depth of 1 then shows that the
        // workspace stands in its place and not on top of it, which would give 2.
        QMetaObject::invokeMethod(form, "finished", Q_ARG(QVariant, QVariant()));
        QTRY_COMPARE(m_ui.pages.depth(), 1);
        QTRY_COMPARE(m_sessions.sessions.activeDatabase()->status(), DatabaseSession::Connected);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
    }

private:
    // Leaves the workspace with its tabs and confirms the question about closing; it fits only
    // where something is connected or connecting. Callers wait for the depth themselves.
    void leaveByKeyboard()
    {
        m_window.key(Qt::Key_Escape); // one too many after a menu: nothing is asked
        QVERIFY(m_window.press("Back to My Connections"));
        m_window.choose("No", "Yes, close");
    }

    SessionsFixture m_workspace;
    UiHolders &m_ui = m_workspace.ui;
    SessionHolders &m_sessions = m_workspace.sessions;
    ViewWindow m_window{m_ui};
    // The stored copy, whose id the openers need.
    ConnectionSettings m_profile;
};

QTEST_MAIN(TestSessionOpeners)
#include "tst_session_openers.moc"
