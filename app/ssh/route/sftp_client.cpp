/*
 * Speaks SFTP over a libssh channel: lists folders, reads and writes files, and handles names and
 * attributes. An operation builds a Request, send gives it a number and writes it, and receive
 * waits for the reply with that number. Several requests may be on their way at once, so replies
 * to others are kept in m_early until asked for, and unwanted ones are dropped by way of
 * m_forgotten. Each number that send returns must end in receive or forget. A reply's body may
 * point into the input buffer and holds only until the next packet is read.
 */
#include "ssh/route/sftp_client.h"

#include <QtEndian>

#include <deque>

enum PacketType : quint8 {
    Init = 1,
    Version = 2,
    Open = 3,
    Close = 4,
    ReadFile = 5,
    WriteFile = 6,
    OwnStatus = 7,
    HandleStatus = 8,
    SetHandleStatus = 10,
    OpenFolder = 11,
    ReadFolder = 12,
    Remove = 13,
    MakeFolder = 14,
    RemoveFolder = 15,
    RealPath = 16,
    Stat = 17,
    Rename = 18,
    Status = 101,
    Handle = 102,
    Data = 103,
    Names = 104,
    Attributes = 105,
    Extended = 200,
    ExtendedReply = 201,
};

// Bits in the first number of an attribute block; each says that its fields follow, in this order.
// Flags of 5 mean an 8-byte size and then 4 bytes of permissions.
static constexpr quint32 hasSize = 1;
static constexpr quint32 hasOwner = 2;
static constexpr quint32 hasPermissions = 4;
static constexpr quint32 hasTimes = 8;
static constexpr quint32 hasMore = 0x80000000;

// For file contents both bounds hold together: with pieces of 256 KiB, 8 MiB allow 32 at once,
// while pieces of 32 KiB would allow 256 and are held to 64.
static constexpr int mostRequests = 64;
static constexpr qint64 mostBytesInFlight = 8 * 1024 * 1024;
static constexpr quint32 largestPacket = 16 * 1024 * 1024;

// A packet to send. Files are read straight into its free room.
class SftpClient::Request
{
public:
    // A packet is length (4 bytes), type (1), number (4) and then the fields, so the number stands
    // at byte 5.
    static constexpr qsizetype idPlace = 5;

    explicit Request(PacketType type) { start(type); }

    void start(PacketType type)
    {
        // Keeps the memory, so write can use one Request for all pieces of a file. Length and
        // number stay zero until finish.
        m_bytes.resize(0);
        m_bytes.append(QByteArray(4, '\0')).append(char(type)).append(QByteArray(4, '\0'));
    }
    Request &add(quint32 number)
    {
        const quint32 big = qToBigEndian(number);
        m_bytes.append(reinterpret_cast<const char *>(&big), sizeof big);
        return *this;
    }
    Request &add(quint64 number) { return add(quint32(number >> 32)).add(quint32(number)); }
    Request &add(const QByteArray &text)
    {
        add(quint32(text.size()));
        m_bytes.append(text);
        return *this;
    }
    Request &addMode(std::optional<quint32> mode)
    {
        // The type bits are cut off, so 0100644 goes out as 0644. Without a mode the block is just
        // empty flags, which leaves the choice to the server.
        return mode ? add(hasPermissions).add(*mode & 07777) : add(quint32(0));
    }
    Request &addOwner(SftpAttributes::Owner owner)
    {
        return add(hasOwner).add(owner.user).add(owner.group);
    }

    char *room(qsizetype most)
    {
        // The pointer holds only until the next add or room, which may move the bytes. What is not
        // filled must be given back through cutRoom before finish.
        const qsizetype size = m_bytes.size();
        m_bytes.resize(size + most);
        return m_bytes.data() + size;
    }
    void cutRoom(qsizetype unused) { m_bytes.chop(unused); }

    const QByteArray &finish(quint32 id)
    {
        // The length does not count its own 4 bytes.
        qToBigEndian(quint32(m_bytes.size() - 4), m_bytes.data());
        qToBigEndian(id, m_bytes.data() + idPlace);
        return m_bytes;
    }

private:
    QByteArray m_bytes;
};

// Reads the values of a reply. What is not there reads as nothing, and the reply counts as broken.
class Values
{
public:
    explicit Values(const QByteArray &body)
        : m_rest(body)
    { }

    quint32 number()
    {
        if (m_rest.size() < 4)
            throw SftpError(SftpError::Failure, "The server's answer is broken off");
        const quint32 value = qFromBigEndian<quint32>(m_rest.data());
        m_rest = m_rest.sliced(4);
        return value;
    }
    quint64 longNumber()
    {
        const quint64 high = number();
        return high << 32 | number();
    }
    QByteArrayView text()
    {
        const quint32 size = number();
        // The size comes from the server, so it is checked before the cut. The view handed out
        // points into the body and must not outlive it.
        if (quint64(m_rest.size()) < size)
            throw SftpError(SftpError::Failure, "The server's answer is broken off");
        const QByteArrayView value = m_rest.first(size);
        m_rest = m_rest.sliced(size);
        return value;
    }
    SftpAttributes attributes()
    {
        SftpAttributes values;
        const quint32 flags = number();
        if (flags & hasSize)
            values.size = longNumber();
        if (flags & hasOwner) {
            const quint32 user = number();
            values.owner = {user, number()};
        }
        if (flags & hasPermissions)
            values.mode = number();
        if (flags & hasTimes) {
            number();
            values.modified = number();
        }
        if (flags & hasMore) {
            // Skipped as pairs of name and value. A count that is too high soon runs into the end
            // of the body and throws.
            for (quint32 left = number(); left > 0; --left) {
                text();
                text();
            }
        }
        return values;
    }
    bool isAtEnd() const { return m_rest.isEmpty(); }

private:
    QByteArrayView m_rest;
};

static QByteArray textOfCode(int code)
{
    switch (code) {
    case SftpError::NoSuchFile:
        return "No such file";
    case SftpError::PermissionDenied:
        return "Permission denied";
    case SftpError::Unsupported:
        return "The server cannot do this";
    default:
        return "Failure";
    }
}

[[noreturn]] static void throwStatus(quint8 type, const QByteArray &body)
{
    if (type != Status)
        throw SftpError(SftpError::Failure, "The server gave an answer that does not fit");
    Values values(body);
    const int code = int(values.number());
    const QByteArray text = values.isAtEnd() ? QByteArray() : values.text().toByteArray().trimmed();
    throw SftpError(code, text.isEmpty() ? textOfCode(code) : text);
}

SftpClient::SftpClient(ssh_session session, std::chrono::seconds patience)
    : m_session(session)
    , m_channel(ssh_channel_new(session))
{
    if (!m_channel)
        throw std::bad_alloc();
    setPatience(patience);
    try {
        if (ssh_channel_open_session(m_channel) != SSH_OK
            || ssh_channel_request_sftp(m_channel) != SSH_OK)
            throw SftpError(SftpError::Unsupported,
                            QByteArray("The server offers no SFTP: ") + ssh_get_error(session));
        negotiate();
    } catch (...) {
        // A constructor that throws gets no destructor call, so the channel is freed here.
        ssh_channel_free(m_channel);
        throw;
    }
}

SftpClient::~SftpClient()
{
    ssh_channel_free(m_channel);
}

void SftpClient::setPatience(std::chrono::seconds patience)
{
    if (std::exchange(m_patience, patience) == patience)
        return;
    const long seconds = patience.count();
    ssh_options_set(m_session, SSH_OPTIONS_TIMEOUT, &seconds);
}

void SftpClient::keepAlive()
{
    if (ssh_channel_poll(m_channel, 0) < 0 || ssh_channel_is_eof(m_channel))
        failWithLoss(false);
}

void SftpClient::negotiate()
{
    Request init(Init);
    const QByteArray hello
        = init.finish(3); // the version stands where other requests have their id
    if (ssh_channel_write(m_channel, hello.constData(), quint32(hello.size())) != hello.size())
        failWithLoss(true);
    // Type and version have the places of type and number in other replies, so nextReply can read
    // this one; the body is then pairs of extension name and data.
    const auto [version, reply] = nextReply();
    if (reply.type != Version)
        throw SftpError(SftpError::Unsupported, "The server does not speak SFTP");
    m_hasBegun = true;
    Values extensions(reply.body);
    bool tellsLimits = false;
    while (!extensions.isAtEnd()) {
        const QByteArray name = extensions.text().toByteArray();
        extensions.text();
        m_renamesOverFiles |= name == "posix-rename@openssh.com";
        tellsLimits |= name == "limits@openssh.com";
    }
    if (!tellsLimits)
        return;
    Request request(Extended);
    request.add(QByteArray("limits@openssh.com"));
    const Reply limits = receive(send(request));
    if (limits.type != ExtendedReply)
        return;
    Values values(limits.body);
    values.longNumber(); // the largest packet
    const quint64 largestRead = values.longNumber();
    const quint64 largestWrite = values.longNumber();
    // One size serves both directions, so the smaller limit counts, up to 256 KiB. A 0 in either
    // leaves m_pieceSize as it was.
    const quint64 largest = std::min(largestRead, largestWrite);
    if (largest > 0)
        m_pieceSize = quint32(std::min<quint64>(largest, 256 * 1024));
}

void SftpClient::failWithLoss(bool timedOut) const
{
    // What the channel shows goes before what the caller supposed: timedOut only counts while the
    // channel is still open. An end before the version reply, with the session still connected, is
    // taken for a missing SFTP program.
    const bool hasEnded = !ssh_channel_is_open(m_channel) || ssh_channel_is_eof(m_channel);
    if (hasEnded && !m_hasBegun && ssh_is_connected(m_session)) {
        // Many accept the request first, and then do not find their program for it.
        throw SftpError(SftpError::Unsupported, "The server offers no SFTP");
    }
    if (timedOut && !hasEnded) {
        throw SftpError(SftpError::ConnectionLost,
                        "No answer within " + QByteArray::number(qint64(m_patience.count()))
                            + " seconds");
    }
    throw SftpError(SftpError::ConnectionLost, "The server closed the connection");
}

quint32 SftpClient::send(Request &request)
{
    const quint32 id = ++m_lastId;
    const QByteArray &bytes = request.finish(id);
    // A blocked write gives up after the time limit and says how far it came.
    const int sent = ssh_channel_write(m_channel, bytes.constData(), quint32(bytes.size()));
    // A short count is a write that ran out of time, a negative one an error. Part of a packet may
    // be out by then, so no other request can follow it; write and read send no close after
    // ConnectionLost.
    if (sent != bytes.size())
        failWithLoss(sent >= 0);
    return id;
}

// Makes at least that many bytes lie in the buffer.
void SftpClient::fillInput(qsizetype bytes)
{
    // Unread bytes lie between m_begin and m_end. They move to the front when the room behind
    // m_begin is too small; with nothing unread this just starts again at the front. Pointers into
    // the buffer, also those in earlier replies, are void afterwards.
    if (m_capacity - m_begin < bytes || m_begin == m_end) {
        const qsizetype size = m_end - m_begin;
        if (m_capacity < bytes) {
            const qsizetype capacity = std::max<qsizetype>(bytes, 512 * 1024);
            auto larger = std::make_unique_for_overwrite<char[]>(size_t(capacity));
            std::copy_n(m_input.get() + m_begin, size, larger.get());
            m_input = std::move(larger);
            m_capacity = capacity;
        } else {
            std::copy_n(m_input.get() + m_begin, size, m_input.get());
        }
        m_begin = 0;
        m_end = size;
    }
    while (m_end - m_begin < bytes) {
        const int got
            = ssh_channel_read(m_channel, m_input.get() + m_end, quint32(m_capacity - m_end), 0);
        // Both the end and a wait that took too long answer 0.
        if (got <= 0)
            failWithLoss(got == 0 && !ssh_channel_is_eof(m_channel));
        m_end += got;
    }
}

std::pair<quint32, SftpClient::Reply> SftpClient::nextReply()
{
    fillInput(4);
    const quint32 size = qFromBigEndian<quint32>(m_input.get() + m_begin);
    // Type and number alone take 5 bytes. The upper bound is checked before fillInput reserves
    // memory for a size the server chose.
    if (size < 5 || size > largestPacket)
        throw SftpError(SftpError::ConnectionLost, "The server does not speak SFTP");
    // May move the bytes, so packet is worked out only afterwards.
    fillInput(4 + qsizetype(size));
    const char *packet = m_input.get() + m_begin + 4;
    m_begin += 4 + qsizetype(size);
    // fromRawData copies nothing: the body stays in the buffer, in the part that the advance of
    // m_begin has released for the next fillInput.
    return {qFromBigEndian<quint32>(packet + 1),
            {quint8(*packet), QByteArray::fromRawData(packet + 5, qsizetype(size) - 5)}};
}

SftpClient::Reply SftpClient::receive(quint32 id)
{
    if (const auto early = m_early.constFind(id); early != m_early.cend())
        return m_early.take(id);
    for (;;) {
        const auto [which, reply] = nextReply();
        if (which == id)
            return reply;
        if (m_forgotten.remove(which))
            continue;
        // Nobody has asked for so much.
        qsizetype bytes = reply.body.size();
        for (const Reply &early : std::as_const(m_early))
            bytes += early.body.size();
        // The bounds are 128 replies and 64 MiB in all; without them replies to numbers never sent
        // could pile up without end.
        if (m_early.size() > 2 * mostRequests || bytes > 8 * mostBytesInFlight)
            throw SftpError(SftpError::ConnectionLost, "The server does not speak SFTP");
        // A deep copy, since the body still points into the input buffer, which the next round
        // reuses.
        m_early.insert(which, {reply.type, QByteArray(reply.body.data(), reply.body.size())});
    }
}

void SftpClient::forget(quint32 id)
{
    // The reply may have come already and lie in m_early; only otherwise is the number noted for
    // receive to drop.
    if (!m_early.remove(id))
        m_forgotten.insert(id);
}

void SftpClient::expectStatus(quint32 id)
{
    const Reply reply = receive(id);
    if (reply.type != Status || Values(reply.body).number() != 0)
        throwStatus(reply.type, reply.body);
}

std::optional<SftpAttributes> SftpClient::receiveState(quint32 id)
{
    const Reply reply = receive(id);
    // Any other type of answer, a refusal too, gives nullopt instead of throwing, unlike in
    // readAttributes.
    return reply.type == Attributes ? std::optional(Values(reply.body).attributes()) : std::nullopt;
}

QByteArray SftpClient::receiveHandle(quint32 id)
{
    const Reply reply = receive(id);
    if (reply.type != Handle)
        throwStatus(reply.type, reply.body);
    return Values(reply.body).text().toByteArray();
}

void SftpClient::closeHandle(const QByteArray &handle)
{
    Request request(Close);
    request.add(handle);
    // Nobody waits for the answer, so an error on closing goes unseen; write sends its own Close
    // and waits for it.
    forget(send(request));
}

QList<SftpEntry> SftpClient::list(const QByteArray &folder, qsizetype most)
{
    Request open(OpenFolder);
    open.add(folder);
    const QByteArray handle = receiveHandle(send(open));
    QList<SftpEntry> entries;
    std::deque<quint32> asked;
    const auto endListing = [&] {
        for (const quint32 id : asked)
            forget(id);
        closeHandle(handle);
    };
    // Servers answer a hundred names at a time: some requests ahead spare as many waits.
    for (size_t ahead = 2;; ahead = std::min<size_t>(ahead * 2, 16)) {
        // ahead grows 2, 4, 8, 16, so a small folder costs few needless requests.
        while (asked.size() < ahead) {
            Request request(ReadFolder);
            request.add(handle);
            asked.push_back(send(request));
        }
        const Reply reply = receive(asked.front());
        asked.pop_front();
        if (reply.type != Names) {
            // The end of the folder is told as a status with its own code; any other status is a
            // real failure.
            const bool isEnd
                = reply.type == Status && Values(reply.body).number() == SftpError::EndOfFile;
            const QByteArray body(reply.body.data(), reply.body.size());
            endListing();
            if (isEnd)
                return entries;
            throwStatus(reply.type, body);
        }
        Values values(reply.body);
        for (quint32 left = values.number(); left > 0; --left) {
            const QByteArray name = values.text().toByteArray();
            values.text(); // the same as a line for people
            entries.append({name, values.attributes()});
        }
        // The names beyond most stay in the result, so a caller can tell from its size that there
        // were more than it wanted.
        if (entries.size() > most) {
            endListing();
            return entries;
        }
    }
}

static std::optional<SftpAttributes> readAttributes(quint8 type, const QByteArray &body)
{
    if (type == Attributes)
        return Values(body).attributes();
    if (type == Status && Values(body).number() == SftpError::NoSuchFile)
        return std::nullopt;
    throwStatus(type, body);
}

std::optional<SftpAttributes> SftpClient::attributes(const QByteArray &path)
{
    Request request(Stat);
    request.add(path);
    const Reply reply = receive(send(request));
    return readAttributes(reply.type, reply.body);
}

std::optional<SftpAttributes> SftpClient::ownAttributes(const QByteArray &path)
{
    // OwnStatus tells about a link itself, where Stat follows it.
    Request request(OwnStatus);
    request.add(path);
    const Reply reply = receive(send(request));
    return readAttributes(reply.type, reply.body);
}

QList<std::optional<SftpAttributes>> SftpClient::attributes(const QList<QByteArray> &paths)
{
    QList<std::optional<SftpAttributes>> all;
    std::deque<quint32> asked;
    qsizetype next = 0;
    while (all.size() < paths.size()) {
        // Fills up to 64 open requests, then waits for the oldest. Replies are taken in the order
        // of the requests, so the result lines up with paths.
        while (next < paths.size() && asked.size() < mostRequests) {
            Request request(Stat);
            request.add(paths[next++]);
            asked.push_back(send(request));
        }
        // A link into a folder that is closed to the user is no reason to fail all others.
        all.append(receiveState(asked.front()));
        asked.pop_front();
    }
    return all;
}

QByteArray SftpClient::realPath(const QByteArray &path)
{
    Request request(RealPath);
    request.add(path);
    const Reply reply = receive(send(request));
    if (reply.type != Names)
        throwStatus(reply.type, reply.body);
    Values values(reply.body);
    values.number();
    return values.text().toByteArray();
}

void SftpClient::makeFolder(const QByteArray &path)
{
    Request request(MakeFolder);
    request.add(path).addMode({});
    expectStatus(send(request));
}

void SftpClient::removeFolder(const QByteArray &path)
{
    Request request(RemoveFolder);
    request.add(path);
    expectStatus(send(request));
}

void SftpClient::removeFile(const QByteArray &path)
{
    Request request(Remove);
    request.add(path);
    expectStatus(send(request));
}

void SftpClient::removeFileIfThere(const QByteArray &path)
{
    Request request(Remove);
    request.add(path);
    // Does not wait, so neither a missing file nor any other refusal is noticed.
    forget(send(request));
}

void SftpClient::rename(const QByteArray &from, const QByteArray &to)
{
    // The extension replaces an existing target as POSIX rename does; the plain request is
    // commonly refused there. Both carry the same two paths, the extension with its name in front.
    Request request(m_renamesOverFiles ? Extended : Rename);
    if (m_renamesOverFiles)
        request.add(QByteArray("posix-rename@openssh.com"));
    request.add(from).add(to);
    expectStatus(send(request));
}

// Sends pieces ahead of their confirmations and calls written only for confirmed ones. read
// returns how much it put into the room, and 0 or less at the end. before, if given, supplies the
// owner and mode to set.
void SftpClient::write(const QByteArray &path, const std::optional<SftpAttributes> &before,
                       const Read &read, const Written &written)
{
    const SftpAttributes kept = before.value_or(SftpAttributes());
    static constexpr quint32 writeCreateTruncate = 0x02 | 0x08 | 0x10;
    Request open(Open);
    open.add(path).add(writeCreateTruncate).addMode(kept.mode);
    const QByteArray handle = receiveHandle(send(open));

    struct Piece
    {
        quint32 id;
        qint64 size;
    };
    std::deque<Piece> inFlight;
    try {
        const auto set = [&](const auto &addTo) {
            Request request(SetHandleStatus);
            addTo(request.add(handle));
            // Size 0 marks the entry as a change of owner or mode, whose refusal is ignored below.
            inFlight.push_back({send(request), 0});
        };
        if (kept.owner) {
            // Only root may give a file away, but its user may choose among his groups.
            static constexpr quint32 sameUser = 0xffffffff;
            set([&](Request &request) { request.addOwner({sameUser, kept.owner->group}); });
            set([&](Request &request) { request.addOwner(*kept.owner); });
        }
        // Last: a new owner takes bits from the mode, as the server's mask has done.
        if (kept.mode)
            set([&](Request &request) { request.addMode(kept.mode); });
        const size_t mostPieces
            = size_t(std::clamp<qint64>(mostBytesInFlight / m_pieceSize, 1, mostRequests));
        quint64 offset = 0;
        Request request(WriteFile);
        for (bool hasMore = true; hasMore || !inFlight.empty();) {
            if (hasMore && inFlight.size() < mostPieces) {
                request.start(WriteFile);
                // The 0 holds the place of the data's length, which is known only after read. Of a
                // room of 32768 bytes with 1000 filled, 1000 is written there and 31768 bytes are
                // cut off.
                request.add(handle).add(offset).add(quint32(0));
                char *room = request.room(m_pieceSize);
                const qint64 size = read(room, m_pieceSize);
                hasMore = size > 0;
                if (!hasMore)
                    continue;
                qToBigEndian(quint32(size), room - 4);
                request.cutRoom(m_pieceSize - size);
                inFlight.push_back({send(request), size});
                offset += quint64(size);
                continue;
            }
            const Piece piece = inFlight.front();
            // Leaves the queue before its reply is awaited; otherwise the handlers below would
            // forget a number that was already answered.
            inFlight.pop_front();
            if (piece.size > 0) {
                expectStatus(piece.id);
                written(piece.size);
            } else {
                receive(piece.id); // some servers keep owner and mode to themselves
            }
        }
    } catch (const SftpError &error) {
        // After a loss nothing can be sent, and a close could throw in place of the error at hand.
        if (error.code != SftpError::ConnectionLost) {
            for (const Piece &piece : inFlight)
                forget(piece.id);
            closeHandle(handle);
        }
        throw;
    } catch (...) {
        for (const Piece &piece : inFlight)
            forget(piece.id);
        closeHandle(handle);
        throw;
    }
    // Some file systems say only now that the disk is full.
    Request request(Close);
    // Outside the try, so that a failed close does not lead to a second one for the same handle.
    request.add(handle);
    expectStatus(send(request));
}

// Asks ahead in pieces and hands the content to take in order; the pointer holds only during that
// call. The states from before and after the reading let the caller compare whether the file
// changed meanwhile.
SftpClient::States SftpClient::read(const QByteArray &path,
                                    const std::function<void(const char *, qint64)> &take)
{
    static constexpr quint32 readOnly = 0x01;
    Request stat(Stat);
    stat.add(path);
    // Sent before the open with no wait in between, so both cost one round trip.
    const quint32 before = send(stat);
    Request open(Open);
    open.add(path).add(readOnly).addMode({});
    const quint32 opened = send(open);
    States states;
    states.before = receiveState(before);
    const QByteArray handle = receiveHandle(opened);

    struct Piece
    {
        quint32 id;
        quint64 offset;
        quint32 size;
    };
    std::deque<Piece> inFlight;
    const auto ask = [&](quint64 offset, quint32 size) -> Piece {
        Request request(ReadFile);
        request.add(handle).add(offset).add(size);
        return {send(request), offset, size};
    };
    const auto askState = [&] {
        Request request(HandleStatus);
        request.add(handle);
        return send(request);
    };
    std::optional<quint32> after;
    const auto endReading = [&] {
        for (const Piece &piece : inFlight)
            forget(piece.id);
        if (after)
            forget(*after);
        closeHandle(handle);
    };
    try {
        const size_t mostPieces
            = size_t(std::clamp<qint64>(mostBytesInFlight / m_pieceSize, 1, mostRequests));
        size_t ahead = 2;
        quint64 next = 0;
        for (;;) {
            // Asks past the end too, since the size is not relied on. ahead starts at 2 and
            // doubles with each answer up to mostPieces, so small files cause few needless
            // requests.
            while (inFlight.size() < ahead) {
                inFlight.push_back(ask(next, m_pieceSize));
                next += m_pieceSize;
            }
            const Piece piece = inFlight.front();
            inFlight.pop_front();
            const Reply reply = receive(piece.id);
            if (reply.type != Data) {
                if (reply.type == Status && Values(reply.body).number() == SftpError::EndOfFile)
                    break;
                throwStatus(reply.type, reply.body);
            }
            const QByteArrayView bytes = Values(reply.body).text();
            if (bytes.isEmpty())
                break;
            const auto size = quint32(bytes.size());
            take(bytes.data(), bytes.size());
            // More data came, so this state was taken too early.
            if (after)
                forget(*std::exchange(after, std::nullopt));
            // The rest of a short answer comes before everything that was asked for already. Mostly
            // there is none, and the state that is asked for along with it costs no wait.
            if (size < piece.size) {
                // With pieces of 32768, a file of 100000 bytes gives 1696 bytes for the piece at
                // 98304. The other 31072 are asked for at 100000, first in the queue, and that
                // request then meets the end.
                inFlight.push_front(ask(piece.offset + size, piece.size - size));
                after = askState();
            }
            ahead = std::min(ahead * 2, mostPieces);
        }
        // A file of 65536 bytes in such pieces ends without a short answer, and its state is asked
        // for only now. The exchange empties after, so endReading does not forget a number already
        // received.
        const quint32 last = after ? *std::exchange(after, std::nullopt) : askState();
        states.after = receiveState(last);
    } catch (const SftpError &error) {
        if (error.code != SftpError::ConnectionLost)
            endReading();
        throw;
    } catch (...) {
        endReading();
        throw;
    }
    // Gives up the requests past the end that are still unanswered.
    endReading();
    return states;
}
