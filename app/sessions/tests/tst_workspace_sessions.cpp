/*
 * Tests the list of workspace tabs and the database sessions in it without a window. TabsFixture
 * wires the stored profiles to WorkspaceSessionsNotifier, so a profile saved or deleted through
 * connections reaches the open sessions by itself. The tests change profiles while a session is
 * idle, in a transaction, running a statement or still connecting, and check when it reconnects,
 * waits or lets go. Each test builds a fixture of its own, so no tabs or profiles pass from one to
 * the next.
 */
#include "testing/fixtures/profile_fixture.h"

#include "sessions/workspace_sessions_notifier.h"
#include "store/no_cloud.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "store/profiles/ssh_keys_notifier.h"
#include "testing/servers/relay.h"

#include <QAbstractItemModelTester>
#include <QTest>

// The members build on one another from top to bottom, so their order counts: the cloud services
// point to sync, the notifiers need repositories and writer, and sessions needs the notifiers.
// They are destroyed in reverse.
struct TabsFixture : ProfileFixture
{
    TabsFixture() { connections.load(); }

    // Callers go on with the returned profile, as it carries the id under which it was stored.
    ConnectionSettings save(const ConnectionSettings &profile)
    {
        return connections.saveConnection({profile}).connection;
    }
    // The profile must have been saved before, since the result of find() is used unchecked.
    DatabaseSession *open(const ConnectionSettings &profile)
    {
        const int index = sessions.openSession(connections.find(profile.id)->map(), false);
        return sessions.sessions()[index].database;
    }

    NoSync sync;
    CloudServices cloud{.sync = &sync};
    ProfileRepositories repositories{store, encryption};
    ProfileWriter writer{store, encryption, cloud};
    ConnectionsNotifier connections{repositories, writer};
    SshClientsNotifier sshClients{repositories, writer};
    SshKeysNotifier sshKeys{repositories, writer};
    WorkspaceSessionsNotifier sessions{connections, services, {sshClients, sshKeys, verifier}};
    // Checks the model's signals and indexes at every change, so each test also covers the rules
    // of QAbstractItemModel.
    QAbstractItemModelTester tester{&sessions};
};

// Puts the tabs in one line with the active one in brackets, as in "b [c]", so that one comparison
// covers order and activity.
static QString names(const WorkspaceSessionsNotifier &sessions)
{
    QStringList names;
    for (int i = 0; i < sessions.count(); ++i) {
        const QString name = sessions.index(i).data(WorkspaceSessionsNotifier::Name).toString();
        names.append(i == sessions.activeSessionIndex() ? "[" + name + "]" : name);
    }
    return names.join(' ');
}

class TestWorkspaceSessions : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsTabsInOrder()
    {
        TabsFixture fixture;
        WorkspaceSessionsNotifier &sessions = fixture.sessions;
        for (const char *name : {"a", "b", "c", "d"})
            sessions.openSession({{"id", name}, {"name", name}}, true);
        // A profile that has a tab already gets no second one: the call returns the index of b,
        // and a stays active.
        QCOMPARE(sessions.openSession({{"id", "b"}}, false), 1);
        QCOMPARE(names(sessions), "[a] b c d");

        // The target is counted before the move and names the tab to land in front of: a goes from
        // 0 to before d at 3 and ends at index 2.
        sessions.moveSession(0, 3);
        QCOMPARE(names(sessions), "b c [a] d");
        sessions.moveSession(3, 0);
        QCOMPARE(names(sessions), "d b c [a]");
        // In front of index 2 is where b stands already. Qt's beginMoveRows() refuses such a move,
        // so it has to be left out.
        sessions.moveSession(1, 2); // its own place
        QCOMPARE(names(sessions), "d b c [a]");
        // The active index has to drop from 3 to 2 here, so that a stays the active tab.
        sessions.removeSessionAt(0);
        QCOMPARE(names(sessions), "b c [a]");
        // Here the active tab itself goes, and it is the last one, so the tab before it takes
        // over. Removing the active first tab further down passes the activity to the one after
        // it.
        QCOMPARE(sessions.removeSessionAt(2)->profileId(), "a");
        QCOMPARE(names(sessions), "b [c]");
        sessions.setActiveSessionIndex(0);
        sessions.removeSessionAt(0);
        QCOMPARE(names(sessions), "[c]");
        // One tab is left, so 1 is just past the end; both calls come back with nothing.
        QVERIFY(!sessions.removeSessionAt(1) && !sessions.removeSessionAt(-1));

        // Without a profile id every call opens a tab, each with an id of its own.
        sessions.closeAll();
        for (int i = 0; i < 3; ++i)
            QCOMPARE(sessions.openSession({{"type", "MariaDB"}}, false), i);
        QSet<QString> ids;
        for (const WorkspaceSession &session : sessions.sessions())
            ids.insert(session.id);
        QCOMPARE(ids.size(), 3);
        QCOMPARE(sessions.sessions().first().kind, "MariaDB");
    }

    void followsTheStoredProfile()
    {
        TabsFixture fixture;
        ConnectionSettings profile = fixture.save(postgresProfile());
        // Same settings and name but another id, so whatever goes by name instead of id would hit
        // this session too.
        const ConnectionSettings twin = fixture.save(postgresProfile());
        DatabaseSession *session = fixture.open(profile);
        DatabaseSession *other = fixture.open(twin);
        awaited(session->connectToDatabase());
        awaited(other->connectToDatabase());
        // Compares the text and not the status, so that a failure prints the reason.
        QCOMPARE(session->errorText(), "");
        const QString line = session->engineLine();
        QVERIFY2(QRegularExpression("^PostgreSQL [0-9.]+$").match(line).hasMatch(),
                 qPrintable(line));

        // Another name or database is no other connection.
        profile.name = "Renamed";
        fixture.save(profile);
        QCOMPARE(session->name(), "Renamed");
        // The session has moved to template1 by itself, and storing that same name must not break
        // the connection.
        awaited(session->adapter()->useDatabase("template1"));
        fixture.connections.changeKeys(profile.id, {{"dbName", "template1"}});
        QCOMPARE(session->status(), DatabaseSession::Connected);

        // New settings wait for the end of a transaction.
        awaited(session->adapter()->execute("BEGIN"));
        profile.password = "wrong";
        // The local copy still has the old database; without this the save would undo what
        // changeKeys() stored.
        profile.database = "template1";
        fixture.save(profile);
        QVERIFY(session->settingsWait());
        QCOMPARE(session->status(), DatabaseSession::Connected);
        // An explicit connect does not wait for the transaction: it takes the waiting settings,
        // and the wrong password shows.
        awaited(session->connectToDatabase());
        QVERIFY(!session->settingsWait());
        QCOMPARE(session->status(), DatabaseSession::Error);
        QVERIFY(session->errorText().contains("password"));

        profile.password = postgresProfile().password;
        fixture.save(profile);
        awaited(session->connectToDatabase());
        QCOMPARE(session->status(), DatabaseSession::Connected);
        // No transaction is open now, so a new host ends the connection at once.
        profile.host = "127.0.0.1";
        fixture.save(profile);
        QCOMPARE(session->status(), DatabaseSession::Disconnected);

        // Two profiles may have one name.
        awaited(session->connectToDatabase());
        fixture.connections.deleteConnection(profile.id);
        QCOMPARE(session->status(), DatabaseSession::Disconnected);
        QCOMPARE(other->status(), DatabaseSession::Connected);
    }

    // One that cannot be read at the moment is not deleted.
    void keepsASessionWhoseProfileDoesNotOpen()
    {
        TabsFixture fixture;
        DatabaseSession *session = fixture.open(fixture.save(postgresProfile()));
        awaited(session->connectToDatabase());
        // Makes the stored details unreadable, so load() leaves the profile out of the list just
        // as if it were gone. The session must tell this from a deletion.
        fixture.store.database().execute("UPDATE connections_table SET encrypted_details = 'x'");
        fixture.connections.load();
        QVERIFY(fixture.connections.list().isEmpty());
        QCOMPARE(session->status(), DatabaseSession::Connected);
    }

    void letsWhatRunsComeToItsEnd()
    {
        TabsFixture fixture;
        ConnectionSettings profile = fixture.save(postgresProfile());
        DatabaseSession *session = fixture.open(profile);
        awaited(session->connectToDatabase());
        // Starts a statement that ends in time only through its token.
        const auto runLong = [session](const CancelToken &cancel) {
            return session->adapter()->runIn({}, "SELECT pg_sleep(600)", {.cancel = cancel});
        };
        const CancelToken first;
        auto run = runLong(first);
        profile.host = "127.0.0.1";
        fixture.save(profile);
        QVERIFY(session->settingsWait());
        // Long enough to show that the new settings wait for the statement and not just for a
        // short delay.
        QTest::qWait(400);
        QCOMPARE(session->status(), DatabaseSession::Connected);
        first.cancel();
        QCOMPARE(awaited(std::move(run)).last().error->kind, EngineError::Cancelled);
        // With the statement over, the waiting settings take effect by themselves: the old
        // connection goes and the profile has the new host.
        QTRY_COMPARE(session->status(), DatabaseSession::Disconnected);
        QCOMPARE(session->profile().host, "127.0.0.1");

        awaited(session->connectToDatabase());
        const CancelToken second;
        run = runLong(second);
        // Even deleting the profile leaves a running statement its connection.
        fixture.connections.deleteConnection(profile.id);
        QCOMPARE(session->status(), DatabaseSession::Connected);
        second.cancel();
        // The statement has to be over before the fixture and its session are destroyed.
        awaited(std::move(run));
    }

    void staysOnTheCorrectedServer_data()
    {
        QTest::addColumn<bool>("throughTunnel");
        QTest::newRow("slow server") << false;
        QTest::newRow("slow tunnel") << true;
    }

    void staysOnTheCorrectedServer()
    {
        QFETCH(bool, throughTunnel);
        TabsFixture fixture;
        ConnectionSettings profile = postgresProfile();
        Relay relay(throughTunnel ? SshServers::instance().port(SshServers::Password)
                                  : profile.port);
        // Stalls after the first byte to the server, so the first attempt neither succeeds nor
        // fails until cutAll().
        relay.breakAfter(Relay::ToServer, 1, Relay::Stall);
        profile.name = "First";
        profile.port = relay.port();
        if (throughTunnel) {
            // With a tunnel the relay stands before the SSH server, so the database port goes back
            // to the real one and the hop gets the relay's. This follows useTunnel(), which fills
            // in the route.
            profile.port = PostgresServer::instance().port();
            useTunnel(profile);
            profile.route.server.port = relay.port();
        }
        profile = fixture.save(profile);
        DatabaseSession *session = fixture.open(profile);
        QCoro::Task<void> first = session->connectToDatabase();
        // The attempt must already hang in the relay; otherwise the correction would come before
        // it had begun.
        QTRY_VERIFY(relay.bytesToServer() > 0);
        QCOMPARE(session->status(), DatabaseSession::Connecting);

        ConnectionSettings corrected = mariaDbProfile();
        // The same id makes this a change of the stored profile, although the engine, host and
        // port are new.
        corrected.id = profile.id;
        corrected.name = "Second";
        fixture.save(corrected);
        awaited(session->connectToDatabase());
        const QPointer<DatabaseAdapter> adapter(session->adapter());
        QVERIFY(adapter && adapter->engineType() == "mysql");
        // Only now does the first attempt come to an end, long after the second has connected. Its
        // late failure must touch neither status nor adapter.
        relay.cutAll();
        awaited(std::move(first));
        QTest::qWait(50);
        QCOMPARE(session->status(), DatabaseSession::Connected);
        QVERIFY(adapter && session->adapter() == adapter);
        QCOMPARE(session->name(), "Second");
        QCOMPARE(session->hostLine(), "localhost:" + QString::number(corrected.port));
        QCOMPARE(session->details()["type"], "MariaDB");
        // The version is asked of MariaDB directly, so a value left over from the first server
        // would show.
        QCOMPARE(session->serverVersion(),
                 MariaDbServer::instance().query("SELECT VERSION()").trimmed());
    }

    void endsTheAttemptBefore()
    {
        TabsFixture fixture;
        DatabaseSession *session = fixture.open(fixture.save(postgresProfile()));
        QCoro::Task<void> first = session->connectToDatabase();
        // The second call overtakes the first while that is still connecting. Whatever the first
        // does when it ends, the adapter has to remain the one of the second.
        awaited(session->connectToDatabase());
        DatabaseAdapter *adapter = session->adapter();
        awaited(std::move(first));
        QCOMPARE(session->status(), DatabaseSession::Connected);
        QCOMPARE(session->adapter(), adapter);

        session->reconnect();
        // A close right after a reconnect wins: the attempt under way may not bring the connection
        // back later.
        session->close();
        QTest::qWait(50);
        QCOMPARE(session->status(), DatabaseSession::Disconnected);
        session->reconnect();
        // Destroys the session in the middle of an attempt. There is nothing left to compare; the
        // wait lets the rest of the attempt run, which must not reach for the session any more.
        fixture.sessions.closeAll(); // while it connects
        QTest::qWait(50);
    }
};

// Sockets and coroutines need an event loop but no display, so a core application is enough.
QTEST_GUILESS_MAIN(TestWorkspaceSessions)
#include "tst_workspace_sessions.moc"
