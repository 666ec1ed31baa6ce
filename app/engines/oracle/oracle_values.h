#pragma once

#include "engines/result_table.h"

// A column of a result, before its rows.
ResultColumn oracleColumn(const QString &name, quint8 type);

// A type whose contents this client cannot read.
bool isUnreadType(quint8 type);

// Writes one value as the server sent it. Whatever is no valid value of its type becomes Unread,
// never NULL.
void addOracleValue(ResultTableBuilder &rows, int column, quint8 type, std::string_view bytes);
