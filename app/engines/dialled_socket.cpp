/*
 * Resolves a host name and tries its addresses one after another until a TCP connection stands. A
 * socket is switched to non-blocking before its connect, so the waiting happens in the caller's
 * `wait`, which can end the dialling by throwing. When no address answers, the failure of the last
 * one tried becomes the DialError.
 */
#include "engines/dialled_socket.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

DialError::DialError(const DialAddress &address, int systemError, const QString &reason)
    : EngineError(ConnectFailed,
                  u"Failed to connect to %1:%2: %3"_s.arg(address.host,
                                                          QString::number(address.port), reason))
    , systemError(systemError)
    , reason(reason)
{ }

// The system's error, or 0 once the connection stands.
static int connectSocket(int socket, const addrinfo &place, std::chrono::seconds patience,
                         const SocketWait &wait)
{
    if (connect(socket, place.ai_addr, place.ai_addrlen) == 0)
        return 0;
    if (errno != EINPROGRESS)
        return errno;
    // The deadline starts anew for each address: with three silent ones and a patience of 10
    // seconds, dialling can take 30.
    if (!wait(socket, POLLOUT, QDeadlineTimer(patience)))
        return ETIMEDOUT;
    // A socket turns writable after a failed connect too. Only SO_ERROR tells the two apart, with
    // 0 for success.
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
    return error;
}

Descriptor dialSocket(const DialAddress &address, std::chrono::seconds patience,
                      const SocketWait &wait)
{
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    addrinfo *list = nullptr;
    // The resolver returns codes of its own, not errno values, so its failure is reported with 0
    // and its own text.
    const int unknown = getaddrinfo(address.host.toUtf8().constData(),
                                    QByteArray::number(address.port).constData(), &hints, &list);
    if (unknown != 0)
        throw DialError(address, 0, QString::fromLocal8Bit(gai_strerror(unknown)));
    // Frees the list on every way out, also when `wait` throws.
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> places(list, freeaddrinfo);

    int error = 0;
    for (const addrinfo *place = list; place; place = place->ai_next) {
        Descriptor link = openSocket(place->ai_family, place->ai_socktype, place->ai_protocol);
        if (!link.isOpen()) {
            error = errno;
            continue;
        }
        setNonBlocking(link.number());
        error = connectSocket(link.number(), *place, patience, wait);
        if (error != 0)
            continue;
        const int on = 1;
        setsockopt(link.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        setsockopt(link.number(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
        return link;
    }
    throw DialError(address, error, qt_error_string(error));
}

std::optional<DialAddress> peerOf(int socket)
{
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    char host[NI_MAXHOST];
    char port[NI_MAXSERV];
    // The numeric flags keep this from asking a name server, which could block.
    if (getpeername(socket, reinterpret_cast<sockaddr *>(&peer), &size) != 0
        || getnameinfo(reinterpret_cast<sockaddr *>(&peer), size, host, sizeof host, port,
                       sizeof port, NI_NUMERICHOST | NI_NUMERICSERV)
            != 0)
        return std::nullopt;
    return DialAddress{QString::fromLatin1(host), QByteArray(port).toUShort()};
}
