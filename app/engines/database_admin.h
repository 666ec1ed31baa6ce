#pragma once

#include "engines/database_adapter.h"

// What is done to a whole database, from outside of it. `home` is where the adapter's sessions go
// first when they stand inside: the database of the profile.

// Ends the sessions of all others there, and returns how many there were.
QCoro::Task<qint64> disconnectSessions(DatabaseAdapter &adapter, QString name, CancelToken cancel);

// Drops it, with the sessions of others. The adapter's own have left it before.
QCoro::Task<qint64> dropDatabase(DatabaseAdapter &adapter, QString name, QString home,
                                 CancelToken cancel);

// Runs a script that may rename it. Afterwards the editor's session is back inside.
QCoro::Task<QList<StatementOutcome>> alterDatabase(DatabaseAdapter &adapter, QString name,
                                                   QString newName, QString script, QString home,
                                                   RunOptions options);
