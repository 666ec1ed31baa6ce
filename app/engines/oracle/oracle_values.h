#pragma once

#include "engines/result_table.h"

// A column of a result, before its rows. The national types have the numbers of the others.
ResultColumn oracleColumn(const QString &name, quint8 type, bool isNational);

// What stands around a value in a row. For all but a few types it is a byte string.
enum class OracleForm {
    Bytes,
    Long, // two numbers follow
    Lob, // a locator, behind its size when that was asked for
    File, // the same, without a size
    Document, // what it holds, too
    Object,
    RowId,
    AnyRowId, // also one of another make
    Cursor // columns and a number, from which rows could be fetched
};
OracleForm oracleForm(quint8 type);

// A type whose contents this client cannot read.
bool isUnreadType(quint8 type);

// Writes one value as the server sent it. Whatever is no valid value of its type becomes Unread,
// never NULL.
void addOracleValue(ResultTableBuilder &rows, int column, quint8 type, std::string_view bytes);

// Writes a text that came in UTF-16, the high byte first.
void addWideText(ResultTableBuilder &rows, int column, std::string_view bytes);
