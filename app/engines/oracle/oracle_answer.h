#pragma once

#include "engines/engine_session.h"
#include "engines/oracle/oracle_requests.h"
#include "engines/oracle/oracle_values.h"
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
    ReturnedTables = 27,
    EndOfAnswer = 29
};
}

// The columns of rows, and where these can be fetched.
struct TtcTable
{
    struct Column
    {
        // Its value in the row before, for rows that repeat it: where it arrived, later a copy.
        std::string_view last = {};
        std::string kept = {};
        OracleForm form = OracleForm::Bytes;
        bool isAlwaysNull = false; // nothing is sent for it
        bool isPlain = true; // a byte string, as most are
        bool isWideText = false; // in two bytes for each letter
        TtcColumn wire = {};
        ResultColumn described = {};

        void keep()
        {
            if (last.data() != kept.data())
                kept = last;
            last = kept;
        }
    };

    std::vector<Column> columns;
    quint32 cursor = 0;
};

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
    // For rows whose columns are known.
    OracleAnswerReader(int fieldVersion, bool marksEnds, ResultSink &sink, TtcTable table)
        : OracleAnswerReader(fieldVersion, marksEnds, sink)
    {
        begin(std::move(table));
    }

    // Returns when the answer has come to its end. An answer that makes no sense is an EngineError
    // and leaves a link that nobody can read on.
    TtcAnswer read(TtcReadBuffer &in);

    // The columns, when the server waits to be told their forms before it sends rows. Once.
    QList<TtcColumn> takeForms();
    // Rows that a block has returned by itself.
    bool hasReturned() const { return !m_returned.empty(); }
    std::vector<TtcTable> takeReturned() { return std::exchange(m_returned, {}); }
    // Cursors within rows, which nobody fetches from.
    QList<quint32> takeUnread() { return std::exchange(m_unread, {}); }

    bool hasTable() const { return m_rows != nullptr; }
    bool droppedRows() const { return m_droppedRows; } // that the sink did not want
    qint64 rowCount() const { return m_rowCount; }
    qint64 rowBytes() const { return m_rowBytes; } // of all values so far

private:
    using Column = TtcTable::Column;

    bool readMessage(TtcReadBuffer &in, TtcAnswer &answer);
    void readColumns(TtcReadBuffer &in);
    void readReturnedTables(TtcReadBuffer &in);
    void begin(TtcTable table);
    std::string_view readOther(TtcReadBuffer &in, Column &column);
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
    bool m_lobsHaveSizes = false;
    std::vector<TtcTable> m_returned;
    QList<quint32> m_unread;
    std::string m_sentColumns; // of the next row, a bit each; empty: all
    qint64 m_rowCount = 0;
    qint64 m_rowBytes = 0;
    bool m_droppedRows = false;
    bool m_hasBegun = false; // a message of this answer has been read
    std::exception_ptr m_failure; // of the sink
};
