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
        quint32 size = 4000; // 0: nothing is sent for it
    };

    explicit AnswerWriter(int fieldVersion = FieldVersion::Newest)
        : m_fieldVersion(fieldVersion)
    { }

    AnswerWriter &columns(const QList<Column> &columns)
    {
        m_out.writeUint8(TtcMessage::DescribeInformation);
        m_out.writeBytes("\x01\x02");
        return table(columns);
    }

    AnswerWriter &table(const QList<Column> &columns)
    {
        m_out.writeUB4(300);
        m_out.writeUB4(quint32(columns.size()));
        if (!columns.isEmpty())
            m_out.writeUint8(7);
        m_columns = columns;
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

    // Of the first columns, or of those that are byte strings.
    AnswerWriter &row(const QList<QByteArray> &values)
    {
        m_out.writeUint8(TtcMessage::RowData);
        for (qsizetype i = 0; i < values.size(); ++i)
            write(values[i], oracleForm(m_columns.value(i).type));
        return *this;
    }

    // The only value is a cursor with rows of its own.
    AnswerWriter &cursorRow(const QList<Column> &columns, quint32 cursor)
    {
        m_out.writeUint8(TtcMessage::RowData);
        m_out.writeUint8(1);
        table(columns);
        m_out.writeUB4(cursor);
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
        // A key with a value, and one without.
        const QByteArray settings = "0101 01 4B 0101 01 56 0102 0101 01 4B 00 0105 ";
        for (const QByteArray &note : QList<QByteArray>{
                 "01", "02 0102 02 6869", "03", "04 00 00 0102 01" + settings + "00 00 00",
                 "04 00 00 00 00 0107 00", "05 0101 00 0102 00" + settings + "00",
                 "07 0103 03 616263", "07 00", "08 00 01 00 00 01 0102 02 6869", "09 00 00",
                 "0A 0101 00 00 0103 08 1122334455667788"}) {
            m_out.writeUint8(TtcMessage::ServerPiggyback);
            m_out.writeRaw(QByteArray::fromHex(note));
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

    void write(const QByteArray &value, OracleForm form)
    {
        if (form == OracleForm::Lob) {
            optional(value);
            return;
        }
        m_out.writeBytes(value);
        if (form == OracleForm::Long)
            numbers(2);
    }

    void write(const Column &column)
    {
        m_out.writeUint8(column.type);
        m_out.writeZeros(3);
        m_out.writeUB4(column.size);
        numbers(2);
        optional({});
        numbers(1);
        m_out.writeUB4(column.characterSet);
        m_out.writeUint8(column.form);
        numbers(m_fieldVersion >= FieldVersion::SecondRelease ? 2 : 1);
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
    QList<Column> m_columns;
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
