#pragma once

#include "engines/engine_session.h"
#include "engines/oracle/ttc_buffers.h"

// What the messages of one answer told besides rows.
struct TtcAnswer
{
    quint32 cursor = 0; // that the server keeps open; 0: none
    int errorCode = 0; // 0: none
    QString errorMessage;
    qint64 errorPosition = -1; // in the bytes of the text that was sent
    qint64 rowCount = -1; // -1: not sent
};

// Says why one answer ended with an error, with the number in front of the text.
EngineError serverError(EngineError::Kind kind, const TtcAnswer &answer);

// Messages that an answer of any kind may hold. False for one of another type.
bool readSideMessage(quint8 type, TtcReadBuffer &in);
// The one that ends a call, with or without an error.
TtcAnswer readErrorInformation(TtcReadBuffer &in, int fieldVersion);

// The types of messages.
namespace TtcMessage {
enum {
    Protocol = 1,
    DataTypes = 2,
    FunctionCall = 3,
    Error = 4,
    RowHeader = 6,
    RowData = 7,
    Parameter = 8,
    Status = 9,
    IoVector = 11,
    Warning = 15,
    DescribeInformation = 16,
    Piggyback = 17,
    BitVector = 21,
    ServerPiggyback = 23,
    EndOfAnswer = 29
};
}

// Reads the answers to one statement and to the fetches behind it. Rows go into the sink; whoever
// asks for them ends or drops the table, since only he knows whether more will come.
class OracleAnswerReader
{
public:
    OracleAnswerReader(int fieldVersion, bool marksEnds, ResultSink &sink)
        : m_fieldVersion(fieldVersion)
        , m_marksEnds(marksEnds)
        , m_sink(sink)
    { }

    // Returns when the answer has come to its end. An answer that makes no sense is an EngineError
    // and leaves a link that nobody can read on.
    TtcAnswer read(TtcReadBuffer &in);

    bool hasTable() const { return m_rows != nullptr; }
    bool droppedRows() const { return m_droppedRows; } // that the sink did not want
    qint64 rowCount() const { return m_rowCount; }
    qint64 rowBytes() const { return m_rowBytes; } // of all values so far

private:
    struct Column
    {
        quint8 type = 0;
        bool isWideText = false; // in two bytes for each letter
        // Its value in the row before, for rows that repeat it: where it arrived, later a copy.
        std::string_view last;
        std::string kept;

        void keep()
        {
            if (last.data() != kept.data())
                kept = last;
            last = kept;
        }
    };

    bool readMessage(TtcReadBuffer &in, TtcAnswer &answer);
    void readColumns(TtcReadBuffer &in);
    ResultColumn readColumn(TtcReadBuffer &in, Column &column) const;
    void readRowHeader(TtcReadBuffer &in);
    void readBitVector(TtcReadBuffer &in);
    void readRow(TtcReadBuffer &in);
    template <typename Work> void keep(Work work);
    bool wantsRow();
    bool isRepeated(size_t column) const;
    void keepLastRow();
    QString unreadColumns() const;

    const int m_fieldVersion;
    const bool m_marksEnds;
    ResultSink &m_sink;
    ResultTableBuilder *m_rows = nullptr;
    std::vector<Column> m_columns;
    QStringList m_columnNames;
    std::string m_sentColumns; // of the next row, a bit each; empty: all
    qint64 m_rowCount = 0;
    qint64 m_rowBytes = 0;
    bool m_droppedRows = false;
    bool m_hasBegun = false; // a message of this answer has been read
    std::exception_ptr m_failure; // of the sink
};
