#include "ssh/route/ssh_route.h"

#include "flow/flow.h"
#include "flow/loose_threads.h"
#include "ssh/route/forward_job.h"
#include "ssh/route/host_key_verifier.h"
#include "ssh/route/ssh_hop.h"

#include <QCoreApplication>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <mutex>

using namespace Qt::StringLiterals;

// What the threads of one route share. The last of them ends the route.
struct RouteRun
{
    RouteSpec route;
    QPointer<HostKeyVerifier> verifier;
    std::shared_ptr<AcceptedHostKeys> accepted;
    std::unique_ptr<HopJob> job;
    RouteWatcher watcher;
    CancelToken cancel;
    std::vector<SshKey> keys; // one for each hop, null for passwords
    std::atomic_bool jobBegan = false;

    ~RouteRun()
    {
        job.reset();
        if (watcher.ended)
            watcher.ended(m_error);
    }

    // The first end counts: it closes everything, and what then fails says nothing new.
    void end(const std::optional<RouteError> &error)
    {
        {
            const std::lock_guard lock(m_mutex);
            if (m_hasEnded)
                return;
            m_hasEnded = true;
            m_error = error;
            // Only the owner can have cancelled before the first end.
            if (cancel.isCancelled())
                m_error = RouteError{RouteError::Cancelled, {}, u"Cancelled"_s};
        }
        cancel.cancel();
    }

    void begin(RouteStep step) const
    {
        if (watcher.stepBegun)
            watcher.stepBegun(step);
    }

private:
    std::mutex m_mutex;
    bool m_hasEnded = false;
    std::optional<RouteError> m_error;
};

using RouteRunPtr = std::shared_ptr<RouteRun>;

// Runs the work and turns what it throws into the end of the route.
template <typename Work>
static void endOnFailure(const RouteRunPtr &run, RouteStep &step, Work work)
{
    try {
        work();
    } catch (const RouteFailure &failure) {
        run->end(RouteError{failure.kind, step, QString::fromUtf8(failure.what())});
    } catch (const std::exception &error) {
        run->end(RouteError{RouteError::Failed, step, QString::fromUtf8(error.what())});
    }
}

template <typename Value>
static QCoro::Task<void> answerOnUi(Answer<Value> answer,
                                    std::function<QCoro::Task<Value>()> question)
{
    try {
        answer.give(co_await question());
    } catch (...) {
        // Whoever should answer is gone; the worker must not wait for ever.
        answer.give({});
    }
}

// Asks on the UI thread and waits, for ever unless cancelled: a user may take any time.
template <typename Value>
static Value askUi(const CancelToken &cancel, std::function<QCoro::Task<Value>()> question)
{
    const Answer<Value> answer;
    const auto watch = cancel.onCancel([answer] { answer.give({}); });
    QMetaObject::invokeMethod(
        qApp,
        [answer, question = std::move(question)] {
            startFlow("Checking a host key failed", answerOnUi<Value>(answer, question));
        },
        Qt::QueuedConnection);
    const Value value = answer.waitBlocking();
    if (cancel.isCancelled())
        throw RouteFailure(RouteError::Cancelled, u"Cancelled"_s);
    return value;
}

static QCoro::Task<QString> storedKeyType(QPointer<HostKeyVerifier> verifier, RouteHop hop)
{
    co_return verifier ? verifier->storedKeyType(hop.host, hop.port) : QString();
}

static QCoro::Task<HostKeyVerdict> verifyHostKey(QPointer<HostKeyVerifier> verifier, HostKey key,
                                                 CancelToken cancel,
                                                 std::shared_ptr<AcceptedHostKeys> accepted)
{
    if (!verifier)
        co_return HostKeyVerdict{};
    co_return co_await verifier->verify(key, cancel, accepted);
}

static void checkHostKey(const RouteRunPtr &run, int hop, const HostKey &key)
{
    const auto question
        = [verifier = run->verifier, key, cancel = run->cancel, accepted = run->accepted] {
              return verifyHostKey(verifier, key, cancel, accepted);
          };
    const auto verdict = askUi<HostKeyVerdict>(run->cancel, question);
    if (verdict.trusted)
        return;
    QString text = hopName(run->route, hop) + ": Host key not trusted"_L1;
    if (!verdict.reason.isEmpty())
        text += ". "_L1 + verdict.reason;
    throw RouteFailure(RouteError::HostKeyRefused, text);
}

static void runHop(const RouteRunPtr &run, int hop, Descriptor socket);

// Leads on to the next hop: its socket is one end of a pair, whose other end this hop carries.
static void leadOn(const RouteRunPtr &run, int hop, SshHop &server, RouteStep &step)
{
    const RouteHop &next = run->route.hops[hop + 1];
    step = {RouteStep::Connect, hop + 1};
    run->begin(step);
    const ssh_channel channel = server.openForwardChannel(next.host, next.port);

    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::system_error(errno, std::generic_category());
    Descriptor ours(ends[0]);
    Descriptor theirs(ends[1]);
    setNonBlocking(ends[0]);
    setNonBlocking(ends[1]);
    LooseThreads::start([run, hop, theirs = std::move(theirs)]() mutable {
        runHop(run, hop + 1, std::move(theirs));
    });
    const bool streamEnded
        = carryOneStream(server.session(), channel, std::move(ours), run->cancel);
    // When only the stream has ended, the next hop knows better why.
    if (!streamEnded) {
        run->end(run->jobBegan
                     ? std::nullopt
                     : std::optional(RouteError{RouteError::Failed, step,
                                                hopName(run->route, hop)
                                                    + ": The server closed the connection"_L1}));
    }
}

static void runHop(const RouteRunPtr &run, int hop, Descriptor socket)
{
    RouteStep step{RouteStep::Handshake, hop};
    endOnFailure(run, step, [&] {
        const auto begin = [&](RouteStep::Kind kind) {
            step = {kind, hop};
            run->begin(step);
        };
        const QString keyType = askUi<QString>(
            run->cancel, [verifier = run->verifier, server = run->route.hops[hop]] {
                return storedKeyType(verifier, server);
            });
        SshHop server(run->route, hop, run->cancel);
        begin(RouteStep::Handshake);
        server.connect(std::move(socket), keyType);
        begin(RouteStep::HostKey);
        checkHostKey(run, hop, server.hostKey());
        begin(RouteStep::Login);
        server.logIn(run->keys[size_t(hop)].get());

        if (hop + 1 < run->route.hops.size())
            return leadOn(run, hop, server, step);
        run->jobBegan = true;
        begin(RouteStep::Forward);
        run->job->run(server.session(), run->cancel);
        run->end(std::nullopt);
    });
}

// Probes for a dead network rest while bytes wait for their answer, and typing is how users meet
// one. Not for the bare proxy: it would also end a connection whose other side rests with full
// buffers, as a database may.
static void limitSilence(int socket)
{
#ifdef TCP_USER_TIMEOUT
    const unsigned milliseconds = 120'000;
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, sizeof milliseconds);
#endif
}

static Descriptor connectFirstHop(const RouteRunPtr &run, RouteStep &step)
{
    const RouteSpec &route = run->route;
    const RouteHop &first = route.hops.first();
    step = {RouteStep::Connect, 0};
    run->begin(step);
    if (!route.proxy) {
        RouteWait wait(hopName(route, 0), route.stepLimit, run->cancel);
        return connectSshSocket(first.host, first.port, wait);
    }
    step = {RouteStep::Proxy, 0};
    run->begin(step);
    RouteWait wait(proxyName(*route.proxy), route.stepLimit, run->cancel);
    return connectThroughProxy(*route.proxy, first.host, first.port, wait);
}

static void runRoute(const RouteRunPtr &run)
{
    RouteStep step{RouteStep::Forward, 0};
    Descriptor socket;
    endOnFailure(run, step, [&] {
        if (run->route.hops.isEmpty()) {
            run->jobBegan = true;
            run->begin(step);
            run->job->run(nullptr, run->cancel);
            return run->end(std::nullopt);
        }
        // An unreadable key is found before any server hears of us.
        for (int hop = 0; hop < run->route.hops.size(); ++hop) {
            step = {RouteStep::Login, hop};
            run->keys.push_back(loadPrivateKey(run->route, hop));
        }
        socket = connectFirstHop(run, step);
        limitSilence(socket.number());
    });
    if (socket.isOpen())
        runHop(run, 0, std::move(socket));
}

std::unique_ptr<SshRoute> openSshRoute(const RouteSpec &spec,
                                       const QPointer<HostKeyVerifier> &verifier,
                                       std::unique_ptr<HopJob> job, RouteWatcher watcher,
                                       std::shared_ptr<AcceptedHostKeys> accepted)
{
    const auto run = std::make_shared<RouteRun>();
    run->route = spec;
    run->verifier = verifier;
    run->accepted = std::move(accepted);
    run->job = std::move(job);
    run->watcher = std::move(watcher);
    auto route = std::make_unique<SshRoute>(run->cancel);
    RouteStep step;
    endOnFailure(run, step, [&run] { LooseThreads::start([run] { runRoute(run); }); });
    return route;
}
