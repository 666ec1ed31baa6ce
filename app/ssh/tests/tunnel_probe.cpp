// tunnel-probe PORT USER: a process of its own that logs in to an SSH server of this machine with
// the key in the user's store and sends something through a tunnel. Part of the test with the real
// program.
#include "platform/desktop/keychain_secret_store.h"
#include "ssh/route/host_key_verifier.h"
#include "ssh/route/ssh_tunnel_service.h"
#include "store/store_holders.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standins.h"
#include "testing/servers/scripted_server.h"

#include <QCoreApplication>
#include <QTcpSocket>

// Agrees without asking, as nobody sits before this process, and has the key saved among the known
// hosts.
static QCoro::Task<std::optional<SSHFingerprintResult>> trust(HostKeyQuestion, CancelToken)
{
    co_return SSHFingerprintResult::trustAndSave;
}

// Returns 0 only if the sent text comes back unchanged. Failures before that end the process
// through qFatal().
int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel");
    const QCoreApplication app(argc, argv);
    KeychainSecretStore secrets;
    StandInPreferences preferences;
    StoreHolders store(LocalStore::standardFolder(), &secrets, preferences);
    // The keys are listed only after the vault has been read.
    awaited(store.vault.refresh());
    // Exactly one key is required, so first() below has an element and there is no doubt which key
    // is meant.
    if (store.sshKeys.list().size() != 1)
        qFatal("There are %lld saved keys", qlonglong(store.sshKeys.list().size()));

    RouteSettings route;
    route.server.host = "127.0.0.1";
    // A missing argument gives an empty string and so port 0, not a crash.
    route.server.port = app.arguments().value(1).toInt();
    route.server.username = app.arguments().value(2);
    route.server.authMethod = "privateKey";
    route.server.privateKeyId = store.sshKeys.list().first().id;
    // Turns the settings and the saved keys into a route; a key that cannot be used shows up here,
    // before any connection.
    const MadeRouteSpec made = makeRouteSpec(route, store.sshKeys.list());
    if (!made.error.isEmpty())
        qFatal("%s", qPrintable(made.error));

    HostKeyVerifier verifier(store.repositories.knownHosts, &trust);
    SshTunnelService service(verifier);
    const ScriptedServer echo(QList<ScriptedServer::Step>{{ScriptedServer::Step::Echo}});
    const auto tunnel = service.openSshTunnel("test", made.spec, "127.0.0.1", echo.port());
    if (const std::optional<RouteError> error = awaited(tunnel->opened()))
        qFatal("%s", qPrintable(error->message));
    const DialAddress address = tunnel->dial();
    QTcpSocket socket;
    socket.connectToHost(address.host, address.port);
    // QTcpSocket keeps the bytes until the connection stands, so no wait for it is needed here.
    socket.write("through the tunnel");
    // Waits up to 30 seconds without running the event loop.
    return socket.waitForReadyRead(30000) && socket.readAll() == "through the tunnel" ? 0 : 1;
}
