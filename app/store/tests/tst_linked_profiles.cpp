/*
 * Checks that connections and SFTP profiles linked to an SSH client carry a copy of its route, and
 * that the copies stay in step with it. Changes go through the notifiers and their shared
 * ProfileWriter; the results are then mostly read back from the repositories, so that stored rows
 * are compared and not just lists in memory. Saving a client reaches its linked profiles, saving a
 * linked SFTP profile reaches its client, and deleting a client cuts the links but leaves the
 * route. SQLite triggers that raise an error show that such a write happens as a whole or not at
 * all.
 */
#include "store_fixture.h"

#include "store/cloud_services.h"
#include "store/profiles/folders_notifier.h"
#include "store/profiles/linked_profiles.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "store/profiles/storage_hosts_notifier.h"

#include <QJsonDocument>

// Lets the writer report local changes without any sync being started by them.
struct SilentSync : SyncService
{
    void notifyLocalChange() override { }
};

// The blanks around the password are deliberate: they have to survive every copy, so no step may
// trim it.
static const QJsonObject clientRoute{
    {"host", "bastion.example"}, {"port", 2222},          {"username", "ada"},
    {"authMethod", "password"},  {"password", " blank "}, {"useJumpHost", true},
    {"jumpHost", "jump"},        {"jumpPort", 2200},      {"jumpUsername", "bob"},
    {"jumpPassword", "hop"},     {"useProxy", true},      {"proxyType", "http"},
    {"proxyHost", "proxy"},      {"proxyPort", 3128}};

// The names under which a connection keeps the same route.
static const QJsonObject connectionRoute{
    {"sshHost", "bastion.example"}, {"sshPort", 2222},          {"sshUsername", "ada"},
    {"sshAuthMethod", "password"},  {"sshPassword", " blank "}, {"useJumpHost", true},
    {"jumpHost", "jump"},           {"jumpPort", 2200},         {"jumpUsername", "bob"},
    {"jumpPassword", "hop"},        {"useProxy", true},         {"proxyType", "http"},
    {"proxyHost", "proxy"},         {"proxyPort", 3128}};

// A client in a folder with two linked connections, a linked SFTP profile, a deleted connection
// that was linked, and one that is linked to nothing.
struct LinkedFixture : StoreFixture
{
    LinkedFixture()
    {
        repositories.folders.insertFolder({{"id", "f"}, {"name", "Servers"}, {"type", "ssh"}});
        // The "unknown" key stands for data that the program has no field for. It has to survive
        // updates and saves.
        repositories.sshClients.insertClient({{"id", "client"},
                                              {"name", "bastion"},
                                              {"host", "old"},
                                              {"folder_id", "f"},
                                              {"unknown", 7}});
        for (const char *id : {"one", "two", "deleted", "free"}) {
            // "free" uses the same old SSH host as the others but has a null link. It must stay
            // unchanged, which shows that the link decides and not an equal host.
            const bool linked = QByteArray(id) != "free";
            repositories.connections.insertConnection(
                {{"id", id},
                 {"name", QString("Orders ") + id},
                 {"type", "PostgreSQL"},
                 {"dbHost", "db"},
                 {"useSSH", true},
                 {"sshHost", "old"},
                 {"linkedSshClientId", linked ? QJsonValue("client") : QJsonValue()}});
        }
        // The row stays in the table with its link, so a change of the client could still reach
        // it.
        repositories.connections.softDelete("deleted");
        repositories.storageHosts.insertHost(
            {{"id", "files"},
             {"name", "Files"},
             {"protocol", "SFTP"},
             {"fields",
              QJsonObject{{"Address", "old"}, {"Path", "/srv"}, {"linkedSshClientId", "client"}}}});
        // The rows above went in through the repositories, past the notifier, so its list has to
        // be loaded from them.
        clients.load();
    }

    QJsonObject connection(const QString &id)
    {
        return repositories.connections.loadById(id)->map();
    }
    QMap<QString, QString> sftpFields()
    {
        // Takes the first stored host, which the tests expect to be "files". The list must not be
        // empty, and a test that adds hosts depends on their order.
        return repositories.storageHosts.loadAllDecrypted().rows.first().fields;
    }

    // The order of these members matters: cloud points to sync, writer is given cloud, and both
    // notifiers are given writer.
    SilentSync sync;
    CloudServices cloud{.sync = &sync};
    ProfileWriter writer{store, encryption, cloud};
    SshClientsNotifier clients{repositories, writer};
    FoldersNotifier folders{repositories, writer};
};

// Compares only the keys in expected, so others in map go unnoticed. An absent key reads as
// undefined, which is not equal to null. A failed QCOMPARE returns from this helper only; the
// calling test is marked as failed but goes on.
static void compareKeys(const QJsonObject &map, const QJsonObject &expected)
{
    for (auto entry = expected.begin(); entry != expected.end(); ++entry)
        QCOMPARE(map[entry.key()], entry.value());
}

// A client with jump host, proxy and key file.
static const QJsonObject keyFileRoute = [] {
    // clientRoute is ready here because statics of one source file are initialised from top to
    // bottom.
    QJsonObject route = clientRoute;
    route["authMethod"] = "privateKey";
    route["privateKeySource"] = "file";
    route["privateKeyPath"] = "/keys/id";
    route["password"] = "";
    return route;
}();

class TestLinkedProfiles : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void followTheirClient()
    {
        LinkedFixture fixture;
        QVERIFY(fixture.clients.updateClient("client", clientRoute).isOk());

        const QJsonObject client = fixture.clients.list().first().map();
        compareKeys(client, clientRoute);
        // None of these keys is in clientRoute, so an update must merge into the stored client and
        // not replace it.
        compareKeys(client, {{"name", "bastion"}, {"folder_id", "f"}, {"unknown", 7}});
        for (const QString id : {"one", "two"}) {
            const QJsonObject connection = fixture.connection(id);
            compareKeys(connection, connectionRoute);
            compareKeys(connection,
                        {{"name", "Orders " + id},
                         {"dbHost", "db"},
                         {"useSSH", true},
                         {"linkedSshClientId", "client"}});
        }
        compareKeys(fixture.connection("free"), {{"sshHost", "old"}});
        // The update must not bring a deleted connection back.
        QCOMPARE(fixture.repositories.connections.loadById("deleted")->sync.deleted, 1);
        // Takes sshRoute out of the map, because its JSON text is compared by keys; the remaining
        // fields can then be compared exactly.
        QMap<QString, QString> fields = fixture.sftpFields();
        compareKeys(QJsonDocument::fromJson(fields.take("sshRoute").toUtf8()).object(),
                    clientRoute);
        // SFTP fields are texts under names of their own: host becomes Address, port 2222 becomes
        // "2222" and the method "password" becomes "Password". Path is no part of the route and
        // stays.
        QCOMPARE(fields,
                 (QMap<QString, QString>{{"Address", "bastion.example"},
                                         {"Port", "2222"},
                                         {"Username", "ada"},
                                         {"Authentication", "Password"},
                                         {"Password", " blank "},
                                         {"PasswordKeyPath", ""},
                                         {"Path", "/srv"},
                                         {"linkedSshClientId", "client"}}));

        // The password gives way to a saved key.
        QVERIFY(fixture.clients
                    .updateClient("client",
                                  {{"authMethod", "privateKey"},
                                   {"privateKeyId", "key"},
                                   {"password", ""},
                                   {"folder_id", QJsonValue()}})
                    .isOk());
        // A null in the update clears the folder, whereas the first update, which did not name
        // folder_id, left it at "f".
        QVERIFY(fixture.clients.list().first().folderId.isNull());
        // The update gives only a key id and no source, yet the connection has to say that its key
        // is a saved one.
        compareKeys(
            fixture.connection("two"),
            {{"sshPrivateKeySource", "saved"}, {"sshPrivateKeyId", "key"}, {"sshPassword", ""}});
        QCOMPARE(fixture.sftpFields()["Authentication"], "SSH Key");
        QCOMPARE(fixture.sftpFields()["PasswordKeyPath"], "key");
    }

    void areSavedWithTheFormOfTheirClient()
    {
        LinkedFixture fixture;
        SshClientSave save{"client", "renamed", RouteSettings::fromClient(clientRoute)};
        save.route.server.authMethod = "privateKey";
        save.route.server.privateKeyId = "new key";
        // Two keys are added so that the first trigger below can fail on the second, when the
        // first may already be written.
        save.newKeys = {QJsonObject{{"id", "new key"}, {"name", "Key"}, {"private_key", "-----"}},
                        QJsonObject{{"id", "jump key"}, {"name", "Key"}, {"private_key", "-----"}}};
        // Reads the table anew on each call, so the counts below show what is stored at that
        // moment.
        const auto keys = [&] { return fixture.repositories.sshKeys.loadAllDecrypted().rows; };
        // Each round makes one step of the save fail: the second key, the client, either linked
        // connection, then the SFTP profile.
        for (const char *write :
             {"INSERT ON ssh_keys_table WHEN NEW.id = 'jump key'", "UPDATE ON ssh_clients_table",
              "UPDATE ON connections_table WHEN OLD.id = 'one'",
              "UPDATE ON connections_table WHEN OLD.id = 'two'", "UPDATE ON storage_hosts_table"}) {
            // ABORT undoes only the failing statement and leaves earlier ones of the transaction
            // in place. The checks below therefore pass only if the writer rolls the whole save
            // back.
            fixture.store.database().execute(QByteArray("CREATE TRIGGER full BEFORE ") + write
                                             + " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
            QCOMPARE(fixture.clients.saveClient(save).result.errorText, "disk full");
            QCOMPARE(keys().size(), 0);
            // This is the notifier's list in memory, which must not run ahead of the database.
            compareKeys(fixture.clients.list().first().map(),
                        {{"name", "bastion"}, {"host", "old"}});
            compareKeys(fixture.connection("one"), {{"sshHost", "old"}});
            // The next round creates a trigger of the same name, and only one step may fail at a
            // time.
            fixture.store.database().execute("DROP TRIGGER full");
        }
        // The same save now succeeds with the same key ids, so the failed rounds left nothing
        // behind that it could collide with.
        QVERIFY(fixture.clients.saveClient(save).result.isOk());
        QCOMPARE(keys().size(), 2);
        compareKeys(fixture.clients.list().first().map(),
                    {{"name", "renamed"}, {"folder_id", "f"}, {"unknown", 7}});
        for (const QString id : {"one", "two"}) {
            compareKeys(fixture.connection(id),
                        {{"name", "Orders " + id}, {"sshPrivateKeyId", "new key"}});
        }
        QCOMPARE(fixture.sftpFields()["PasswordKeyPath"], "new key");
    }

    void getAnSftpProfileOnlyWhenWanted()
    {
        StoreFixture store;
        SilentSync sync;
        CloudServices cloud{.sync = &sync};
        ProfileWriter writer{store.store, store.encryption, cloud};
        SshClientsNotifier clients{store.repositories, writer};
        const auto hosts = [&] { return store.repositories.storageHosts.loadAllDecrypted().rows; };
        SshClientSave save{{}, "web", RouteSettings::fromClient(clientRoute)};
        // An empty id makes a new client. Its id is kept so that the save below updates that
        // client, and neither save may add an SFTP profile.
        save.id = clients.saveClient(save).id;
        QVERIFY(clients.saveClient(save).result.isOk());
        QCOMPARE(hosts().size(), 0);

        // The last value asks for an SFTP profile. It is named after the client, "db SFTP" for
        // "db", and linked to it.
        SshClientSave other{{}, "db", save.route, {}, true};
        other.id = clients.saveClient(other).id;
        QCOMPARE(hosts().size(), 1);
        QCOMPARE(hosts().first().displayName, "db SFTP");
        QCOMPARE(hosts().first().fields["linkedSshClientId"], other.id);

        clients.deleteClient(other.id);
        // An id that no longer exists gives Gone. Only an empty id may create a client, or a late
        // save would bring a deleted one back.
        QCOMPARE(clients.saveClient(other).result.outcome, WriteResult::Gone);
    }

    void keepTheirRouteWhenItIsDeleted_data()
    {
        QTest::addColumn<bool>("withFolder");
        QTest::newRow("client") << false;
        QTest::newRow("its folder") << true;
    }
    void keepTheirRouteWhenItIsDeleted()
    {
        QFETCH(bool, withFolder);
        LinkedFixture fixture;
        QVERIFY(fixture.clients.updateClient("client", clientRoute).isOk());
        // Both ways of losing the client have to leave the same result in the profiles linked to
        // it.
        QVERIFY((withFolder ? fixture.folders.removeFolderWithProfiles("f", {"client"})
                            : fixture.clients.deleteClient("client"))
                    .isOk());

        QCOMPARE(fixture.clients.list().size(), 0);
        for (const char *id : {"one", "two"}) {
            compareKeys(fixture.connection(id), connectionRoute);
            // A connection's link ends as null, but that of an SFTP profile as an empty text,
            // since its fields are strings.
            compareKeys(fixture.connection(id), {{"linkedSshClientId", QJsonValue()}});
        }
        QCOMPARE(fixture.sftpFields()["linkedSshClientId"], "");
        // The update before the deletion had copied the password, and cutting the link must not
        // clear it.
        QCOMPARE(fixture.sftpFields()["Password"], " blank ");

        // A form that was open meanwhile may not bring it back.
        QCOMPARE(fixture.clients.updateClient("client", clientRoute).outcome, WriteResult::Gone);
        QCOMPARE(fixture.clients.list().size(), 0);
    }

    void leadSftpOverTheWholeRoute_data()
    {
        QTest::addColumn<QString>("end");
        for (const char *end : {"changed", "deleted", "with its folder"})
            QTest::newRow(end) << end;
    }
    // Also a profile that was stored before profiles had a copy of the route.
    void leadSftpOverTheWholeRoute()
    {
        QFETCH(QString, end);
        LinkedFixture fixture;
        StorageHostsNotifier hosts(fixture.repositories, fixture.writer);
        FoldersNotifier folders(fixture.repositories, fixture.writer);
        QVERIFY(fixture.clients.updateClient("client", keyFileRoute).isOk());
        // Has no sshRoute field, only plain fields. Its username and passphrase differ from the
        // client's, which shows whose value wins.
        QVERIFY(hosts
                    .addHost({.id = "old",
                              .protocol = StorageHost::sftp,
                              .displayName = "Old",
                              .fields = {{"Address", "bastion.example"},
                                         {"Port", "2222"},
                                         {"Username", "carol"},
                                         {"Authentication", "SSH Key"},
                                         {"Passphrase", "of its own"},
                                         {"linkedSshClientId", "client"}}})
                    .isOk());
        if (end == "deleted")
            QVERIFY(fixture.clients.deleteClient("client").isOk());
        else if (end == "with its folder")
            QVERIFY(folders.removeFolderWithProfiles("f", {"client"}).isOk());
        else
            QVERIFY(fixture.clients.updateClient("client", {{"jumpHost", "other"}}).isOk());

        for (const char *id : {"old", "files"}) {
            // After a deletion the client list is empty, so jump host, proxy and key file can only
            // come from what was written to the profile when its client went.
            const SftpRoute route = sftpRoute(*hosts.find(id), fixture.clients.list());
            RouteSettings expected = RouteSettings::fromClient(keyFileRoute);
            // A save of the client reaches everything that is linked to it.
            if (end == "changed")
                expected.jump.host = "other";
            else if (QByteArray(id) == "old") {
                // Without a save of the client, the profile's own fields win over the client's
                // route: "carol" stays instead of "ada". When the client is changed, its values
                // replace them.
                expected.server.username = "carol";
                expected.server.passphrase = "of its own";
            }
            QVERIFY(route.settings == expected);
        }
    }

    void areSavedWithTheirClient()
    {
        LinkedFixture fixture;
        StorageHostsNotifier hosts(fixture.repositories, fixture.writer);
        // Has no link and no fields, and serves to show that a save leaves other profiles alone.
        hosts.addHost({.id = "other", .protocol = StorageHost::sftp, .displayName = "Other"});
        SftpProfileSave save{"files", "Web files", RouteSettings::fromClient(clientRoute), {}};
        QVERIFY(hosts.saveSftpProfile(save).result.isOk());
        QCOMPARE(hosts.find("files")->displayName, "Web files");
        // The save carries only a name and a route, so the path has to be kept from the stored
        // profile.
        QCOMPARE(fixture.sftpFields()["Path"], "/srv");
        // The route goes back to the linked client, here with jump port 2200, but the profile's
        // new name does not: the client is still "bastion".
        compareKeys(fixture.clients.list().first().map(),
                    {{"name", "bastion"}, {"jumpPort", 2200}});

        // Without its client it gets a new one, and no other profile is touched.
        QVERIFY(fixture.clients.deleteClient("client").isOk());
        save.route.server.host = "elsewhere";
        QVERIFY(hosts.saveSftpProfile(save).result.isOk());
        QCOMPARE(fixture.clients.list().size(), 1);
        compareKeys(fixture.clients.list().first().map(),
                    {{"name", "Web files"}, {"host", "elsewhere"}});
        // The profile must be linked to the new client, or each further save would have to make
        // another.
        QCOMPARE(hosts.find("files")->field("linkedSshClientId"),
                 fixture.clients.list().first().id);
        QVERIFY(hosts.find("other")->fields.isEmpty());

        // A profile that does not exist is Gone, and the save must not leave a new client behind;
        // the count stays at one.
        save.id = "gone";
        QCOMPARE(hosts.saveSftpProfile(save).result.outcome, WriteResult::Gone);
        QCOMPARE(fixture.clients.list().size(), 1);
    }

    void haveAKeyOfTheirOwn()
    {
        // "Kunci SSH" has to count as key authentication just as "SSH Key" does. PasswordKeyPath
        // holds the text of a key here, not the id of a saved one.
        const StorageHost host{
            .id = "h",
            .fields = {{"Authentication", "Kunci SSH"}, {"PasswordKeyPath", "-----BEGIN x"}}};
        const SftpRoute route = sftpRoute(host, {});
        QCOMPARE(route.ownKey->privateKey, "-----BEGIN x");
        // The key comes back beside the settings, which refer to it by id, so the rest of the
        // route can treat it like a saved key.
        QCOMPARE(route.settings.server.privateKeyId, route.ownKey->id);
        QVERIFY(route.settings.server.usesSavedKey() && !route.settings.server.usesPassword());
    }

    void areWrittenAllOrNone()
    {
        LinkedFixture fixture;
        // Only "two" is refused, so a change to "one" or to the client could get through if the
        // writes were separate.
        fixture.store.database().execute("CREATE TRIGGER full BEFORE UPDATE ON connections_table"
                                         " WHEN OLD.id = 'two'"
                                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        const WriteResult changed = fixture.clients.updateClient("client", clientRoute);
        QCOMPARE(changed.outcome, WriteResult::Failed);
        QCOMPARE(changed.errorText, "disk full");
        // Deleting also updates the linked connections to cut their links, so the same trigger
        // stops it.
        QCOMPARE(fixture.clients.deleteClient("client").outcome, WriteResult::Failed);

        // Read from the repository, to show that neither the new host nor the deletion mark was
        // stored.
        compareKeys(fixture.repositories.sshClients.loadById("client")->map(),
                    {{"host", "old"}, {"sync_deleted", 0}});
        for (const char *id : {"one", "two"})
            compareKeys(fixture.connection(id),
                        {{"sshHost", "old"}, {"linkedSshClientId", "client"}});
        QCOMPARE(fixture.sftpFields()["Address"], "old");
    }
};

QTEST_GUILESS_MAIN(TestLinkedProfiles)
#include "tst_linked_profiles.moc"
