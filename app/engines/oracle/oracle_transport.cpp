/*
 * Carries messages to and from an Oracle server in packets with a header of 8 bytes, with or
 * without TLS. dialOracle() gives the socket, startTls() may wrap it, and openService() must
 * settle the packet format before send() and more() exchange messages. Reading goes from more()
 * through nextPacket(), fill() and receive() to receiveNow(); they share one buffer, with the
 * unread bytes between m_start and m_end, and m_rest counts what is left of the packet. While
 * m_loginWait is set, a deadline limits the waits and a closed link is a failed connection;
 * afterwards it is a lost link.
 */
#include "engines/oracle/oracle_transport.h"

#include "engines/authority_file.h"
#include "engines/oracle/oracle_error.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <QHostAddress>
#include <QRegularExpression>

#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

namespace {
enum PacketType : quint8 {
    Connect = 1,
    Accept = 2,
    Refuse = 4,
    Redirect = 5,
    Data = 6,
    Resend = 11,
    Marker = 12,
    Control = 14
};
enum MarkerKind : quint8 { Reset = 2, Interrupt = 3 };
} // namespace

static constexpr std::chrono::seconds connectPatience{60};
static constexpr std::chrono::seconds loginPatience{30}; // for each answer

static constexpr size_t bufferSize = 64 << 10;
static constexpr size_t headerSize = 8;
static constexpr size_t flagsSize = 2;
// One of these two bits in the flags of a DATA packet is enough for more() to take it as the last.
static constexpr quint16 lastPacketFlags = 0x0040 | 0x2000;
// Bounds for the size that the server names when it accepts. The lower one leaves room for
// payload: at 512, send() still puts 502 bytes into each packet, after 8 of header and 2 of flags.
static constexpr quint32 smallestPacket = 512;
static constexpr quint32 largestPacket = 0xffff;

static EngineError connectError(int number, const QString &text)
{
    return oracleError(EngineError::ConnectFailed, number, text);
}

// The Oracle message with the reason goes into the detail, below a general sentence. mayHaveRun is
// set because a broken link does not tell whether the server had finished the work, so a blind
// repetition could do it twice.
static EngineError lostLink(const QString &reason)
{
    EngineError error(EngineError::LinkLost,
                      u"Connection lost. The statement may have been carried out."_s);
    error.detail = oracleError({}, OracleCode::ConnectionFailed, reason).message;
    error.number = OracleCode::ConnectionFailed;
    error.mayHaveRun = true;
    return error;
}

void OracleTransport::FreeTls::operator()(SSL *tls) const
{
    SSL_free(tls);
}

void OracleTransport::FreeTls::operator()(SSL_CTX *context) const
{
    SSL_CTX_free(context);
}

// A time-out gets its text here, with the patience in it; the others keep the text of the
// dialling. An error with the system number 0 becomes UnknownService, and a number that is not in
// the table becomes ConnectionFailed.
static EngineError dialFailure(const DialAddress &address, const DialError &error)
{
    if (error.systemError == ETIMEDOUT) {
        return oracleError(EngineError::ConnectFailed, OracleCode::TimedOut,
                           u"Connection to %1:%2 timed out after %3s"_s.arg(address.host)
                               .arg(address.port)
                               .arg(connectPatience.count()));
    }
    static const QHash<int, int> numbers{{0, OracleCode::UnknownService},
                                         {ECONNREFUSED, OracleCode::NoListener},
                                         {ECONNRESET, OracleCode::LostContact},
                                         {EPIPE, OracleCode::LostContact}};
    return oracleError(EngineError::ConnectFailed,
                       numbers.value(error.systemError, OracleCode::ConnectionFailed),
                       error.message);
}

Descriptor dialOracle(const DialAddress &address, const SocketWait &wait)
{
    try {
        return dialSocket(address, connectPatience, wait);
    } catch (const DialError &error) {
        throw dialFailure(address, error);
    }
}

// The clock of the login starts here, so a TLS handshake before the first packet has to end within
// these 30 seconds.
OracleTransport::OracleTransport(Descriptor socket, SocketWait wait)
    : m_socket(std::move(socket))
    , m_loginWait(std::move(wait))
    , m_loginEnd(loginPatience)
    , m_buffer(new char[bufferSize])
{ }

// Members go in reverse order of their declaration, so the TLS session is freed before its context
// and the socket.
OracleTransport::~OracleTransport() = default;

// Ends both directions but leaves the descriptor open: a thread that waits in poll() wakes and
// finds the link closed, and the number cannot pass to another socket while that thread still uses
// it.
void OracleTransport::shutdown() const
{
    ::shutdown(m_socket.number(), SHUT_RDWR);
}

// Takes the oldest error in OpenSSL's queue and empties the rest, so that none is blamed on a
// later call. The text set at the start stands when the queue holds nothing.
static QString tlsReason()
{
    char text[256] = "the connection was closed";
    if (const auto error = ERR_get_error())
        ERR_error_string_n(error, text, sizeof text);
    ERR_clear_error();
    return QString::fromLatin1(text);
}

void OracleTransport::startTls(const ServerLogin &login, const QString &serverName)
{
    m_tlsContext.reset(SSL_CTX_new(TLS_client_method()));
    SSL_CTX *const context = m_tlsContext.get();
    if (!context)
        throw connectError(OracleCode::TlsFailed, tlsReason());
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    // Below this level the handshake does not depend on the certificate, so no authority is loaded
    // either.
    const bool checks = login.security >= LinkSecurity::KnownAuthority;
    if (checks) {
        const AuthorityFile authorities(login);
        if (!SSL_CTX_load_verify_locations(context, authorities.path().constData(), nullptr))
            throw connectError(OracleCode::CertificateRefused,
                               u"The certificate of the authority cannot be read: "_s
                                   + tlsReason());
    }
    SSL_CTX_set_verify(context, checks ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
    // Partial writes let SSL_write() tell how much went out, which write() needs to shorten its
    // view. The other mode lets a repeated call pass a different address.
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    // Kept as a member because openService() may have to shake hands again.
    m_serverName = serverName.toUtf8();
    shakeHands();
}

// Again from the start when there was one on this socket.
void OracleTransport::shakeHands()
{
    // This frees a former session, while the context stays, so what startTls() set about checking
    // holds for the new one too.
    m_tls.reset(SSL_new(m_tlsContext.get()));
    SSL *const tls = m_tls.get();
    SSL_set_fd(tls, m_socket.number());
    // A host name is sent to the server and compared with the names in the certificate. An IP
    // address may not be sent that way and is compared with the addresses in the certificate.
    if (QHostAddress(QString::fromUtf8(m_serverName)).isNull()) {
        SSL_set_tlsext_host_name(tls, m_serverName.constData());
        SSL_set1_host(tls, m_serverName.constData());
    } else {
        X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls), m_serverName.constData());
    }

    for (int result = 0; (result = SSL_connect(tls)) != 1;) {
        const int events = tlsWait(result);
        if (events != 0) {
            wait(short(events));
            continue;
        }
        const long refusal = SSL_get_verify_result(tls);
        // Without SSL_VERIFY_PEER the result may name a problem that did not end the handshake, so
        // it explains the failure only in that mode.
        if (SSL_get_verify_mode(tls) == SSL_VERIFY_PEER && refusal != X509_V_OK) {
            throw connectError(OracleCode::CertificateRefused,
                               u"TLS certificate verification failed: "_s
                                   + QString::fromLatin1(X509_verify_cert_error_string(refusal)));
        }
        throw connectError(OracleCode::TlsFailed, u"TLS handshake failed: "_s + tlsReason());
    }
}

// What the last call waits for: a read may wait for writing, and the other way round. 0: nothing
// can help it.
int OracleTransport::tlsWait(int result) const
{
    switch (SSL_get_error(m_tls.get(), result)) {
    case SSL_ERROR_WANT_READ:
        return POLLIN;
    case SSL_ERROR_WANT_WRITE:
        return POLLOUT;
    default:
        return 0;
    }
}

// Must come before the first reading of a call: it clears m_sentBreak, without which receive()
// would send no marker for this call after an earlier one had been interrupted.
void OracleTransport::beginCall(bool canBeInterrupted)
{
    m_canBeInterrupted = canBeInterrupted;
    m_sentBreak = false;
    m_sawMarker = false;
    // An interruption from before this call is dropped. A call that cannot be interrupted leaves
    // the flag as it is and ignores it.
    if (canBeInterrupted)
        m_isInterrupted = false;
}

// Sends nothing itself, since one thread alone may use the socket and the TLS session. The flag is
// set before the wake, so the thread that wakes finds it in receive() and sends the marker there.
void OracleTransport::interrupt()
{
    m_isInterrupted = true;
    m_wake.wake();
}

static EngineError noAnswer()
{
    return connectError(OracleCode::TimedOut, u"No answer from the server"_s);
}

void OracleTransport::wait(short events)
{
    if (m_loginWait) {
        if (!m_loginWait(m_socket.number(), events, m_loginEnd))
            throw noAnswer();
        return;
    }
    // There is no time limit, as a statement may take as long as it needs: sever() ends the wait
    // through the socket, interrupt() through the pipe. A return without cause, such as a signal,
    // only makes the caller try again.
    pollfd links[] = {{m_socket.number(), events, 0}, {m_wake.descriptor(), POLLIN, 0}};
    poll(links, std::size(links), -1);
    // Otherwise the next poll() would return at once for a wake that was already seen.
    if (links[1].revents != 0)
        m_wake.clear();
}

OracleTransport::Reception OracleTransport::receiveNow()
{
    // An empty buffer starts again at the front, which gives the next read the whole space.
    if (m_start == m_end)
        m_start = m_end = 0;
    // Without this there would be no space left behind m_end, and a read of size 0 would look like
    // a closed link.
    if (m_end == bufferSize) {
        memmove(m_buffer.get(), m_buffer.get() + m_start, m_end - m_start);
        m_end -= std::exchange(m_start, 0);
    }
    char *const space = m_buffer.get() + m_end;
    const size_t size = bufferSize - m_end;
    if (m_tls) {
        ERR_clear_error();
        const int got = SSL_read(m_tls.get(), space, int(size));
        if (got > 0) {
            m_end += size_t(got);
            return Reception::Bytes;
        }
        // A TLS read can need the socket to become writable first, so the events to wait for are
        // kept for receive().
        const int events = tlsWait(got);
        if (events == 0)
            return Reception::Closed;
        m_readEvents = short(events);
        return Reception::WouldBlock;
    }
    m_readEvents = POLLIN;
    const ssize_t got = recv(m_socket.number(), space, size, 0);
    if (got > 0) {
        m_end += size_t(got);
        return Reception::Bytes;
    }
    // recv() gives 0 when the server has ended the link in order. EINTR counts as waiting too; the
    // poll() that follows returns at once when bytes are there.
    const bool canWait = got < 0 && (errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR);
    return canWait ? Reception::WouldBlock : Reception::Closed;
}

void OracleTransport::receive()
{
    for (;;) {
        // Asked here and not only after a wait: a server that never pauses can be stopped too.
        if (m_loginWait && m_loginEnd.hasExpired())
            throw noAnswer();
        // The exchange comes last in the condition, so m_sentBreak changes only when a marker is
        // due, and one call sends at most one.
        if (m_canBeInterrupted && m_isInterrupted && !std::exchange(m_sentBreak, true))
            sendMarker(Interrupt);
        switch (receiveNow()) {
        case Reception::Bytes:
            return;
        case Reception::WouldBlock:
            wait(m_readEvents);
            break;
        case Reception::Closed:
            // During the login no statement can have run, so a plain connection error will do;
            // later, lostLink() warns that one may have.
            throw m_loginWait ? connectError(OracleCode::ConnectionFailed,
                                             u"Connection closed by server while "
                                             "waiting for data"_s)
                              : lostLink(u"Connection closed by server"_s);
        }
    }
}

// Has that many unread bytes side by side in the buffer.
void OracleTransport::fill(size_t size)
{
    // For example, with m_start at 65530 a header of 8 bytes would end at 65538, beyond the 65536
    // of the buffer, so the unread bytes move to the front. The size must not exceed the buffer,
    // or the loop below could not be satisfied.
    if (m_start + size > bufferSize) {
        memmove(m_buffer.get(), m_buffer.get() + m_start, m_end - m_start);
        m_end -= std::exchange(m_start, 0);
    }
    while (m_end - m_start < size)
        receive();
}

// Most significant byte first: 0x20 0x00 gives 8192. The cast keeps bytes from 0x80 up from
// turning negative, and four bytes are the most that fit.
static quint32 numberAt(const char *bytes, int size)
{
    quint32 number = 0;
    for (int i = 0; i < size; ++i)
        number = number << 8 | quint8(bytes[i]);
    return number;
}

// Reads the header; the payload is the rest.
quint8 OracleTransport::nextPacket()
{
    fill(headerSize);
    const char *const header = m_buffer.get() + m_start;
    // The length has two bytes until takeAccept() agrees on four. The type and the flags stay at
    // places 4 and 5 in both forms.
    const quint32 size = numberAt(header, m_hasLargeHeader ? 4 : 2);
    // The length includes the header, so a smaller one would make the unsigned subtraction below
    // wrap round to a huge rest.
    if (size < headerSize) {
        throw brokenAnswer(u"Invalid packet length: %1 is less than header size"_s.arg(size));
    }
    m_start += headerSize;
    m_rest = size - headerSize;
    m_isLastPacket = false;
    // The pointer still holds: m_start has moved on, but the bytes stay in place until the next
    // read.
    m_packetFlags = quint8(header[5]);
    return quint8(header[4]);
}

// The server has dropped what it was about, and holds back why until it is answered. Whatever was
// still on its way comes first.
void OracleTransport::answerMarker()
{
    m_sawMarker = true;
    // The last byte of a marker is its kind, so the payload 1, 0, 2 is a reset.
    const auto isReset = [](const QByteArray &marker) { return marker.endsWith(char(Reset)); };
    bool isOver = isReset(readWhole());
    sendMarker(Reset);
    // When the first marker was already a reset, nothing more is awaited. Otherwise whole packets
    // of every type are read and dropped until the server's own reset, so that reading resumes at
    // the start of a packet.
    while (!isOver) {
        const quint8 type = nextPacket();
        const QByteArray payload = readWhole();
        isOver = type == Marker && isReset(payload);
    }
    m_isReset = true;
}

std::string_view OracleTransport::more()
{
    while (m_rest == 0) {
        const quint8 type = nextPacket();
        // The state after a reset lasts over further markers and control notes and ends with the
        // first DATA packet. wasReset tells how it stood before this packet.
        const bool wasReset = std::exchange(m_isReset, m_isReset && type != Data);
        switch (type) {
        case Data:
            // The flags are no part of the message, so they are taken off before the payload is
            // handed out. If nothing follows them, m_rest is 0 and the loop goes on to the next
            // packet.
            if (m_rest >= flagsSize) {
                fill(flagsSize);
                m_isLastPacket = numberAt(m_buffer.get() + m_start, flagsSize) & lastPacketFlags;
                m_start += flagsSize;
                m_rest -= flagsSize;
            }
            break;
        case Marker:
            if (wasReset) { // some servers send more of them than they need
                readWhole();
                break;
            }
            answerMarker();
            // After the login the caller may have read part of a message that the server has given
            // up, so the exception tells it. During the login the loop simply goes on to the
            // answer behind the markers.
            if (!m_loginWait) // whose answers are short, and none has begun
                throw MessageDropped();
            break;
        case Control: // a note for pools of sessions
            readWhole();
            break;
        case Refuse:
            throw brokenAnswer(u"Connection refused by server"_s);
        default:
            throw brokenAnswer(u"Expected DATA packet, got type %1"_s.arg(type));
        }
    }
    if (m_start == m_end)
        receive();
    // Hands out what is there rather than wait for the whole packet: with 8000 bytes to come and
    // 3000 in the buffer, it returns 3000 and leaves m_rest at 5000.
    const size_t size = size_t(std::min(m_rest, quint64(m_end - m_start)));
    m_rest -= size;
    // The view points into the buffer, so the next read may overwrite or move its bytes. A caller
    // must copy what it wants to keep.
    return {m_buffer.get() + std::exchange(m_start, m_start + size), size};
}

// The payload of a packet that is no DATA; none of them is long.
QByteArray OracleTransport::readWhole()
{
    // A length of four bytes can claim up to 4 GiB, and the payload is gathered in memory here.
    if (m_rest > largestPacket)
        throw brokenAnswer(u"A packet of %1 bytes is too long"_s.arg(m_rest));
    QByteArray payload;
    while (m_rest > 0) {
        if (m_start == m_end)
            receive();
        const size_t size = size_t(std::min(m_rest, quint64(m_end - m_start)));
        payload.append(m_buffer.get() + m_start, qsizetype(size));
        m_start += size;
        m_rest -= size;
    }
    return payload;
}

void OracleTransport::write(QByteArrayView bytes)
{
    while (!bytes.isEmpty()) {
        short events = POLLOUT;
        qsizetype sent = 0;
        if (m_tls) {
            ERR_clear_error();
            sent = SSL_write(m_tls.get(), bytes.data(), int(bytes.size()));
            // Sending over TLS may have to wait for something to read, so the events come from
            // OpenSSL; 0 means that waiting cannot help.
            if (sent <= 0)
                events = short(tlsWait(int(sent)));
        } else {
            // MSG_NOSIGNAL turns the signal for a closed link, which would end the process, into
            // an error that the next lines handle.
            sent = ::send(m_socket.number(), bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
            if (sent <= 0 && errno != EAGAIN && errno != EWOULDBLOCK && errno != EINTR)
                events = 0;
        }
        if (sent > 0) {
            bytes = bytes.sliced(sent);
        } else if (events == 0) {
            const QString reason = u"Failed to send data"_s;
            throw m_loginWait ? connectError(OracleCode::ConnectionFailed, reason)
                              : lostLink(reason);
        } else {
            wait(events);
        }
    }
}

void OracleTransport::sendPacket(quint8 type, QByteArrayView payload)
{
    // Each answer gets its own 30 seconds, counted from the last packet of the request and not
    // from the start of the login.
    if (m_loginWait && type != Marker) // with which a server could go on for ever
        m_loginEnd.setRemainingTime(loginPatience);
    TtcWriteBuffer out;
    // The size includes the header, so 100 bytes of payload are announced as 108.
    const quint32 size = quint32(payload.size()) + headerSize;
    if (m_hasLargeHeader) {
        out.writeUint32BE(size);
    } else {
        out.writeUint16BE(size);
        out.writeUint16BE(0);
    }
    out.writeUint8(type);
    // Completes the 8 bytes of the header: four for the size, one for the type and these three,
    // the first of which is where nextPacket() finds the flags.
    out.writeZeros(3);
    out.writeRaw(payload);
    write(out.takeBytes());
}

void OracleTransport::sendMarker(quint8 kind)
{
    const char payload[] = {1, 0, char(kind)};
    sendPacket(Marker, {payload, std::size(payload)}); // it holds a zero
}

void OracleTransport::send(QByteArrayView message, quint16 flags)
{
    const qsizetype longest = qsizetype(m_largestPacket - headerSize - flagsSize);
    // With packets of 8192 a piece holds 8182 bytes, so a message of 10,000 goes out as 8182 and
    // 1818. Only the last piece bears the flags, and the loop runs once even for an empty message,
    // which still needs its packet.
    do {
        const QByteArrayView piece = message.first(std::min(longest, message.size()));
        message = message.sliced(piece.size());
        TtcWriteBuffer out;
        out.writeUint16BE(message.isEmpty() ? flags : 0);
        out.writeRaw(piece);
        sendPacket(Data, out.takeBytes());
    } while (!message.isEmpty());
}

static QByteArray connectHead(qsizetype descriptorSize)
{
    constexpr quint16 version = 319;
    constexpr quint16 oldestVersion = 300;
    constexpr quint32 sessionUnit = 8192;
    constexpr quint32 transportUnit = 32767;
    // Counts from the start of the packet: 8 bytes of header and the 66 written below. A field
    // added or removed here changes this number, and the server would look for the descriptor in
    // the wrong place.
    constexpr quint16 descriptorStart = 74;
    TtcWriteBuffer out;
    out.writeUint16BE(version);
    out.writeUint16BE(oldestVersion);
    out.writeUint16BE(1);
    // Both units are written twice, in 16 bits here and in 32 bits near the end.
    out.writeUint16BE(sessionUnit);
    out.writeUint16BE(transportUnit);
    out.writeUint32BE(0);
    out.writeUint16BE(1);
    out.writeUint16BE(quint32(descriptorSize));
    out.writeUint16BE(descriptorStart);
    out.writeUint32BE(0);
    out.writeUint8(4);
    out.writeUint8(4);
    out.writeZeros(24);
    out.writeUint32BE(sessionUnit);
    out.writeUint32BE(transportUnit);
    out.writeZeros(8);
    return out.takeBytes();
}

void OracleTransport::sendConnect(const QByteArray &descriptor)
{
    // A longer descriptor follows in DATA packets of its own, while the head in the first packet
    // already states its length.
    constexpr qsizetype mostInPacket = 230;
    const QByteArray request = connectHead(descriptor.size());
    if (descriptor.size() <= mostInPacket) {
        sendPacket(Connect, request + descriptor);
        return;
    }
    sendPacket(Connect, request);
    send(descriptor, 0);
}

// The listener's own reason, as "(ERR=12505)".
EngineError OracleTransport::refusal()
{
    static const QHash<int, QString> texts{
        {12505, u"The listener knows no SID of this name"_s},
        {12514, u"The listener knows no service of this name"_s},
        {12516, u"The service has no free place for a connection of this kind"_s},
        {12518, u"The listener could not hand the connection over"_s},
        {12519, u"The service has no free place for a connection"_s},
        {12520, u"The service has no free place for a connection of this kind"_s},
        {12526, u"The database is open to administrators alone"_s},
        {12527, u"The database is open to administrators alone"_s},
        {12528, u"The database takes no connections at the moment"_s}};
    static const QRegularExpression number(u"\\(ERR=(\\d+)\\)"_s);
    QByteArray reason = readWhole();
    // A payload of just this size has no reason in it; that comes in a DATA packet, which is read
    // instead. Its two bytes of flags stay in front, and the search for the pattern passes over
    // them.
    constexpr qsizetype headSize = 4;
    if (reason.size() == headSize && nextPacket() == Data) // there was no room for it
        reason = readWhole();
    const QRegularExpressionMatch match = number.match(QString::fromLatin1(reason));
    // Without a number in the reason the error becomes UnknownService. A number that the table
    // does not know is kept and gets the general text.
    const int code = match.hasMatch() ? match.captured(1).toInt() : OracleCode::UnknownService;
    const QString text = match.hasMatch() ? texts.value(code) : QString();
    return connectError(code, text.isEmpty() ? u"Connection refused by server"_s : text);
}

void OracleTransport::openService(const QByteArray &descriptor)
{
    constexpr int mostResends = 3;
    // connectHead() states the length in 16 bits, so it could not announce more than 65,535 bytes.
    constexpr qsizetype longestDescriptor = 60'000;
    constexpr quint8 renewsTls = 0x08;
    if (descriptor.size() > longestDescriptor)
        throw connectError(OracleCode::BadDescriptor, u"The connect descriptor is too long"_s);
    for (int resends = 0;; ++resends) {
        // The request goes out four times at most, with resends from 0 to 3. A fourth wish for a
        // resend ends here, with 4 in the message.
        if (resends > mostResends) {
            throw connectError(OracleCode::LostContact,
                               u"Server requested too many resends (%1)"_s.arg(resends));
        }
        sendConnect(descriptor);
        const quint8 type = nextPacket();
        switch (type) {
        case Accept:
            takeAccept(readWhole());
            return;
        case Refuse:
            throw refusal();
        case Redirect:
            throw connectError(OracleCode::LostContact, u"Redirect not yet supported"_s);
        case Resend:
            readWhole();
            // The flag came in the header of the RESEND packet just read. Both sides then start
            // TLS anew on the same socket, and the request has to go through the new session.
            if (m_tls && m_packetFlags & renewsTls)
                shakeHands();
            break;
        default:
            throw connectError(OracleCode::LostContact,
                               u"Unexpected response type: %1"_s.arg(type));
        }
    }
}

// The places count from the start of the packet.
void OracleTransport::takeAccept(const QByteArray &payload)
{
    constexpr qsizetype shortest = 40;
    // The flags take four bytes from place 41, so a packet must have at least 45 bytes to hold
    // them.
    constexpr qsizetype withFlags = 45;
    constexpr quint32 endOfRequestFlag = 0x02000000;
    constexpr quint32 fastLoginFlag = 0x10000000;
    const qsizetype size = payload.size() + qsizetype(headerSize);
    if (size < shortest) {
        throw connectError(OracleCode::LostContact,
                           u"ACCEPT packet too short: %1 bytes"_s.arg(size));
    }
    // The payload lacks the header, so place 8 is its first byte.
    const auto field = [&payload](int place, int length) {
        return numberAt(payload.constData() + place - headerSize, length);
    };
    const quint32 version = field(8, 2);
    // From here on the packets of both directions have a length of four bytes. This must not
    // change before the ACCEPT packet has been read whole, as its own header still has the short
    // form.
    m_hasLargeHeader = version >= 315;
    // A size outside the bounds is pulled to the nearer one: 2,097,152 becomes 65,535, and 0
    // becomes 512.
    m_largestPacket
        = std::clamp(m_hasLargeHeader ? field(32, 4) : field(12, 2), smallestPacket, largestPacket);
    const quint32 flags = version >= 318 && size >= withFlags ? field(41, 4) : 0;
    // It takes both the version and the flag; for older servers and short packets the flags count
    // as 0.
    m_marksEnds = version >= 319 && flags & endOfRequestFlag;
    m_knowsFastLogin = flags & fastLoginFlag;
}

// Bytes alone prove nothing, since a server may send a last message before it closes. So this
// reads on until the socket has no more or has ended; the bytes stay in the buffer for the next
// reading.
bool OracleTransport::isAlive()
{
    for (;;) {
        switch (receiveNow()) {
        case Reception::WouldBlock:
            return true;
        case Reception::Closed:
            return false;
        case Reception::Bytes:
            // Another read would have no space left, and its 0 would pass for a closed link.
            if (m_end - m_start == bufferSize) // nobody asked for that much
                return false;
        }
    }
}
