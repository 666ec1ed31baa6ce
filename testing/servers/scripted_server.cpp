/*
 * Plays a fixed list of steps to each client over plain blocking sockets. One thread waits in
 * State::accept() and starts a further thread for each connection, where serve() runs follow() and
 * then closes. The script and the listener are set before the first thread starts and stay as they
 * are; the mutex is for what changes while the threads run. The destructor shuts the sockets down
 * to wake blocked threads, then joins them.
 */
#include "scripted_server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <mutex>
#include <thread>
#include <vector>

struct ScriptedServer::State
{
    QList<Step> script;
    int listener = -1;
    std::mutex mutex;
    std::vector<int> connections;
    QByteArray unexpected;
    bool isClosing = false;
    std::vector<std::thread> threads;

    void accept();
    void serve(int connection);
    void follow(int connection);
};

static QByteArray receive(int connection, qsizetype count)
{
    QByteArray bytes(count, 0);
    // Waits for the full count. Fewer bytes, or none, mean that the other side has hung up or the
    // connection failed.
    const ssize_t got = recv(connection, bytes.data(), size_t(count), MSG_WAITALL);
    return bytes.left(std::max<ssize_t>(got, 0));
}

static bool sendAll(int connection, const QByteArray &bytes)
{
    // MSG_NOSIGNAL makes writing to a closed connection an error here; the signal would otherwise
    // end the whole test program.
    return send(connection, bytes.constData(), size_t(bytes.size()), MSG_NOSIGNAL) == bytes.size();
}

static void echo(int connection)
{
    std::vector<char> buffer(256 * 1024);
    for (;;) {
        const ssize_t got = recv(connection, buffer.data(), buffer.size(), 0);
        // Returns when the other side stops sending, and follow() goes on with the next step.
        if (got <= 0 || send(connection, buffer.data(), size_t(got), MSG_NOSIGNAL) != got)
            return;
    }
}

void ScriptedServer::State::follow(int connection)
{
    for (const Step &step : script) {
        if (step.kind == Step::Expect) {
            // Reads just as many bytes as expected. If "HELO" is due and "HELP" comes, "HELP" is
            // kept for unexpected() and the connection ends.
            const QByteArray got = receive(connection, step.bytes.size());
            if (got != step.bytes) {
                const std::lock_guard lock(mutex);
                unexpected += got;
                return;
            }
        } else if (step.kind == Step::Hear) {
            for (QByteArray heard; !heard.endsWith(step.bytes);) {
                // One byte at a time, so that nothing behind the awaited bytes is taken away from
                // the next step.
                const QByteArray next = receive(connection, 1);
                if (next.isEmpty())
                    return;
                heard += next;
            }
        } else if (step.kind == Step::Send) {
            if (!sendAll(connection, step.bytes))
                return;
        } else if (step.kind == Step::Wait) {
            std::this_thread::sleep_for(std::chrono::milliseconds(step.milliseconds));
        } else if (step.kind == Step::Echo) {
            echo(connection);
        } else {
            // Close leaves the script without the farewell below, and serve() closes at once.
            return;
        }
    }
    // Tells the other side that no more will come, then reads until it hangs up. Closing with
    // unread bytes would reset the connection, and the other side could lose what was sent last.
    shutdown(connection, SHUT_WR);
    while (!receive(connection, 1).isEmpty()) { }
}

void ScriptedServer::State::serve(int connection)
{
    const int on = 1;
    // Small sends go out at once instead of waiting to be joined with later ones.
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    follow(connection);
    // Removed and closed under one lock: the destructor must not find a number here that the
    // system has already given to another socket.
    const std::lock_guard lock(mutex);
    std::erase(connections, connection);
    ::close(connection);
}

void ScriptedServer::State::accept()
{
    for (;;) {
        const int connection = ::accept(listener, nullptr, nullptr);
        // Taken only after ::accept() returns, since that may wait for long and the other threads
        // need the lock.
        const std::lock_guard lock(mutex);
        // A client may get in just before the listener is shut down; it is closed here, and no
        // thread starts for it.
        if (connection < 0 || isClosing) {
            if (connection >= 0)
                ::close(connection);
            return;
        }
        connections.push_back(connection);
        threads.emplace_back([this, connection] { serve(connection); });
    }
}

ScriptedServer::ScriptedServer(const QList<Step> &script)
    : m_state(std::make_unique<State>())
{
    m_state->script = script;
    m_state->listener = socket(AF_INET, SOCK_STREAM, 0);
    // The port stays 0, so the system picks a free one, which port() asks for later.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(m_state->listener, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0
        || listen(m_state->listener, 64) != 0)
        throw std::runtime_error("The scripted server does not start");
    m_state->threads.emplace_back([state = m_state.get()] { state->accept(); });
}

ScriptedServer::~ScriptedServer()
{
    std::vector<std::thread> threads;
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->isClosing = true;
        // Closing alone would not reliably wake a thread that waits in accept() or recv();
        // shutdown() makes these calls return.
        shutdown(m_state->listener, SHUT_RDWR);
        for (const int connection : m_state->connections)
            shutdown(connection, SHUT_RDWR);
        // The threads are joined outside the lock, because serve() needs it to finish. None is
        // added after the swap, as isClosing is already set.
        threads.swap(m_state->threads);
    }
    // A thread in a Wait step sleeps to its end first. The listener is closed after all have
    // ended, so none uses its number any more.
    for (std::thread &thread : threads)
        thread.join();
    ::close(m_state->listener);
}

quint16 ScriptedServer::port() const
{
    sockaddr_in address{};
    socklen_t length = sizeof address;
    getsockname(m_state->listener, reinterpret_cast<sockaddr *>(&address), &length);
    return ntohs(address.sin_port);
}

QByteArray ScriptedServer::unexpected() const
{
    const std::lock_guard lock(m_state->mutex);
    return m_state->unexpected;
}
