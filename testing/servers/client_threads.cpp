/*
 * Accepts clients on a loopback port and hands each socket to `serve` on its own thread. One
 * thread accepts until the destructor sets m_isClosing. The mutex guards the open sockets and the
 * threads, which stay listed until the destructor joins them.
 */
#include "client_threads.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

ClientThreads::ClientThreads(std::function<void(int socket)> serve)
    : m_serve(std::move(serve))
{
    m_listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (::bind(m_listener, reinterpret_cast<sockaddr *>(&address), size) != 0
        || ::listen(m_listener, 64) != 0)
        throw std::runtime_error("the stand-in cannot listen");
    ::getsockname(m_listener, reinterpret_cast<sockaddr *>(&address), &size);
    // Port 0 was bound, so the system chose the number.
    m_port = ntohs(address.sin_port);
    m_accepting = std::thread([this] { accept(); });
}

// The accepting thread ends first, so no thread can be added during the last loop. Shutting down a
// socket wakes a `serve` that waits on it. The lock is released before joining because run() needs
// it.
ClientThreads::~ClientThreads()
{
    m_isClosing = true;
    m_accepting.join();
    {
        const QMutexLocker lock(&m_mutex);
        for (const int socket : m_sockets)
            ::shutdown(socket, SHUT_RDWR);
    }
    for (std::thread &thread : m_threads)
        thread.join();
    ::close(m_listener);
}

void ClientThreads::accept()
{
    constexpr int lookMilliseconds = 10;
    while (!m_isClosing) {
        pollfd listener{m_listener, POLLIN, 0};
        if (::poll(&listener, 1, lookMilliseconds) <= 0)
            continue;
        const int socket = ::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0)
            continue;
        const int on = 1;
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const QMutexLocker lock(&m_mutex);
        m_sockets.insert(socket);
        m_threads.emplace_back([this, socket] { run(socket); });
    }
}

void ClientThreads::run(int socket)
{
    m_serve(socket);
    // Erasing and closing under one lock keeps the destructor from shutting down a number already
    // closed.
    const QMutexLocker lock(&m_mutex);
    m_sockets.erase(socket);
    ::close(socket);
}
