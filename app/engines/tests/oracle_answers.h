#pragma once

#include "engines/oracle/field_version.h"
#include "engines/oracle/oracle_answer.h"

// Writes the messages of a server, for tests that feed them from memory.
class AnswerWriter
{
public:
    struct Column
    {
        QByteArray name;
        quint8 type;
        quint32 characterSet = 873;
        quint8 form = 1; // 2: of a national type
    };

    explicit AnswerWriter(int fieldVersion = FieldVersion::Newest)
        : m_fieldVersion(fieldVersion)
    { }

    AnswerWriter &columns(const QList<Column> &columns)
    {
        m_out.writeUint8(TtcMessage::DescribeInformation);
        m_out.writeBytes("\x01\x02");
        m_out.writeUB4(300);
        m_out.writeUB4(quint32(columns.size()));
        if (!columns.isEmpty())
            m_out.writeUint8(7);
        for (const Column &column : columns)
            write(column);
        optional("\x05");
        numbers(4);
        optional({});
        return *this;
    }

    AnswerWriter &rowHeader(QByteArrayView sentColumns = {})
    {
        m_out.writeUint8(TtcMessage::RowHeader);
        m_out.writeUint8(1);
        numbers(4);
        optional(sentColumns);
        optional({});
        return *this;
    }

    AnswerWriter &sentColumns(quint32 count, QByteArrayView bits)
    {
        m_out.writeUint8(TtcMessage::BitVector);
        m_out.writeUB4(count);
        m_out.writeRaw(bits);
        return *this;
    }

    AnswerWriter &row(const QList<QByteArray> &values)
    {
        m_out.writeUint8(TtcMessage::RowData);
        for (const QByteArray &value : values)
            m_out.writeBytes(value);
        return *this;
    }

    AnswerWriter &end(quint32 code, QByteArrayView message = {}, quint32 cursor = 0,
                      quint32 rows = 0, quint8 position = 0)
    {
        m_out.writeUint8(TtcMessage::Error);
        numbers(6);
        m_out.writeUB4(cursor);
        m_out.writeUB4(position);
        m_out.writeZeros(6);
        numbers(2);
        m_out.writeUint8(0);
        numbers(3);
        m_out.writeZeros(2);
        numbers(2);
        optional("rowid");
        m_out.writeUB4(2); // a list of each kind
        m_out.writeUint8(1);
        numbers(2);
        m_out.writeUB4(1);
        m_out.writeUint8(TtcReadBuffer::chunkedMark);
        numbers(2);
        m_out.writeUint8(0);
        m_out.writeUB4(1);
        m_out.writeUint8(0);
        numbers(1);
        m_out.writeBytes("text");
        m_out.writeZeros(2);
        m_out.writeUB4(code);
        if (m_fieldVersion >= FieldVersion::RowCount)
            m_out.writeUB4(rows);
        if (m_fieldVersion >= FieldVersion::TwoMoreInErrors)
            numbers(2);
        if (code != 0)
            m_out.writeBytes(message);
        return *this;
    }

    AnswerWriter &status()
    {
        m_out.writeUint8(TtcMessage::Status);
        numbers(2);
        return *this;
    }

    // One of each kind that is only skipped.
    AnswerWriter &sideMessages()
    {
        m_out.writeUint8(TtcMessage::Parameter);
        m_out.writeUB4(2);
        numbers(2);
        m_out.writeUB4(3);
        m_out.writeZeros(3);
        m_out.writeUB4(1);
        optional("key");
        optional("value");
        numbers(1);
        m_out.writeUB4(0);
        m_out.writeUint8(TtcMessage::IoVector);
        m_out.writeUint8(0);
        m_out.writeUB4(2);
        numbers(3);
        m_out.writeUB4(1);
        m_out.writeUint8(9);
        m_out.writeUB4(0);
        m_out.writeZeros(2);
        m_out.writeUint8(TtcMessage::Warning);
        numbers(1);
        m_out.writeUB4(4);
        numbers(1);
        m_out.writeBytes("hint");
        for (const char *piggyback :
             {"\x04\x01\x03\x03xyz", "\x06", "\x07", "\x08\x01\x02\x09hi"}) {
            m_out.writeUint8(TtcMessage::ServerPiggyback);
            m_out.writeRaw(piggyback);
        }
        return *this;
    }

    AnswerWriter &endOfAnswer()
    {
        m_out.writeUint8(TtcMessage::EndOfAnswer);
        return *this;
    }

    QByteArray take() { return m_out.takeBytes(); }

private:
    void numbers(int count) { m_out.writeZeros(count); }
    void optional(QByteArrayView bytes)
    {
        m_out.writeUB4(quint32(bytes.size()));
        if (!bytes.isEmpty())
            m_out.writeBytes(bytes);
    }

    void write(const Column &column)
    {
        m_out.writeUint8(column.type);
        m_out.writeZeros(3);
        m_out.writeUB4(4000);
        numbers(2);
        optional({});
        numbers(1);
        m_out.writeUB4(column.characterSet);
        m_out.writeUint8(column.form);
        numbers(m_fieldVersion >= FieldVersion::RowCount ? 2 : 1);
        m_out.writeZeros(2);
        optional(column.name);
        optional("SYS");
        optional({});
        numbers(2);
        if (m_fieldVersion >= FieldVersion::Domains) {
            optional("domain");
            optional({});
        }
        if (m_fieldVersion >= FieldVersion::Annotations) {
            m_out.writeUB4(1);
            m_out.writeUint8(0);
            m_out.writeUB4(1);
            m_out.writeUint8(0);
            numbers(1);
            m_out.writeBytes("display");
            optional("Name");
            numbers(2);
        }
        if (m_fieldVersion >= FieldVersion::Vectors) {
            numbers(1);
            m_out.writeZeros(2);
        }
    }

    const int m_fieldVersion;
    TtcWriteBuffer m_out;
};

// Hands bytes out in pieces, as if each were a packet.
class PieceSource : public TtcSource
{
public:
    PieceSource(QByteArrayView bytes, const QList<qsizetype> &cuts)
        : m_bytes(bytes)
        , m_cuts(cuts)
    { }

    std::string_view more() override
    {
        while (m_start < m_bytes.size()) {
            const qsizetype end = m_cuts.isEmpty() ? m_bytes.size() : m_cuts.takeFirst();
            const QByteArrayView piece = m_bytes.sliced(m_start, end - m_start);
            m_start = end;
            if (!piece.isEmpty())
                return {piece.data(), size_t(piece.size())};
        }
        throw EngineError(EngineError::LinkLost, QStringLiteral("nothing more"));
    }
    quint64 rest() const override { return 0; }
    bool isLastPacket() const override { return false; }

private:
    const QByteArrayView m_bytes;
    QList<qsizetype> m_cuts;
    qsizetype m_start = 0;
};
