#pragma once

#include "engines/database_adapter.h"

enum class TransactionEnd { None, Committed, RolledBack, PartlyRolledBack, Unknown };

// What a run means beside the result that it shows.
struct RunEffects
{
    bool setsPassword = false; // anywhere in the text, sent or not
    bool mayHaveWritten = false; // since the last end of a transaction
    // Of the transaction that was open before, even if another is open by now.
    TransactionEnd transactionEnd = TransactionEnd::None;
    bool usedDatabase = false; // by a typed USE
    bool changedSchema = false;
    bool endedTransaction = false; // by a statement that is no COMMIT or ROLLBACK
    QString createdDatabase;
    QString wentOnIn; // where the first statement behind a CREATE DATABASE ran
    int keptChanges = 0; // statements that may have written, outside of a transaction still open
};

// Reads the text once, statement by statement with what became of each. `before` is the state of
// the transaction at the beginning.
RunEffects effectsOfRun(const Dialect &dialect, QStringView sql,
                        const QList<StatementOutcome> &outcomes, TransactionState before);
