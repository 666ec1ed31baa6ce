#pragma once

#include "engines/database_adapter.h"
#include "flow/cancel_token.h"
#include "ssh/route/ssh_tunnel_service.h"
#include "store/profiles/connection_settings.h"

#include <variant>

class SshKeyDao;

// What connecting needs besides the profile; alive until the program ends.
struct ConnectServices
{
    SshKeyDao &savedKeys; // keys and certificates
    SshTunnelService &tunnels;
};

// Where an attempt stands. A direct connection has no route step.
struct ConnectProgress
{
    enum Step { Route, Database };
    enum State { Running, Done, Failed };
    Step step = Route;
    State state = Running;
    QString text; // why it failed
};

// A live session with its route. Letting it go closes both, without waiting.
struct ConnectedProfile
{
    ConnectedProfile() = default;
    ConnectedProfile(ConnectedProfile &&) = default;
    ConnectedProfile &operator=(ConnectedProfile &&other) noexcept;
    ~ConnectedProfile();

    std::unique_ptr<DatabaseAdapter> adapter;
    std::shared_ptr<SshTunnel> tunnel; // none for a direct connection
};

struct ConnectFailure
{
    ConnectProgress::Step step = ConnectProgress::Database;
    QString text;
    bool cancelled = false;
};

using ConnectOutcome = std::variant<ConnectedProfile, ConnectFailure>;

// The one way to connect, for the test of a form and for an open session alike, so that what was
// tested is what opens. Each call has a route and an adapter of its own and shares nothing with
// sessions that live. The profile need not be stored. Never throws. `report` may be empty; it is
// called on the UI thread until the task ends, so it owns or guards what it uses.
QCoro::Task<ConnectOutcome> connectProfile(ConnectionSettings profile, ConnectServices services,
                                           std::function<void(ConnectProgress)> report,
                                           CancelToken cancel);

// The engines that the user may choose for a profile, in their order. Those without a session of
// their own are left out, but for the one that the profile has already.
QList<EngineType> offeredEngines(const EngineType &current, const AppEnvironment &environment);
