#include "oracle_peer.h"

#include <openssl/evp.h>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

static const QByteArray salt = QByteArray::fromHex("000102030405060708090A0B0C0D0E0F");
static const QByteArray keySalt = QByteArray::fromHex("F0F1F2F3F4F5F6F7F8F9FAFBFCFDFEFF");

static const unsigned char *bytesOf(const QByteArray &bytes)
{
    return reinterpret_cast<const unsigned char *>(bytes.constData());
}

static QByteArray derive(const QByteArray &password, const QByteArray &salt, int count, int size)
{
    QByteArray key(size, 0);
    PKCS5_PBKDF2_HMAC(password.constData(), int(password.size()), bytesOf(salt), int(salt.size()),
                      count, EVP_sha512(), size, reinterpret_cast<unsigned char *>(key.data()));
    return key;
}

QByteArray LoginVerifier::crypted(const QByteArray &blocks, const QByteArray &key, bool encrypts)
{
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_CipherInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, bytesOf(key),
                      bytesOf(QByteArray(16, 0)), encrypts);
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    QByteArray out(blocks.size() + 16, 0);
    int size = 0;
    EVP_CipherUpdate(cipher.get(), reinterpret_cast<unsigned char *>(out.data()), &size,
                     bytesOf(blocks), int(blocks.size()));
    return out.left(size);
}

LoginVerifier::LoginVerifier(const QString &password, int keySize)
    : m_plain(password.toUtf8())
    , m_serverHalf(keySize, 's')
    , m_derived(derive(m_plain, salt + "AUTH_PBKDF2_SPEEDY_KEY", 5000, 64))
    , m_hash(64, 0)
{
    const QByteArray hashed = m_derived + salt;
    EVP_Digest(hashed.constData(), size_t(hashed.size()),
               reinterpret_cast<unsigned char *>(m_hash.data()), nullptr, EVP_sha512(), nullptr);
    m_hash.truncate(32);
}

QHash<QString, QString> LoginVerifier::challenge() const
{
    const auto hex = [](const QByteArray &bytes) { return QString::fromLatin1(bytes.toHex()); };
    return {{u"AUTH_VFR_DATA"_s, hex(salt)},
            {u"AUTH_SESSKEY"_s, hex(crypted(m_serverHalf, m_hash, true))},
            {u"AUTH_PBKDF2_CSK_SALT"_s, hex(keySalt)},
            {u"AUTH_PBKDF2_VGEN_COUNT"_s, u"5000"_s},
            {u"AUTH_PBKDF2_SDER_COUNT"_s, u"3"_s}};
}

QByteArray LoginVerifier::keyFor(const QByteArray &sessionKey, const QByteArray &password) const
{
    const QByteArray clientHalf = crypted(QByteArray::fromHex(sessionKey), m_hash, false);
    const QByteArray halves = (clientHalf + m_serverHalf.left(32)).toHex().toUpper();
    const QByteArray key = derive(halves, keySalt, 3, 32);
    const QByteArray sent = crypted(QByteArray::fromHex(password), key, false);
    const int padding = sent.isEmpty() ? 0 : sent.back();
    const bool isKnown
        = padding >= 1 && padding <= 16 && sent.sliced(16).chopped(padding) == m_plain;
    return isKnown ? key : QByteArray();
}

QByteArray LoginVerifier::proof(const QByteArray &key)
{
    return crypted(QByteArray(16, 'r') + "SERVER_TO_CLIENT" + QByteArray(16, '\x10'), key, true)
        .toHex();
}

OraclePeer::OraclePeer(Behaviour behaviour, Answer answer)
    : m_behaviour(std::move(behaviour))
    , m_answer(std::move(answer))
    , m_listener(socket(AF_INET, SOCK_STREAM, 0))
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    bind(m_listener, reinterpret_cast<sockaddr *>(&address), sizeof address);
    listen(m_listener, 8);
    socklen_t size = sizeof address;
    getsockname(m_listener, reinterpret_cast<sockaddr *>(&address), &size);
    m_port = ntohs(address.sin_port);
    m_threads.emplace_back([this] { accept(); });
}

OraclePeer::~OraclePeer()
{
    std::vector<std::thread> threads;
    {
        const std::lock_guard lock(m_mutex);
        m_isClosing = true;
        shutdown(m_listener, SHUT_RDWR);
        for (const int client : std::as_const(m_clients))
            shutdown(client, SHUT_RDWR);
        threads.swap(m_threads);
    }
    for (std::thread &thread : threads)
        thread.join();
    for (const int client : std::as_const(m_clients))
        close(client);
    close(m_listener);
}

QList<QByteArray> OraclePeer::statements() const
{
    const std::lock_guard lock(m_mutex);
    return m_statements;
}

QByteArray OraclePeer::connectRequest() const
{
    const std::lock_guard lock(m_mutex);
    return m_connectRequest;
}

void OraclePeer::note(const QByteArray &line)
{
    const std::lock_guard lock(m_mutex);
    m_statements.append(line);
}

QByteArray OraclePeer::answerFor(const QByteArray &sql, quint32 rows)
{
    const std::lock_guard lock(m_mutex);
    return m_answer(sql, rows);
}

// One client.
class OraclePeer::Link
{
public:
    Link(OraclePeer &peer, int client)
        : m_peer(peer)
        , m_behaviour(peer.m_behaviour)
        , m_client(client)
        , m_left(peer.m_cutAfter.exchange(-1))
    { }

    void serve();

private:
    struct Packet
    {
        quint8 type = 0;
        QByteArray payload;
    };

    std::optional<Packet> receive();
    QByteArray receiveMessage();
    void send(quint8 type, const QByteArray &payload);
    void sendData(const QByteArray &message);
    bool logIn();
    void answer(const QByteArray &request);

    OraclePeer &m_peer;
    const Behaviour &m_behaviour;
    const int m_client;
    qint64 m_left; // bytes until the link is cut; -1: it is not
    bool m_hasLargeHeader = false;
    bool m_isInterrupted = false;
};

void OraclePeer::accept()
{
    for (;;) {
        const int client = ::accept(m_listener, nullptr, nullptr);
        const std::lock_guard lock(m_mutex);
        if (client >= 0)
            m_clients.append(client);
        if (client < 0 || m_isClosing)
            return;
        const int on = 1;
        setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        m_threads.emplace_back([this, client] {
            Link(*this, client).serve();
            shutdown(client, SHUT_RDWR);
        });
    }
}

static QByteArray receiveBytes(int client, qsizetype count)
{
    QByteArray bytes(count, 0);
    const ssize_t got = recv(client, bytes.data(), size_t(count), MSG_WAITALL);
    return got == count ? bytes : QByteArray();
}

std::optional<OraclePeer::Link::Packet> OraclePeer::Link::receive()
{
    const QByteArray header = receiveBytes(m_client, 8);
    if (header.isEmpty())
        return std::nullopt;
    const int size = header.left(m_hasLargeHeader ? 4 : 2).toHex().toInt(nullptr, 16) - 8;
    return Packet{quint8(header[4]), size > 0 ? receiveBytes(m_client, size) : QByteArray()};
}

// One whole message of a client whose packets are as long as they may be, but for the last.
QByteArray OraclePeer::Link::receiveMessage()
{
    QByteArray message;
    for (;;) {
        const auto packet = receive();
        if (!packet)
            return {};
        if (packet->type != 6)
            continue;
        message += packet->payload.sliced(2);
        if (packet->payload.size() + 8 < 8192)
            return message;
    }
}

void OraclePeer::Link::send(quint8 type, const QByteArray &payload)
{
    TtcWriteBuffer out;
    const quint32 size = quint32(payload.size()) + 8;
    if (m_hasLargeHeader) {
        out.writeUint32BE(size);
    } else {
        out.writeUint16BE(size);
        out.writeUint16BE(0);
    }
    out.writeUint8(type);
    out.writeZeros(3);
    out.writeRaw(payload);
    QByteArray bytes = out.takeBytes();
    if (m_left >= 0) {
        bytes.truncate(m_left);
        m_left -= bytes.size();
    }
    ::send(m_client, bytes.constData(), size_t(bytes.size()), MSG_NOSIGNAL);
    if (m_left == 0)
        shutdown(m_client, SHUT_RDWR);
}

void OraclePeer::Link::sendData(const QByteArray &message)
{
    constexpr qsizetype packetSize = 8000;
    for (qsizetype start = 0; start < message.size(); start += packetSize) {
        const bool isLast = start + packetSize >= message.size();
        const QByteArray flags
            = isLast && m_behaviour.marksEnds ? QByteArray("\x20\x00", 2) : QByteArray(2, 0);
        send(6, flags + message.mid(start, packetSize));
    }
}

bool OraclePeer::Link::logIn()
{
    TtcWriteBuffer out;
    receiveMessage();
    out.writeUint8(1);
    out.writeUint8(6);
    out.writeUint8(0);
    out.writeRaw(m_behaviour.banner + '\0');
    out.writeZeros(7);
    out.writeUint8(8);
    out.writeZeros(7);
    out.writeUint8(quint32(m_behaviour.fieldVersion));
    sendData(out.takeBytes());
    receiveMessage();
    sendData(QByteArray("\x02\x00\x01\x02", 4));

    receiveMessage();
    const LoginVerifier verifier(m_behaviour.password);
    const auto pairs = verifier.challenge();
    out.writeUint8(8);
    out.writeUB4(quint32(pairs.size()));
    for (auto pair = pairs.cbegin(); pair != pairs.cend(); ++pair) {
        out.writeKeyValue(pair.key().toLatin1(), pair.value().toLatin1(),
                          pair.key() == "AUTH_VFR_DATA"_L1 ? 0x4815 : 0);
    }
    sendData(out.takeBytes() + AnswerWriter(m_behaviour.fieldVersion).end(0).take());

    const QByteArray request = receiveMessage();
    const auto valueOf = [&request](const char *key) {
        const qsizetype start = request.indexOf(key);
        if (start < 0)
            return QByteArray();
        const qsizetype place = start + qsizetype(strlen(key));
        TtcReadBuffer in({request.constData() + place, size_t(request.size() - place)});
        in.readUB4();
        return in.readText().toLatin1();
    };
    const QByteArray key = verifier.keyFor(valueOf("AUTH_SESSKEY"), valueOf("AUTH_PASSWORD"));
    if (m_behaviour.isSilent)
        return true;
    AnswerWriter end(m_behaviour.fieldVersion);
    if (!m_behaviour.refusal.isEmpty() || key.isEmpty()) {
        sendData(end.end(1017,
                         m_behaviour.refusal.isEmpty() ? QByteArray("invalid credential")
                                                       : m_behaviour.refusal)
                     .take());
        return false;
    }
    if (m_behaviour.provesItself) {
        out.writeUint8(8);
        out.writeUB4(1);
        out.writeKeyValue("AUTH_SVR_RESPONSE",
                          m_behaviour.liesAboutItself ? QByteArray(96, '0')
                                                      : LoginVerifier::proof(key));
    }
    sendData(out.takeBytes() + end.status().take());
    return true;
}

void OraclePeer::Link::serve()
{
    const auto request = receive();
    if (!request)
        return;
    {
        const std::lock_guard lock(m_peer.m_mutex);
        m_peer.m_connectRequest = request->payload;
    }
    TtcWriteBuffer accept;
    accept.writeUint16BE(quint32(m_behaviour.protocol));
    accept.writeUint16BE(0);
    accept.writeUint16BE(8192);
    accept.writeZeros(18);
    accept.writeUint32BE(8192);
    accept.writeZeros(5);
    accept.writeUint32BE(m_behaviour.marksEnds ? 0x02000000 : 0);
    send(2, accept.takeBytes());
    m_hasLargeHeader = m_behaviour.protocol >= 315;
    if (!logIn())
        return;
    for (;;) {
        const QByteArray request = receiveMessage();
        if (request.isEmpty())
            return;
        if (!m_behaviour.isSilent)
            answer(request);
    }
}

void OraclePeer::Link::answer(const QByteArray &request)
{
    TtcReadBuffer in({request.constData(), size_t(request.size())});
    const bool hasToken = m_behaviour.fieldVersion >= FieldVersion::Token;
    const auto readFunction = [&in, hasToken] {
        const quint8 function = in.readUint8();
        in.skip(hasToken ? 2 : 1);
        return function;
    };
    if (in.readUint8() == TtcMessage::Piggyback) {
        readFunction();
        in.skip(1);
        QByteArray closed = "close";
        for (quint32 count = in.readUB4(); count > 0; --count)
            closed += ' ' + QByteArray::number(in.readUB4());
        m_peer.note(closed);
        in.skip(1);
    }
    QByteArray sql;
    quint32 rows = 50;
    if (readFunction() == 5) {
        in.readUB4();
        rows = in.readUB4();
        m_peer.note("fetch " + QByteArray::number(rows));
    } else {
        in.readUB4();
        in.readUB4();
        in.skip(1);
        in.readUB4();
        in.skip(1);
        in.readUB4();
        in.skip(3);
        in.readUB4();
        in.readUB4();
        in.skip(20);
        if (m_behaviour.fieldVersion >= FieldVersion::SecondRelease)
            in.skip(5);
        if (m_behaviour.fieldVersion >= FieldVersion::TwoMoreInRequests)
            in.skip(2);
        const std::string_view text = in.readBytes();
        sql = QByteArray(text.data(), qsizetype(text.size()));
        m_peer.note(sql);
    }
    const QByteArray interrupted = AnswerWriter(m_behaviour.fieldVersion)
                                       .end(1013, "ORA-01013: user requested cancel")
                                       .take();
    if (std::exchange(m_isInterrupted, false)) {
        sendData(interrupted);
        return;
    }
    if (sql == slowStatement || sql == doneStatement) {
        auto packet = receive();
        while (packet && packet->type != 12)
            packet = receive();
    }
    if (sql == slowStatement) {
        send(12, QByteArray("\x01\x00\x01", 3));
        receive();
        send(12, QByteArray("\x01\x00\x02", 3));
        sendData(interrupted);
        return;
    }
    m_isInterrupted = sql == doneStatement;
    sendData(m_peer.answerFor(sql, rows));
}
