/*
 * Plays an Oracle database for tests, speaking its network protocol to clients and running their
 * statements through SQLite. An OracleLink serves a client by greet(), negotiate() and logIn(), in
 * that order, and then by serveCall() until the link ends. Requests pull their packets through
 * nextPart(); answers leave through sendMessage(), which looks for a break of the client between
 * packets. Answers told to the server in advance go before SQLite, and rows stay in a Cursor for
 * later fetches. The links share the lists of the server under its mutex. An OracleFault ends its
 * link and is kept for faults().
 */
#include "oracle_server.h"

#include "oracle_binds.h"
#include "oracle_bytes.h"
#include "oracle_proof.h"
#include "oracle_requests.h"
#include "testing/servers/server_sandbox.h"
#include "testing/servers/server_tls.h"
#include "testing/servers/test_certificates.h"

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QtEndian>

#include <openssl/ssl.h>

#include <csignal>
#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

// How long one look for a break waits in follow(). Shorter steps would spin more, longer ones
// would let a Pause run further over its time.
static constexpr int lookMilliseconds = 10;
// openCursor() accepts 300 cursors on one link; the 301st is a fault, which shows a client that
// forgets to close them.
static constexpr int mostCursors = 300;
static constexpr int endOfRequest = 0x0800; // among the flags of a packet

namespace {
// The values travel in byte 4 of each packet header.
enum PacketType : quint8 {
    Connect = 1,
    Accept = 2,
    Refuse = 4,
    Redirect = 5,
    Data = 6,
    Resend = 11,
    Marker = 12
};

// The ordinary end of a link: a closed socket, a farewell packet or a Cut step. serve() swallows
// it, while an OracleFault is recorded.
struct LinkEnd : std::exception
{ };

struct Packet
{
    // An int, not a PacketType, as a client may send a number that the enum lacks.
    int type = 0;
    // Holds the 8 bytes of the header too as long as m_protocol is 0, and only what follows them
    // after ACCEPT.
    QByteArray payload;
};

// Lives from openCursor() until the client closes it or the link ends. Running it again replaces
// the whole of it, and so the position, the forms and the last row start afresh.
struct Cursor
{
    QString sql = {};
    QList<OracleVariable> bound = {};
    OracleAnswer answer = {};
    QList<OracleCellForm> forms = {}; // of the columns, when the client has said it
    // Index of the first row not sent yet, which is also the count of rows sent so far.
    qsizetype next = 0; // row
    QByteArrayList last = {}; // row that was sent
    // Set when an answer had fewer rows than were asked for. A fetch after that gets ORA-01002.
    bool isAtEnd = false;
};
} // namespace

// One client, served on a thread of its own.
class OracleLink
{
public:
    OracleLink(OracleServer &server, int socket, const OracleServer::Manner &manner)
        : m_server(server)
        , m_manner(manner)
        , m_socket(socket)
    { }
    ~OracleLink();
    Q_DISABLE_COPY_MOVE(OracleLink)

    void serve();

private:
    bool greet();
    void negotiate();
    bool logIn();
    void serveCall();
    void execute(const OracleCall &call);
    void run(quint32 number, const OracleCall &call);
    void fetch(const OracleCall &call);
    void answerLob(const OracleCall &call);
    void endTransaction(const QString &word);
    quint32 openCursor(const Cursor &cursor);
    QByteArray cursorCell(const OracleAnswer &rows);
    OracleAnswer shapeOfXml();
    OracleMessages messages() const
    {
        return OracleMessages(m_forms.fieldVersion, m_forms.isOlder);
    }
    void follow(quint32 number, const QList<OracleServer::Step> &steps, int rows);
    void answer(quint32 number, const OracleAnswer &answer, int rows);
    void sendRows(quint32 number, int rows, OracleMessages &messages);
    void sendError(quint32 cursor, int error, const QString &message, int place = -1);
    void deliver(quint32 cursor, const OracleMessages &answer);

    OracleMessages newAnswer() const;

    bool hasBreak(int milliseconds = 0);
    void exchangeMarkers();
    void refuse(int error, const QString &message);
    void confirmBreak(quint32 cursor);

    int endFlags() const; // of the last packet of most requests
    OracleRequest request(int endFlags);
    void finishRequest();
    QByteArray nextPart();
    bool sendMessage(QByteArray message, bool isWhole = true); // false: a break came
    Packet readPacket();
    void sendPacket(PacketType type, const QByteArray &payload, int flags = 0);
    bool startTls(); // anew on the same socket, when there was one

    bool isReadable(int milliseconds) const;
    QByteArray readBytes(qsizetype size);
    void writeBytes(const QByteArray &bytes);

    OracleServer &m_server;
    // A copy, so that setManner() or forget() in the test does not change a link that is already
    // open.
    const OracleServer::Manner m_manner;
    const int m_socket;
    SSL *m_tls = nullptr;

    // 0 until ACCEPT is out; readPacket() takes that as the sign of the older header and of a
    // limit not yet agreed.
    int m_protocol = 0; // of the packets, behind ACCEPT
    OracleForms m_forms;
    bool m_marksRequests = false; // the client, by the flags of its last packet
    // 0 also means that more packets of the request may follow; any other value makes nextPart()
    // stop.
    int m_flags = 0; // of the last packet of the request
    int m_endFlags = 0; // which it must have
    // serveCall() has to see whether a packet is a break before it can read it as a request. The
    // next readPacket() hands it out again.
    std::optional<Packet> m_held; // read, not yet used
    bool m_isBroken = false; // by a break that is not answered yet
    // Set by a Late step, which has already read the break. The next serveCall() confirms it
    // before it reads anything.
    bool m_isLate = false; // the answer at hand comes first
    int m_sequence = 1;
    QString m_service;
    QString m_host;
    // Null until the login has succeeded; sendMessage() looks for breaks only when it is set.
    std::unique_ptr<OracleStatements> m_statements;
    QHash<quint32, Cursor> m_cursors;
    // Raised before use: the first cursor is 251, and the sixth is 256, the first that needs two
    // bytes.
    quint32 m_lastCursor = 250; // so that numbers of two digits come soon
};

// Takes the cursors that the client left open out of the count for the whole server. SSL_free()
// accepts null, as for a link without TLS.
OracleLink::~OracleLink()
{
    m_server.m_openCursors -= int(m_cursors.size());
    SSL_free(m_tls);
}

// A closed or failed socket counts as readable too, since poll() reports it unasked; the read that
// follows then throws LinkEnd.
static bool waitFor(int socket, int milliseconds)
{
    pollfd link{socket, POLLIN, 0};
    return ::poll(&link, 1, milliseconds) > 0;
}

// OpenSSL may hold bytes that it has already taken from the socket and decrypted. poll() does not
// see those, so they are asked for first.
bool OracleLink::isReadable(int milliseconds) const
{
    return (m_tls && SSL_pending(m_tls) > 0) || waitFor(m_socket, milliseconds);
}

// Returns exactly `size` bytes, however many reads that takes, and blocks until they are there. A
// size of 0 gives an empty array without touching the socket, as for a packet that is only a
// header.
QByteArray OracleLink::readBytes(qsizetype size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    for (qsizetype place = 0; place < size;) {
        const int missing = int(size - place);
        const ssize_t read = m_tls ? SSL_read(m_tls, bytes.data() + place, missing)
                                   : ::recv(m_socket, bytes.data() + place, size_t(missing), 0);
        if (read <= 0)
            throw LinkEnd();
        place += read;
    }
    return bytes;
}

void OracleLink::writeBytes(const QByteArray &bytes)
{
    // With single bytes the client has to put its packets together from many reads. Otherwise up
    // to 1 MiB goes at once, which fits the int that SSL_write() takes.
    const qsizetype most = m_manner.sendsSingleBytes ? 1 : 1 << 20;
    for (qsizetype place = 0; place < bytes.size();) {
        const int size = int(std::min(most, bytes.size() - place));
        const ssize_t sent = m_tls
            ? SSL_write(m_tls, bytes.constData() + place, size)
            : ::send(m_socket, bytes.constData() + place, size_t(size), MSG_NOSIGNAL);
        if (sent <= 0)
            throw LinkEnd();
        place += sent;
    }
}

// Gives the held packet if there is one, otherwise blocks for a whole packet. The checks of the
// header come before the payload is read, so that a wrong length is a fault and not an endless
// wait.
Packet OracleLink::readPacket()
{
    if (m_held)
        return *std::exchange(m_held, std::nullopt);
    const QByteArray header = readBytes(8);
    // From version 315 the length takes 4 bytes; before, it takes 2, with a checksum of 2 bytes
    // behind it. So 00 3A 00 00 06 00 00 00 is an older DATA packet of 58 bytes, 50 of them
    // payload.
    const bool isLarge = m_protocol >= 315;
    const quint32 size = isLarge ? qFromBigEndian<quint32>(header.constData())
                                 : qFromBigEndian<quint16>(header.constData());
    const QString place = u"packet header %1"_s.arg(QLatin1String(header.toHex(' ')));
    // The length counts the header, hence at least 8. The upper limit holds only once ACCEPT has
    // told the client the sdu.
    if (size < 8 || (m_protocol > 0 && size > quint32(m_manner.sdu)))
        throw OracleFault(place + u": a length of %1"_s.arg(size));
    if ((!isLarge && header.mid(2, 2) != QByteArray(2, '\0'))
        || header.mid(5) != QByteArray(3, '\0'))
        throw OracleFault(place + u": checksums and flags are not zero"_s);
    const QByteArray payload = readBytes(qsizetype(size) - 8);
    // The connect data are read with places counted from the start of the packet, so the header
    // stays in front.
    if (m_protocol == 0)
        return {quint8(header[4]), header + payload};
    return {quint8(header[4]), payload};
}

// Blocks for the whole handshake. A session from before is dropped without a farewell, and the new
// one starts on the same socket.
bool OracleLink::startTls()
{
    SSL_free(m_tls);
    m_tls = SSL_new(serverTlsContext());
    SSL_set_fd(m_tls, m_socket);
    return SSL_accept(m_tls) == 1;
}

void OracleLink::sendPacket(PacketType type, const QByteArray &payload, int flags)
{
    const bool isLarge = m_protocol >= 315;
    const quint64 size = quint64(payload.size()) + 8;
    OracleWriter packet;
    // Shifting by 16 puts an older length into the first two bytes and zeros into the checksum: 50
    // bytes of payload make 58, written as 00 3A 00 00.
    packet.fixed(isLarge ? size : size << 16, 4).byte(type).byte(flags).fixed(0, 2).raw(payload);
    writeBytes(packet.bytes());
}

// Feeds an OracleRequest with the next DATA packet, without its two bytes of flags. Empty means
// that the last packet has been seen; without flags it blocks for another one.
QByteArray OracleLink::nextPart()
{
    if (m_flags != 0)
        return {}; // that was the last packet
    const Packet packet = readPacket();
    if (packet.type != Data)
        throw OracleFault(u"a packet of type %1 in place of DATA"_s.arg(packet.type));
    if (packet.payload == QByteArray::fromHex("0040")) // a farewell
        throw LinkEnd();
    // Two bytes of flags and at least one of the message.
    if (packet.payload.size() < 3)
        throw OracleFault(u"a DATA packet without a message"_s);
    m_flags = qFromBigEndian<quint16>(packet.payload.constData());
    // The flag passes even where m_endFlags is 0; that it is missing where it is due is found by
    // finishRequest().
    if (m_flags != 0 && m_flags != endOfRequest) // which some drivers always set
        throw OracleFault(u"data flags 0x%1 in place of 0x%2"_s.arg(
            QString::number(m_flags, 16), QString::number(m_endFlags, 16)));
    return packet.payload.mid(2);
}

// Forgets the flags of the request before, so finishRequest() has to come first. The request reads
// through this link and shares m_flags with it: only one can be read at a time.
OracleRequest OracleLink::request(int endFlags)
{
    m_flags = 0;
    m_endFlags = endFlags;
    return {QString(), [this] { return nextPart(); }};
}

void OracleLink::finishRequest()
{
    if (m_flags == 0 && m_endFlags != 0)
        throw OracleFault(
            u"the last packet has no data flags 0x%1"_s.arg(QString::number(m_endFlags, 16)));
}

// Splits a message into DATA packets. With `isWhole` and a client that wants it, the end is marked
// by byte 29, either within the last packet and with flag 0x2000, or in a packet of its own. After
// a break the rest is not sent, and the caller has to confirm the break.
bool OracleLink::sendMessage(QByteArray message, bool isWhole)
{
    const bool marksEnd = isWhole && m_forms.marksEnds;
    const QByteArray end(1, char(29));
    if (marksEnd && m_manner.endsByFlags)
        message += end;
    // 8 bytes go to the header and 2 to the flags. An sdu of 8192 leaves 8182, so 10000 bytes
    // travel as 8182 and 1818.
    const qsizetype most = m_manner.sdu - 10;
    for (qsizetype start = 0, size = 0; start < message.size(); start += size) {
        size = std::min(most, message.size() - start);
        // Makes the first packet short, so that the client meets a message broken at a chosen
        // place. m_sequence is still 1 during the negotiation, whose answers therefore stay uncut.
        if (start == 0 && m_manner.cut > 0 && m_sequence > 1)
            size = std::min(size, m_manner.cut);
        const bool isLast = start + size == message.size();
        const int flags = isLast && marksEnd && m_manner.endsByFlags ? 0x2000 : 0;
        sendPacket(Data,
                   OracleWriter().fixed(quint64(flags), 2).raw(message.mid(start, size)).bytes());
        // Not after the last packet: a break that comes then is found by serveCall() as the next
        // packet.
        if (!isLast && m_statements && hasBreak())
            return false;
    }
    if (marksEnd && !m_manner.endsByFlags)
        sendPacket(Data, QByteArray(2, '\0') + end);
    return true;
}

static bool isBreak(const Packet &packet)
{
    return packet.type == Marker
        && (packet.payload == oracleBytes("marker-break")
            || packet.payload == oracleBytes("marker-interrupt"));
}

// A break while the server works. Nothing else may come then.
bool OracleLink::hasBreak(int milliseconds)
{
    // A break that is known but not answered is reported again without reading, so that loops and
    // SQLite callbacks can ask as often as they like.
    if (m_isBroken || !isReadable(milliseconds))
        return m_isBroken;
    const Packet packet = readPacket();
    if (!isBreak(packet))
        throw OracleFault(u"a packet of type %1 while the server works"_s.arg(packet.type));
    ++m_server.m_breaks;
    m_isBroken = true;
    return true;
}

// What the client has sent before it knew of the break is dropped.
void OracleLink::exchangeMarkers()
{
    // Both sides end with a reset: the server sends its own first and then drops packets until
    // that of the client comes. Only then is m_isBroken cleared, and the error that explains the
    // break can be sent.
    sendPacket(Marker, oracleBytes("marker-break"));
    sendPacket(Marker, oracleBytes("marker-reset"));
    for (;;) {
        const Packet packet = readPacket();
        if (packet.type == Marker && packet.payload == oracleBytes("marker-reset"))
            break;
        // The dropped request has used up a sequence number that nobody read. 0 lets the next
        // request come with any number.
        if (packet.type == Data)
            m_sequence = 0;
        else if (isBreak(packet))
            ++m_server.m_breaks;
        else
            throw OracleFault(u"%1 in place of a reset (packet type %2)"_s
                                  .arg(QLatin1String(packet.payload.toHex(' ')))
                                  .arg(packet.type));
    }
    m_isBroken = false;
}

// The markers go first: while m_isBroken is set, sendMessage() would stop after the first packet
// of a longer answer.
void OracleLink::confirmBreak(quint32 cursor)
{
    exchangeMarkers();
    sendError(cursor, 1013, u"user requested cancel of current operation"_s);
}

// A login ends so: the reason waits for the client.
void OracleLink::refuse(int error, const QString &message)
{
    exchangeMarkers();
    sendError(0, error, message);
}

void OracleLink::sendError(quint32 cursor, int error, const QString &message, int place)
{
    OracleMessages messages = newAnswer();
    // Oracle writes its errors with five digits: 1013 becomes ORA-01013.
    const QString number = QString::number(error).rightJustified(5, QLatin1Char('0'));
    messages.end({.cursor = cursor,
                  .error = error,
                  .message = u"ORA-%1: %2"_s.arg(number, message),
                  .place = place});
    deliver(cursor, messages);
}

OracleMessages OracleLink::newAnswer() const
{
    OracleMessages answer = messages();
    if (m_manner.addsNotes)
        answer.serverNotes();
    return answer;
}

// Sends an answer to its end or, when a break comes between its packets, gives up the rest and
// sends ORA-01013 for the same cursor.
void OracleLink::deliver(quint32 cursor, const OracleMessages &answer)
{
    if (!sendMessage(answer.bytes()))
        confirmBreak(cursor);
}

// Reads CONNECT and answers it with RESEND as often as the manner says, then with REDIRECT, REFUSE
// or ACCEPT. False ends the link without a fault.
bool OracleLink::greet()
{
    int protocol = 0;
    for (int resends = 0;; ++resends) {
        const Packet packet = readPacket();
        if (packet.type != Connect)
            throw OracleFault(u"a packet of type %1 in place of CONNECT"_s.arg(packet.type));
        const OracleConnect connect = readOracleConnect(packet.payload, [this] {
            const Packet more = readPacket();
            // No version is agreed yet, so the payload still begins with the header: 8 bytes of it
            // and 2 of data flags are skipped. A packet of another type adds nothing.
            return more.payload.sliced(more.type == Data ? 10 : more.payload.size());
        });
        protocol = std::min(connect.version, m_manner.protocol);
        // The version that the client offers counts here, not the agreed one: with 319 offered and
        // 318 agreed its requests can still carry the mark, but answers are not marked.
        m_marksRequests = connect.version >= 319;
        if ((connect.protocol == "TCPS"_L1) != (m_tls != nullptr))
            throw OracleFault(u"the descriptor says "_s + connect.protocol);
        m_service = connect.service;
        m_host = connect.host;
        // With `resends` 1 the client sends CONNECT twice: the first gets RESEND, the second
        // leaves the loop.
        if (resends == m_manner.resends)
            break;
        const bool renews = m_tls && m_manner.renewsTls;
        // The flag announces the new handshake and must leave through the old session, so
        // startTls() comes after it.
        sendPacket(Resend, {}, renews ? 0x08 : 0);
        if (renews && !startTls())
            return false;
    }
    // Leaves CONNECT unanswered. When the client gives up and closes, readBytes() throws LinkEnd.
    if (m_manner.trouble == OracleServer::SilentConnect)
        readBytes(1);
    if (m_manner.trouble == OracleServer::Redirect) {
        const QByteArray text = "(ADDRESS=(PROTOCOL=TCP)(HOST=elsewhere)(PORT=1521))";
        sendPacket(Redirect, OracleWriter().fixed(quint64(text.size()), 2).raw(text).bytes());
        return false;
    }
    // A service without schemas is unknown and gets the same refusal as one that the manner asks
    // for.
    if (m_manner.trouble == OracleServer::Refuse
        || m_server.m_databases.schemas(m_service).isEmpty()) {
        const QByteArray text
            = "(DESCRIPTION=(TMP=)(VSNNUM=0)(ERR=%1)(ERROR_STACK=(ERROR=(CODE=%1)(EMFI=4))))"_ba
                  .replace("%1", QByteArray::number(m_manner.refusal));
        OracleWriter refusal;
        refusal.byte(34).byte(0).fixed(quint64(text.size()), 2).raw(text);
        sendPacket(Refuse, refusal.bytes());
        return false;
    }

    const auto sdu = quint64(m_manner.sdu);
    OracleWriter accept;
    accept.fixed(quint64(protocol), 2).fixed(1, 2); // places 8 to 11 of the packet
    // Newer clients take the sdu from the 4 bytes further down, and this field holds 512. Older
    // ones find it here, and the 4 bytes are zero.
    accept.fixed(protocol >= 315 ? 512 : sdu, 2)
        .fixed(32767, 2)
        .fixed(1, 2)
        .fixed(0, 2)
        .fixed(45, 2);
    accept.byte(0x41).byte(0x01).fixed(0, 8); // up to 31
    accept.fixed(protocol >= 315 ? sdu : 0, 4).fixed(protocol >= 315 ? 32767 : 0, 4);
    if (protocol >= 315)
        accept.byte(0); // nothing is compressed
    if (protocol >= 318)
        accept.fixed(0x10000000 | (protocol >= 319 ? 0x02000000 : 0), 4);
    // ACCEPT itself still has the older header. Setting m_protocol any earlier would change the
    // header and the client could not read it.
    sendPacket(Accept, accept.bytes());
    m_protocol = protocol;
    return true;
}

// Finds the release in the banner: "Release 19.3" gives 19 and no flags, "Release 23.4" gives 23
// and the end flag. Without such words the first number of two or more digits that stands alone
// counts. A banner with neither is taken as new.
static int endFlagsFor(const QString &banner)
{
    static const QRegularExpression release(u"(?:Release|Version)\\s+(\\d+)\\."_s);
    static const QRegularExpression number(u"\\b(\\d{2,})\\b"_s);
    QRegularExpressionMatch match = release.match(banner);
    if (!match.hasMatch())
        match = number.match(banner);
    return !match.hasMatch() || match.captured(1).toInt() >= 23 ? endOfRequest : 0;
}

int OracleLink::endFlags() const
{
    return m_marksRequests ? endFlagsFor(m_manner.banner) : 0;
}

// Settles the protocol and then the data types, which fill m_forms. Login and calls read and write
// by those forms, so this has to come before them.
void OracleLink::negotiate()
{
    OracleRequest protocol = request(0);
    // If the message is another one, the same request goes on to readOracleProtocol(). Otherwise
    // the services are answered and the protocol comes as a new request.
    if (readOracleServices(protocol)) {
        sendPacket(Data, QByteArray::fromHex("0000 DEADBEEF 000D 0B200200 0000 00"));
        protocol = request(0);
    }
    readOracleProtocol(protocol);
    finishRequest();
    QByteArray capabilities(53, '\1');
    // Tells the client the field version of the server; readOracleDataTypes() then settles which
    // one both use.
    capabilities[7] = char(m_manner.fieldVersion);
    OracleWriter answer;
    answer.byte(1).byte(6).byte(0).raw(m_manner.banner.toUtf8()).byte(0);
    answer.raw(oracleBytes("charset-utf8")).byte(1);
    answer.byte(2).byte(0).raw(QByteArray(10, '\7')); // two elements of 5 bytes
    // 11 is the count of the bytes behind it, as 53 and 7 are below; each has to change along with
    // its bytes.
    answer.fixed(11, 2).raw(QByteArray::fromHex("010203040500000102 07D0"));
    answer.byte(53).raw(capabilities).byte(7).raw(QByteArray(7, '\2'));
    sendMessage(answer.bytes(), false);

    OracleRequest types = request(endFlags());
    m_forms = readOracleDataTypes(types, m_manner.fieldVersion, m_protocol >= 319);
    finishRequest();
    // m_forms may already ask for marks at the end, but this answer goes without one, hence false.
    sendMessage(QByteArray::fromHex("0200010001000100000002000200 0A00000000"), false);
}

// Two rounds: the client names its user and gets a challenge, then proves that it knows the
// password and gets the proof of the server. False means that the login was refused or cut short
// as the manner wanted.
bool OracleLink::logIn()
{
    OracleRequest first = request(0);
    const QString user = readOraclePhaseOne(first, m_sequence, m_forms);
    finishRequest();
    {
        // Recorded before the password is checked, so logins() lists failed attempts too. The
        // block frees the mutex before anything is sent.
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_logins.append({user, m_service, m_host, m_tls != nullptr});
    }
    if (m_manner.trouble == OracleServer::LockedAccount) {
        refuse(28000, u"The account is locked."_s);
        return false;
    }

    const auto randomBytes = [](int size) {
        QByteArray bytes(size, Qt::Uninitialized);
        QRandomGenerator::system()->generate(bytes.begin(), bytes.end());
        return bytes;
    };
    constexpr int iterations = 4096;
    constexpr int mixings = 3;
    const bool isNewer = m_manner.verifier == 0x4815;
    const QByteArray salt = randomBytes(16);
    const QByteArray mixingSalt = randomBytes(16);
    const QByteArray password = m_server.password().toUtf8();
    const QByteArray passwordKey
        = oracleKey(iterations, 64, password, salt + "AUTH_PBKDF2_SPEEDY_KEY");
    // The key under which both halves of the session key travel: the first 32 of the 64 bytes of
    // SHA-512. The client can reach it from the password and the salt.
    const QByteArray hash
        = QCryptographicHash::hash(passwordKey + salt, QCryptographicHash::Sha512).first(32);
    // The half of the server. Only its first 32 bytes go into the session key, even when 48 are
    // sent.
    const QByteArray half = randomBytes(isNewer ? 32 : 48);

    // The count of iterations goes either behind the salt, in 4 bytes, or into a pair of its own.
    // So the challenge has 4 pairs or 5, and the number in front has to agree.
    QByteArray verifier = salt;
    if (m_manner.countsInVerifier)
        verifier += OracleWriter().fixed(iterations, 4).bytes();
    OracleMessages challenge = newAnswer();
    OracleWriter &pairs = challenge.writer();
    pairs.byte(8).number(m_manner.countsInVerifier ? 4 : 5);
    pairs.pair("AUTH_SESSKEY", oracleEncrypted(half, hash).toHex().toUpper());
    pairs.pair("AUTH_VFR_DATA", verifier.toHex().toUpper(), quint32(m_manner.verifier));
    pairs.pair("AUTH_PBKDF2_CSK_SALT", mixingSalt.toHex().toUpper());
    if (!m_manner.countsInVerifier)
        pairs.pair("AUTH_PBKDF2_VGEN_COUNT", QByteArray::number(iterations));
    pairs.pair("AUTH_PBKDF2_SDER_COUNT", QByteArray::number(mixings));
    sendMessage(challenge.status().bytes());

    // Unlike endFlags(), this does not look at the banner: the mark is required here even from a
    // client that talks to an older release.
    const bool canBeFast = m_protocol >= 318 && m_marksRequests;
    OracleRequest second = request(canBeFast ? endOfRequest : 0);
    const OraclePhaseTwo proof
        = readOraclePhaseTwo(second, m_sequence, m_forms, user, m_manner.verifier);
    finishRequest();
    if (m_manner.trouble == OracleServer::SilentLogin)
        readBytes(1);
    if (m_manner.trouble == OracleServer::EmptyAnswer) {
        sendPacket(Data, QByteArray(2, '\0'));
        return false;
    }

    const QByteArray clientHalf = oracleDecrypted(QByteArray::fromHex(proof.sessionKey), hash);
    // Both halves are joined, written as 128 upper-case hex digits and mixed with the second salt
    // into 32 bytes. Each side gets the same key only if it knew the password.
    const QByteArray key = oracleKey(
        mixings, 32, (clientHalf.first(32) + half.first(32)).toHex().toUpper(), mixingSalt);
    const QByteArray sent = oracleDecrypted(QByteArray::fromHex(proof.password), key);
    const bool isKnown = user.compare(m_server.user(), Qt::CaseInsensitive) == 0;
    // The first 16 bytes are random and the client's own, so they are taken over and left out of
    // the comparison; password and padding must agree exactly. An unknown user gets the same error
    // as a wrong password.
    if (!isKnown || sent.mid(16) != oraclePadded(sent.first(16) + password).mid(16)) {
        refuse(1017, u"invalid username/password; logon denied"_s);
        return false;
    }
    // The password was right at this point, so another key here is a mistake of the client and not
    // a failed login.
    if (isNewer
        && oracleDecrypted(QByteArray::fromHex(proof.speedyKey), key).mid(16) != passwordKey)
        throw OracleFault(u"AUTH_PHASE_TWO, AUTH_PBKDF2_SPEEDY_KEY: another key"_s);

    OracleMessages welcome = newAnswer();
    if (m_manner.trouble == OracleServer::ExpiringPassword)
        welcome.warning(28002, "the password will expire within 7 days");
    const bool proves = m_manner.trouble != OracleServer::NoProof;
    // Three pairs always follow, and a fourth with the proof; the number has to agree with them.
    welcome.writer().byte(8).number(proves ? 4 : 3).pair("AUTH_SESSION_ID", "51");
    welcome.writer().pair("AUTH_SERIAL_NUM", "7").pair("AUTH_VERSION_NO", "318767104");
    if (proves) {
        // Both texts have 16 letters, so a wrong proof differs only in its words and the client
        // has to decrypt and compare it.
        const QByteArray words = m_manner.trouble == OracleServer::WrongProof ? "SOMEBODY_ELSE___"
                                                                              : "SERVER_TO_CLIENT";
        const QByteArray answer = oracleEncrypted(oraclePadded(randomBytes(16) + words), key);
        welcome.writer().pair("AUTH_SVR_RESPONSE", answer.toHex().toUpper());
    }
    auto statements = std::make_unique<OracleStatements>(m_server.m_databases, m_service,
                                                         m_server.catalogueRows());
    sendMessage(welcome.status().bytes());
    // Set only after the welcome is out, as sendMessage() would otherwise look for breaks during
    // the login.
    m_statements = std::move(statements);
    return true;
}

// Reads one request and answers it. Cursors that the request closes are gone before its call runs.
void OracleLink::serveCall()
{
    if (std::exchange(m_isLate, false))
        return confirmBreak(0);
    m_held = readPacket();
    if (isBreak(*m_held)) { // behind an answer that had already begun
        // Without this, exchangeMarkers() would get the same break from m_held and count it a
        // second time.
        m_held.reset();
        ++m_server.m_breaks;
        return confirmBreak(0);
    }
    OracleRequest message = request(endFlags());
    const auto cursorOf = [this](quint32 cursor) {
        if (!m_cursors.contains(cursor))
            throw OracleFault(u"execute: there is no cursor %1"_s.arg(cursor));
        return OracleKnownCursor{m_cursors[cursor].sql, m_cursors[cursor].bound};
    };
    const OracleCall call = readOracleCall(message, m_sequence, m_forms, cursorOf);
    finishRequest();
    for (const quint32 cursor : call.closed) {
        // Closing a cursor twice, or one that was never open, is a fault.
        if (!m_cursors.remove(cursor))
            throw OracleFault(u"close cursors: there is no cursor %1"_s.arg(cursor));
        --m_server.m_openCursors;
    }
    switch (call.kind) {
    case OracleCall::Execute:
        execute(call);
        break;
    case OracleCall::Fetch:
        // Counts only requests to fetch, not rows that come along with an execute or a define.
        ++m_server.m_fetches;
        fetch(call);
        break;
    case OracleCall::Define: {
        QList<OracleCellForm> &forms = m_cursors[call.cursor].forms;
        // The forms go by the place of the column, so a new definition replaces the old one as a
        // whole.
        forms.clear();
        for (const OracleVariable &variable : call.variables)
            forms.append({variable.type, variable.wantsSize});
        if (call.rows > 0)
            return fetch(call);
        deliver(call.cursor, messages().end({.cursor = call.cursor}));
        break;
    }
    case OracleCall::LobRead:
    case OracleCall::LobLength:
        answerLob(call);
        break;
    case OracleCall::Commit:
        endTransaction(u"COMMIT"_s);
        break;
    case OracleCall::Rollback:
        endTransaction(u"ROLLBACK"_s);
        break;
    case OracleCall::Ping:
    // A logoff only gets its status. The loop in serve() goes on until a farewell or the closed
    // socket throws LinkEnd.
    case OracleCall::Logoff:
        deliver(0, messages().status());
    }
}

void OracleLink::endTransaction(const QString &word)
{
    m_statements->run(word);
    deliver(0, messages().status());
}

void OracleLink::fetch(const OracleCall &call)
{
    if (!m_cursors.contains(call.cursor))
        throw OracleFault(u"fetch: there is no cursor %1"_s.arg(call.cursor));
    // The answer before has already told the client that there are no more rows, so asking again
    // is an error as in Oracle.
    if (m_cursors[call.cursor].isAtEnd)
        return sendError(call.cursor, 1002, u"fetch out of sequence"_s);
    OracleMessages messages = newAnswer();
    sendRows(call.cursor, call.rows, messages);
}

// Texts are counted in units of UTF-16.
void OracleLink::answerLob(const OracleCall &call)
{
    const bool isText = call.locator[6] != 0;
    const int unit = isText ? 2 : 1;
    const QByteArray value = oracleLobValue(call.locator);
    OracleMessages answer = messages();
    auto amount = quint64(value.size() / unit);
    if (call.kind == OracleCall::LobRead) {
        // Start counts from 1: for a text, start 3 and amount 4 give the 8 bytes from place 4.
        // Bounding the amount by the whole length first keeps a huge wish from overflowing when it
        // is multiplied.
        const QByteArray part = value.mid(qsizetype(call.start - 1) * unit,
                                          qsizetype(std::min(call.amount, amount)) * unit);
        // The client learns how many units really came. For LobLength the amount stays that of the
        // whole value.
        amount = quint64(part.size() / unit);
        if (!part.isEmpty())
            answer.writer().byte(14).string(part);
    }
    answer.writer().byte(8).raw(call.locator).number(qint64(amount));
    deliver(0, answer.end({}));
}

// Numbers go up and are not used again after a close, so a client that names a closed cursor is
// found out. The count rises before the check, and the cursor is already in m_cursors, so the
// destructor takes it off again after a fault.
quint32 OracleLink::openCursor(const Cursor &cursor)
{
    ++m_server.m_openCursors;
    m_cursors[++m_lastCursor] = cursor;
    if (m_cursors.size() > mostCursors)
        throw OracleFault(u"execute: %1 cursors are open"_s.arg(m_cursors.size()));
    return m_lastCursor;
}

// Rows within an answer: their columns, and the cursor from which they can be fetched.
QByteArray OracleLink::cursorCell(const OracleAnswer &rows)
{
    // Opens a cursor with its answer already in place; it counts as open until the client closes
    // it.
    OracleMessages cell = messages();
    cell.columns(rows.columns);
    const quint32 number = openCursor({.sql = u"SELECT"_s, .answer = rows});
    return cell.writer().number(number).bytes();
}

void OracleLink::execute(const OracleCall &call)
{
    quint32 number = call.cursor;
    const Cursor cursor{.sql = call.sql, .bound = call.variables};
    if (number == 0)
        number = openCursor(cursor);
    else
        m_cursors[number] = cursor; // which runs again
    run(number, call);
}

// What the driver asks for each type of objects: its name and number, and attributes of which
// nobody makes use.
OracleAnswer OracleLink::shapeOfXml()
{
    const auto text = [](const QByteArray &value) { return OracleWriter().string(value).bytes(); };
    const QByteArray none = text({});
    const QByteArray shape = QByteArray::fromHex("0000000000000000 0002");
    QList<OracleColumn> attributes;
    for (int i = 0; i < 10; ++i)
        attributes.append({u"VARCHAR2(128)"_s, u"A%1"_s.arg(i)});
    const QByteArray rows = OracleWriter().byte(1).raw(cursorCell({.columns = attributes})).bytes();
    return {.changed = 1,
            .returned = {text(oracleBytes("decimal-0")), QByteArray(), text(QByteArray(16, 'x')),
                         text(oracleBytes("decimal-1")), text(shape), rows, none, text("SYS"),
                         text("XMLTYPE")}};
}

// Looks for an answer in this order: one told by the test, the shape of XML, SQLite. The list of
// statements gets the text as it came, without bound values.
void OracleLink::run(quint32 number, const OracleCall &call)
{
    QString sql = call.sql;
    {
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_statements.append(sql);
    }
    if (const auto steps = m_server.answerTo(sql))
        return follow(number, *steps, call.rows);
    if (sql.contains("dbms_pickler.get_type_shape"_L1))
        return answer(number, shapeOfXml(), call.rows);
    if (!call.bound.isEmpty())
        sql = withOracleValues(sql, call.variables, call.bound.first());
    if (OracleStatements::isBeyondSqlite(sql))
        throw OracleFault(u"the test has no answer for: "_s + sql);

    std::exception_ptr failure; // it may not pass through SQLite
    // SQLite is C code, so an exception is caught here, stops the statement by returning true and
    // is thrown again after the run. Once there is a failure, nothing more is read from the
    // client.
    m_statements->setInterrupted([&] {
        try {
            return failure || hasBreak();
        } catch (...) {
            failure = std::current_exception();
            return true;
        }
    });
    OracleAnswer result = m_statements->run(sql);
    // The first values ran above. Each further set starts from call.sql, which still has its
    // placeholders, and the first error ends the loop. Three sets that change one row each give 3
    // in the end.
    for (qsizetype i = 1; i < call.bound.size() && result.error == 0; ++i) {
        const qint64 before = result.changed;
        result = m_statements->run(withOracleValues(call.sql, call.variables, call.bound[i]));
        result.changed += before;
    }
    // The callback refers to locals of this method and must not outlive it.
    m_statements->setInterrupted({});
    if (failure)
        std::rethrow_exception(failure);
    // A break goes before the result and before the commit, even if the statement had finished.
    if (m_isBroken)
        return confirmBreak(number);
    if (call.commits && result.error == 0 && m_statements->isInTransaction())
        m_statements->run(u"COMMIT"_s);
    answer(number, result, call.rows);
}

// Plays the steps in order. A break that is confirmed on the way ends the play, and the steps
// behind it are left out.
void OracleLink::follow(quint32 number, const QList<OracleServer::Step> &steps, int rows)
{
    using Step = OracleServer::Step;
    for (const Step &step : steps) {
        switch (step.kind) {
        case Step::Answer:
            answer(number, step.answer, rows);
            break;
        case Step::Raw:
            if (!sendMessage(step.bytes, false))
                return confirmBreak(number);
            break;
        case Step::Break:
            // Here the server begins: the client gets break and reset without having asked and
            // must send its own reset.
            exchangeMarkers();
            break;
        case Step::Cut:
            throw LinkEnd();
        case Step::Late:
            while (!hasBreak(lookMilliseconds)) { }
            // Taken back so that the following answer goes out whole; m_isLate keeps the break for
            // the next serveCall().
            m_isBroken = false;
            m_isLate = true;
            break;
        case Step::Pause:
        case Step::Silence:
        // A Pause ends with its time or with a break, a Silence only with a break. Deaf takes the
        // break but does not answer it; from then on hasBreak() is true at once, and each round
        // swallows a byte until the client closes.
        case Step::Deaf: {
            const QDeadlineTimer end = step.kind == Step::Pause
                ? QDeadlineTimer(step.milliseconds)
                : QDeadlineTimer(QDeadlineTimer::Forever);
            while (!end.hasExpired()) {
                if (!hasBreak(lookMilliseconds))
                    continue;
                if (step.kind != Step::Deaf)
                    return confirmBreak(number);
                readBytes(1); // until the client gives up
            }
        }
        }
    }
}

// Without columns the answer is an error or a count of changes. With columns an error waits until
// the rows in front of it are sent, see sendRows().
void OracleLink::answer(quint32 number, const OracleAnswer &answer, int rows)
{
    if (answer.columns.isEmpty()) {
        if (answer.error != 0)
            return sendError(number, answer.error, answer.message, answer.errorPlace);
        OracleMessages messages = newAnswer();
        if (!answer.returned.isEmpty())
            messages.returned(answer.returned);
        if (!answer.results.isEmpty()) {
            // Each result opens a cursor of its own, from which the client fetches the rows.
            messages.writer().byte(27).number(answer.results.size());
            for (const OracleAnswer &result : answer.results)
                messages.writer().byte(3).raw("abc").raw(cursorCell(result));
        }
        return deliver(number,
                       messages.end({.cursor = number,
                                     .rows = answer.changed,
                                     .isInTransaction = m_statements->isInTransaction()}));
    }
    // Kept before anything is sent, since later fetches read from the cursor and not from this
    // argument.
    m_cursors[number].answer = answer;
    OracleMessages messages = newAnswer();
    messages.describe(answer.columns);
    const bool hasLobs
        = std::any_of(answer.columns.begin(), answer.columns.end(), [](const OracleColumn &column) {
              return isOracleLob(oracleTypeNumber(column.type));
          });
    // Only the columns go out. The rows wait for a define or a fetch, and sendRows() then writes
    // them in the forms asked for.
    if (hasLobs) // the client may want them in another form
        return deliver(number, messages.end({.cursor = number}));
    sendRows(number, rows, messages);
}

// Adds up to `rows` rows from the place of the cursor, moves it on and sends the answer. The
// caller may have put a description in front.
void OracleLink::sendRows(quint32 number, int rows, OracleMessages &messages)
{
    Cursor &cursor = m_cursors[number];
    const QList<QVariantList> &all = cursor.answer.rows;
    const OracleReadyRows *const ready = cursor.answer.readyRows.get();
    const qsizetype end = std::min(cursor.next + rows, ready ? ready->size() : all.size());
    // With 10 rows and 10 wanted, the first answer is not short and the next one is, with no rows
    // and error 1403. With 15 wanted, the first already says the end.
    const bool isShort = end - cursor.next < rows;
    // These rows are messages already and go out as they are. Moving `next` to the end keeps the
    // loop below from running.
    if (ready) {
        messages.rowHeader().writer().raw(ready->messages(cursor.next, end));
        cursor.next = end;
    }
    for (bool isFirst = true; cursor.next < end; isFirst = false) {
        const QVariantList &row = all[cursor.next++];
        QByteArrayList values;
        for (qsizetype i = 0; i < row.size(); ++i)
            values.append(oracleCell(cursor.answer.columns[i], row[i], cursor.forms.value(i)));
        // The last row outlives the answer, so the first row of a fetch still comes with the one
        // before it.
        messages.row(values, cursor.last, isFirst);
        cursor.last = values;
    }
    cursor.isAtEnd = isShort;
    // Counts the rows since the start of the cursor, not those of this answer.
    OracleMessages::End last{.cursor = number, .rows = cursor.next};
    if (isShort) {
        const bool hasFailed = cursor.answer.error != 0;
        // An error that the answer carries takes the place of 1403, so the client meets it behind
        // the last good row.
        last.error = hasFailed ? cursor.answer.error : 1403;
        last.message
            = u"ORA-%1: %2"_s.arg(QString::number(last.error).rightJustified(5, QLatin1Char('0')),
                                  hasFailed ? cursor.answer.message : u"no data found"_s);
    }
    deliver(number, messages.end(last));
}

void OracleLink::serve()
{
    // OpenSSL writes to sockets whose other end may be gone.
    sigset_t pipe;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    try {
        char first = 0;
        constexpr char handshake = 0x16;
        // Only peeked at, so the byte is still there for the handshake or for the first packet.
        // 0x16 begins a TLS handshake.
        if (::recv(m_socket, &first, 1, MSG_PEEK) == 1 && first == handshake) {
            if (!startTls())
                return;
        }
        if (!greet())
            return;
        negotiate();
        if (!logIn())
            return;
        for (;;)
            serveCall();
    } catch (const LinkEnd &) {
        // As every client does at last.
    } catch (const OracleFault &fault) {
        // The client is told nothing and sees only that the link ends; the test finds the reason
        // in faults().
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_faults.append(QString::fromUtf8(fault.what()));
    }
}

OracleServer &OracleServer::instance()
{
    return ServerSandbox::shared<OracleServer>([] { return new OracleServer; });
}

OracleServer::OracleServer()
    : m_databases({user()})
{
    m_databases.create(u"orcl"_s);
    TestCertificates::instance();
    // manner() is asked once for each client, so a new manner holds for links that begin after it.
    m_clients = std::make_unique<ClientThreads>(
        [this](int socket) { OracleLink(*this, socket, manner()).serve(); });
}

OracleServer::~OracleServer()
{
    // The threads use the databases, the mutex and the lists of this object, so they go before the
    // other members.
    m_clients.reset();
}

// Runs several statements in one text and gives their rows with tabs between cells and a line
// break after each, such as "1\tNULL\n". The first error throws, and the rows until then are lost.
QString OracleServer::query(const QString &sql, const QString &service)
{
    SqliteAnswers answers(m_databases, service);
    QString lines;
    for (QString text = OracleStatements::translated(sql); !text.trimmed().isEmpty();) {
        const SqliteAnswers::Answer answer = answers.run(text);
        if (answer.error != 0)
            throw std::runtime_error("stand-in: " + answer.message.toStdString());
        for (const QVariantList &row : answer.rows) {
            QStringList cells;
            for (const QVariant &value : row)
                cells.append(value.isNull() ? u"NULL"_s : value.toString());
            lines += cells.join(QLatin1Char('\t')) + QLatin1Char('\n');
        }
        // The answer says how much of the text its statement took; the rest is the next one.
        text = text.mid(answer.length);
    }
    return lines;
}

OracleServer::Manner OracleServer::manner() const
{
    const QMutexLocker lock(&m_mutex);
    return m_manner;
}

void OracleServer::setManner(const Manner &manner)
{
    const QMutexLocker lock(&m_mutex);
    m_manner = manner;
}

void OracleServer::answer(const QString &text, QList<Step> steps)
{
    const QMutexLocker lock(&m_mutex);
    // In front, so that the newest answer wins over older ones that match too.
    m_answers.prepend({text, std::move(steps)});
}

void OracleServer::answer(const QString &text, const OracleAnswer &answer, int times)
{
    const QMutexLocker lock(&m_mutex);
    m_answers.prepend({text, {{.answer = answer}}, times});
}

std::optional<QList<OracleServer::Step>> OracleServer::answerTo(const QString &statement)
{
    const QMutexLocker lock(&m_mutex);
    for (Told &told : m_answers) {
        // An answer that is used up stays in the list and is passed over, so an older match counts
        // again. With `times` 2 it serves two statements; below 0 it never runs out.
        if (told.times == 0 || !statement.contains(told.text))
            continue;
        if (told.times > 0)
            --told.times;
        return told.steps;
    }
    return std::nullopt;
}

void OracleServer::setCatalogueRows(const QString &sql)
{
    const QMutexLocker lock(&m_mutex);
    // Read once at each login, so it has no effect on clients that are already in.
    m_catalogueRows = sql;
}

QString OracleServer::catalogueRows() const
{
    const QMutexLocker lock(&m_mutex);
    return m_catalogueRows;
}

QList<OracleServer::Login> OracleServer::logins() const
{
    const QMutexLocker lock(&m_mutex);
    return m_logins;
}

QStringList OracleServer::statements() const
{
    const QMutexLocker lock(&m_mutex);
    return m_statements;
}

QStringList OracleServer::faults() const
{
    const QMutexLocker lock(&m_mutex);
    return m_faults;
}

int OracleServer::breaks() const
{
    return m_breaks;
}

int OracleServer::fetches() const
{
    return m_fetches;
}

int OracleServer::openCursors() const
{
    return m_openCursors;
}

// Clears what a test has set and recorded. The databases, the catalogue rows and the count of open
// cursors stay; that count belongs to links that may still be alive and will take their cursors
// off it.
void OracleServer::forget()
{
    const QMutexLocker lock(&m_mutex);
    m_manner = {};
    m_answers.clear();
    m_logins.clear();
    m_statements.clear();
    m_faults.clear();
    m_breaks = 0;
    m_fetches = 0;
}
