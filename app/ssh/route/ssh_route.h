#pragma once

#include "flow/cancel_token.h"
#include "ssh/route/route_spec.h"

#include <QPointer>

#include <functional>
#include <memory>

class AcceptedHostKeys;
class HostKeyVerifier;
struct ssh_session_struct;

// What the last hop of a route is there for: it runs on the hop's own thread, once logged in.
class HopJob
{
public:
    virtual ~HopJob() = default;

    // Returns when the work or the session has ended, and soon after the token is cancelled. Throws
    // std::runtime_error when the job cannot begin.
    virtual void run(ssh_session_struct *session, const CancelToken &cancel) = 0;
};

// Told on the threads of the route, so these functions may hold no object of the UI.
struct RouteWatcher
{
    std::function<void(RouteStep)> stepBegun;
    // Once, as the last call, when everything is closed: none when the job ended by itself.
    std::function<void(std::optional<RouteError>)> ended;
};

// One open or opening route: owns every socket, session and thread of it. Destroying it closes
// them; neither that nor close() ever waits.
class SshRoute
{
public:
    explicit SshRoute(CancelToken cancel)
        : m_cancel(std::move(cancel))
    { }
    ~SshRoute() { close(); }
    SshRoute(const SshRoute &) = delete;
    SshRoute &operator=(const SshRoute &) = delete;

    void close() { m_cancel.cancel(); }

private:
    const CancelToken m_cancel;
};

// Opens the hops one behind the other and runs the job on the last. Returns at once, on
// any thread. Without hops it runs the job without a session. Routes that share `accepted` ask once
// about a key that the user accepts without saving it.
std::unique_ptr<SshRoute> openSshRoute(const RouteSpec &spec,
                                       const QPointer<HostKeyVerifier> &verifier,
                                       std::unique_ptr<HopJob> job, RouteWatcher watcher,
                                       std::shared_ptr<AcceptedHostKeys> accepted = {});
