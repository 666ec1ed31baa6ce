#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// What a script that we write holds besides its objects and rows, and how the session reads them.
// Whoever adds an engine adds its words.
struct ScriptWords
{
    QStringList reading; // settings for the session that reads; a server may lack some
    QString beginReading; // all tables at one moment
    QStringList head; // for the server's client, which reads comments too
    QStringList before; // settings of the script
    QStringList after; // as they were
    bool namesSchemas = true; // false: a script fills the database that it is run in
    bool makesItsDatabase = false; // DdlText begins with CREATE DATABASE and USE
    int rowsInInsert = 1000;
    Dialect dialect; // as which the script is read

    // For rows without their tables, which may refer to one another.
    QStringList beforeRowsAlone;
    QStringList afterRowsAlone;
};

// `state`: of the session that reads.
ScriptWords scriptWords(const EngineRow &row, const SessionState &state);

// PostgreSQL itself and those that know all of its catalogue and settings.
bool isWholePostgres(const EngineRow &row);

// Settings and transaction of a session that reads for a file.
void beginReading(const ScriptWords &words, EngineSession &session);

// Goes on only when that transaction reads these tables, for which it may begin anew. Oracle
// refuses those whose definition has changed a few seconds ago.
void awaitTables(const ScriptWords &words, EngineSession &session, const QStringList &names,
                 TransferNotes &notes, const CancelToken &cancel);
