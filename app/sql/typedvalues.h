#pragma once

#include "sql/dialect.h"
#include "sql/value.h"

#include <QString>

#include <optional>

// What the values of a column type are, judged by its exact name: "interval" and "point" hold no
// numbers, although "int" is in them.
enum class ColumnTypeClass { Other, Numeric, Bits, Boolean, Temporal, Text, Uuid, Bytes };

ColumnTypeClass classifyColumnType(const Dialect &dialect, QStringView type);

// What a text means that was typed into a cell which held a value of this kind. An emptied cell is
// an empty text only where texts live, else NULL. None: bytes that are not "0x" and hex digits.
std::optional<SqlValue> typedCellValue(const Dialect &dialect, QStringView columnType,
                                       ValueKind before, const QString &text);
