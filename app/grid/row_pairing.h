#pragma once

#include "engines/result_table.h"

#include <QHash>

// A row that is looked for. Of its keys, the last one that is there counts.
struct WantedRow
{
    int number;
    QList<QList<SqlValue>> keys;
};
using PairedRows = QHash<quint32, int>; // the table's row, and the number of the wanted one

// The values of a key in one text that no other key has.
QByteArray keyForm(const QList<CellView> &key);

// Reads the key columns of all rows: for a worker. A join may show one row several times.
PairedRows pairRows(const ResultTable &table, const QList<int> &keyColumns,
                    const QList<WantedRow> &wanted);
