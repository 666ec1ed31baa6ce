#pragma once

#include "import_export/transfer_task.h"

// Fills a table from a CSV file, whole or not at all.
struct CsvImport : TransferTask
{
    // What becomes of rows that are there already.
    enum Conflict { Fail, Ignore, Update, Replace };

    TableName table;
    bool hasHeader = true;
    Conflict conflict = Fail;

    TransferEnd operator()(EngineSession &session) const;
};
