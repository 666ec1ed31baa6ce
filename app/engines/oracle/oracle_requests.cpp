/*
 * Puts requests to an Oracle server into a write buffer and sends nothing itself. Each request
 * starts with the head from writeCallHead, whose sequence and field version come from the caller's
 * TtcCall. Executing, defining and the first fetch share the layout of StatementCall and differ in
 * its options, cursor and counts, while later fetches and the closing of cursors have short bodies
 * of their own. Fields carry no names, so their order and the number of zeros matter as much as
 * their values.
 */
#include "engines/oracle/oracle_requests.h"

#include "engines/oracle/field_version.h"
#include "engines/oracle/oracle_answer.h"
#include "engines/oracle/oracle_values.h"

// The largest signed 32-bit number, used as the general limit of a statement and as the size of
// LONG columns.
static constexpr quint32 longestValue = 0x7fffffff;

void writeCallHead(TtcWriteBuffer &out, const TtcCall &call, quint8 type, quint8 function)
{
    out.writeUint8(type);
    out.writeUint8(function);
    out.writeUint8(call.sequence);
    // The head grows by a byte from this version on, so the version in the call must be the one
    // agreed with the server.
    if (call.fieldVersion >= FieldVersion::Token)
        out.writeUint8(0);
}

namespace {
// What the requests around a statement differ in.
struct StatementCall
{
    // Bits that are combined: a new query carries Parse, Run, Fetch and NoBlock, which makes
    // 0x8061, and a block only Parse and Run, 0x21.
    enum Option : quint32 {
        Parse = 0x01,
        Define = 0x10,
        Run = 0x20,
        Fetch = 0x40,
        NoBlock = 0x8000
    };

    quint32 options = 0;
    quint32 cursor = 0; // 0: the server has none for it yet
    QByteArray sql = {};
    // Stays true for defining and for the first fetch, which work on the cursor of a query and
    // don't set it.
    bool isQuery = true;
    qsizetype defined = 0; // columns, which follow

    void write(TtcWriteBuffer &out, const TtcCall &call) const;
};
} // namespace

void StatementCall::write(TtcWriteBuffer &out, const TtcCall &call) const
{
    constexpr quint8 execute = 94;
    constexpr int settings = 13;
    constexpr quint32 withResults = 0x8000; // that a block returns by itself
    // A request without a cursor brings its text along; one with a cursor refers to a statement
    // that the server already has.
    const bool isNew = cursor == 0;

    writeCallHead(out, call, TtcMessage::FunctionCall, execute);
    out.writeUB4(options);
    out.writeUB4(cursor);
    out.writeUint8(isNew);
    // Counts bytes of the encoded text, not characters, and is 0 where an open cursor is used.
    out.writeUB4(quint32(sql.size()));
    out.writeUint8(1);
    out.writeUB4(settings);
    out.writeZeros(3);
    out.writeUB4(isQuery ? firstRows : 1);
    out.writeUB4(longestValue);
    out.writeZeros(7); // bound values, and whatever else this client never has
    out.writeUint8(defined > 0);
    out.writeUB4(quint32(defined));
    out.writeZeros(2);
    out.writeUint8(1);
    out.writeZeros(8);
    if (call.fieldVersion >= FieldVersion::SecondRelease)
        out.writeZeros(5);
    if (call.fieldVersion >= FieldVersion::TwoMoreInRequests)
        out.writeZeros(2);
    if (isNew)
        out.writeBytes(sql);

    out.writeUB4(isNew); // the text is new
    // A statement that is no query runs once, so 1; a new query says 0, and a query with an open
    // cursor asks for 50 rows here.
    out.writeUB4(!isQuery ? 1 : isNew ? 0 : firstRows); // how often it runs, or rows
    out.writeZeros(5);
    out.writeUB4(isQuery);
    out.writeZeros(1);
    out.writeUB4(options & Run ? withResults : 0);
    out.writeZeros(3);
}

void writeExecute(TtcWriteBuffer &out, const TtcCall &call, const QByteArray &sql,
                  TtcStatement kind)
{
    const bool isQuery = kind == TtcStatement::Query;
    quint32 options = StatementCall::Parse | StatementCall::Run;
    if (isQuery)
        options |= StatementCall::Fetch;
    if (kind != TtcStatement::Block)
        options |= StatementCall::NoBlock;
    StatementCall{.options = options, .sql = sql, .isQuery = isQuery}.write(out, call);
}

void writeDefine(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor,
                 const QList<TtcColumn> &columns)
{
    constexpr quint8 nationalForm = 2;
    constexpr quint32 utf8 = 873;
    constexpr quint32 withSizes = 0x2000000; // of LOBs, in front of their locators
    constexpr quint32 longestDocument = 32 << 20;
    // The number of columns is announced here, so the loop below must write one description for
    // each of them, in the order of the list.
    StatementCall{.options = StatementCall::Define | StatementCall::NoBlock,
                  .cursor = cursor,
                  .defined = columns.size()}
        .write(out, call);
    for (const TtcColumn &column : columns) {
        const OracleForm form = oracleForm(column.type);
        const bool isDocument = form == OracleForm::Document;
        const bool isRowId = form == OracleForm::RowId || form == OracleForm::AnyRowId;
        // Held in 64 bits so that the multiplication below cannot wrap: 0x40000000 times 4 would
        // be 0 in 32 bits, but here it is cut to longestValue. A column of size 0 is asked for
        // with 1.
        quint64 size = std::max(column.size, 1U);
        if (form == OracleForm::Long)
            size = longestValue;
        else if (isDocument)
            size = longestDocument;
        else if (isRowId)
            size = 5267;
        else if (column.textForm == nationalForm)
            size = std::min(size * 4, quint64(longestValue));
        out.writeUint8(isRowId ? 1 : column.type); // as texts, although they come as they are
        out.writeUint8(1);
        out.writeZeros(2);
        out.writeUB4(quint32(size));
        out.writeUB4(0);
        out.writeUB4(isDocument || form == OracleForm::Lob ? withSizes : 0);
        // The length goes out even when it is 0; the bytes follow only if there are some.
        out.writeUB4(quint32(column.objectType.size()));
        if (!column.objectType.isEmpty())
            out.writeBytes(column.objectType);
        out.writeUB4(column.objectVersion);
        out.writeUB4(column.textForm == 0 ? 0 : utf8);
        out.writeUint8(column.textForm);
        out.writeUB4(isDocument ? longestDocument : 0);
        if (call.fieldVersion >= FieldVersion::SecondRelease)
            out.writeUB4(0);
    }
}

// The cursor must not be 0, or the request would be written as a new statement with an empty text.
void writeFirstFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor)
{
    StatementCall{.options = StatementCall::Fetch | StatementCall::NoBlock, .cursor = cursor}.write(
        out, call);
}

void writeFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor, quint32 rows)
{
    constexpr quint8 fetch = 5;
    writeCallHead(out, call, TtcMessage::FunctionCall, fetch);
    out.writeUB4(cursor);
    out.writeUB4(rows);
}

// Takes a call number of its own, which the caller has to draw before that of the request behind
// it, so that the numbers follow the order of the bytes.
void writeCloseCursors(TtcWriteBuffer &out, const TtcCall &call, const QList<quint32> &cursors)
{
    constexpr quint8 closeCursors = 105;
    writeCallHead(out, call, TtcMessage::Piggyback, closeCursors);
    out.writeUint8(1);
    out.writeUB4(quint32(cursors.size()));
    for (const quint32 cursor : cursors)
        out.writeUB4(cursor);
}
