/*
 * Fills a real database with connections, clients, folders, tabs, queries and a known host, then
 * deletes some or all of it through ClearAppData. The checks look at three places: the lists in
 * memory, the rows in the tables, and the raw bytes of the file, where deleted text could linger.
 * Being signed in changes what is expected, because a deletion must then be remembered for the
 * next sync. An empty string from clearSelected() means success, other texts are the error.
 */
#include "shell/clear_app_data.h"
#include "store/history/query_tab_dao.h"
#include "testing/fixtures/sessions_fixture.h"

#include <QTest>

struct SignedIn : Account
{
    QString userId() const override { return id; }
    QCoro::Task<QString> endOtherSessions() override { co_return QString(); }
    QString id = "ada";
};

// A program with something of every kind.
struct Program : SessionsFixture
{
    // The vault is opened before the entries are added, since a connection's details are stored
    // sealed.
    Program()
    {
        awaited(store.vault.refresh());
        SqliteDatabase &database = store.store.database();
        store.sshClients.addClient({{"id", "client"}, {"name", "Jump"}, {"host", "jump.internal"}});
        store.connections.addConnection(
            {{"id", "shop"}, {"name", "Shop"}, {"type", "MySQL"}, {"linkedSshClientId", "client"}});
        store.folders.addFolder("Production", "connection");
        store.folders.addFolder("Servers", "ssh");
        // The two rows differ in the bookmarked column: 'run' has 0 and is plain history, 'saved'
        // has 1 and is a saved query.
        database.execute("INSERT INTO query_history (uuid, connection_name, query, status,"
                         " duration_ms, bookmarked, executed_at) VALUES"
                         " ('run', 'Shop', 'SELECT recent_run', 'success', 1, 0, ''),"
                         " ('saved', 'Shop', 'SELECT saved_query', 'success', 1, 1, '')");
        database.execute("INSERT INTO known_hosts_table VALUES ('h', 'aa', 22, 'bb', '', '')");
        tabs.saveTabs("shop", {{{.id = "t", .title = "A", .text = "SELECT open_tab"}}, {}});
    }

    // The text is put right behind FROM, so it may bring its own WHERE.
    int count(const QByteArray &from)
    {
        SqliteStatement rows = store.store.database().prepare("SELECT count(*) FROM " + from);
        rows.next();
        return int(rows.integer(0));
    }

    // Searches the bytes and not the tables, because SQLite can leave the content of deleted rows
    // in the file. A file that cannot be opened counts as not holding the text.
    bool fileHolds(const QByteArray &text) const
    {
        QFile file(store.store.filePath());
        return file.open(QIODevice::ReadOnly) && file.readAll().contains(text);
    }

    QByteArray sealedDetails()
    {
        SqliteStatement row
            = store.store.database().prepare("SELECT encrypted_details FROM connections_table");
        row.next();
        return row.bytes(0).toByteArray();
    }

    SignedIn account;
    QueryTabDao tabs{store.store, store.encryption};
    // Counts the calls of the function given to ClearAppData. It is expected to run after
    // everything was deleted, and not for single kinds or after a failure.
    int wipes = 0;
    ClearAppData clear{store, sessions.history, [this] { ++wipes; }};
};

class TestClearAppData : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void deletesConnectionsForGood_data()
    {
        QTest::addColumn<bool>("isSignedIn");
        QTest::newRow("signed out") << false;
        QTest::newRow("signed in") << true;
    }
    void deletesConnectionsForGood()
    {
        QFETCH(bool, isSignedIn);
        Program program;
        if (isSignedIn)
            program.store.cloud.account = &program.account;
        // Read before the deletion, as the column is needed afterwards to search the file for it.
        const QByteArray details = program.sealedDetails();
        QVERIFY(program.fileHolds(details) && program.fileHolds("open_tab"));
        QCOMPARE(program.clear.clearSelected(ClearAppData::Connections, false), "");
        QVERIFY(program.store.connections.list().isEmpty());
        QVERIFY(!program.fileHolds(details) && !program.fileHolds("open_tab"));
        // While signed in, the row itself stays behind for the sync, but its sealed details must
        // be gone from the file all the same.
        QCOMPARE(program.count("connections_table"), isSignedIn ? 1 : 0);
        // Only folders not marked as deleted are counted, so the expected number is the same
        // whether signed in or out. The SSH folder and the client belong to another kind and stay.
        QCOMPARE(program.count("folders_table WHERE type = 'connection' AND sync_deleted = 0"), 0);
        QCOMPARE(program.count("folders_table WHERE type = 'ssh' AND sync_deleted = 0"), 1);
        QCOMPARE(program.store.sshClients.list().size(), 1);

        // Its editor is still open, and saves.
        program.tabs.saveTabs("shop", {{{.id = "t", .title = "A", .text = "SELECT open_tab"}}, {}});
        // Tabs of a connection that is gone must not be written again, or the deleted text would
        // return.
        QVERIFY(!program.fileHolds("open_tab"));
        QCOMPARE(program.wipes, 0);
    }

    void takesLinksToSshClientsAlong()
    {
        Program program;
        QCOMPARE(program.clear.clearSelected(ClearAppData::SshClients, false), "");
        QVERIFY(program.store.sshClients.list().isEmpty());
        // The connection itself survives, and only its link to the deleted client is emptied.
        const QJsonObject shop = program.store.connections.find("shop")->map();
        QVERIFY(shop["linkedSshClientId"].toString().isEmpty());
    }

    void needsNoKey_data()
    {
        QTest::addColumn<int>("kinds");
        QTest::addColumn<bool>("opensAgain");
        QTest::newRow("SSH clients") << int(ClearAppData::SshClients) << false;
        QTest::newRow("all") << int(ClearAppData::AllKinds) << true;
    }
    void needsNoKey()
    {
        QFETCH(int, kinds);
        QFETCH(bool, opensAgain);
        Program program;
        program.secrets.entries.clear();
        // A second set of stores opens the same folder after the key was taken away. It reports
        // KeyMissing, and deleting has to work in that state too.
        StoreHolders later(program.folder.path(), &program.secrets, program.preferences);
        awaited(later.vault.refresh());
        QCOMPARE(later.vault.state().problem, StoreProblem::KeyMissing);
        QueryHistoryNotifier history(later.store, program.preferences, program.ui.settings,
                                     later.cloud);
        ClearAppData clear(later, history, {});
        QCOMPARE(clear.clearSelected(kinds, opensAgain), "");
        // Counted through the first program's database, which shows that the deletion reached the
        // shared file.
        QCOMPARE(program.count("ssh_clients_table"), 0);
        // Compares two truths: with opensAgain the vault has to become unlocked, which may take a
        // while; without it the vault must not be unlocked.
        QTRY_COMPARE(later.vault.state().status == VaultStatus::Unlocked, opensAgain);
    }

    void keepsRunsAndSavedQueriesApart()
    {
        Program program;
        QCOMPARE(program.clear.clearSelected(ClearAppData::QueryHistory, false), "");
        // Clearing the history takes the run without a bookmark and leaves the bookmarked one.
        QVERIFY(!program.fileHolds("recent_run") && program.fileHolds("saved_query"));
        program.store.cloud.account = &program.account;
        // What cannot be noted stays.
        program.preferences.error = "The disk is full";
        // While signed in, the deleted id has to be noted in the preferences. If that fails, the
        // query must stay, and the reason is handed back.
        QCOMPARE(program.clear.clearSelected(ClearAppData::SavedQueries, false),
                 "The disk is full");
        QVERIFY(program.fileHolds("saved_query"));
        program.preferences.error.clear();
        QCOMPARE(program.clear.clearSelected(ClearAppData::SavedQueries, false), "");
        QVERIFY(!program.fileHolds("saved_query"));
        // Else the next sync would bring it back.
        QCOMPARE(program.store.preferences.value("sync_deleted_saved_query_ids").toStringList(),
                 QStringList{"saved"});
    }

    void leavesTheAccountAloneWhileSignedOut()
    {
        Program program;
        QCOMPARE(program.clear.clearSelected(ClearAppData::AllKinds, true), "");
        // An invalid value means that the key was never written: without an account there is no
        // sync to tell. For the same reason the connection's row goes entirely.
        QVERIFY(!program.store.preferences.value("sync_deleted_saved_query_ids").isValid());
        QCOMPARE(program.count("connections_table"), 0);
    }

    void deletesEverythingOrNothing()
    {
        Program program;
        // The trigger makes one table refuse its deletion. The other tables must then keep their
        // rows too, so both history entries and the connection are still there, and the trigger's
        // own message comes back as the error.
        program.store.store.database().execute(
            "CREATE TRIGGER refuse BEFORE DELETE ON known_hosts_table"
            " BEGIN SELECT raise(ABORT, 'no way'); END");
        QCOMPARE(program.clear.clearSelected(ClearAppData::AllKinds, true), "no way");
        QCOMPARE(program.wipes, 0);
        QCOMPARE(program.store.connections.list().size(), 1);
        QCOMPARE(program.count("query_history"), 2);

        program.store.store.database().execute("DROP TRIGGER refuse");
        QCOMPARE(program.clear.clearSelected(ClearAppData::AllKinds, true), "");
        // One call in total: the refused attempt before did not count.
        QCOMPARE(program.wipes, 1);
        for (const char *table : {"connections_table", "ssh_clients_table", "folders_table",
                                  "query_tabs_table", "query_history", "known_hosts_table"})
            QCOMPARE(program.count(table), 0);
    }
};

QTEST_MAIN(TestClearAppData)
#include "tst_clear_app_data.moc"
