#include "store_fixture.h"

#include "store/cloud_services.h"
#include "store/profiles/ssh_clients_notifier.h"

struct SilentSync : SyncService
{
    void notifyLocalChange() override { }
};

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
        repositories.sshClients.insertClient({{"id", "client"},
                                              {"name", "bastion"},
                                              {"host", "old"},
                                              {"folder_id", "f"},
                                              {"unknown", 7}});
        for (const char *id : {"one", "two", "deleted", "free"}) {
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
        repositories.connections.softDelete("deleted");
        repositories.storageHosts.insertHost(
            {{"id", "files"},
             {"name", "Files"},
             {"protocol", "SFTP"},
             {"fields",
              QJsonObject{{"Address", "old"}, {"Path", "/srv"}, {"linkedSshClientId", "client"}}}});
        clients.load();
    }

    QJsonObject connection(const QString &id)
    {
        return repositories.connections.loadById(id)->map();
    }
    QMap<QString, QString> sftpFields()
    {
        return repositories.storageHosts.loadAllDecrypted().rows.first().fields;
    }

    SilentSync sync;
    CloudServices cloud{.sync = &sync};
    ProfileWriter writer{store, encryption, cloud};
    SshClientsNotifier clients{repositories, writer};
};

static void compareKeys(const QJsonObject &map, const QJsonObject &expected)
{
    for (auto entry = expected.begin(); entry != expected.end(); ++entry)
        QCOMPARE(map[entry.key()], entry.value());
}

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
        QCOMPARE(fixture.repositories.connections.loadById("deleted")->sync.deleted, 1);
        QCOMPARE(fixture.sftpFields(),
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
        QVERIFY(fixture.clients.list().first().folderId.isNull());
        compareKeys(
            fixture.connection("two"),
            {{"sshPrivateKeySource", "saved"}, {"sshPrivateKeyId", "key"}, {"sshPassword", ""}});
        QCOMPARE(fixture.sftpFields()["Authentication"], "SSH Key");
        QCOMPARE(fixture.sftpFields()["PasswordKeyPath"], "key");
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
        QVERIFY((withFolder ? fixture.clients.deleteClientsInFolder("f")
                            : fixture.clients.deleteClient("client"))
                    .isOk());

        QCOMPARE(fixture.clients.list().size(), 0);
        for (const char *id : {"one", "two"}) {
            compareKeys(fixture.connection(id), connectionRoute);
            compareKeys(fixture.connection(id), {{"linkedSshClientId", QJsonValue()}});
        }
        QCOMPARE(fixture.sftpFields()["linkedSshClientId"], "");
        QCOMPARE(fixture.sftpFields()["Password"], " blank ");

        // A form that was open meanwhile may not bring it back.
        QCOMPARE(fixture.clients.updateClient("client", clientRoute).outcome, WriteResult::Gone);
        QCOMPARE(fixture.clients.list().size(), 0);
    }

    void areWrittenAllOrNone()
    {
        LinkedFixture fixture;
        fixture.store.database().execute("CREATE TRIGGER full BEFORE UPDATE ON connections_table"
                                         " WHEN OLD.id = 'two'"
                                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        const WriteResult changed = fixture.clients.updateClient("client", clientRoute);
        QCOMPARE(changed.outcome, WriteResult::Failed);
        QCOMPARE(changed.errorText, "disk full");
        QCOMPARE(fixture.clients.deleteClient("client").outcome, WriteResult::Failed);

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
