#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// Runs a script as the server's own client would: each statement once, in the database that it
// names. Blocking code for the session's thread.
struct ScriptImport
{
    const EngineRow &row;
    std::shared_ptr<const EngineRules> rules;
    std::shared_ptr<const EngineCatalog> catalog;
    std::shared_ptr<TransferNotes> notes;
    CancelToken cancel;
    QString path;
    QString schema; // where names without a schema lead; empty: where the session looks
    QString table; // only the rows of the script go there, all or none; empty: all of it runs

    TransferEnd operator()(EngineSession &session) const;
};
