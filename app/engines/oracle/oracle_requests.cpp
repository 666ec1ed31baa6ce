#include "engines/oracle/oracle_requests.h"

#include "engines/oracle/field_version.h"
#include "engines/oracle/oracle_answer.h"

void writeCallHead(TtcWriteBuffer &out, const TtcCall &call, quint8 type, quint8 function)
{
    out.writeUint8(type);
    out.writeUint8(function);
    out.writeUint8(call.sequence);
    if (call.fieldVersion >= FieldVersion::Token)
        out.writeUint8(0);
}

void writeExecute(TtcWriteBuffer &out, const TtcCall &call, const QByteArray &sql, bool isQuery)
{
    constexpr quint8 execute = 94;
    constexpr quint32 parseAndRun = 0x21;
    constexpr quint32 fetchRows = 0x40;
    constexpr quint32 noQuery = 0x8000;
    constexpr quint32 longestLong = 0x7fffffff;
    constexpr int settings = 13;

    writeCallHead(out, call, TtcMessage::FunctionCall, execute);
    out.writeUB4(parseAndRun | (isQuery ? fetchRows : noQuery));
    out.writeUB4(0); // the server has no cursor for it yet
    out.writeUint8(1);
    out.writeUB4(quint32(sql.size()));
    out.writeUint8(1);
    out.writeUB4(settings);
    out.writeZeros(3);
    out.writeUB4(isQuery ? firstRows : 1);
    out.writeUB4(longestLong);
    out.writeZeros(20); // bound values, and whatever else this client never has
    if (call.fieldVersion >= FieldVersion::RowCount)
        out.writeZeros(5);
    if (call.fieldVersion >= FieldVersion::TwoMoreInRequests)
        out.writeZeros(2);
    out.writeBytes(sql);

    out.writeUB4(1); // the text is new
    out.writeUB4(isQuery ? 0 : 1); // how often it runs
    out.writeZeros(5);
    out.writeUB4(isQuery ? 1 : 0);
    out.writeZeros(1);
    out.writeUB4(0x8000);
    out.writeZeros(3);
}

void writeFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor, quint32 rows)
{
    constexpr quint8 fetch = 5;
    writeCallHead(out, call, TtcMessage::FunctionCall, fetch);
    out.writeUB4(cursor);
    out.writeUB4(rows);
}

void writeCloseCursors(TtcWriteBuffer &out, const TtcCall &call, const QList<quint32> &cursors)
{
    constexpr quint8 closeCursors = 105;
    writeCallHead(out, call, TtcMessage::Piggyback, closeCursors);
    out.writeUint8(1);
    out.writeUB4(quint32(cursors.size()));
    for (const quint32 cursor : cursors)
        out.writeUB4(cursor);
}
