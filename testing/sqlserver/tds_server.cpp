/*
 * Plays the server's end of a TDS conversation for tests. Each connection gets a TdsLink, which
 * goes through greet(), logIn() and then a loop of batches in serve(), in that order, since a
 * batch needs the session that logIn() makes. Bytes climb from readRaw() through readBytes(),
 * where TLS is taken off, to read(), which joins packets into a message; answers go down through
 * send(), writeBytes() and writeRaw(). A batch gets either steps that a test prepared with
 * answer() or the result of TdsBatches over SQLite. The links share the server's records and
 * settings, guarded by m_mutex, and end by throwing LinkEnd.
 */
#include "tds_server.h"

#include "testing/servers/server_sandbox.h"
#include "testing/servers/server_tls.h"
#include "testing/servers/test_certificates.h"

#include <QDeadlineTimer>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QtEndian>

#include <openssl/ssl.h>

#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

// Counts the 8 bytes of the header, so a full packet carries 4088 bytes of body.
static constexpr int packetSize = 4096;
// Waits are cut into pieces this long, so that a thread waiting for its client soon sees that the
// server closes.
static constexpr int lookMilliseconds = 10;
// The most that one link adds to the record of received bytes. What comes later is still read and
// used.
static constexpr qsizetype keptBytes = 1 << 16;

namespace {
enum PacketType : quint8 {
    Batch = 0x01,
    Answer = 0x04,
    Attention = 0x06,
    Login7 = 0x10,
    PreLogin = 0x12
};

// Thrown from any depth to end the conversation, be it by hang-up, bad input, a Cut step or the
// server's closing. serve() catches it.
struct LinkEnd : std::exception
{ };
} // namespace

// One client, served on a thread of its own.
class TdsLink
{
public:
    TdsLink(TdsServer &server, int socket)
        : m_server(server)
        , m_socket(socket)
    { }
    // SSL_free() takes null, as when TLS was never begun, and frees the two BIOs along with the
    // session.
    ~TdsLink() { SSL_free(m_tls); }
    Q_DISABLE_COPY_MOVE(TdsLink)

    void serve();

private:
    // The joined bodies of all packets up to the one with the end bit; the type is that of the
    // last packet.
    struct Message
    {
        quint8 type = 0;
        QByteArray body;
    };

    void greet();
    bool logIn();
    void startTls();
    void runBatch(const QByteArray &body);
    void follow(const QList<TdsStep> &steps);
    // Takes the message off the link if there is one, so a second call asks about the next.
    bool isAttentionThere(int milliseconds = 0);
    void fault(const QString &text);

    Message read();
    void send(quint8 type, const QByteArray &body, bool isLast = true);
    QByteArray readBytes(qsizetype size);
    void writeBytes(const QByteArray &bytes);
    QByteArray readRaw();
    void writeRaw(const QByteArray &bytes);
    void flushTls(bool inPackets);

    TdsServer &m_server;
    const int m_socket;
    // Already decrypted where TLS is in use.
    QByteArray m_buffer; // read, not yet used
    // How much of this link is in the server's record. It never goes back, not even when forget()
    // clears that record.
    qsizetype m_kept = 0;
    SSL *m_tls = nullptr;
    // Whether bytes pass through m_tls now. False during the handshake, and again after a login
    // that alone was encrypted, though m_tls still exists.
    bool m_isEncrypted = false;
    bool m_encryptsAll = false;
    std::unique_ptr<TdsBatches> m_batches;
};

// Also true when the peer has hung up, as poll() reports that too; the recv() or send() that
// follows then tells. A failed poll() counts as a timeout, and the callers' loops ask again.
static bool waitFor(int socket, short events, int milliseconds)
{
    pollfd link{socket, events, 0};
    return ::poll(&link, 1, milliseconds) > 0;
}

QByteArray TdsLink::readRaw()
{
    while (!waitFor(m_socket, POLLIN, lookMilliseconds)) {
        if (m_server.m_isClosing)
            throw LinkEnd();
    }
    QByteArray bytes(1 << 16, Qt::Uninitialized);
    const ssize_t size = ::recv(m_socket, bytes.data(), size_t(bytes.size()), 0);
    // Zero is the client's orderly close, below zero an error.
    if (size <= 0)
        throw LinkEnd();
    bytes.truncate(size);
    const QMutexLocker lock(&m_server.m_mutex);
    // Recorded as they came over the wire, before any decryption. With 65000 bytes kept and 1000
    // new ones, only the first 536 are added.
    const QByteArray kept = bytes.left(keptBytes - m_kept);
    m_server.m_received += kept;
    m_kept += kept.size();
    return bytes;
}

void TdsLink::writeRaw(const QByteArray &bytes)
{
    for (qsizetype sent = 0; sent < bytes.size();) {
        while (!waitFor(m_socket, POLLOUT, lookMilliseconds)) {
            if (m_server.m_isClosing)
                throw LinkEnd();
        }
        // MSG_DONTWAIT lets a full socket take a part or nothing instead of blocking, which would
        // keep the thread from seeing m_isClosing. MSG_NOSIGNAL turns a closed peer into an error
        // instead of a SIGPIPE that ends the process.
        const ssize_t size = ::send(m_socket, bytes.constData() + sent, size_t(bytes.size() - sent),
                                    MSG_NOSIGNAL | MSG_DONTWAIT);
        if (size < 0 && errno != EAGAIN)
            throw LinkEnd();
        // After EAGAIN the size is -1; it counts as nothing sent, and the loop waits again.
        sent += std::max<ssize_t>(size, 0);
    }
}

// What the cipher has to say, during the handshake inside packets.
void TdsLink::flushTls(bool inPackets)
{
    BIO *const out = SSL_get_wbio(m_tls);
    while (const size_t waiting = BIO_ctrl_pending(out)) {
        // No more than one packet's body, so that each piece of the handshake fits a single
        // packet.
        QByteArray bytes(qsizetype(std::min<size_t>(waiting, packetSize - 8)), Qt::Uninitialized);
        BIO_read(out, bytes.data(), int(bytes.size()));
        if (inPackets)
            send(PreLogin, bytes);
        else
            writeRaw(bytes);
    }
}

// Gives exactly `size` bytes or throws; what was read beyond them stays in m_buffer for the next
// call.
QByteArray TdsLink::readBytes(qsizetype size)
{
    while (m_buffer.size() < size) {
        if (!m_isEncrypted) {
            m_buffer += readRaw();
            continue;
        }
        QByteArray bytes(1 << 16, Qt::Uninitialized);
        const int read = SSL_read(m_tls, bytes.data(), int(bytes.size()));
        if (read > 0) {
            // WANT_READ means that the memory BIO holds no whole record yet, so more is fetched
            // from the socket and fed to it.
            m_buffer += bytes.left(read);
        } else if (SSL_get_error(m_tls, read) == SSL_ERROR_WANT_READ) {
            const QByteArray raw = readRaw();
            BIO_write(SSL_get_rbio(m_tls), raw.constData(), int(raw.size()));
        } else {
            throw LinkEnd();
        }
    }
    const QByteArray bytes = m_buffer.left(size);
    m_buffer.remove(0, size);
    return bytes;
}

void TdsLink::writeBytes(const QByteArray &bytes)
{
    if (!m_isEncrypted)
        return writeRaw(bytes);
    // The output BIO lies in memory and grows as needed, so the cipher text waits there until
    // flushTls() carries it to the socket, without further packet headers around it.
    SSL_write(m_tls, bytes.constData(), int(bytes.size()));
    flushTls(false);
}

TdsLink::Message TdsLink::read()
{
    Message message;
    for (bool isLast = false; !isLast;) {
        const QByteArray header = readBytes(8);
        message.type = quint8(header[0]);
        // The lowest bit of the status byte marks the last packet of a message.
        isLast = header[1] & 1;
        const int length = qFromBigEndian<quint16>(header.constData() + 2);
        // The length includes the header: 8 is an empty packet, and less would ask for a negative
        // number of bytes.
        if (length < 8)
            throw LinkEnd();
        message.body += readBytes(length - 8);
    }
    return message;
}

// Cuts a body into packets. 5000 bytes give two, with 4088 and 912 bytes of body and the lengths
// 4096 and 920 in their headers. Without `isLast` no packet gets the end bit, and the next call
// goes on with the same message.
static QByteArray packetsOf(quint8 type, const QByteArray &body, bool isLast)
{
    QByteArray packets;
    // Headers add 8 bytes to every 4088, a little less than a 500th; the last term covers the
    // final packet.
    packets.reserve(body.size() + body.size() / 500 + packetSize);
    // `start == 0` gives an empty body one packet too, which follow() needs to end an answer.
    for (qsizetype start = 0; start == 0 || start < body.size(); start += packetSize - 8) {
        const qsizetype size = std::min<qsizetype>(packetSize - 8, body.size() - start);
        packets.append(char(type)).append(char(isLast && start + size >= body.size()));
        packets.append(char((size + 8) >> 8)).append(char(size + 8));
        packets.append("\0\x33\1\0", 4); // the number of the session, that of the packet
        packets.append(body.constData() + start, size);
    }
    return packets;
}

void TdsLink::send(quint8 type, const QByteArray &body, bool isLast)
{
    writeBytes(packetsOf(type, body, isLast));
}

// Only notes what the client did wrong, for faults(); the conversation goes on.
void TdsLink::fault(const QString &text)
{
    const QMutexLocker lock(&m_server.m_mutex);
    m_server.m_faults.append(text);
}

// Settles the encryption: 2 means none, 1 everything, 0 the login alone.
void TdsLink::greet()
{
    const Message message = read();
    if (message.type != PreLogin)
        throw LinkEnd();
    // Holds if the client's list has no encryption option.
    int asked = 2;
    // Entries have 5 bytes: the option, then the offset and the length of its value, 2 bytes each
    // with the high one first. 0xFF ends the list.
    for (qsizetype i = 0; i + 5 <= message.body.size() && quint8(message.body[i]) != 0xFF; i += 5) {
        const int place = qFromBigEndian<quint16>(message.body.constData() + i + 1);
        if (message.body[i] == 1)
            asked = message.body[place];
    }
    const int answer = m_server.m_encryption == TdsServer::Cannot ? 2
        : m_server.m_encryption == TdsServer::Must                ? 1
                                                                  : asked;
    // Two entries and the 0xFF take 11 bytes, so the first value lies at 0x0B and is 6 long. The
    // second lies at 17, or 0x11, just behind this array, where the answer's byte is appended.
    static constexpr char options[] = "\x00\x00\x0B\x00\x06\x01\x00\x11\x00\x01\xFF"
                                      "\x10\x00\x03\xE8\x00\x00";
    send(Answer, QByteArray(options, sizeof options - 1) + char(answer));
    if (answer == 2)
        return;
    m_encryptsAll = answer == 1;
    startTls();
}

void TdsLink::startTls()
{
    m_tls = SSL_new(serverTlsContext());
    // Memory BIOs keep OpenSSL away from the socket, because the handshake has to travel inside
    // PreLogin packets. The session owns both from here on.
    SSL_set_bio(m_tls, BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    for (;;) {
        const int result = SSL_accept(m_tls);
        // Before the result is looked at, so that the last bytes of the handshake, or the alert of
        // a failed one, still reach the client.
        flushTls(true);
        if (result == 1)
            break;
        if (SSL_get_error(m_tls, result) != SSL_ERROR_WANT_READ)
            throw LinkEnd();
        const Message message = read();
        BIO_write(SSL_get_rbio(m_tls), message.body.constData(), int(message.body.size()));
    }
    // Not earlier: until now send() and read() had to carry the handshake's packets past m_tls.
    m_isEncrypted = true;
}

// Reads the offset and the length at `place`; the offset counts from the start of the body, the
// length in UTF-16 units, so 5 letters take 10 bytes. Text that would run past the body ends the
// link.
static QString textAt(const QByteArray &body, int place)
{
    const int offset = qFromLittleEndian<quint16>(body.constData() + place);
    const int length = qFromLittleEndian<quint16>(body.constData() + place + 2);
    if (offset + 2 * length > body.size())
        throw LinkEnd();
    QString text;
    for (int i = 0; i < length; ++i)
        text += QChar(qFromLittleEndian<quint16>(body.constData() + offset + 2 * i));
    return text;
}

// Undoes the scrambling of Login7, which swaps the halves of each byte and then XORs it with 0xA5.
// So 'a', 0x61, arrives as 0xB3: the XOR gives 0x16, the swap 0x61 again.
static QString readable(const QString &password)
{
    QString text;
    for (const QChar letter : password) {
        const auto plain
            = [](int byte) { return ((byte ^ 0xA5) << 4 | (byte ^ 0xA5) >> 4) & 0xFF; };
        text += QChar(plain(letter.unicode() & 0xFF) | plain(letter.unicode() >> 8) << 8);
    }
    return text;
}

bool TdsLink::logIn()
{
    const Message message = read();
    // 94 bytes hold all the fixed places that textAt() is asked for below.
    if (message.type != Login7 || message.body.size() < 94)
        throw LinkEnd();
    const QByteArray &body = message.body;
    const TdsServer::Login login{textAt(body, 40), textAt(body, 52), textAt(body, 68),
                                 textAt(body, 64), m_isEncrypted};
    const QString password = readable(textAt(body, 44));
    {
        // Recorded before the check, so logins() also has the refused ones.
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_logins.append(login);
    }
    // If only the login was to be encrypted, both sides speak in the clear from here on. This has
    // to come after the login was read and before anything is answered, a refusal included.
    m_isEncrypted = m_isEncrypted && m_encryptsAll;

    TdsTokens tokens;
    if (login.user != m_server.user() || password != m_server.password()) {
        tokens.error(18456, u"Login failed for user '%1'."_s.arg(login.user), 14);
        send(Answer, tokens.done(TdsTokens::Failed).bytes());
        return false;
    }
    const QString database = login.database.isEmpty() ? u"master"_s : login.database;
    if (m_server.m_databases.schemas(database).isEmpty()) {
        tokens.error(4060,
                     u"Cannot open database \"%1\" requested by the login. The login "
                     "failed."_s.arg(database),
                     11);
        send(Answer, tokens.done(TdsTokens::Failed).bytes());
        return false;
    }
    // Made only once the login holds; serve() stops at a refusal, so runBatch() can rely on it.
    m_batches = m_server.batchesIn(database);
    tokens.environment(1, m_batches->database(), u"master"_s);
    tokens.info(5701, u"Changed database context to '%1'."_s.arg(m_batches->database()));
    send(Answer, tokens.loginAccepted().done().bytes());
    return true;
}

bool TdsLink::isAttentionThere(int milliseconds)
{
    // The socket alone does not tell: the message may already lie in m_buffer, or decrypted inside
    // the TLS session.
    const bool isThere = !m_buffer.isEmpty() || (m_isEncrypted && SSL_pending(m_tls) > 0)
        || waitFor(m_socket, POLLIN, milliseconds);
    if (m_server.m_isClosing)
        throw LinkEnd();
    if (!isThere)
        return false;
    // A message of another type is noted and then treated like an attention.
    if (read().type != Attention)
        fault(u"a message while a batch runs"_s);
    const QMutexLocker lock(&m_server.m_mutex);
    ++m_server.m_attentions;
    return true;
}

// Plays prepared steps as one answer. Just the last packet may carry the end bit, whichever step
// it comes from; an attention cuts the rest short with a confirmation.
void TdsLink::follow(const QList<TdsStep> &steps)
{
    const auto confirm = [this] { send(Answer, TdsTokens().done(TdsTokens::Cancelled).bytes()); };
    bool hasSentEnd = false;
    for (qsizetype i = 0; i < steps.size(); ++i) {
        const TdsStep &step = steps[i];
        if (step.kind == TdsStep::Cut)
            throw LinkEnd();
        // Already framed, as by answerReady(), so they go out unchanged and end the answer; later
        // steps are not played.
        if (!step.packets.isEmpty()) {
            constexpr qsizetype slice = 1 << 20;
            for (qsizetype start = 0; start < step.packets.size(); start += slice)
                writeBytes(step.packets.mid(start, slice));
            return;
        }
        if (step.kind == TdsStep::Send) {
            // Whole packets at a time, so that an attention is heard among many rows.
            constexpr qsizetype slice = 64 * (packetSize - 8);
            // A slice is a whole number of packet bodies, so just the last one can leave a short
            // packet.
            const QByteArray &bytes = step.tokens.bytes();
            for (qsizetype start = 0; start < bytes.size(); start += slice) {
                // The end bit belongs to the last slice of the last step; the slices before it
                // leave the message open.
                const bool isLast = i + 1 == steps.size() && start + slice >= bytes.size();
                send(Answer, bytes.mid(start, slice), isLast);
                hasSentEnd = isLast;
                if (isLast || !isAttentionThere())
                    continue;
                // The row that was begun comes whole, else its reader takes the confirmation for
                // it.
                const qsizetype sent = std::min(start + slice, bytes.size());
                send(Answer, bytes.mid(sent, step.tokens.nextRow(sent) - sent), false);
                return confirm();
            }
            continue;
        }
        // Other kinds than Pause wait without limit, until an attention comes or the link ends.
        const QDeadlineTimer end = step.kind == TdsStep::Pause
            ? QDeadlineTimer(step.milliseconds)
            : QDeadlineTimer(QDeadlineTimer::Forever);
        while (!end.hasExpired()) {
            // The attention is taken and counted first, so a Deaf step swallows it without a
            // confirmation and waits on.
            if (isAttentionThere(lookMilliseconds) && step.kind != TdsStep::Deaf)
                return confirm();
        }
    }
    // Closes the message with an empty packet if the last step sent none with the end bit, as
    // after a pause or a step without tokens.
    if (!hasSentEnd)
        send(Answer, {});
}

// The body begins with its headers, whose total length is in the first 4 bytes; the SQL follows
// them in UTF-16. The transaction's number takes the 8 bytes from 10 on.
void TdsLink::runBatch(const QByteArray &body)
{
    const auto headers = qFromLittleEndian<quint32>(body.constData());
    // A wrong number is only noted, and the batch still runs.
    if (headers < 22 || body.mid(10, 8) != m_batches->transaction())
        fault(u"a batch with another transaction's number"_s);
    QString batch;
    for (qsizetype i = headers; i + 1 < body.size(); i += 2)
        batch += QChar(qFromLittleEndian<quint16>(body.constData() + i));
    {
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_batches.append(batch);
        // The first word, such as SELECT, stands for the batch in sys.dm_exec_requests. Cut at the
        // first character that is not part of a word, it cannot hold a quote that would break the
        // SQL in batchesIn().
        m_server.m_running[this] = batch.section(QRegularExpression(u"\\W"_s), 0, 0);
    }
    // Runs on a LinkEnd as well, so that no entry outlives its batch.
    const auto end = qScopeGuard([this] {
        const QMutexLocker lock(&m_server.m_mutex);
        m_server.m_running.remove(this);
    });
    // A prepared answer comes first; SQLite then never sees the batch.
    if (const auto steps = m_server.answerTo(batch))
        return follow(*steps);

    bool isInterrupted = false;
    bool isLost = false;
    m_batches->setInterrupted([&] {
        try {
            // Once true it stays true, and no further message is read off the link while SQLite
            // winds up.
            isInterrupted = isInterrupted || isAttentionThere();
        } catch (const LinkEnd &) { // it may not pass through SQLite
            isLost = true;
            isInterrupted = true;
        }
        return isInterrupted;
    });
    const TdsTokens tokens = m_batches->run(batch);
    // The function refers to variables of this call, so the session must not keep it.
    m_batches->setInterrupted({});
    // Here SQLite's frames are gone, and the loss noted above can be thrown on to serve().
    if (isLost)
        throw LinkEnd();
    // An interrupted batch gives only the confirmation; the tokens it had gathered are dropped.
    send(Answer, isInterrupted ? TdsTokens().done(TdsTokens::Cancelled).bytes() : tokens.bytes());
}

void TdsLink::serve()
{
    try {
        greet();
        if (!logIn())
            return;
        for (;;) {
            const Message message = read();
            if (message.type == Attention) {
                // It crossed the end of the answer.
                const QMutexLocker lock(&m_server.m_mutex);
                ++m_server.m_attentions;
            }
            // The lock is released by now, so a client that is slow to read does not hold up the
            // other links.
            if (message.type == Attention)
                send(Answer, TdsTokens().done(TdsTokens::Cancelled).bytes());
            else if (message.type == Batch)
                runBatch(message.body);
            else
                throw LinkEnd();
        }
    } catch (const LinkEnd &) {
        // As every client does at last.
    }
}

TdsServer &TdsServer::instance()
{
    return ServerSandbox::shared<TdsServer>([] { return new TdsServer; });
}

TdsServer::TdsServer(Encryption encryption)
    : m_encryption(encryption)
    , m_databases({u"dbo"_s})
{
    // Logins that name no database land here, so it must exist before the first client.
    m_databases.create(u"master"_s);
    TestCertificates::instance();
    m_clients
        = std::make_unique<ClientThreads>([this](int socket) { TdsLink(*this, socket).serve(); });
}

TdsServer::~TdsServer()
{
    // Set first: the links look at it between their short waits and throw LinkEnd, which lets
    // their threads finish when m_clients goes.
    m_isClosing = true;
    m_clients.reset();
}

// The bytes 01 AB become 0x01ab.
static QString textOf(const QVariant &value)
{
    if (value.isNull())
        return u"NULL"_s;
    return value.typeId() == QMetaType::QByteArray
        ? "0x"_L1 + QString::fromLatin1(value.toByteArray().toHex())
        : value.toString();
}

// What the catalogue shows a login without the right to see definitions: they read as NULL, and
// user-defined types are missing.
static constexpr char hiddenDefinitions[] = R"(
    UPDATE sys.default_constraints SET definition = NULL;
    UPDATE sys.computed_columns SET definition = NULL;
    UPDATE sys.check_constraints SET definition = NULL;
    UPDATE sys.indexes SET filter_definition = NULL;
    UPDATE sys.sql_modules SET definition = NULL;
    DELETE FROM sys.types WHERE is_user_defined = 1)";

// The session refers to this server's databases and members, so it must not outlive the server.
std::unique_ptr<TdsBatches> TdsServer::batchesIn(const QString &database)
{
    // Called by the session when it needs the rows, so it sees the settings and running batches of
    // that moment. It locks m_mutex itself; nobody may run a batch while holding that lock.
    const auto rows = [this] {
        const QMutexLocker lock(&m_mutex);
        QString sql = m_catalogueRows;
        if (m_hidesDefinitions)
            sql += QLatin1Char(';') + QString::fromLatin1(hiddenDefinitions);
        // Includes the batch that asks, if it came over a link, since runBatch() enters it before
        // running it.
        for (const QString &command : m_running)
            sql += u";INSERT INTO sys.dm_exec_requests VALUES ('%1')"_s.arg(command);
        return sql;
    };
    return std::make_unique<TdsBatches>(m_databases, database, rows);
}

// Runs in a session of its own, beside those of the clients. A row of 1 and NULL comes back as
// "1", a tab, "NULL" and a line feed; the rows of several answers simply follow each other. The
// batch's error is thrown instead of returned.
QString TdsServer::query(const QString &sql, const QString &database)
{
    const auto batches = batchesIn(database);
    QString lines;
    batches->setWitness([&lines](const SqliteAnswers::Answer &answer) {
        for (const QVariantList &row : answer.rows) {
            QStringList cells;
            for (const QVariant &value : row)
                cells.append(textOf(value));
            lines += cells.join(QLatin1Char('\t')) + QLatin1Char('\n');
        }
    });
    batches->run(sql);
    if (!batches->firstError().isEmpty())
        throw std::runtime_error("stand-in: " + batches->firstError().toStdString());
    return lines;
}

// The transaction stays open in the returned session, so the caller keeps that object for as long
// as the lock is to last.
std::unique_ptr<TdsBatches> TdsServer::lock(const QString &database)
{
    auto batches = batchesIn(database);
    batches->run(u"BEGIN TRANSACTION; CREATE TABLE [a lock] (a int)"_s);
    return batches;
}

void TdsServer::answer(const QString &text, QList<TdsStep> steps)
{
    const QMutexLocker lock(&m_mutex);
    // In front, so that of several texts found in a batch the one set last wins.
    m_answers.prepend({text, std::move(steps)});
}

// Packs the tokens now, so that a large answer costs no such work when the batch comes.
void TdsServer::answerReady(const QString &text, const TdsTokens &tokens)
{
    TdsStep step;
    step.packets = packetsOf(Answer, tokens.bytes(), true);
    answer(text, {step});
}

// Looks for the text anywhere in the batch, with case mattering; an empty text fits every batch.
// The steps are returned as a copy, so they can be played without the lock and outlast a forget().
std::optional<QList<TdsStep>> TdsServer::answerTo(const QString &batch) const
{
    const QMutexLocker lock(&m_mutex);
    for (const auto &[text, steps] : m_answers) {
        if (batch.contains(text))
            return steps;
    }
    return std::nullopt;
}

void TdsServer::hideDefinitions()
{
    // answer() takes m_mutex itself, so it comes before the lock below.
    answer(u"sys.sql_expression_dependencies"_s,
           {{.tokens = TdsTokens()
                           .error(229,
                                  u"The SELECT permission was denied on the object "
                                  "'sql_expression_dependencies'."_s)
                           .done(TdsTokens::Failed)}});
    const QMutexLocker lock(&m_mutex);
    m_hidesDefinitions = true;
}

void TdsServer::setCatalogueRows(const QString &sql)
{
    const QMutexLocker lock(&m_mutex);
    m_catalogueRows = sql;
}

QList<TdsServer::Login> TdsServer::logins() const
{
    const QMutexLocker lock(&m_mutex);
    return m_logins;
}

QStringList TdsServer::batches() const
{
    const QMutexLocker lock(&m_mutex);
    return m_batches;
}

// The bytes of all links in order of arrival, packet headers included; encrypted parts are still
// encrypted.
QByteArray TdsServer::received() const
{
    const QMutexLocker lock(&m_mutex);
    return m_received;
}

QStringList TdsServer::faults() const
{
    const QMutexLocker lock(&m_mutex);
    return m_faults;
}

int TdsServer::attentions() const
{
    const QMutexLocker lock(&m_mutex);
    return m_attentions;
}

// Clears the records, the prepared answers and the hiding of definitions. Databases, the rows of
// setCatalogueRows() and open links stay, and a link that has used up its share of the received
// bytes records no more.
void TdsServer::forget()
{
    const QMutexLocker lock(&m_mutex);
    m_answers.clear();
    m_hidesDefinitions = false;
    m_logins.clear();
    m_batches.clear();
    m_received.clear();
    m_faults.clear();
    m_attentions = 0;
}
