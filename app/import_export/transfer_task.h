#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// What every import and export has. It is called as blocking code on the session's thread and may
// outlive its adapter, so it owns what it uses.
struct TransferTask
{
    const EngineRow &row;
    std::shared_ptr<const EngineCatalog> catalog;
    std::shared_ptr<TransferNotes> notes;
    CancelToken cancel;
    QString path;
};
