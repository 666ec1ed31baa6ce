#include "sessions/run_effects.h"

#include "sql/script.h"

using namespace Qt::StringLiterals;

// The session ended, and its transaction with it: no statement's doing.
static bool lostLink(const StatementOutcome &outcome)
{
    return outcome.error
        && (outcome.error->kind == EngineError::LinkLost || outcome.error->mayHaveRun);
}

static bool commitsForSchema(const Dialect &dialect)
{
    return isOracleType(dialect) || isMySqlType(dialect);
}

static void noteSuccess(RunEffects &effects, const StatementOutcome &outcome, QStringView statement,
                        const StatementInfo &info)
{
    effects.changedSchema = effects.changedSchema || info.changesSchema;
    const auto name = extractCreatedDatabaseName(outcome.dialect, statement);
    // The run goes on inside a database that it has made, but not in one that was there before.
    if (name && name->compare(outcome.database, Qt::CaseInsensitive) == 0)
        effects.createdDatabase = *name;
}

RunEffects effectsOfRun(const Dialect &dialect, QStringView sql,
                        const QList<StatementOutcome> &outcomes, TransactionState before)
{
    RunEffects effects;
    TransactionState transaction = before;
    auto outcome = outcomes.cbegin();
    int statement = -1;
    int openChanges = 0; // in the transaction that is open by then
    SqlScriptReader pieces(dialect, sql);
    // What was sent is read as it was then.
    const auto reading = [&] {
        return outcome != outcomes.cend() && outcome->statement >= 0 ? outcome->dialect : dialect;
    };
    while (const std::optional<SqlPiece> piece = pieces.next(reading())) {
        if (piece->kind == PieceKind::Comment)
            continue;
        ++statement;
        if (outcome == outcomes.cend())
            pieces.leaveBatch();
        const QStringView text = sql.sliced(piece->start, piece->length);
        const StatementInfo info = statementInfo(reading(), text);
        effects.setsPassword = effects.setsPassword || info.setsPassword;
        bool wasSent = false;
        bool succeeded = true;
        for (; outcome != outcomes.cend() && outcome->statement == statement; ++outcome) {
            wasSent = true;
            succeeded = succeeded && !outcome->error;
            effects.endedTransaction = effects.endedTransaction
                || (transaction != TransactionState::None
                    && outcome->transaction == TransactionState::None
                    && info.role != StatementRole::Transaction && !lostLink(*outcome));
            if (transaction != TransactionState::None
                && outcome->transaction == TransactionState::None) {
                effects.leftTransaction = true;
                effects.mayHaveWritten = false;
            }
            transaction = outcome->transaction;
        }
        if (!wasSent || std::prev(outcome)->isPlan)
            continue;
        effects.mayHaveWritten = effects.mayHaveWritten || info.role == StatementRole::Write
            || info.callsFunction || info.verb == "PRAGMA"_L1;
        effects.usedDatabase = effects.usedDatabase || info.verb == "USE"_L1;
        // Oracle and MySQL commit what is open before they look whether they can do such a thing.
        const bool wasCommitted = succeeded
            ? info.verb != "ROLLBACK"_L1
            : info.changesSchema && commitsForSchema(dialect) && !lostLink(*std::prev(outcome));
        // What came before a failure stays done.
        if (succeeded) {
            noteSuccess(effects, *std::prev(outcome), text, info);
            openChanges += info.role == StatementRole::Write || info.role == StatementRole::Alone;
        }
        if (transaction == TransactionState::None) {
            effects.keptChanges += wasCommitted ? openChanges : 0;
            openChanges = 0;
        }
    }
    if (!outcomes.isEmpty() && outcomes.last().isKept)
        effects.keptChanges += openChanges;
    return effects;
}
