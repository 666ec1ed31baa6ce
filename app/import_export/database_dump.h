#pragma once

#include "import_export/transfer_task.h"

// Writes a database or one schema as a script that brings it back.
struct DatabaseDump : TransferTask
{
    std::shared_ptr<const EngineDdl> ddl;
    QString database; // as the user calls it
    QString schema; // empty: the whole database
    bool withObjects = true;
    bool withRows = true;

    TransferEnd operator()(EngineSession &session) const;
};
