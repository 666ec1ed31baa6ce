#pragma once

#include "import_export/table_rows.h"

// Writes a database or one schema as a script that brings it back. Blocking code for the session's
// thread.
struct DatabaseDump
{
    const EngineRow &row;
    std::shared_ptr<const EngineCatalog> catalog;
    std::shared_ptr<const EngineDdl> ddl;
    std::shared_ptr<TransferNotes> notes;
    CancelToken cancel;
    QString path;
    QString database; // as the user calls it
    QString schema; // empty: the whole database
    bool withObjects = true;
    bool withRows = true;

    TransferEnd operator()(EngineSession &session) const;
};
