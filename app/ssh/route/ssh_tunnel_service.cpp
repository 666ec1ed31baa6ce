/*
 * Keeps one local port leading to a target through SSH hops or a bare proxy, and opens the route
 * again on demand after it was lost or has failed. The service fills a shared state and starts the
 * first route; the route's threads then report back into that state, and dialling threads wait on
 * it. One mutex guards the status and what goes with it. Each opening has a number, so a late
 * report from an earlier route is ignored. Closed is final: no later report or dial leaves it.
 */
#include "ssh/route/ssh_tunnel_service.h"

#include "flow/answer.h"
#include "flow/loose_threads.h"
#include "ssh/route/forward_job.h"
#include "ssh/route/host_key_verifier.h"
#include "ssh/route/route_socket.h"
#include "ssh/route/ssh_log.h"

#include <condition_variable>
#include <mutex>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// What the tunnel, its waiting callers and the threads of its routes share.
struct SshTunnel::State : std::enable_shared_from_this<SshTunnel::State>
{
    // Opening leads to Open or Failed, and Open leads to Lost when the route ends. dial() takes
    // Lost and Failed back to Opening; close() ends any of them.
    enum Status { Opening, Open, Failed, Lost, Closed };

    // These fields are set before open() and not changed afterwards, so the route's threads read
    // them without the mutex.
    QString connectionId;
    RouteSpec route;
    QPointer<HostKeyVerifier> verifier;
    // For the routes that are opened after a loss, too.
    const std::shared_ptr<AcceptedHostKeys> accepted = std::make_shared<AcceptedHostKeys>();
    QString targetHost;
    quint16 targetPort = 0;

    // Guards the members from here to sshRoute.
    mutable std::mutex mutex;
    std::condition_variable changed;
    // Starts as Lost because open() acts only on Lost or Failed; the first opening thus takes the
    // same way as a later one.
    Status status = Lost;
    quint16 port = 0;
    int opening = 0; // counts the routes, since an old one may still report its end
    QString error; // of the failed opening
    bool errorTold = false; // to any dial
    QString lastForwardError;
    std::unique_ptr<SshRoute> sshRoute;
    const Answer<std::optional<RouteError>> firstOpening;

    void open();
    void becameOpen(int which, quint16 localPort);
    void ended(int which, const std::optional<RouteError> &reason);
    void close();

    // With the mutex locked.
    void endFirstOpening(const std::optional<RouteError> &result)
    {
        firstOpening.give(result);
        // Lost needs no such wake-up, since dial() waits only while the status is Opening.
        changed.notify_all();
    }

    const char *logName() const { return route.hops.isEmpty() ? "Proxy Forwarder" : "SSH Tunnel"; }
    void logStep(RouteStep step) const;
    ForwardJob::Reports reports(int which);
};

static QString serverAndUser(const RouteHop &hop)
{
    return hostAndPort(hop.host, hop.port) + " as "_L1 + hop.user;
}

void SshTunnel::State::logStep(RouteStep step) const
{
    // Without hops a step still carries hop 0, which would index an empty list below.
    if (route.hops.isEmpty())
        return;
    const RouteHop &hop = route.hops[step.hop];
    const bool isLast = step.hop + 1 == route.hops.size();
    if (step.kind == RouteStep::Connect && step.hop == 0) {
        qCInfo(sshLog, "SSH Tunnel: Connecting to first hop %s via %s...",
               qUtf8Printable(hostAndPort(hop.host, hop.port)),
               route.proxy ? "Proxy" : "Direct Socket");
    } else if (step.kind == RouteStep::Connect) {
        // A Connect step beyond hop 0 begins only after the hop before it has logged in, hence the
        // wording.
        qCInfo(sshLog,
               "SSH Tunnel: Authenticated to Jump Host. Forwarding port to target SSH %s...",
               qUtf8Printable(hostAndPort(hop.host, hop.port)));
    } else if (step.kind == RouteStep::Handshake) {
        qCInfo(sshLog, "SSH Tunnel: Authenticating to %s %s...",
               isLast ? "target host" : "Jump Host", qUtf8Printable(serverAndUser(hop)));
    } else if (step.kind == RouteStep::Forward) {
        qCInfo(sshLog, "SSH Tunnel: Authenticated successfully.");
    }
}

ForwardJob::Reports SshTunnel::State::reports(int which)
{
    // The callbacks keep the state alive for as long as a route's thread may call them, even after
    // the SshTunnel is gone.
    const auto self = shared_from_this();
    ForwardJob::Reports reports;
    reports.listening = [self, which](quint16 localPort) { self->becameOpen(which, localPort); };
    reports.accepted = [self] {
        qCInfo(sshLog, "%s: Local connection received. Forwarding to %s...", self->logName(),
               qUtf8Printable(hostAndPort(self->targetHost, self->targetPort)));
    };
    reports.refused = [self](const QString &text) {
        qCWarning(sshLog, "%s: Failed to establish forward channel: %s", self->logName(),
                  qUtf8Printable(text));
        const std::lock_guard lock(self->mutex);
        self->lastForwardError = text;
    };
    return reports;
}

void SshTunnel::State::open()
{
    int which = 0;
    {
        const std::lock_guard lock(mutex);
        // Several dials may come here at once. The first sets Opening, the others return and then
        // wait for that same opening.
        if (status != Lost && status != Failed)
            return;
        status = Opening;
        // From here on, reports that carry an older number no longer count.
        which = ++opening;
        lastForwardError.clear();
    }
    const auto self = shared_from_this();
    RouteWatcher watcher;
    watcher.stepBegun = [self](RouteStep step) { self->logStep(step); };
    watcher.ended
        = [self, which](const std::optional<RouteError> &reason) { self->ended(which, reason); };
    // The mutex must be free here: if no thread can be started, the route ends inside this call
    // and ended() locks the mutex on this very thread.
    auto opened
        = openSshRoute(route, verifier,
                       std::make_unique<ForwardJob>(
                           ForwardJob::Target{targetHost, targetPort, route.proxy, route.stepLimit},
                           reports(which)),
                       std::move(watcher), accepted);
    // `opened` is declared before this lock, so whatever it holds at the end, this route or the
    // one swapped out, is closed after the mutex is released.
    const std::lock_guard lock(mutex);
    // Closed, or opened anew after a failure meanwhile: then the route closes as it goes out of
    // sight here.
    if (status != Closed && which == opening)
        sshRoute.swap(opened);
}

void SshTunnel::State::becameOpen(int which, quint16 localPort)
{
    const std::lock_guard lock(mutex);
    // A route may start to listen just as the tunnel closes; its port must not be handed out then.
    if (which != opening || status != Opening)
        return;
    status = Open;
    port = localPort;
    const QString via = route.hops.isEmpty()
        ? QLatin1String(route.proxy->type == ProxySpec::Http ? "http" : "socks5") + " proxy"_L1
        : u"SSH"_s;
    qCInfo(sshLog, "%s: Listening locally on port %d -> forwarding to %s via %s", logName(),
           localPort, qUtf8Printable(hostAndPort(targetHost, targetPort)), qUtf8Printable(via));
    endFirstOpening(std::nullopt);
}

void SshTunnel::State::ended(int which, const std::optional<RouteError> &reason)
{
    const std::lock_guard lock(mutex);
    if (which != opening || status == Closed)
        return;
    // Losing an open route is no error for callers: the reason is dropped and the next dial opens
    // a new route.
    if (status == Open) {
        status = Lost;
        qCInfo(sshLog, "%s: The route of connection %s has ended", logName(),
               qUtf8Printable(connectionId));
        return;
    }
    status = Failed;
    // A job may end by itself, without a reason, before it ever listened. Waiting callers still
    // need a message, so this counts as a failure too.
    const RouteError failure = reason.value_or(
        RouteError{RouteError::Failed, {}, u"The server closed the connection"_s});
    error = failure.message;
    // A new failure has to be told once, even if the one before it was.
    errorTold = false;
    endFirstOpening(failure);
}

void SshTunnel::State::close()
{
    // Declared before the lock, so that the route is cancelled only after the mutex is released.
    std::unique_ptr<SshRoute> closing;
    const std::lock_guard lock(mutex);
    if (status == Closed)
        return;
    if (status == Open) {
        qCInfo(sshLog, "%s: Closing ServerSocket on port %d for connection %s...", logName(), port,
               qUtf8Printable(connectionId));
        // Only logs, from the last hop back to the first: three hops give "SSH", "Jump Host",
        // "Jump Host". The closing itself comes from destroying the route.
        for (qsizetype hop = route.hops.size(); hop > 0; --hop) {
            qCInfo(sshLog, "SSH Tunnel: Closing active %s client for connection %s...",
                   hop == route.hops.size() ? "SSH" : "Jump Host", qUtf8Printable(connectionId));
        }
    }
    status = Closed;
    // Null when open() has not stored its route yet; open() then sees Closed and drops the route
    // itself.
    closing = std::move(sshRoute);
    endFirstOpening(RouteError{RouteError::Cancelled, {}, u"Cancelled"_s});
}

SshTunnel::SshTunnel(std::shared_ptr<State> state)
    : m_state(std::move(state))
{ }

SshTunnel::~SshTunnel()
{
    // The route's threads hold the state as well, so letting go of it would not end them; only
    // closing does.
    close();
}

QCoro::Task<std::optional<RouteError>> SshTunnel::opened()
{
    return m_state->firstOpening.wait();
}

// Looks at the status again after each wait or opening, until there is a port to return or an
// error to throw.
DialAddress SshTunnel::dial()
{
    State &state = *m_state;
    std::unique_lock lock(state.mutex);
    for (;;) {
        switch (state.status) {
        case State::Open:
            return {u"127.0.0.1"_s, state.port};
        case State::Closed:
            throw std::runtime_error("Cancelled");
        case State::Failed:
            // Whoever dials after the failure was told tries anew.
            if (!std::exchange(state.errorTold, true))
                throw std::runtime_error(state.error.toStdString());
            // This failure was told before. With nobody waiting when it happened, the first dial
            // throws its message and the second comes through here to open a new route.
            [[fallthrough]];
        case State::Lost:
            // open() locks the same mutex. If another dial gets in between, open() does nothing
            // and the next round waits for that dial's route.
            lock.unlock();
            state.open();
            lock.lock();
            break;
        case State::Opening: {
            // The number tells openings apart. If opening 1 succeeds, is lost and opening 2 begins
            // before this thread wakes, the status is Opening again, but 2 differs from 1, so the
            // wait ends and the loop starts over with 2.
            const int which = state.opening;
            state.changed.wait(
                lock, [&] { return state.status != State::Opening || state.opening != which; });
            // All who waited for one opening share its end.
            if (state.status == State::Failed && state.opening == which) {
                // Marks the failure as told, so that the next dial tries anew instead of throwing
                // the same message.
                state.errorTold = true;
                throw std::runtime_error(state.error.toStdString());
            }
            break;
        }
        }
    }
}

QString SshTunnel::lastForwardError() const
{
    const std::lock_guard lock(m_state->mutex);
    return m_state->lastForwardError;
}

void SshTunnel::close()
{
    m_state->close();
}

SshTunnelService::SshTunnelService(HostKeyVerifier &verifier)
    : m_verifier(&verifier)
{ }

std::shared_ptr<SshTunnel> SshTunnelService::openSshTunnel(const QString &connectionId,
                                                           const RouteSpec &spec,
                                                           const QString &targetHost,
                                                           quint16 targetPort)
{
    // Must be owned by a shared_ptr before open(), which calls shared_from_this().
    const auto state = std::make_shared<SshTunnel::State>();
    state->connectionId = connectionId;
    state->route = spec;
    state->verifier = m_verifier;
    state->targetHost = targetHost;
    state->targetPort = targetPort;
    auto tunnel = std::make_shared<SshTunnel>(state);
    state->open();
    return tunnel;
}

std::shared_ptr<SshTunnel> SshTunnelService::startProxyForwarder(const QString &connectionId,
                                                                 const RouteSpec &spec,
                                                                 const QString &targetHost,
                                                                 quint16 targetPort)
{
    // With no hops left the job runs without a session and reaches the target through the proxy,
    // which this copy keeps.
    RouteSpec proxyAlone = spec;
    proxyAlone.hops.clear();
    return openSshTunnel(connectionId, proxyAlone, targetHost, targetPort);
}
