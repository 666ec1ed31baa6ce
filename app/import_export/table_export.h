#pragma once

#include "import_export/table_rows.h"

// Writes the rows of one table as CSV or INSERTs. Blocking code for the session's thread.
struct TableExport
{
    const EngineRow &row;
    std::shared_ptr<const EngineCatalog> catalog;
    std::shared_ptr<TransferNotes> notes;
    CancelToken cancel;
    QString path;
    TableName table;
    bool asSql = false;
    char delimiter = ','; // CSV alone, as is the next
    bool hasHeaders = true;

    TransferEnd operator()(EngineSession &session) const;
};
