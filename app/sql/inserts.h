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
    qsizetype rows = 0; // of INSERTs of literal rows; 0 for anything else
};

// Joins neighbouring INSERTs of literal rows into the same table, where the engine takes row lists.
// All other statements pass as they are. Servers hang up on texts that are too long.
QList<MergedStatement> mergeInsertStatements(const Dialect &dialect,
                                             const QList<QByteArrayView> &statements,
                                             qsizetype mostBytes = 1 << 20);

// Where a statement names the table that it fills.
struct FilledTable
{
    qsizetype start = 0;
    qsizetype length = 0;
    bool hasValues = false; // INSERT INTO table (columns) VALUES
    bool replaces = false; // rows that are in the way of the new ones
};

// Of INSERT, REPLACE and COPY ... FROM, told by their heads alone; none for anything else.
std::optional<FilledTable> filledTable(const Dialect &dialect, QByteArrayView statement);

// Where each row of an INSERT has its value for a column, which has this place in its table; -1:
// nowhere.
qsizetype placeOfValue(const Dialect &dialect, QByteArrayView insert, const QString &column,
                       qsizetype place);

// Whether a row has nothing there but what MySQL replaces by the next number.
bool leavesNumber(const Dialect &dialect, QByteArrayView insert, qsizetype place);

// The rows that an INSERT ... VALUES lists; 1 for any other statement.
qsizetype countInsertRows(const Dialect &dialect, QStringView statement);
qsizetype countInsertRows(const Dialect &dialect, QByteArrayView statement);
