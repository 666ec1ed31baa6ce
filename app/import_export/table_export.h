#pragma once

#include "import_export/transfer_task.h"

// Writes the rows of one table as CSV or INSERTs.
struct TableExport : TransferTask
{
    TableName table;
    bool asSql = false;
    char delimiter = ','; // CSV alone, as is the next
    bool hasHeaders = true;

    TransferEnd operator()(EngineSession &session) const;
};
