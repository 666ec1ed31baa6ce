#pragma once

#include <QMutex>

#include <atomic>
#include <functional>
#include <set>
#include <thread>

// Listens on a free port of this machine and serves each client on a thread of its own.
class ClientThreads
{
public:
    // The socket is closed when `serve` returns.
    explicit ClientThreads(std::function<void(int socket)> serve);
    ~ClientThreads(); // hangs up and waits for all
    Q_DISABLE_COPY_MOVE(ClientThreads)

    quint16 port() const { return m_port; }

private:
    void accept();
    void run(int socket);

    const std::function<void(int socket)> m_serve;
    quint16 m_port = 0;
    int m_listener = -1;
    std::atomic<bool> m_isClosing = false;
    std::thread m_accepting;

    QMutex m_mutex; // guards the rest
    std::vector<std::thread> m_threads;
    std::set<int> m_sockets;
};
