#pragma once

#include <QByteArray>
#include <QList>

class TtcWriteBuffer;

// The head of a call: its number in the order of the bytes, and the version of its fields.
struct TtcCall
{
    quint32 sequence = 0;
    int fieldVersion = 0;
};

void writeCallHead(TtcWriteBuffer &out, const TtcCall &call, quint8 type, quint8 function);

// Rows that come with the first answer.
inline constexpr quint32 firstRows = 50;

// Parses and runs one statement. No values are bound: they stand in its text.
void writeExecute(TtcWriteBuffer &out, const TtcCall &call, const QByteArray &sql, bool isQuery);
void writeFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor, quint32 rows);
// Stands in front of another request.
void writeCloseCursors(TtcWriteBuffer &out, const TtcCall &call, const QList<quint32> &cursors);
