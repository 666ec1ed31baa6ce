/*
 * Checks how profiles are stored, read, deleted and written as a group. The first tests call the
 * repositories directly and compare what comes back with the maps put in, or look for secrets in
 * the raw file. Later ones put ProfileWriter and the notifiers on top, where a write names the
 * lists it touches, runs as one transaction, reloads those lists and reports one change to the
 * sync service. The tests share no state, as each has its own StoreFixture with a file and a key;
 * triggers and direct SQL stand in for failures and for other writers.
 */
#include "store_fixture.h"

#include "store/cloud_services.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/folders_notifier.h"
#include "store/profiles/ssh_clients_notifier.h"

#include <QJsonArray>

// Has microseconds and a written-out offset, unlike the local times ending in Z. It must come back
// character for character, so a round trip through a date type would show.
static const QString cloudTime = "2026-03-01T10:20:30.123456+00:00";

// Counts reports instead of passing them on, which lets a test see that a group of writes is
// reported once and a failed one not at all.
struct CountingSync : SyncService
{
    void notifyLocalChange() override { ++changes; }
    int changes = 0;
};

class TestProfiles : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsConnections()
    {
        StoreFixture fixture;
        ConnectionDao &connections = fixture.repositories.connections;
        // Holds quotes, a line break, an emoji and a key that the profile does not know, with a
        // null inside an array. The whole object has to survive encryption and JSON unchanged.
        const QJsonObject details{{"dbPort", 5432},
                                  {"dbPassword", "it's \"quoted\" 🔑\n"},
                                  {"unknown", QJsonArray{1, QJsonValue(), 2.5}}};
        QJsonObject profile = details;
        profile["id"] = "c";
        profile["name"] = "Shop 🛒";
        profile["type"] = "PostgreSQL";
        // This is 4294198070, above the 2147483647 that a signed 32-bit number can hold, so it
        // would be damaged anywhere the colour passes through an int.
        profile["color"] = 0xFFF44336LL;
        profile["active"] = true;
        connections.insertConnection(profile);
        // The password contains this word, so finding it would mean that the details were written
        // unencrypted.
        QVERIFY(!fixture.fileBytes().contains("quoted"));

        QJsonObject map = connections.loadAllDecrypted().rows.first().map();
        for (const QString &key : profile.keys())
            QCOMPARE(map[key], profile[key]);
        // The profile did not set this: a new row is marked as not yet synced.
        QCOMPARE(map["sync_dirty"], 1);

        map["folder_id"] = "f";
        map["sync_dirty"] = 0;
        // Giving a cloud time makes this a write that comes from the cloud. The row takes that
        // time as its own and keeps the sync_dirty 0 of the map, so it is not sent back.
        QCOMPARE(connections.updateConnection("c", map, cloudTime), 1);
        const auto stored = connections.loadById("c");
        QCOMPARE(stored->folderId, "f");
        QCOMPARE(stored->updatedAt, cloudTime);
        QCOMPARE(stored->sync.lastCloudUpdatedAt, cloudTime);
        QCOMPARE(stored->sync.dirty, 0);

        // An edit of the user keeps the cloud time, which the map carries.
        QCOMPARE(connections.updateConnection("c", stored->map()), 1);
        // The map still carried sync_dirty 0. Without a cloud time the update overrules that,
        // since an edit of the user must be sent.
        const SyncColumns edited = connections.loadById("c")->sync;
        QCOMPARE(edited.lastCloudUpdatedAt, cloudTime);
        QCOMPARE(edited.dirty, 1);
        QVERIFY(edited.lastLocalChangeAt.endsWith('Z'));
        QVERIFY(!connections.loadById("no such id"));
    }

    void keepsTheOtherKinds()
    {
        StoreFixture fixture;
        ProfileRepositories &repositories = fixture.repositories;
        // No id is given here; the repository supplies one, and loadById() below finds the row by
        // it.
        repositories.sshClients.insertClient(
            {{"name", "Web"}, {"port", 2222}, {"password", "p\"w"}, {"folder_id", "f"}});
        const SshClientProfile client = repositories.sshClients.loadAllDecrypted().rows.first();
        QCOMPARE(client.map()["port"], 2222);
        QCOMPARE(client.map()["password"], "p\"w");
        QCOMPARE(client.map()["folder_id"], "f");
        QCOMPARE(repositories.sshClients.loadById(client.id)->createdAt, client.createdAt);
        // The creation time carries no Z, unlike the time of the last local change.
        QVERIFY(!client.createdAt.endsWith('Z'));

        repositories.sshKeys.insertKey(
            {{"id", "k"}, {"name", "Key"}, {"private_key", "-----\nümlaut"}, {"passphrase", ""}});
        // An empty passphrase comes back as null, so a key without one looks the same however the
        // form left the field.
        QVERIFY(repositories.sshKeys.loadAllDecrypted().rows.first().passphrase.isNull());
        // The blanks around the passphrase belong to it; trimming them would make the key
        // impossible to open.
        repositories.sshKeys.updateKey(
            "k", {{"name", "Key"}, {"private_key", "-----"}, {"passphrase", " x "}});
        const SshKeyRecord key = repositories.sshKeys.loadAllDecrypted().rows.first();
        QCOMPARE(key.privateKey, "-----");
        QCOMPARE(key.passphrase, " x ");
        // Neither map named a type, so this is the default.
        QCOMPARE(key.keyType, "RSA");

        repositories.storageHosts.insertHost({{"name", "Files"},
                                              {"protocol", "SFTP"},
                                              {"createdAt", "2024-05-06T07:08:09.123456"},
                                              {"fields",
                                               QJsonObject{{"Port", 22},
                                                           {"Password", QJsonValue()},
                                                           {"Address", "ftp.example"},
                                                           {"passive", true}}}});
        const StorageHost host = repositories.storageHosts.loadAllDecrypted().rows.first();
        // Field values are read back as text: 22 becomes "22", true becomes "true", and null
        // becomes an empty text while its key stays.
        QCOMPARE(host.fields,
                 (QMap<QString, QString>{{"Port", "22"},
                                         {"Password", ""},
                                         {"Address", "ftp.example"},
                                         {"passive", "true"}}));
        // QDateTime keeps milliseconds, so .123456 is read as 123.
        QCOMPARE(host.createdAt, QDateTime({2024, 5, 6}, {7, 8, 9, 123}));
    }

    void refusesBadMaps_data()
    {
        QTest::addColumn<QJsonObject>("profile");
        // Each row has one fault in an otherwise usable map, so a refusal can be traced to it.
        QTest::newRow("no name") << QJsonObject{{"type", "MySQL"}};
        QTest::newRow("number as name") << QJsonObject{{"name", 1}, {"type", "MySQL"}};
        QTest::newRow("number as folder")
            << QJsonObject{{"name", "a"}, {"type", "MySQL"}, {"folder_id", 3}};
        QTest::newRow("text as flag")
            << QJsonObject{{"name", "a"}, {"type", "MySQL"}, {"sync_dirty", "yes"}};
    }
    void refusesBadMaps()
    {
        QFETCH(QJsonObject, profile);
        StoreFixture fixture;
        ConnectionDao &connections = fixture.repositories.connections;
        QVERIFY_THROWS_EXCEPTION(StoreError, connections.insertConnection(profile));
        // There is no row "c", yet this throws instead of returning 0: the map is checked whether
        // or not the row exists.
        QVERIFY_THROWS_EXCEPTION(StoreError, connections.updateConnection("c", profile));
        QCOMPARE(connections.loadAllDecrypted().rows.size(), 0);
    }

    void countsRowsThatDoNotOpen()
    {
        StoreFixture fixture;
        EncryptionService other;
        other.setKeyMaterial(otherKey());
        // Nine values that fail at different stages: empty, cut off, not base64, too short, bad
        // UTF-8, sealed with another key, or opened but holding an array instead of an object.
        // Both the old and the new form occur.
        const QList<QByteArray> values = {"",
                                          "2:",
                                          "no base64!",
                                          "2:AAAA",
                                          oldValue("[1]"),
                                          oldValue("\xff{}"),
                                          oldValue("{}", otherKey()),
                                          other.encrypt("{}"),
                                          fixture.encryption.encrypt("[1]")};
        // One good row among the bad ones, to show that a value which does not open costs its own
        // row and not the whole list.
        fixture.repositories.connections.insertConnection({{"name", "good"}, {"type", "MySQL"}});
        for (const QByteArray &value : values) {
            fixture.store.database().run("INSERT INTO connections_table (id, name, type,"
                                         " color_value, is_active, encrypted_details)"
                                         " VALUES (?, '', '', 0, 0, ?)",
                                         generateUuidV4(), value);
        }
        const auto loaded = fixture.repositories.connections.loadAllDecrypted();
        QCOMPARE(loaded.rows.size(), 1);
        // The empty value counts here too, because its row is not marked as deleted. Rows emptied
        // by a soft delete are left out of this count.
        QCOMPARE(loaded.unreadableCount, values.size());
    }

    void deletesLeaveNoSecrets()
    {
        StoreFixture fixture;
        ProfileRepositories &repositories = fixture.repositories;
        SqliteDatabase &database = fixture.store.database();
        // The same id is used in each table, so a delete that reached the wrong one would show in
        // the counts below.
        const QJsonObject connection{{"id", "x"}, {"name", "a"}, {"type", "b"}, {"pw", "secret"}};
        const QJsonObject client{{"id", "x"}, {"name", "a"}, {"password", "secret"}};
        const QJsonObject key{
            {"id", "x"}, {"name", "a"}, {"private_key", "secret"}, {"passphrase", "secret"}};
        const QJsonObject host{{"id", "x"},
                               {"name", "a"},
                               {"protocol", "SFTP"},
                               {"fields", QJsonObject{{"Password", "secret"}}}};
        repositories.connections.insertConnection(connection);
        repositories.sshClients.insertClient(client);
        repositories.sshKeys.insertKey(key);
        repositories.storageHosts.insertHost(host);
        database.run(
            "INSERT INTO query_tabs_table (id, connection_id, title, query_text, tab_index,"
            " created_at) VALUES ('t', 'x', '', 'SELECT secret', 0, '')");

        // The query text lies in plain in a tab of the connection, so deleting the connection has
        // to remove its tabs as well.
        QList<QByteArray> secrets = {"SELECT secret"};
        // Collects the sealed values as stored. Those must vanish too, since whoever has the key
        // could still open them.
        SqliteStatement stored
            = database.prepare("SELECT encrypted_details FROM connections_table UNION ALL"
                               " SELECT encrypted_details FROM ssh_clients_table UNION ALL"
                               " SELECT encrypted_fields FROM storage_hosts_table UNION ALL"
                               " SELECT encrypted_private_key FROM ssh_keys_table UNION ALL"
                               " SELECT encrypted_passphrase FROM ssh_keys_table");
        while (stored.next())
            secrets.append(stored.bytes(0).toByteArray());
        // The query text and five sealed columns. A smaller number would mean that a secret goes
        // unchecked.
        QCOMPARE(secrets.size(), 6);
        // Proves that each one can be found before the delete; otherwise its absence afterwards
        // would say nothing.
        for (const QByteArray &secret : secrets)
            QVERIFY(fixture.fileBytes().contains(secret));

        QCOMPARE(repositories.connections.softDelete("x"), 1);
        QCOMPARE(repositories.sshClients.softDelete("x"), 1);
        QCOMPARE(repositories.sshKeys.softDelete("x"), 1);
        QCOMPARE(repositories.storageHosts.softDeleteHost("x"), 1);
        // Searches the raw bytes, so a value that merely moved to a free page of the file is
        // noticed as well.
        for (const QByteArray &secret : secrets)
            QVERIFY(!fixture.fileBytes().contains(secret));

        // An open form may still save what was deleted meanwhile.
        QCOMPARE(repositories.connections.updateConnection("x", connection), 0);
        // 0 rows changed: a late save must not bring the deleted profile back with its secrets.
        QCOMPARE(repositories.sshClients.updateClient("x", client), 0);
        QCOMPARE(repositories.sshKeys.updateKey("x", key), 0);
        QCOMPARE(repositories.storageHosts.updateHost("x", host), 0);
        // The emptied rows are skipped and not reported as damaged, though their details can no
        // longer be opened.
        QCOMPARE(repositories.connections.loadAllDecrypted().unreadableCount, 0);
        // The row itself stays with its mark, so that the sync can still pass on the deletion.
        QCOMPARE(repositories.connections.loadById("x")->sync.deleted, 1);
    }

    void foldersLetTheirProfilesGo()
    {
        StoreFixture fixture;
        ProfileRepositories &repositories = fixture.repositories;
        // Folder and client share an id, so "deleted" and "kept" name both below.
        for (const char *folder : {"deleted", "kept"}) {
            repositories.folders.insertFolder({{"id", folder}, {"name", folder}});
            repositories.sshClients.insertClient(
                {{"id", folder}, {"name", "a"}, {"folder_id", folder}});
        }
        QCOMPARE(repositories.folders.deleteFolderRecord("deleted"), 1);
        // Renaming a deleted folder changes no row and does not bring it back.
        QCOMPARE(repositories.folders.renameFolder("deleted", "back"), 0);
        QCOMPARE(repositories.folders.loadAll().rows.size(), 1);
        // The client survives its folder and merely loses the reference to it.
        QVERIFY(repositories.sshClients.loadById("deleted")->folderId.isNull());
        QCOMPARE(repositories.sshClients.loadById("kept")->folderId, "kept");
    }

    void readsAnewWhatWasWrittenBehindAReadAhead()
    {
        StoreFixture fixture;
        ConnectionDao &connections = fixture.repositories.connections;
        const QJsonObject profile{{"name", "a"}, {"type", "b"}};
        const auto count = [&connections] { return connections.loadAllDecrypted().rows.size(); };
        // Enough rows that reading ahead takes more than one step, which the half-finished case
        // below relies on.
        for (int number = 0; number < 500; ++number)
            connections.insertConnection(profile);
        // readSomeAhead() reads a portion and returns true as long as there is more, so this loop
        // runs to the end.
        const auto readAhead = [&connections] {
            while (connections.readSomeAhead()) { }
        };
        readAhead();
        QCOMPARE(count(), 500);
        // Direct SQL changes two neighbouring rows after the read-ahead, so rows handed out from
        // it would be out of date.
        fixture.store.database().execute(
            "UPDATE connections_table SET encrypted_details = 'x' WHERE rowid IN (200, 201)");
        readAhead();
        // The first call can use what was read ahead, the second has to read for itself. Both must
        // give the same ids in the same order, with no row lost or doubled between two portions.
        const LoadedRows<ConnectionProfile> ahead = connections.loadAllDecrypted();
        const LoadedRows<ConnectionProfile> atOnce = connections.loadAllDecrypted();
        QCOMPARE(ahead.unreadableCount, 2);
        QVERIFY(std::ranges::equal(ahead.rows, atOnce.rows, {}, &ConnectionProfile::id,
                                   &ConnectionProfile::id));
        fixture.store.database().execute(
            "DELETE FROM connections_table WHERE encrypted_details = 'x'");
        readAhead();
        // 500 rows less 2 plus 1 make 499. The insert comes after the read-ahead, so 498 here
        // would mean that old rows were handed out.
        connections.insertConnection(profile);
        QCOMPARE(count(), 499);
        // Stops after one portion; the count that follows must still cover the whole table.
        QVERIFY(connections.readSomeAhead()); // and the rest is not read
        QCOMPARE(count(), 499);
        readAhead();
        // A second store on the same file has its own connection, so the repository must also
        // notice changes it did not make itself.
        LocalStore worker(fixture.folder.path());
        ConnectionDao(worker, fixture.encryption).insertConnection(profile);
        QCOMPARE(count(), 500);
        readAhead();
        // The rows are already read ahead, but without the key they must not be handed out.
        fixture.encryption.forgetKeyMaterial();
        QVERIFY_THROWS_EXCEPTION(VaultLockedException, count());
    }

    void clearsEverything_data()
    {
        QTest::addColumn<bool>("mark");
        QTest::newRow("plain") << false;
        QTest::newRow("marked for sync") << true;
    }
    void clearsEverything()
    {
        QFETCH(bool, mark);
        StoreFixture fixture;
        fixture.repositories.connections.insertConnection({{"name", "a"}, {"type", "b"}});
        // With the mark the row stays behind with empty details, so that the sync can learn of the
        // deletion; without it the row is gone. Either way nothing is left to load.
        fixture.store.clearAllData(mark);
        QCOMPARE(fixture.repositories.connections.loadAllDecrypted().rows.size(), 0);
        SqliteStatement marks = fixture.store.database().prepare(
            "SELECT count(*) FROM connections_table WHERE encrypted_details = ''");
        QVERIFY(marks.next());
        QCOMPARE(marks.integer(0), mark ? 1 : 0);
    }

    void storesAllOfAWriteOrNothing()
    {
        StoreFixture fixture;
        CountingSync sync;
        const CloudServices cloud{.sync = &sync};
        ProfileWriter writer(fixture.store, fixture.encryption, cloud);
        ConnectionsNotifier connections(fixture.repositories, writer);
        SshClientsNotifier clients(fixture.repositories, writer);
        FoldersNotifier folders(fixture.repositories, writer);
        // A list counts as loading until it has been loaded for the first time.
        QVERIFY(connections.isLoading());
        // Writes to three tables and returns the result of the last insert, which the writer takes
        // as the outcome of the whole.
        const auto saveThree = [&fixture] {
            fixture.repositories.folders.insertFolder({{"id", "f"}, {"name", "Folder"}});
            fixture.repositories.connections.insertConnection({{"name", "a"}, {"type", "b"}});
            return fixture.repositories.sshClients.insertClient({{"id", "s"}, {"name", "a"}});
        };
        const ProfileLists touched
            = ProfileList::Connections | ProfileList::Folders | ProfileList::SshClients;

        // Blocks the last of the three inserts, so the folder and the connection are already
        // written when the failure comes and have to be rolled back.
        fixture.store.database().execute("CREATE TRIGGER full BEFORE INSERT ON ssh_clients_table"
                                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        // The writer catches the error and returns it as a result with SQLite's own text.
        const WriteResult failed = writer.write(touched, saveThree);
        QCOMPARE(failed.outcome, WriteResult::Failed);
        QCOMPARE(failed.errorText, "disk full");
        // Loaded by hand to look at the table itself, as a failed write need not have refreshed
        // the list.
        folders.load();
        QCOMPARE(folders.list().size(), 0);
        QCOMPARE(sync.changes, 0);

        fixture.store.database().execute("DROP TRIGGER full");
        QVERIFY(writer.write(touched, saveThree).isOk());
        // One entry in each list, without a call to load(): the writer has reloaded the lists
        // named in touched.
        QCOMPARE(folders.list().size() + connections.list().size() + clients.list().size(), 3);
        QVERIFY(!connections.isLoading());
        // Three rows were written, but the sync service is told once for the transaction.
        QCOMPARE(sync.changes, 1);

        // The row that matters is gone: what came before it in the transaction goes too.
        const WriteResult gone = writer.write(touched, [&fixture]() -> qint64 {
            fixture.repositories.folders.deleteFolderRecord("f");
            return fixture.repositories.sshClients.updateClient("deleted", {{"name", "a"}});
        });
        // The update changed 0 rows, which the writer takes as Gone. It then undoes the folder's
        // deletion as well, so that list keeps its entry and no change is reported.
        QCOMPARE(gone.outcome, WriteResult::Gone);
        QCOMPARE(folders.list().size(), 1);
        QCOMPARE(sync.changes, 1);

        // Without the key the lists stay as they are.
        fixture.encryption.forgetKeyMaterial();
        QCOMPARE(writer.write(touched, saveThree).errorText,
                 "VaultLockedException: Security vault is locked.");
        // Loading without the key fails quietly and keeps the entries shown so far, instead of
        // presenting an empty list.
        connections.load();
        QCOMPARE(connections.list().size(), 1);
    }
};

QTEST_GUILESS_MAIN(TestProfiles)
#include "tst_profiles.moc"
