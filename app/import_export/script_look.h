#pragma once

#include "engines/engine_type.h"
#include "flow/cancel_token.h"
#include "import_export/script_effect.h"
#include "import_export/transfer_notes.h"
#include "sql/dialect.h"

#include <QSet>

// What a script holds, found before any of it runs.
struct ScriptLook
{
    QStringList filledTables; // as the script names them, each once
    // As it writes them: those of the first table that it makes and fills, where rows name none.
    QStringList columns;
    // The script makes objects and fills them, and does nothing else.
    bool onlyAdds = true;
    bool fillsOldTables = false; // others than those that it makes itself
    bool fillsBehindKeys = false; // rows come when their foreign keys are there
    bool fillsBehindTriggers = false; // likewise
    bool switchesChecks = false; // foreign keys are off for a while by its own word
    QList<std::pair<QString, qint64>> schemas; // that it names, each once with its line
    bool choosesPlace = false; // by USE or the like
    // The first one that may change other schemas without naming them; 0: there is none.
    qint64 strayLine = 0;
    qint64 cascadeLine = 0; // likewise one that empties what refers to its tables
    // Virtual tables that it writes into SQLite's list of tables, as dumps do, with their lines.
    QList<std::pair<QString, qint64>> listedTables;
    // Where no setting can send a script into one schema: the first thing that it makes, changes or
    // fills by a name without a schema, and its line.
    QString bareName;
    qint64 bareLine = 0;
    // Where more than one statement stands although nothing is between them; 0: there is no such
    // place.
    qint64 crowdedLine = 0;
    // Where the batches begin that GO runs several times, by bytes.
    QSet<qint64> repeatedBatches;

    // Where an object is dropped and made for the last time, by bytes.
    struct Fate
    {
        qint64 dropped = -1;
        qint64 made = -1;
    };
    QHash<QString, Fate> fates; // by ScriptObjects

    // Whether the script drops the object at this byte or later, and makes it anew behind that.
    bool isMadeAnew(const QString &key, qint64 at) const
    {
        const Fate fate = fates.value(key);
        return fate.dropped >= at && fate.made > fate.dropped;
    }
};

// Reads the whole script, whose names without a schema lead to `place`. Raises an EngineError for
// what would stop its run half-way.
ScriptLook lookAtScript(const QString &path, const EngineRow &row, const Dialect &dialect,
                        const QString &place, TransferNotes &notes, const CancelToken &cancel);
