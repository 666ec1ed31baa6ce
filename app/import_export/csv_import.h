#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// Fills a table from a CSV file, whole or not at all. Blocking code for the session's thread.
struct CsvImport
{
    // What becomes of rows that are there already.
    enum Conflict { Fail, Ignore, Update, Replace };

    const EngineRow &row;
    std::shared_ptr<const EngineCatalog> catalog;
    std::shared_ptr<TransferNotes> notes;
    CancelToken cancel;
    QString path;
    TableName table;
    bool hasHeader = true;
    Conflict conflict = Fail;

    TransferEnd operator()(EngineSession &session) const;
};
