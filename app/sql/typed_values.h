#pragma once

#include "sql/dialect.h"
#include "sql/value.h"

#include <QStringList>

#include <optional>

// What the values of a column type are, judged by its exact name: "interval" and "point" hold no
// numbers, although "int" is in them.
enum class ColumnTypeClass { Other, Numeric, Bits, Boolean, Temporal, Text, Uuid, Bytes };

ColumnTypeClass classifyColumnType(const Dialect &dialect, QStringView type);

// MySQL sends and takes these as bytes.
bool isGeometryType(const Dialect &dialect, QStringView type);
// To set('a'), enum('','a') and tsvector an empty text is a value, not a missing one.
bool takesEmptyText(const Dialect &dialect, const QString &type);

// What a text means that was typed into a cell which held a value of this kind. An emptied cell is
// an empty text only where texts live, else NULL. None: bytes that are not "0x" and hex digits.
std::optional<SqlValue> typedCellValue(const Dialect &dialect, QStringView columnType,
                                       ValueKind before, const QString &text);

// The SQL of a value that was typed into the form of a new row. An empty one is NULL; a raw one is
// SQL already.
QString insertValueLiteral(const Dialect &dialect, const QString &text, QStringView columnType,
                           bool isRaw);

// What the form offers to fill in for a column.
enum class ValuePreset {
    ServerUuid, // the first three on Oracle alone
    NextNumber,
    ServerDate,
    Uuid,
    RandomInt,
    CurrentTimestamp,
    Default,
    Null
};
QList<ValuePreset> presetChoices(const Dialect &dialect, QStringView columnType);
QString presetLabel(const Dialect &dialect, ValuePreset preset);

QString rawSqlHint(const Dialect &dialect, QStringView columnType);
