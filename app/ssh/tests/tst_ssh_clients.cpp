#include "ssh/profiles/ssh_terminals_page_state.h"
#include "ssh/route/private_key.h"
#include "testing/fixtures/ssh_fixture.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/ssh_servers.h"

// What the pages of the SSH clients work with. Terminals only leave their names.
struct ClientsFixture : SshFixture
{
    const OpenTerminal openTerminal = [this](const QString &id) {
        for (const SshClientProfile &client : store.sshClients.list()) {
            if (client.id == id)
                opened << client.name;
        }
    };
    QStringList opened;
    SshClientFormActions formActions{{store, ssh.hostKeys, openTerminal, ui}};
    SshTerminalsPageState page{store, openTerminal, ui};
};

struct ClientsWindow : ClientsFixture, ViewWindow
{
    ClientsWindow()
        : ViewWindow(ui)
    {
        giveTo(view.engine());
        setEngineObject(view.engine(), &formActions);
        setEngineObject(view.engine(), &page);
        show("Korvel.Ssh", "SshTerminalsPage");
    }

    SshClientFormState *openForm(const QString &id = {}, bool sftpMode = false)
    {
        ui.pages.show(QUrl("qrc:/qt/qml/Korvel/Ssh/SshClientFormPage.qml"),
                      {{"clientId", id}, {"sftpMode", sftpMode}});
        // The form before it may not have gone yet.
        return view.contentItem()->findChildren<SshClientFormState *>().last();
    }

    // The name of the only client with its address, and what the store keeps beside it.
    QStringList stored() const
    {
        QStringList all;
        for (const SshClientProfile &client : store.sshClients.list())
            all << client.name + '@' + client.map()["host"].toString();
        for (const SshKeyRecord &key : store.sshKeys.list())
            all << key.name;
        for (const StorageHost &host : store.storageHosts.list())
            all << host.displayName;
        return all;
    }

    void trustHost()
    {
        QTRY_VERIFY_WITH_TIMEOUT(shown("Trust & Connect"), 20'000);
        QVERIFY(press("Trust & Connect"));
    }
};

static RouteSettings twoHops()
{
    const SshServers &servers = SshServers::instance();
    RouteSettings route;
    route.server = {.host = "127.0.0.1",
                    .port = servers.port(SshServers::Password),
                    .username = servers.user(),
                    .password = servers.password()};
    route.useJumpHost = true;
    route.jump = route.server;
    route.jump.port = servers.port(SshServers::Interactive);
    return route;
}

class TestSshClients : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void testsTheWayHopByHop()
    {
        const SshServers &servers = SshServers::instance();
        ClientsWindow window;
        SshClientFormState *form = window.openForm();
        RouteForm *route = form->route();
        QVERIFY(window.press("Test Network Route"));
        QTRY_VERIFY(window.shown("Session name is required"));
        form->setName("Web");

        RouteSettings typed = twoHops();
        typed.jump.password = "wrong";
        route->setSettings(typed, true);
        const auto connections = servers.log(SshServers::Password).count("Connection from");
        QVERIFY(window.press("Test Network Route"));
        window.trustHost();
        QTRY_VERIFY_WITH_TIMEOUT(window.shown("SSH Connection Failed"), 20'000);
        const QString jump = "Jump host 127.0.0.1:" + QString::number(typed.jump.port);
        const QQuickItem *row = window.shown(jump);
        QVERIFY(row);
        QVERIFY2(row->property("text").toString().startsWith("Access denied"),
                 qPrintable(row->property("text").toString()));
        QCOMPARE(servers.log(SshServers::Password).count("Connection from"), connections);
        window.key(Qt::Key_Return);

        route->setSettings(twoHops(), true);
        QTRY_VERIFY(!form->isBusy());
        QVERIFY(window.press("Test Network Route"));
        window.trustHost(); // the server; the jump host is known
        QTRY_VERIFY_WITH_TIMEOUT(window.shown("SSH Success"), 20'000);
        QVERIFY(window.shown("Connection successful! Authentication verified."));
        QVERIFY(window.stored().isEmpty());
    }

    void savesWhatWasTyped()
    {
        ClientsWindow window;
        SshClientFormState *form = window.openForm();
        form->setName(" Web ");
        RouteSettings route = twoHops();
        route.server.authMethod = route.jump.authMethod = "privateKey";
        route.server.privateKeySource = route.jump.privateKeySource = "file";
        route.server.privateKeyPath = SshServers::instance().addKey({"-t", "ed25519", "-N", ""});
        route.jump.privateKeyPath = route.server.privateKeyPath + ".pub";
        form->route()->setSettings(route, true);
        form->route()->server()->savesKey = form->route()->jump()->savesKey = true;

        // A key file without a key is told below its field, and nothing is saved.
        QVERIFY(window.press("Save"));
        QTRY_COMPARE(window.focused(), "Yes");
        window.key(Qt::Key_Return);
        QTRY_VERIFY(window.shown("The file holds no private key"));
        QVERIFY(window.stored().isEmpty());

        route.jump.privateKeyPath = route.server.privateKeyPath;
        form->route()->setSettings(route, true);
        QVERIFY(window.press("Save"));
        window.choose("Yes", "No");
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        QCOMPARE(window.stored(),
                 (QStringList{"Web@127.0.0.1", "Key for Web", "Jump Key for Web"}));
        QCOMPARE(window.opened, QStringList{"Web"});

        // An edit asks nothing, makes no SFTP profile and opens no terminal.
        const QString id = window.store.sshClients.list().first().id;
        form = window.openForm(id);
        QCOMPARE(form->route()->settings().server.privateKeyId,
                 window.store.sshKeys.list().first().id);
        form->setName("Web 1");
        QVERIFY(window.press("Save"));
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        QCOMPARE(window.stored().first(), "Web 1@127.0.0.1");
        QCOMPARE(window.stored().size(), 3);
        QCOMPARE(window.opened.size(), 1);
    }

    void savesAFileStoreWithItsClient()
    {
        ClientsWindow window;
        const QString key = SshServers::instance().addKey({"-t", "ed25519", "-N", ""});
        const StorageHost old{.id = "files",
                              .protocol = StorageHost::sftp,
                              .displayName = "Files",
                              .fields = {{"Address", "web"},
                                         {"Username", "ada"},
                                         {"Authentication", "SSH Key"},
                                         {"PasswordKeyPath", readKeyFile(key).text}}};
        window.store.storageHosts.addHost(old);
        SshClientFormState *form = window.openForm("files", true);
        QVERIFY(window.shown("Edit SFTP Connection"));
        QCOMPARE(form->name(), "Files");
        form->setName("Web files");
        QVERIFY(window.press("Save"));
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        // The key that it held as a text is a saved one now.
        QCOMPARE(window.stored(), (QStringList{"Web files@web", "Key for Web files", "Web files"}));
        QCOMPARE(window.store.storageHosts.find("files")->readKeyPath(),
                 window.store.sshKeys.list().first().id);
    }

    void deletesFromTheList()
    {
        ClientsWindow window;
        SshClientSave save{{}, "Web", twoHops(), {}, true};
        const QString id = window.store.sshClients.saveClient(save).id;
        ConnectionSettings connection;
        connection.name = "Orders";
        connection.useSSH = true;
        connection.linkedSshClientId = id;
        window.store.connections.saveConnection({connection});
        QTRY_VERIFY(window.shown("SFTP Storage"));
        QVERIFY(window.shown("DB Tunnel"));

        SqliteDatabase &database = window.store.store.database();
        database.execute("CREATE TRIGGER full BEFORE UPDATE ON ssh_clients_table"
                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        window.click("More");
        QTRY_VERIFY(window.shown("Delete"));
        window.click("Delete");
        QTRY_VERIFY(window.shown(
            "Are you sure you want to delete the SSH client profile \"Web\"?\n\nWarning: This SSH "
            "profile is linked to:\n- Database Connection: Orders\n- SFTP Storage: Web "
            "SFTP\n\nDeleting this profile will unlink it, but the credentials will remain intact "
            "in those configs."));
        window.choose("Cancel", "Delete");
        QTRY_VERIFY(window.shown("Nothing was deleted: disk full"));
        QCOMPARE(window.ui.snackBar.text(), "");
        database.execute("DROP TRIGGER full");
        window.key(Qt::Key_Return);
        QTRY_COMPARE(window.ui.snackBar.text(), "SSH Client \"Web\" deleted.");
        QTRY_VERIFY(window.shown("No Terminals Yet"));
    }
};

QTEST_MAIN(TestSshClients)
#include "tst_ssh_clients.moc"
