#pragma once

#include "engines/engine_type.h"
#include "flow/cancel_token.h"
#include "import_export/transfer_notes.h"
#include "sql/dialect.h"

#include <QSet>

// What a script holds, found before any of it runs.
struct ScriptLook
{
    QStringList filledTables; // as the script names them, each once
    // Where no setting can send a script into one schema: the first thing that it makes, changes or
    // fills by a name without a schema, and its line.
    QString bareName;
    qint64 bareLine = 0;
    // Where SQL Server finds more than one statement although nothing stands between them; 0: there
    // is no such place.
    qint64 crowdedLine = 0;
    // Where the batches begin that GO runs several times, by bytes.
    QSet<qint64> repeatedBatches;
};

// Reads the whole script. Raises an EngineError for what would stop its run half-way.
ScriptLook lookAtScript(const QString &path, const EngineRow &row, const Dialect &dialect,
                        TransferNotes &notes, const CancelToken &cancel);
