#pragma once

#include <QByteArray>
#include <QList>

class TtcWriteBuffer;

// The head of a call: its number in the order of the bytes, and the version of its fields.
struct TtcCall
{
    quint8 sequence = 0;
    int fieldVersion = 0;
};

void writeCallHead(TtcWriteBuffer &out, const TtcCall &call, quint8 type, quint8 function);

// Rows that come with the first answer.
inline constexpr quint32 firstRows = 50;

enum class TtcStatement { Query, Block, Other };
// Parses and runs one statement. No values are bound: they stand in its text.
void writeExecute(TtcWriteBuffer &out, const TtcCall &call, const QByteArray &sql,
                  TtcStatement kind);

// A column in the server's own description.
struct TtcColumn
{
    quint8 type = 0;
    quint8 textForm = 0; // 1: in the character set of the database, 2: in the national one
    quint32 size = 0; // 0: it has no values
    QByteArray objectType;
    quint32 objectVersion = 0;
};
// Asks for the columns of an open cursor in the forms that they have, which the server wants to
// know before it sends LOBs.
void writeDefine(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor,
                 const QList<TtcColumn> &columns);
// The first rows of a cursor that the server has opened by itself.
void writeFirstFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor);

void writeFetch(TtcWriteBuffer &out, const TtcCall &call, quint32 cursor, quint32 rows);
// Stands in front of another request.
void writeCloseCursors(TtcWriteBuffer &out, const TtcCall &call, const QList<quint32> &cursors);
