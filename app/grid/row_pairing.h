#pragma once

#include "engines/result_table.h"

#include <QHash>

// Which rows of a table have one of the wanted keys.
using WantedKeys = QHash<QByteArray, int>; // the key's form, and the number of who wants it
using PairedRows = QHash<quint32, int>; // the table's row, and that number

// The values of a key in one text that no other key has.
QByteArray keyForm(const QList<CellView> &key);

// Reads the key columns of all rows: for a worker. A join may show one row several times.
PairedRows pairRows(const ResultTable &table, const QList<int> &keyColumns,
                    const WantedKeys &wanted);
