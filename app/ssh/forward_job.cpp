#include "ssh/forward_job.h"

#include "ssh/route_socket.h"
#include "ssh/route_thread.h"
#include "ssh/ssh_log.h"

#include <libssh/callbacks.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <mutex>

using namespace std::chrono_literals;

#ifndef MSG_NOSIGNAL
#define MSG_NOSIGNAL 0 // route threads block the signal
#endif

static constexpr int pieceSize = 64 * 1024;

// One end of a carried connection. Nothing here ever blocks.
class StreamEnd
{
public:
    enum Answer { Nothing = 0, Ended = -1 };

    virtual ~StreamEnd() = default;
    // The number of bytes, Nothing for now, or Ended.
    virtual int read(char *to, int count) = 0;
    virtual int write(const char *from, int count) = 0;
    virtual void endWriting() = 0;
    // What the end waits for; a channel's session is always watched.
    virtual void expect(bool reading, bool writing) = 0;
};

// The poll of one forwarding thread: its session, sockets, and whatever wakes it.
class EventLoop
{
public:
    explicit EventLoop(ssh_session session)
        : m_session(session)
        , m_event(ssh_event_new())
    {
        if (!m_event)
            throw std::bad_alloc();
        if (session) {
            ssh_set_blocking(session, 0);
            ssh_event_add_session(m_event, session);
        }
    }
    ~EventLoop()
    {
        if (m_session)
            ssh_event_remove_session(m_event, m_session);
        ssh_event_free(m_event);
    }
    EventLoop(const EventLoop &) = delete;
    EventLoop &operator=(const EventLoop &) = delete;

    void wait(std::chrono::milliseconds limit)
    {
        const bool waitsForNothing = m_hasNews || sessionEnded();
        m_hasNews = false;
        ssh_event_dopoll(m_event, waitsForNothing ? 0 : int(limit.count()));
        // One poll reads 4 KB at most; gathering some of them spares as many writes.
        for (int more = 0; m_hasNews && more < 15; ++more) {
            m_hasNews = false;
            ssh_event_dopoll(m_event, 0);
        }
        // Whatever came is looked at before the next wait.
        m_hasNews = false;
    }
    // Many calls of the library read from the session, for whichever channel. What comes that way
    // would not end the next wait.
    void noteNews() { m_hasNews = true; }
    bool sessionEnded() const { return m_session && !ssh_is_connected(m_session); }

    // A descriptor in the loop. `events` tells what came since the last call of expect.
    class Watched
    {
    public:
        Watched(EventLoop &loop, int descriptor)
            : m_loop(loop)
            , m_descriptor(descriptor)
        { }
        ~Watched() { expect(0); }
        Watched(const Watched &) = delete;
        Watched &operator=(const Watched &) = delete;

        // A descriptor that waits for nothing leaves the loop: a hang-up would wake it for ever.
        void expect(short events)
        {
            if (events == m_expected)
                return;
            if (m_expected)
                ssh_event_remove_fd(m_loop.m_event, m_descriptor);
            if (events)
                ssh_event_add_fd(m_loop.m_event, m_descriptor, events, noteEvents, this);
            m_expected = events;
        }
        // Whether any event came since the last question.
        bool takeEvent() { return std::exchange(m_happened, false); }

    private:
        static int noteEvents(socket_t, int, void *watched)
        {
            static_cast<Watched *>(watched)->m_happened = true;
            return 0;
        }

        EventLoop &m_loop;
        const int m_descriptor;
        short m_expected = 0;
        bool m_happened = false;
    };

private:
    const ssh_session m_session;
    const ssh_event m_event;
    bool m_hasNews = false;
};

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

class ChannelEnd : public StreamEnd
{
public:
    ChannelEnd(EventLoop &loop, ssh_channel channel)
        : m_loop(loop)
        , m_channel(channel)
    {
        ssh_callbacks_init(&m_callbacks);
        m_callbacks.userdata = this;
        m_callbacks.channel_data_function
            = [](ssh_session, ssh_channel, void *, uint32_t, int, void *end) {
                  noteNews(end);
                  return 0; // read() takes them
              };
        m_callbacks.channel_eof_function
            = [](ssh_session, ssh_channel, void *end) { noteNews(end); };
        m_callbacks.channel_close_function
            = [](ssh_session, ssh_channel, void *end) { noteNews(end); };
        m_callbacks.channel_write_wontblock_function
            = [](ssh_session, ssh_channel, uint32_t, void *end) {
                  noteNews(end);
                  return 0;
              };
        ssh_set_channel_callbacks(m_channel, &m_callbacks);
    }
    ~ChannelEnd() override
    {
        // The library keeps the channel until the server has closed it too.
        ssh_remove_channel_callbacks(m_channel, &m_callbacks);
        ssh_channel_free(m_channel);
    }

    int read(char *to, int count) override
    {
        // Without news it would look into the session, which costs as much as a wait.
        if (!std::exchange(m_mayRead, false))
            return Nothing;
        const int got = ssh_channel_read_nonblocking(m_channel, to, uint32_t(count), 0);
        const bool isOver = ssh_channel_is_eof(m_channel) || ssh_channel_is_closed(m_channel);
        if (got > 0) {
            m_mayRead |= got == count || isOver;
            return got;
        }
        return isOver || got == SSH_EOF || got == SSH_ERROR ? Ended : Nothing;
    }
    // May take fewer bytes than given, and none while the session renews its keys.
    int write(const char *from, int count) override
    {
        const int taken = ssh_channel_write(m_channel, from, uint32_t(count));
        return taken >= 0 ? taken : Ended;
    }
    void endWriting() override { ssh_channel_send_eof(m_channel); }
    void expect(bool, bool) override { }

private:
    static void noteNews(void *end)
    {
        const auto self = static_cast<ChannelEnd *>(end);
        self->m_mayRead = true;
        self->m_loop.noteNews();
    }

    EventLoop &m_loop;
    const ssh_channel m_channel;
    ssh_channel_callbacks_struct m_callbacks{};
    bool m_mayRead = true;
};

// The bytes that go one way. The source is read only when the destination has taken everything
// before, so that neither a slow reader nor a stalled server fills the memory.
class OneWay
{
public:
    // Whether there may be more to do at once.
    bool carry(StreamEnd &from, StreamEnd &to)
    {
        for (int pieces = 0; pieces < 4; ++pieces) {
            if (m_place < m_size) {
                const int taken = to.write(m_buffer.get() + m_place, m_size - m_place);
                if (taken == StreamEnd::Ended)
                    m_passedOn = true;
                if (taken <= 0 && !m_passedOn)
                    return false;
                m_place = m_passedOn ? m_size : m_place + taken;
                continue;
            }
            if (m_sourceEnded) {
                if (!m_passedOn)
                    to.endWriting();
                m_passedOn = true;
                return false;
            }
            if (!m_buffer)
                m_buffer = std::make_unique_for_overwrite<char[]>(pieceSize);
            const int got = from.read(m_buffer.get(), pieceSize);
            if (got == StreamEnd::Nothing)
                return false;
            m_sourceEnded = got == StreamEnd::Ended;
            // Bytes that nobody takes any more are read and dropped: closing a socket that holds
            // unread bytes resets it, and its peer would lose what it was sent last.
            m_size = m_sourceEnded || m_passedOn ? 0 : got;
            m_place = 0;
        }
        return true;
    }

    bool hasBytes() const { return m_place < m_size; }
    bool sourceEnded() const { return m_sourceEnded; }
    // The destination has everything and knows that no more comes, or it takes nothing any more.
    bool passedOn() const { return m_passedOn; }

private:
    std::unique_ptr<char[]> m_buffer;
    int m_size = 0;
    int m_place = 0;
    bool m_sourceEnded = false;
    bool m_passedOn = false;
};

// One connection: what a client on this machine sends, and what the server behind answers.
class CarriedStream
{
public:
    CarriedStream(std::unique_ptr<StreamEnd> client, std::unique_ptr<StreamEnd> server)
        : m_client(std::move(client))
        , m_server(std::move(server))
    { }

    bool carry()
    {
        const bool moreUp = m_up.carry(*m_client, *m_server);
        const bool moreDown = m_down.carry(*m_server, *m_client);
        m_client->expect(!m_up.hasBytes() && !m_up.sourceEnded(), m_down.hasBytes());
        m_server->expect(!m_down.hasBytes() && !m_down.sourceEnded(), m_up.hasBytes());
        return moreUp || moreDown;
    }
    bool isDone() const { return m_up.sourceEnded() && m_up.passedOn() && m_down.passedOn(); }
    bool waitsForServer() const { return m_up.hasBytes(); }

private:
    const std::unique_ptr<StreamEnd> m_client;
    const std::unique_ptr<StreamEnd> m_server;
    OneWay m_up;
    OneWay m_down;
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
        Descriptor client(::accept(m_socket.number(), nullptr, nullptr));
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
        Descriptor socket(::socket(AF_INET, SOCK_STREAM, 0));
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
        RouteThreads::start([client = std::move(client), target = m_target, reports = m_reports,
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
        RouteWait wait(QLatin1String("Proxy ") + hostAndPort(proxy.host, proxy.port),
                       target.connectLimit, cancel);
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
        throw RouteFailure(RouteError::Failed, QLatin1String("Proxy preflight failed: ") + text);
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
