#include "ssh/route/forward_job.h"

#include "flow/loose_threads.h"
#include "ssh/route/hop_loop.h"
#include "ssh/route/route_socket.h"
#include "ssh/route/ssh_log.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <mutex>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

class SocketEnd : public StreamEnd
{
public:
    SocketEnd(EventLoop &loop, Descriptor socket)
        : m_socket(std::move(socket))
        , m_watched(loop, m_socket.number())
    { }

    int read(char *to, int count) override
    {
        m_mayRead |= m_watched.takeEvent();
        if (!m_mayRead)
            return Nothing;
        const int got = answer(recv(m_socket.number(), to, size_t(count), 0));
        m_mayRead = got != Nothing;
        return got;
    }
    int write(const char *from, int count) override
    {
        return answer(send(m_socket.number(), from, size_t(count), MSG_NOSIGNAL));
    }
    void endWriting() override { shutdown(m_socket.number(), SHUT_WR); }
    void expect(bool reading, bool writing) override
    {
        m_watched.expect(short((reading ? POLLIN : 0) | (writing ? POLLOUT : 0)));
    }

private:
    static int answer(ssize_t count)
    {
        if (count > 0)
            return int(count);
        return count < 0 && (errno == EAGAIN || errno == EINTR) ? Nothing : Ended;
    }

    const Descriptor m_socket;
    EventLoop::Watched m_watched;
    bool m_mayRead = true;
};

// All connections of one forwarding thread.
class Forwarder
{
public:
    Forwarder(ssh_session session, const CancelToken &cancel)
        : m_cancel(cancel)
        , m_loop(session)
        , m_wake(std::make_shared<WakePipe>())
        , m_woken(m_loop, m_wake->descriptor())
        , m_watch(cancel.onCancel([wake = m_wake] { wake->wake(); }))
    {
        m_woken.expect(POLLIN);
    }

    EventLoop &loop() { return m_loop; }
    std::shared_ptr<WakePipe> wakePipe() const { return m_wake; }
    bool isEmpty() const { return m_streams.empty(); }
    bool isOver() const { return m_cancel.isCancelled() || m_loop.sessionEnded(); }

    void add(std::unique_ptr<StreamEnd> client, std::unique_ptr<StreamEnd> server)
    {
        m_streams.push_back(std::make_unique<CarriedStream>(std::move(client), std::move(server)));
    }

    // Carries what is there, and waits for more.
    void carry(std::chrono::milliseconds longestWait)
    {
        bool more = false;
        bool waitsForServer = false;
        for (const auto &stream : m_streams) {
            more |= stream->carry();
            waitsForServer |= stream->waitsForServer();
        }
        std::erase_if(m_streams, [](const auto &stream) { return stream->isDone(); });
        // A channel does not tell that it takes bytes again after the session renewed its keys.
        if (waitsForServer)
            longestWait = std::min(longestWait, 50ms);
        m_loop.wait(more ? 0ms : longestWait);
        if (m_woken.takeEvent())
            m_wake->clear();
    }

    // Hands on what had arrived when the session ended.
    void carryRest()
    {
        for (const auto &stream : m_streams) {
            for (int round = 0; round < 16 && stream->carry(); ++round) { }
        }
    }

private:
    const CancelToken m_cancel;
    EventLoop m_loop;
    const std::shared_ptr<WakePipe> m_wake;
    EventLoop::Watched m_woken;
    std::vector<std::unique_ptr<CarriedStream>> m_streams;
    const CancelToken::Watch m_watch;
};

static constexpr std::chrono::milliseconds untilSomethingComes = 1h;

bool carryOneStream(ssh_session session, ssh_channel channel, Descriptor socket,
                    const CancelToken &cancel)
{
    Forwarder forwarder(session, cancel);
    forwarder.add(std::make_unique<SocketEnd>(forwarder.loop(), std::move(socket)),
                  std::make_unique<ChannelEnd>(forwarder.loop(), channel));
    while (!forwarder.isOver() && !forwarder.isEmpty())
        forwarder.carry(untilSomethingComes);
    forwarder.carryRest();
    return forwarder.isEmpty();
}

// Takes the connections that programs on this machine make.
class LocalListener
{
public:
    explicit LocalListener(EventLoop &loop)
        : m_socket(listenOnFreePort())
        , m_watched(loop, m_socket.number())
    { }

    quint16 port() const
    {
        sockaddr_in address{};
        socklen_t length = sizeof address;
        getsockname(m_socket.number(), reinterpret_cast<sockaddr *>(&address), &length);
        return ntohs(address.sin_port);
    }

    // A closed descriptor when nobody is waiting.
    Descriptor accept()
    {
        const bool isResting = std::chrono::steady_clock::now() < m_restUntil;
        m_watched.expect(isResting ? 0 : POLLIN);
        if (isResting)
            return {};
#ifdef __linux__
        Descriptor client(accept4(m_socket.number(), nullptr, nullptr, SOCK_CLOEXEC));
#else
        Descriptor client(::accept(m_socket.number(), nullptr, nullptr));
#endif
        if (client.isOpen()) {
            setNonBlocking(client.number());
            const int on = 1;
            setsockopt(client.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        } else if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) {
            // Mostly too many open files: asking again at once would fail for ever.
            qCWarning(sshLog, "SSH Tunnel: ServerSocket error: %s",
                      std::generic_category().message(errno).c_str());
            m_restUntil = std::chrono::steady_clock::now() + restTime;
            m_watched.expect(0);
        }
        return client;
    }
    std::chrono::milliseconds longestWait() const
    {
        return std::chrono::steady_clock::now() < m_restUntil ? restTime : untilSomethingComes;
    }

private:
    static constexpr std::chrono::milliseconds restTime = 500ms;

    static Descriptor listenOnFreePort()
    {
        Descriptor socket = openSocket(AF_INET, SOCK_STREAM);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        if (bind(socket.number(), reinterpret_cast<sockaddr *>(&address), sizeof address) != 0
            || listen(socket.number(), SOMAXCONN) != 0)
            throw std::system_error(errno, std::generic_category());
        setNonBlocking(socket.number());
        return socket;
    }

    const Descriptor m_socket;
    EventLoop::Watched m_watched;
    std::chrono::steady_clock::time_point m_restUntil;
};

// Brings accepted connections to the server behind.
class TargetDialler
{
public:
    virtual ~TargetDialler() = default;
    virtual void dial(Descriptor client) = 0;
    // Hands over what is connected by now.
    virtual void addConnected(Forwarder &forwarder) = 0;
    virtual std::chrono::milliseconds longestWait() const { return untilSomethingComes; }
};

class ChannelDialler : public TargetDialler
{
public:
    ChannelDialler(ssh_session session, const ForwardJob::Target &target,
                   const ForwardJob::Reports &reports)
        : m_session(session)
        , m_target(target)
        , m_reports(reports)
    { }
    ~ChannelDialler() override
    {
        for (const Opening &opening : m_openings)
            ssh_channel_free(opening.channel);
    }

    void dial(Descriptor client) override
    {
        if (const ssh_channel channel = ssh_channel_new(m_session))
            m_openings.push_back({std::move(client), channel});
    }

    void addConnected(Forwarder &forwarder) override
    {
        std::erase_if(m_openings, [&](Opening &opening) {
            const int result = ssh_channel_open_forward(
                opening.channel, m_target.host.toUtf8().constData(), m_target.port, "127.0.0.1", 0);
            if (result == SSH_AGAIN)
                return false;
            if (result == SSH_OK) {
                forwarder.add(
                    std::make_unique<SocketEnd>(forwarder.loop(), std::move(opening.client)),
                    std::make_unique<ChannelEnd>(forwarder.loop(), opening.channel));
            } else {
                m_reports.refused(plainText(QString::fromUtf8(ssh_get_error(m_session))));
                ssh_channel_free(opening.channel);
            }
            return true;
        });
    }

    // No channel tells that it was opened, and its answer may come while another one is read.
    std::chrono::milliseconds longestWait() const override
    {
        return m_openings.empty() ? untilSomethingComes : 20ms;
    }

private:
    struct Opening
    {
        Descriptor client;
        ssh_channel channel;
    };

    const ssh_session m_session;
    const ForwardJob::Target &m_target;
    const ForwardJob::Reports &m_reports;
    std::vector<Opening> m_openings;
};

// Each connection has a thread of its own until the proxy has answered, so that a slow one holds up
// nobody else.
class ProxyDialler : public TargetDialler
{
public:
    ProxyDialler(const ForwardJob::Target &target, const ForwardJob::Reports &reports,
                 const CancelToken &cancel, std::shared_ptr<WakePipe> wake)
        : m_target(target)
        , m_reports(reports)
        , m_cancel(cancel)
        , m_arrivals(std::make_shared<Arrivals>())
    {
        m_arrivals->wake = std::move(wake);
    }

    void dial(Descriptor client) override
    {
        LooseThreads::start([client = std::move(client), target = m_target, reports = m_reports,
                             cancel = m_cancel, arrivals = m_arrivals]() mutable {
            try {
                Descriptor server = connect(target, cancel);
                const std::lock_guard lock(arrivals->mutex);
                arrivals->connected.emplace_back(std::move(client), std::move(server));
            } catch (const std::exception &error) {
                if (!cancel.isCancelled())
                    reports.refused(QString::fromUtf8(error.what()));
            }
            arrivals->wake->wake();
        });
    }

    void addConnected(Forwarder &forwarder) override
    {
        const std::lock_guard lock(m_arrivals->mutex);
        for (auto &[client, server] : m_arrivals->connected) {
            forwarder.add(std::make_unique<SocketEnd>(forwarder.loop(), std::move(client)),
                          std::make_unique<SocketEnd>(forwarder.loop(), std::move(server)));
        }
        m_arrivals->connected.clear();
    }

    static Descriptor connect(const ForwardJob::Target &target, const CancelToken &cancel)
    {
        const ProxySpec &proxy = *target.proxy;
        RouteWait wait(proxyName(proxy), target.connectLimit, cancel);
        return connectThroughProxy(proxy, target.host, target.port, wait);
    }

private:
    struct Arrivals
    {
        std::mutex mutex;
        std::vector<std::pair<Descriptor, Descriptor>> connected;
        std::shared_ptr<WakePipe> wake;
    };

    const ForwardJob::Target &m_target;
    const ForwardJob::Reports &m_reports;
    const CancelToken m_cancel;
    const std::shared_ptr<Arrivals> m_arrivals;
};

// A proxy that refuses is better known now than at the first connection.
void ForwardJob::tryProxy(const CancelToken &cancel) const
{
    try {
        ProxyDialler::connect(m_target, cancel);
    } catch (const RouteFailure &failure) {
        if (failure.kind == RouteError::Cancelled)
            throw;
        const QString text = QString::fromUtf8(failure.what());
        m_reports.refused(text);
        throw RouteFailure(RouteError::Failed, "Proxy preflight failed: "_L1 + text);
    }
}

void ForwardJob::run(ssh_session session, const CancelToken &cancel)
{
    if (!session)
        tryProxy(cancel);

    Forwarder forwarder(session, cancel);
    LocalListener listener(forwarder.loop());
    std::unique_ptr<TargetDialler> dialler;
    if (session)
        dialler = std::make_unique<ChannelDialler>(session, m_target, m_reports);
    else
        dialler = std::make_unique<ProxyDialler>(m_target, m_reports, cancel, forwarder.wakePipe());

    m_reports.listening(listener.port());
    while (!forwarder.isOver()) {
        for (Descriptor client = listener.accept(); client.isOpen(); client = listener.accept()) {
            m_reports.accepted();
            dialler->dial(std::move(client));
        }
        dialler->addConnected(forwarder);
        forwarder.carry(std::min(listener.longestWait(), dialler->longestWait()));
    }
    forwarder.carryRest();
}
