#pragma once

#include "platform/dial_address.h"
#include "ssh/route/route_spec.h"

#include <QCoroTask>
#include <QPointer>

#include <memory>

class HostKeyVerifier;

// A local port that leads to one server behind an SSH server or a proxy. Held by std::shared_ptr:
// the last reference closes it, on any thread and without waiting.
class SshTunnel
{
public:
    struct State;

    explicit SshTunnel(std::shared_ptr<State> state);
    ~SshTunnel();
    SshTunnel(const SshTunnel &) = delete;
    SshTunnel &operator=(const SshTunnel &) = delete;

    // UI thread: the end of the first opening, none when it is open.
    QCoro::Task<std::optional<RouteError>> opened();

    // Worker threads: where to dial. Waits while the route opens, and opens it anew when it was
    // lost. Throws std::runtime_error with the message of the RouteError.
    DialAddress dial();

    // Why the last connection through the port found no server behind it; empty when it did.
    QString lastForwardError() const;

    // In any state; ends all waits.
    void close();

private:
    const std::shared_ptr<State> m_state;
};

// Opens tunnels. The connection id only stands in log lines: two tunnels of one id live side by
// side.
class SshTunnelService
{
public:
    explicit SshTunnelService(HostKeyVerifier &verifier);

    // Returns at once, before the first socket exists. The target is what the SSH server dials.
    std::shared_ptr<SshTunnel> openSshTunnel(const QString &connectionId, const RouteSpec &spec,
                                             const QString &targetHost, quint16 targetPort);
    // The same through the route's proxy alone.
    std::shared_ptr<SshTunnel> startProxyForwarder(const QString &connectionId,
                                                   const RouteSpec &spec, const QString &targetHost,
                                                   quint16 targetPort);

private:
    const QPointer<HostKeyVerifier> m_verifier;
};
