#pragma once

#include <QByteArray>
#include <QString>

#include <functional>
#include <string>
#include <string_view>

// The server has dropped the message at hand and begins another one.
struct MessageDropped
{ };

// Brings the bytes of messages as they arrive, packet by packet.
class TtcSource
{
public:
    virtual ~TtcSource() = default;

    // At least one byte, valid until the next call. Waits for it, and throws an EngineError when
    // none can come, or MessageDropped.
    virtual std::string_view more() = 0;
    // How many bytes of the packet at hand are still to come.
    virtual quint64 rest() const = 0;
    // Whether that packet is the last one of its answer.
    virtual bool isLastPacket() const = 0;
};

// Reads the fields of messages, from memory or as they arrive. What cannot be read is an
// EngineError; the buffer is of no use then.
class TtcReadBuffer
{
public:
    explicit TtcReadBuffer(std::string_view bytes)
        : m_begin(bytes.data())
        , m_at(m_begin)
        , m_end(m_begin + bytes.size())
    { }
    // `mostBytes`: what all of it may bring; 0: rows, which have no end.
    explicit TtcReadBuffer(TtcSource &source, qint64 mostBytes = 0)
        : m_source(&source)
        , m_mostBytes(mostBytes)
    { }

    quint8 readUint8()
    {
        if (m_at == m_end) [[unlikely]]
            takeMore(1);
        return quint8(*m_at++);
    }
    quint16 readUint16BE();
    quint16 readUint16LE();
    quint32 readUint32BE();

    // Numbers that bring their length: of at most 2, 4 and 8 bytes, the last but one with a sign.
    quint16 readUB2() { return quint16(readNumber(2, false)); }
    quint32 readUB4() { return quint32(readNumber(4, false)); }
    qint32 readSB4() { return qint32(readNumber(4, true)); }
    quint64 readUB8() { return quint64(readNumber(8, false)); }

    // Called before the bytes that views point to are gone.
    void onLeaving(std::function<void()> leave) { m_leave = std::move(leave); }

    // The next two return views that are valid until onLeaving(), but for a value that came in
    // pieces: that one lasts until the next reading.
    std::string_view readRaw(quint64 size);
    std::string_view readBytes()
    {
        const quint8 size = readUint8();
        if (size < chunkedMark && size_t(m_end - m_at) >= size) [[likely]]
            return {std::exchange(m_at, m_at + size), size};
        return readLongBytes(size);
    }
    // Malformed text is an error; names and messages of the server are read more leniently.
    QString readText();
    QString readLenientText();
    bool cameInPieces(std::string_view value) const { return value.data() == m_joined.data(); }

    struct Pair
    {
        QString key;
        QString value;
        quint32 flags = 0;
    };
    Pair readKeyValue();

    void skip(quint64 size);
    void skipBytes(); // a byte string
    // A number, and behind one above 0 a byte string.
    void skipOptionalBytes();

    // Whether the packet at hand, or the memory, has been read to its end.
    bool isPacketRead() const { return packetSize() == 0; }
    quint64 packetSize() const // of what is left of it
    {
        return quint64(m_end - m_at) + (m_source ? m_source->rest() : 0);
    }
    void skipPacket() { skip(packetSize()); }
    bool isAnswerRead() const { return isPacketRead() && (!m_source || m_source->isLastPacket()); }

    // Who is not logged in yet has only a few short texts to read.
    static constexpr qint64 mostOfLogin = 256 << 10;

    static constexpr quint8 chunkedMark = 254;
    static constexpr quint8 nullMark = 255;

private:
    qint64 readNumber(int longest, bool hasSign);
    std::string_view readLongBytes(quint8 size);
    void join(quint64 size);
    void takeMore(quint64 needed);
    qint64 position() const { return m_passed + (m_at - m_begin); }

    TtcSource *m_source = nullptr;
    qint64 m_mostBytes = 0;
    std::function<void()> m_leave;
    const char *m_begin = nullptr;
    const char *m_at = nullptr;
    const char *m_end = nullptr;
    qint64 m_passed = 0; // bytes before m_begin
    std::string m_joined; // a value that came in several pieces
};

// Writes the fields of one message.
class TtcWriteBuffer
{
public:
    void writeUint8(quint32 value) { m_bytes.append(char(value)); }
    void writeUint16BE(quint32 value);
    void writeUint32BE(quint32 value);
    void writeRaw(QByteArrayView bytes) { m_bytes.append(bytes); }
    void writeUB4(quint32 value);
    void writeBytes(QByteArrayView bytes);
    void writeKeyValue(QByteArrayView key, QByteArrayView value, quint32 flags = 0);
    void writeZeros(int count) { m_bytes.append(count, '\0'); }
    void writeCharsetUtf8() { m_bytes.append("\x69\x03", 2); }

    QByteArray takeBytes() { return std::exchange(m_bytes, {}); }

private:
    QByteArray m_bytes;
};
