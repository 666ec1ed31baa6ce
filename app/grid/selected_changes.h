#pragma once

#include "engines/edit_source.h"
#include "engines/result_table.h"

#include <QBitArray>
#include <QHash>

// What is sent to delete or copy rows of a result, and the row behind each change.
struct SelectedChanges
{
    QList<RowChange> changes;
    QList<quint32> rows;
};

struct SelectedRows
{
    std::shared_ptr<const ResultTable> table;
    QList<quint32> rows;
    QBitArray deleted; // those that are gone already; may be shorter than the table
    QHash<quint32, QList<ColumnValue>> edits; // new values that their copies get
};

// For a worker: hundreds of thousands of rows can be selected. A row that a join shows several
// times is changed once.
SelectedChanges changesOf(RowChange::Kind kind, const EditSource &source,
                          const SelectedRows &selected);

// Where the values stand that tell a row of the table from all others.
QList<int> keyColumns(const EditSource &source);
QList<SqlValue> keyOfRow(const ResultTable &table, const EditSource &source, qint64 row);
