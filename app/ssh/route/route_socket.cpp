/*
 * Opens TCP connections for a route, directly or through a SOCKS5 or HTTP proxy, under one
 * deadline that a cancel can cut short. A caller makes a RouteWait and passes it down; the
 * look-up, the connection attempts and the proxy handshake all draw on the same remaining time.
 * connectThroughProxy uses connectSshSocket to reach the proxy and then asks it for the target on
 * the same socket. Sockets are non-blocking, and the waiting for them happens in
 * RouteWait::waitFor. Trouble reaches the caller as a RouteFailure.
 */
#include "ssh/route/route_socket.h"

#include "flow/loose_threads.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <mutex>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

QString plainText(const QString &text)
{
    QString plain;
    for (const QChar c : text) {
        if (c == QLatin1Char('\n') || c.category() != QChar::Other_Control)
            plain += c;
    }
    return plain.trimmed();
}

QString hostAndPort(const QString &host, quint16 port)
{
    const QString name
        = host.contains(QLatin1Char(':')) ? QLatin1Char('[') + host + QLatin1Char(']') : host;
    return name + QLatin1Char(':') + QString::number(port);
}

QString proxyName(const ProxySpec &proxy)
{
    return "Proxy "_L1 + hostAndPort(proxy.host, proxy.port);
}

// The clock starts here, so time spent before the first wait counts too. The cancel callback holds
// this, so the object must stay where it is; m_watch is declared after m_cancelled, so the pipe
// exists before the callback is registered.
RouteWait::RouteWait(QString name, std::chrono::milliseconds limit, const CancelToken &cancel)
    : m_name(std::move(name))
    , m_limit(limit)
    , m_end(std::chrono::steady_clock::now() + limit)
    , m_cancel(cancel)
    , m_watch(cancel.onCancel([this] { m_cancelled.wake(); }))
{ }

std::chrono::milliseconds RouteWait::timeLeft() const
{
    const auto left = m_end - std::chrono::steady_clock::now();
    // Rounded up, so 0 means that the time is really over; rounded down, the last fraction of a
    // millisecond would already count as a timeout.
    return std::max(std::chrono::ceil<std::chrono::milliseconds>(left), 0ms);
}

void RouteWait::fail(const QString &text) const
{
    // A cancel that came in meanwhile wins over the text of the failure.
    throwIfCancelled();
    throw RouteFailure(RouteError::Failed, m_name + ": "_L1 + plainText(text));
}

void RouteWait::failWithTimeout() const
{
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(m_limit).count();
    fail(u"No answer within %1 seconds"_s.arg(seconds));
}

void RouteWait::failWithSystemError(int number) const
{
    fail(QString::fromStdString(std::generic_category().message(number)));
}

void RouteWait::throwIfCancelled() const
{
    if (m_cancel.isCancelled())
        throw RouteFailure(RouteError::Cancelled, u"Cancelled"_s);
}

bool RouteWait::forWriting(int descriptor, std::chrono::milliseconds atMost)
{
    return waitFor(descriptor, Writing, std::min(atMost, timeLeft()));
}

// Polls the socket together with the pipe that the cancel callback wakes, so a cancel ends the
// wait at once. The result is false when only atMost has passed; the end of the whole limit
// throws.
bool RouteWait::waitFor(int descriptor, Direction direction, std::chrono::milliseconds atMost)
{
    const auto end = std::chrono::steady_clock::now() + atMost;
    for (;;) {
        throwIfCancelled();
        pollfd polled[] = {{descriptor, short(direction == Reading ? POLLIN : POLLOUT), 0},
                           {m_cancelled.descriptor(), POLLIN, 0}};
        const auto left
            = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (poll(polled, 2, int(std::max(left, 0ms).count())) < 0 && errno != EINTR)
            failWithSystemError(errno);
        throwIfCancelled();
        // Errors and hang-ups set revents as well and count as ready; the caller's next call on
        // the socket then tells the reason.
        if (polled[0].revents)
            return true;
        // Asked before the shorter limit. forReading and the plain forWriting pass timeLeft() as
        // atMost, so for them this throws before the false below could be returned, and they can
        // ignore the result.
        if (timeLeft() == 0ms)
            failWithTimeout();
        if (left <= 0ms)
            return false;
    }
}

struct SocketAddress
{
    sockaddr_storage address{};
    socklen_t length = 0;
};

// What a name look-up leaves to whoever still waits for it.
struct LookUp
{
    std::mutex mutex;
    WakePipe done;
    std::vector<SocketAddress> addresses;
    int error = 0;
};

static int lookUp(const QByteArray &host, quint16 port, int flags,
                  std::vector<SocketAddress> &addresses)
{
    addrinfo hints{};
    // Without a socket type each address could come back once per type and be tried several times.
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags | AI_NUMERICSERV;
    addrinfo *found = nullptr;
    const int error
        = getaddrinfo(host.constData(), QByteArray::number(port).constData(), &hints, &found);
    for (const addrinfo *entry = found; entry; entry = entry->ai_next) {
        SocketAddress address;
        memcpy(&address.address, entry->ai_addr, entry->ai_addrlen);
        address.length = entry->ai_addrlen;
        addresses.push_back(address);
    }
    if (found)
        freeaddrinfo(found);
    return error;
}

static std::vector<SocketAddress> findAddresses(const QString &host, quint16 port, RouteWait &wait)
{
    const QByteArray name = host.toUtf8();
    std::vector<SocketAddress> addresses;
    if (lookUp(name, port, AI_NUMERICHOST, addresses) == 0)
        return addresses;

    // The system's look-up cannot be interrupted, so it runs where nobody needs to wait for it.
    const auto shared = std::make_shared<LookUp>();
    // Everything is captured by value: a timeout or cancel can end the waiting function first, and
    // then the thread's own share keeps the LookUp alive until it has written its answer.
    LooseThreads::start([shared, name, port] {
        std::vector<SocketAddress> found;
        const int error = lookUp(name, port, 0, found);
        const std::lock_guard lock(shared->mutex);
        shared->addresses = std::move(found);
        shared->error = error;
        shared->done.wake();
    });
    // Throws on timeout or cancel and leaves the thread to itself. After a wake the lock waits
    // until the thread has let go.
    wait.forReading(shared->done.descriptor());
    const std::lock_guard lock(shared->mutex);
    if (shared->error != 0)
        wait.fail(QString::fromLocal8Bit(gai_strerror(shared->error)));
    return shared->addresses;
}

static void prepareSocket(int socket)
{
    const int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // Else a network that vanished is never noticed.
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    // After 30 idle seconds a probe is sent, then further ones 30 seconds apart; with three
    // unanswered the connection is given up after about 30 + 3 * 30 = 120 seconds.
    const int seconds = 30;
#ifdef TCP_KEEPIDLE
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds);
#else
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPALIVE, &seconds, sizeof seconds);
#endif
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds);
    const int probes = 3;
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &probes, sizeof probes);
}

// The number of the error, 0 when connected.
static int connectTo(const SocketAddress &address, int socket, std::chrono::milliseconds atMost,
                     RouteWait &wait)
{
    if (connect(socket, reinterpret_cast<const sockaddr *>(&address.address), address.length) == 0)
        return 0;
    if (errno != EINPROGRESS)
        return errno;
    if (!wait.forWriting(socket, atMost))
        return ETIMEDOUT;
    // Writable only means that the attempt is over. SO_ERROR tells how it went, 0 for connected.
    int error = 0;
    socklen_t length = sizeof error;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &length);
    return error;
}

Descriptor connectSshSocket(const QString &host, quint16 port, RouteWait &wait)
{
    const std::vector<SocketAddress> addresses = findAddresses(host, port, wait);
    // Stands when the list is empty; otherwise the last attempt's error is reported.
    int error = EHOSTUNREACH;
    // Each address gets an equal part of what is left. With 15 seconds and three addresses the
    // first has 5; if it refuses at once, the second has about 7.5, and the last has all the rest.
    for (size_t i = 0; i < addresses.size(); ++i) {
        Descriptor socket = openSocket(addresses[i].address.ss_family, SOCK_STREAM);
        if (!socket.isOpen()) {
            error = errno;
            continue;
        }
        setNonBlocking(socket.number());
        // An address that never answers leaves time for the others.
        error = connectTo(addresses[i], socket.number(),
                          wait.timeLeft() / int(addresses.size() - i), wait);
        if (error == 0) {
            prepareSocket(socket.number());
            return socket;
        }
    }
    wait.failWithSystemError(error);
}

// Reads a proxy's replies and takes not a byte more than they have: what follows is the target's.
class ProxyHandshakeReader
{
public:
    ProxyHandshakeReader(int socket, RouteWait &wait)
        : m_socket(socket)
        , m_wait(wait)
    { }

    QByteArray readExactly(int count)
    {
        QByteArray bytes(count, Qt::Uninitialized);
        for (int got = 0; got < count;)
            got += receive(bytes.data() + got, count - got, 0);
        return bytes;
    }

    // Peeks first and then takes only as far as the blank line. If the first peek sees 120 bytes
    // and the blank line ends at byte 100, 100 are taken and 20 stay in the socket for the next
    // reader.
    QByteArray readHeader()
    {
        static constexpr int largest = 16 * 1024;
        static constexpr char end[] = "\r\n\r\n";
        QByteArray header;
        while (header.size() < largest) {
            char seen[4096];
            const int count = receive(seen, sizeof seen, MSG_PEEK);
            const qsizetype before = header.size();
            header.append(seen, count);
            // The end mark can be split between two peeks, with CR LF CR in one and LF in the
            // next, so the search starts three bytes back.
            const qsizetype place = header.indexOf(end, std::max<qsizetype>(before - 3, 0));
            if (place >= 0)
                header.truncate(place + 4);
            readExactly(int(header.size() - before));
            if (place >= 0)
                return header;
        }
        throw RouteFailure(RouteError::Failed,
                           u"HTTP Proxy connection failed:\n"
                           "the reply's header has no end"_s);
    }

private:
    int receive(char *to, int count, int flags)
    {
        for (;;) {
            m_wait.forReading(m_socket);
            const ssize_t got = recv(m_socket, to, size_t(count), flags);
            if (got > 0)
                return int(got);
            if (got == 0) {
                throw RouteFailure(RouteError::Failed, u"Socket closed during proxy handshake"_s);
            }
            // Readiness is only a hint: EAGAIN can still follow it, and then the wait starts again
            // within the same limit.
            if (errno != EAGAIN && errno != EINTR)
                m_wait.failWithSystemError(errno);
        }
    }

    const int m_socket;
    RouteWait &m_wait;
};

static void sendAll(int socket, const QByteArray &bytes, RouteWait &wait)
{
    for (qsizetype sent = 0; sent < bytes.size();) {
        wait.forWriting(socket);
        // MSG_NOSIGNAL turns the SIGPIPE of a closed connection into the error EPIPE, which
        // becomes a failure text instead of ending the process.
        const ssize_t count
            = send(socket, bytes.constData() + sent, size_t(bytes.size() - sent), MSG_NOSIGNAL);
        if (count >= 0)
            sent += count;
        else if (errno != EAGAIN && errno != EINTR)
            wait.failWithSystemError(errno);
    }
}

[[noreturn]] static void failHandshake(const QString &text)
{
    throw RouteFailure(RouteError::Failed, text);
}

// One length byte has room for 255; a text of 300 bytes would announce 44. The callers check the
// size beforehand.
static QByteArray withLength(const QByteArray &text)
{
    return char(text.size()) + text;
}

// The target as a SOCKS5 address: type and bytes.
static QByteArray socksAddress(const QString &host)
{
    const QByteArray name = host.toUtf8();
    char address[16];
    if (inet_pton(AF_INET, name.constData(), address) == 1)
        return '\x01' + QByteArray(address, 4);
    if (inet_pton(AF_INET6, name.constData(), address) == 1)
        return '\x04' + QByteArray(address, 16);
    if (name.size() > 255)
        failHandshake(u"Host name is too long: "_s + host);
    return '\x03' + withLength(name);
}

static void authenticate(int socket, const ProxySpec &proxy, ProxyHandshakeReader &reader,
                         RouteWait &wait)
{
    // Without a user only the method without log-in was offered, so a server that picks this one
    // cannot be satisfied.
    if (proxy.user.isEmpty())
        failHandshake(u"SOCKS5 server requires authentication but none provided"_s);
    sendAll(socket, '\x01' + withLength(proxy.user.toUtf8()) + withLength(proxy.password.toUtf8()),
            wait);
    const quint8 status = quint8(reader.readExactly(2)[1]);
    if (status != 0)
        failHandshake(u"SOCKS5 authentication failed (status: %1)"_s.arg(status));
}

static void shakeHandsSocks5(int socket, const ProxySpec &proxy, const QString &targetHost,
                             quint16 targetPort, RouteWait &wait)
{
    const QByteArray target = socksAddress(targetHost);
    if (proxy.user.toUtf8().size() > 255 || proxy.password.toUtf8().size() > 255)
        failHandshake(u"SOCKS5 user name or password is longer than 255 bytes"_s);

    ProxyHandshakeReader reader(socket, wait);
    // Offers method 0, no log-in, and with a user also method 2, user and password. The lengths
    // are given because the literals contain zero bytes, at which a plain conversion would stop.
    sendAll(socket,
            proxy.user.isEmpty() ? QByteArray("\x05\x01\x00", 3)
                                 : QByteArray("\x05\x02\x00\x02", 4),
            wait);
    const QByteArray greeting = reader.readExactly(2);
    if (greeting[0] != 5) {
        failHandshake(u"Invalid SOCKS5 version in greeting: %1"_s.arg(quint8(greeting[0])));
    }
    const quint8 method = quint8(greeting[1]);
    if (method == 2)
        authenticate(socket, proxy, reader, wait);
    else if (method == 255)
        failHandshake(u"SOCKS5 server rejected all authentication methods"_s);
    else if (method != 0)
        failHandshake(u"Unsupported SOCKS5 authentication method: %1"_s.arg(method));

    const char port[] = {char(targetPort >> 8), char(targetPort & 0xff)};
    sendAll(socket, QByteArray("\x05\x01\x00", 3) + target + QByteArray(port, 2), wait);
    const QByteArray reply = reader.readExactly(4);
    if (reply[0] != 5) {
        failHandshake(u"Invalid SOCKS5 version in connect response: %1"_s.arg(quint8(reply[0])));
    }
    if (reply[1] != 0) {
        failHandshake(u"SOCKS5 connection failed (status: %1)"_s.arg(quint8(reply[1])));
    }
    // The reply ends with an address and a two-byte port that nobody uses here. They must still be
    // read to the last byte, or they would be taken for the target's first data.
    const quint8 addressType = quint8(reply[3]);
    if (addressType == 1)
        reader.readExactly(4 + 2);
    else if (addressType == 3)
        reader.readExactly(quint8(reader.readExactly(1)[0]) + 2);
    else if (addressType == 4)
        reader.readExactly(16 + 2);
    else {
        failHandshake(u"Unsupported address type in SOCKS5 response: %1"_s.arg(addressType));
    }
}

// Whether the first line of the reply is a good answer; words in the headers count for nothing.
static bool isHttpSuccess(const QByteArray &header)
{
    if (!header.startsWith("HTTP/1."))
        return false;
    // From HTTP/1.1 200 Connection established this takes 200. A line without a second word gives
    // an empty code, which the length check refuses.
    const QByteArray code = header.left(header.indexOf('\r')).split(' ').value(1);
    return code.size() == 3 && code.toInt() >= 200 && code.toInt() <= 299;
}

static void shakeHandsHttp(int socket, const ProxySpec &proxy, const QString &targetHost,
                           quint16 targetPort, RouteWait &wait)
{
    const QByteArray host = targetHost.toUtf8();
    const QByteArray target
        = (host.contains(':') ? '[' + host + ']' : host) + ':' + QByteArray::number(targetPort);
    QByteArray request = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n";
    if (!proxy.user.isEmpty()) {
        request += "Proxy-Authorization: Basic "
            + (proxy.user + QLatin1Char(':') + proxy.password).toUtf8().toBase64() + "\r\n";
    }
    sendAll(socket, request + "\r\n", wait);
    const QByteArray header = ProxyHandshakeReader(socket, wait).readHeader();
    if (!isHttpSuccess(header)) {
        failHandshake(u"HTTP Proxy connection failed:\n"_s
                      + plainText(QString::fromLatin1(header)));
    }
}

Descriptor connectThroughProxy(const ProxySpec &proxy, const QString &targetHost,
                               quint16 targetPort, RouteWait &wait)
{
    // In an HTTP request a line break in the host would begin a header of its own.
    for (const QChar c : targetHost) {
        // A blank counts too, since it would split the request line.
        if (c.category() == QChar::Other_Control || c.isSpace())
            failHandshake(u"Invalid host name: "_s + plainText(targetHost));
    }
    Descriptor socket = connectSshSocket(proxy.host, proxy.port, wait);
    if (proxy.type == ProxySpec::Http)
        shakeHandsHttp(socket.number(), proxy, targetHost, targetPort, wait);
    else
        shakeHandsSocks5(socket.number(), proxy, targetHost, targetPort, wait);
    return socket;
}
