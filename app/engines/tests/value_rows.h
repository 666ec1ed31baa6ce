#pragma once

#include "engines/database_adapter.h"

#include <QTest>

// A table of values: how the server writes one, and what arrives of it.
inline void addValueColumns()
{
    QTest::addColumn<QString>("type");
    QTest::addColumn<QString>("literal");
    QTest::addColumn<ValueKind>("kind");
    QTest::addColumn<QByteArray>("text");
}

inline void addValueRow(const char *type, const char *literal, ValueKind kind,
                        const QByteArray &text)
{
    QTest::addRow("%s %s", type, literal)
        << QString::fromLatin1(type) << QString::fromUtf8(literal) << kind << text;
}
