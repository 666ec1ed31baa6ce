#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// Fills one table in one transaction. Where Oracle counts a column alone, it takes the numbers of
// the file only while the column is defined otherwise: for as long as that takes.
TransferEnd fillCountedTable(const EngineRow &row, EngineSession &session,
                             const EngineCatalog &catalog, const TableName &table,
                             TransferNotes &notes, const std::function<TransferEnd()> &fill,
                             bool canRollBack);

// Lets a table go on behind the numbers that a file has brought for the columns which it counts by
// itself: the next row would get a number that is taken.
struct TableCounters
{
    const EngineRow &row;
    TableName table;
    QList<ColumnSummary> columns; // those that the file may have filled

    // Within the transaction around the rows.
    void move(EngineSession &session, TransferNotes &notes) const;
    // Behind it, where only a definition can do it, which would end the transaction.
    void define(EngineSession &session, const EngineCatalog &catalog, TransferNotes &notes) const;

private:
    void moveOne(EngineSession &session, const QString &column) const;
};
