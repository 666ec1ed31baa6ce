/*
 * Reads and writes the fields of messages, most of which bring their own length. The reader moves
 * through a window of bytes, either given memory or the current packet of a source, and
 * `takeMore()` replaces that window once it is used up. A value that lies whole in the window is
 * returned as a view of it; one that spans packets or chunks is collected in `m_joined`, which the
 * next such value overwrites. The writer appends the same formats to one byte array.
 */
#include "engines/oracle/ttc_buffers.h"

#include "engines/oracle/oracle_error.h"

using namespace Qt::StringLiterals;

static constexpr qsizetype longestPiece = 252; // of a byte string without chunks
static constexpr qsizetype longestChunk = 32767;
static constexpr quint64 longestValue = quint64(1) << 30;

// Pads the number to five digits, as Oracle prints it: 942 becomes ORA-00942.
EngineError oracleError(EngineError::Kind kind, int number, const QString &text)
{
    EngineError error(kind, u"ORA-%1: %2"_s.arg(number, 5, 10, QLatin1Char('0')).arg(text));
    error.number = number;
    return error;
}

EngineError brokenAnswer(const QString &text)
{
    EngineError error = oracleError(EngineError::LinkLost, OracleCode::LostContact, text);
    error.mayHaveRun = true;
    return error;
}

void TtcReadBuffer::takeMore(quint64 needed)
{
    if (!m_source) {
        throw brokenAnswer(
            u"Buffer overflow: need %1 bytes at position %2, but only %3 available"_s.arg(
                QString::number(needed), QString::number(position()),
                QString::number(m_end - m_at)));
    }
    // Must come before `more()`, which invalidates the bytes that earlier views point to.
    if (m_leave)
        m_leave();
    m_passed = position();
    // Counts what was read before this packet, so the last packet allowed may itself go past the
    // limit.
    if (m_mostBytes > 0 && m_passed > m_mostBytes) {
        throw brokenAnswer(
            u"The server sends more than the %1 KB that a login can take"_s.arg(m_mostBytes >> 10));
    }
    m_begin = m_at = m_end = nullptr; // what was there is gone, also when nothing follows
    const std::string_view bytes = m_source->more();
    m_begin = m_at = bytes.data();
    m_end = m_begin + bytes.size();
}

quint16 TtcReadBuffer::readUint16BE()
{
    // Read in a statement of its own, because C++ does not fix which operand of | is evaluated
    // first.
    const quint16 high = readUint8();
    return quint16(high << 8 | readUint8());
}

quint16 TtcReadBuffer::readUint16LE()
{
    const quint16 low = readUint8();
    return quint16(readUint8() << 8 | low);
}

quint32 TtcReadBuffer::readUint32BE()
{
    const quint32 high = readUint16BE();
    return high << 16 | readUint16BE();
}

// The first byte holds the size in its low seven bits and the sign in the highest; the value
// follows, high byte first. 02 01 00 is 256, 81 05 is -5, and a size of 0 is the number 0.
qint64 TtcReadBuffer::readNumber(int longest, bool hasSign)
{
    constexpr quint8 signBit = 0x80;
    quint8 size = readUint8();
    const bool isNegative = size & signBit;
    if (isNegative && !hasSign) {
        throw brokenAnswer(u"Unexpected negative integer (size byte 0x%1) at position %2"_s.arg(
            QString::number(size, 16), QString::number(position() - 1)));
    }
    size &= quint8(~signBit);
    if (size > longest) {
        throw brokenAnswer(
            u"Integer too large: size=%1 exceeds maxSize=%2"_s.arg(size).arg(longest));
    }
    quint64 value = 0;
    for (int i = 0; i < size; ++i)
        value = value << 8 | readUint8();
    // Negated while unsigned, where wrapping is defined. An unsigned number of 8 bytes also
    // survives the way through qint64 unchanged.
    return qint64(isNegative ? 0 - value : value);
}

// Grows with what arrives, never by what the server names.
void TtcReadBuffer::join(quint64 size)
{
    // Checked before each chunk against the sum so far, so many small chunks cannot exceed the
    // limit either.
    if (m_joined.size() + size > longestValue)
        throw brokenAnswer(u"The server sends a value of more than 1 GB, which is not read"_s);
    while (size > 0) {
        if (m_at == m_end)
            takeMore(size);
        const size_t piece = std::min(size, quint64(m_end - m_at));
        m_joined.append(m_at, piece);
        m_at += piece;
        size -= piece;
    }
}

std::string_view TtcReadBuffer::readRaw(quint64 size)
{
    if (quint64(m_end - m_at) >= size)
        return {std::exchange(m_at, m_at + size), size_t(size)};
    // Memory cannot grow, so this call throws, naming the full size that was wanted.
    if (!m_source)
        takeMore(size);
    m_joined.clear();
    join(size);
    return m_joined;
}

std::string_view TtcReadBuffer::readLongBytes(quint8 size)
{
    // NULL is a view without a data pointer; an empty string has length 0 but points into the
    // buffer.
    if (size == nullMark)
        return {};
    if (size != chunkedMark)
        return readRaw(size);
    m_joined.clear();
    // Each chunk has its length in front, and a length of 0 ends the value: 32767, 100, 0 makes
    // 32867 bytes.
    while (const quint32 chunk = readUB4())
        join(chunk);
    return m_joined;
}

QString TtcReadBuffer::readLenientText()
{
    const std::string_view bytes = readBytes();
    // Malformed bytes become replacement characters instead of an error.
    return QString::fromUtf8(bytes.data(), qsizetype(bytes.size()));
}

QString TtcReadBuffer::readText()
{
    const std::string_view bytes = readBytes();
    const QUtf8StringView text(bytes.data(), qsizetype(bytes.size()));
    if (!text.isValidUtf8())
        throw brokenAnswer(u"A text is not UTF-8."_s);
    return text.toString();
}

TtcReadBuffer::Pair TtcReadBuffer::readKeyValue()
{
    Pair pair;
    // This length is not needed, as the key's byte string brings its own. The one before the value
    // is: at 0, no byte string follows.
    readUB4();
    pair.key = readText();
    if (readUB4() > 0)
        pair.value = readText();
    pair.flags = readUB4();
    return pair;
}

void TtcReadBuffer::skip(quint64 size)
{
    while (size > 0) {
        // Memory that is too short fails at once, before anything is skipped; a source is asked
        // for more only when its packet is used up.
        if (m_at == m_end || (!m_source && quint64(m_end - m_at) < size))
            takeMore(size);
        const quint64 piece = std::min(size, quint64(m_end - m_at));
        m_at += piece;
        size -= piece;
    }
}

void TtcReadBuffer::skipBytes()
{
    const quint8 size = readUint8();
    if (size == nullMark)
        return;
    if (size != chunkedMark) {
        skip(size);
        return;
    }
    // Nothing is collected here, so the limit on the size of a value does not apply.
    while (const quint32 chunk = readUB4())
        skip(chunk);
}

void TtcReadBuffer::skipOptionalBytes()
{
    if (readUB4() > 0)
        skipBytes();
}

void TtcWriteBuffer::writeUint16BE(quint32 value)
{
    writeUint8(value >> 8);
    writeUint8(value);
}

void TtcWriteBuffer::writeUint32BE(quint32 value)
{
    writeUint16BE(value >> 16);
    writeUint16BE(value);
}

// Uses 0, 1, 2 or 4 bytes for the value, never 3: 300 is written as 02 01 2C and 70000 as 04 00 01
// 11 70.
void TtcWriteBuffer::writeUB4(quint32 value)
{
    if (value == 0) {
        writeUint8(0);
    } else if (value <= 0xff) {
        writeUint8(1);
        writeUint8(value);
    } else if (value <= 0xffff) {
        writeUint8(2);
        writeUint16BE(value);
    } else {
        writeUint8(4);
        writeUint32BE(value);
    }
}

void TtcWriteBuffer::writeBytes(QByteArrayView bytes)
{
    // A single length byte must stay clear of the marks 254 and 255. 253 bytes already go out in
    // chunks, and 40000 bytes as chunks of 32767 and 7233.
    if (bytes.size() <= longestPiece) {
        writeUint8(quint32(bytes.size()));
        writeRaw(bytes);
        return;
    }
    writeUint8(TtcReadBuffer::chunkedMark);
    while (!bytes.isEmpty()) {
        const QByteArrayView chunk = bytes.first(std::min(longestChunk, bytes.size()));
        writeUB4(quint32(chunk.size()));
        writeRaw(chunk);
        bytes = bytes.sliced(chunk.size());
    }
    writeUB4(0);
}

void TtcWriteBuffer::writeKeyValue(QByteArrayView key, QByteArrayView value, quint32 flags)
{
    writeUB4(quint32(key.size()));
    writeBytes(key);
    writeUB4(quint32(value.size()));
    // An empty value is just its length of 0. A byte string behind it would be taken for the flags
    // by `readKeyValue()`.
    if (!value.isEmpty())
        writeBytes(value);
    writeUB4(flags);
}
