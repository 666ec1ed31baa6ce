/*
 * Turns a connection profile into a live session, or into a failure with its step and text. open()
 * does the work in a fixed order: adapter, login, route if one is asked for, then the connection
 * itself, which dials through that route. Its helpers end an attempt by throwing, and
 * connectProfile() catches what they throw, reports it and returns it as a value. A
 * ConnectedProfile owns both adapter and tunnel, so leaving open() early closes whatever was made
 * so far.
 */
#include "sessions/connect_profile.h"

#include "store/file/local_store.h"
#include "store/profiles/profile_repositories.h"

using namespace Qt::StringLiterals;

// Swapping hands the old session to the other object, whose destructor closes it in the right
// order. Plain member moves would drop the old tunnel without calling close() on it.
ConnectedProfile &ConnectedProfile::operator=(ConnectedProfile &&other) noexcept
{
    std::swap(adapter, other.adapter);
    std::swap(tunnel, other.tunnel);
    return *this;
}

ConnectedProfile::~ConnectedProfile()
{
    // After a move both pointers are null, so the moved-from object closes nothing.
    adapter.reset();
    // The thread of the adapter may be waiting for the route, which keeps the tunnel alive.
    if (tunnel)
        tunnel->close();
}

// Ends the attempt with the text for the user.
struct ConnectRefused
{
    ConnectProgress::Step step;
    QString text;
};

// A missing choice is no error: an empty path or an empty id leaves the login without a
// certificate of its own. Only an id that matches no saved record refuses the attempt.
static void readCertificate(ServerLogin &login, const ConnectionSettings &profile,
                            const QList<SshKeyRecord> &savedKeys)
{
    if (profile.caCertSource != "saved"_L1) {
        if (!profile.caCertPath.isEmpty())
            login.caCertPath = profile.caCertPath;
        return;
    }
    if (profile.caCertId.isEmpty())
        return;
    for (const SshKeyRecord &key : savedKeys) {
        if (key.id == profile.caCertId) {
            // Certificates are kept among the key records, so the text of this one comes from the
            // privateKey field.
            login.caCertText = key.privateKey;
            return;
        }
    }
    // Without it the server could be anybody whom this machine trusts.
    throw ConnectRefused{ConnectProgress::Database, u"Selected certificate not found"_s};
}

static ServerLogin serverLogin(const ConnectionSettings &profile,
                               const QList<SshKeyRecord> &savedKeys)
{
    ServerLogin login;
    // A file needs nothing but its path, which is taken untrimmed. Host, port and SSL settings
    // left in such a profile are not looked at.
    if (profile.engine.isFile()) {
        login.database = profile.database;
        return login;
    }
    // Tested before the cast to quint16, which would wrap: 65537 would become port 1.
    if (profile.port < 1 || profile.port > 65535)
        throw ConnectRefused{ConnectProgress::Database, u"Invalid port number (1-65535)"_s};
    login.host = profile.host.isEmpty() ? u"localhost"_s : profile.host;
    login.port = quint16(profile.port);
    login.database = profile.database.trimmed();
    login.username = profile.username;
    login.password = profile.password;
    // Judged by login.host, so an empty host in the profile counts as localhost here too.
    login.security
        = linkSecurityOf(sslModeInUse(profile.engine, login.host, profile.useSSL, profile.sslMode));
    if (profile.useSSL)
        readCertificate(login, profile, savedKeys);
    return login;
}

// None for a direct connection.
static std::shared_ptr<SshTunnel> openRoute(const ConnectionSettings &profile,
                                            const ServerLogin &target,
                                            const QList<SshKeyRecord> &savedKeys,
                                            SshTunnelService &tunnels)
{
    // When SSH and proxy are both switched on, the SSH branch is taken. A bad route comes back as
    // text in made.error and is turned into a refusal before a tunnel is asked for.
    const MadeRouteSpec made = profile.useSSH ? makeRouteSpec(profile.route, savedKeys)
                                              : makeProxyRouteSpec(profile.route);
    if (!made.error.isEmpty())
        throw ConnectRefused{ConnectProgress::Route, made.error};
    const QString id = generateUuidV4();
    return profile.useSSH ? tunnels.openSshTunnel(id, made.spec, target.host, target.port)
                          : tunnels.startProxyForwarder(id, made.spec, target.host, target.port);
}

// The adapter's own text stays first and the tunnel's reason follows after a blank line. Without a
// tunnel, or without a forward error, the text is unchanged.
static QString withForwardError(QString text, const std::shared_ptr<SshTunnel> &tunnel)
{
    if (tunnel && !tunnel->lastForwardError().isEmpty())
        text += u"\n\nSSH Forwarding Error: "_s + tunnel->lastForwardError();
    return text;
}

// Throws ConnectRefused, RouteError, EngineError and StoreError.
static QCoro::Task<ConnectedProfile> open(ConnectionSettings profile, ConnectServices services,
                                          std::function<void(ConnectProgress)> report,
                                          CancelToken cancel)
{
    // Owns the adapter and the tunnel from the start, so each throw below closes them.
    ConnectedProfile connected;
    connected.adapter = createDatabaseAdapter(profile.engine.text());
    if (!connected.adapter) {
        throw ConnectRefused{ConnectProgress::Database,
                             u"%1 connections are not supported."_s.arg(profile.engine.text())};
    }
    const QList<SshKeyRecord> savedKeys = services.savedKeys.loadAllDecrypted().rows;
    ServerLogin login = serverLogin(profile, savedKeys);

    // A file engine takes no route, even if its profile still has SSH or the proxy switched on.
    if (!profile.engine.isFile() && (profile.useSSH || profile.route.useProxy)) {
        report({ConnectProgress::Route, ConnectProgress::Running, {}});
        const auto tunnel = openRoute(profile, login, savedKeys, services.tunnels);
        connected.tunnel = tunnel;
        // While the opening is awaited, a cancel closes the tunnel. The token goes to the adapter
        // as well, for the step after this one.
        const auto watch = cancel.onCancel([tunnel] { tunnel->close(); });
        const std::optional<RouteError> error = co_await tunnel->opened();
        if (error)
            throw RouteError(*error);
        report({ConnectProgress::Route, ConnectProgress::Done, {}});
        // The login keeps the real host and port; only the dialling goes through the tunnel. The
        // captured pointer keeps the tunnel object alive for as long as this function is kept.
        login.route = [tunnel] { return tunnel->dial(); };
    }

    report({ConnectProgress::Database, ConnectProgress::Running, {}});
    try {
        co_await connected.adapter->connect(std::move(login), cancel);
    } catch (const EngineError &error) {
        // A copy, because the caught error is const. Its kind is kept, so connectProfile() can
        // still tell a cancelled attempt from a failed one.
        EngineError told = error;
        told.message = withForwardError(error.message, connected.tunnel);
        throw told;
    }
    report({ConnectProgress::Database, ConnectProgress::Done, {}});
    co_return connected;
}

QCoro::Task<ConnectOutcome> connectProfile(ConnectionSettings profile, ConnectServices services,
                                           std::function<void(ConnectProgress)> report,
                                           CancelToken cancel)
{
    if (!report)
        report = [](const ConnectProgress &) {};
    // Filled by one of the handlers and reported once after them, so the reported text and the
    // returned text are the same.
    ConnectFailure failure;
    try {
        co_return co_await open(std::move(profile), services, report, cancel);
    } catch (const ConnectRefused &refused) {
        failure = {refused.step, refused.text};
    } catch (const RouteError &error) {
        failure = {ConnectProgress::Route, error.message, error.kind == RouteError::Cancelled};
    } catch (const EngineError &error) {
        failure = {ConnectProgress::Database, error.message, error.kind == EngineError::Cancelled};
    } catch (const std::exception &error) {
        // Other exceptions count as a failure of the database step, and not as cancelled.
        failure = {ConnectProgress::Database, QString::fromUtf8(error.what())};
    }
    report({failure.step, ConnectProgress::Failed, failure.text});
    co_return failure;
}

// Starts from all engines and removes those that cannot be chosen, which keeps their order. A
// current engine that is not in the list is added at its end, and the test below spares it even
// without a create function.
QList<EngineType> offeredEngines(const EngineType &current, const AppEnvironment &environment)
{
    QList<EngineType> engines = allEngines();
    if (!engines.contains(current))
        engines.append(current);
    engines.removeIf([&](const EngineType &engine) {
        return engine != current
            && (!engine.row().create || !isEngineShown(engine, current, environment));
    });
    return engines;
}
