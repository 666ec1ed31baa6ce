#pragma once

#include <QByteArray>

enum class ValueKind : quint8 {
    Null,
    Bool,
    Int,
    Double,
    Decimal,
    Text,
    Bytes,
    Date,
    Time,
    DateTime,
    Unread // there is a value, but no way to read it here: the bytes name its type
};

// One value of a database cell that owns its bytes: edits, imports and literals travel as this.
struct SqlValue
{
    ValueKind kind = ValueKind::Null;
    qint64 integer = 0; // Bool, Int
    double real = 0; // Double
    QByteArray bytes; // the rest: Decimal as its exact digits, Text in UTF-8, Bytes,
                      // dates and times as calendar text, an offset at its end

    bool operator==(const SqlValue &) const = default;
};
