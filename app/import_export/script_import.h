#pragma once

#include "import_export/transfer_task.h"

// Runs a script as the server's own client would: each statement once, in the database that it
// names.
struct ScriptImport : TransferTask
{
    std::shared_ptr<const EngineRules> rules;
    QString schema; // where names without a schema lead; empty: where the session looks
    QString table; // only the rows of the script go there, all or none; empty: all of it runs

    TransferEnd operator()(EngineSession &session) const;
};
