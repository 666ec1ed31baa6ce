#pragma once

#include "sql/dialect.h"

#include <QByteArrayView>
#include <QList>

// A text to run, and the statements that it stands for: those from `first` on in the merged list.
// After a failure of a joined text they can be run one by one.
struct MergedStatement
{
    QByteArray sql;
    qsizetype first = 0;
    qsizetype count = 1;
};

// Joins neighbouring INSERTs of literal rows into the same table, where the engine takes row lists.
// All other statements pass as they are.
QList<MergedStatement> mergeInsertStatements(const Dialect &dialect,
                                             const QList<QByteArrayView> &statements);

// The rows that an INSERT ... VALUES lists; 1 for any other statement.
qsizetype countInsertRows(const Dialect &dialect, QStringView statement);
qsizetype countInsertRows(const Dialect &dialect, QByteArrayView statement);
