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

// The statement that an outcome belongs to has ended the open transaction, or its session has.
static TransactionEnd endOfTransaction(const StatementOutcome &outcome, const StatementInfo &info)
{
    using enum TransactionEnd;
    static const QStringList plainVerbs{u"SELECT"_s, u"INSERT"_s,  u"UPDATE"_s, u"DELETE"_s,
                                        u"MERGE"_s,  u"REPLACE"_s, u"WITH"_s};
    static const QStringList blockVerbs{u"CALL"_s,    u"EXEC"_s,  u"EXECUTE"_s,
                                        u"DECLARE"_s, u"BEGIN"_s, u"DO"_s};
    // The server warns of tables that know no transactions.
    if (info.verb == "ROLLBACK"_L1 || info.verb == "ABORT"_L1)
        return outcome.warning.isEmpty() ? RolledBack : PartlyRolledBack;
    // SQL Server needs nothing between statements: what looks like one may be several.
    const bool isOne = !isSqlServerType(outcome.dialect);
    if (!outcome.error) {
        const bool isCommit
            = info.role == StatementRole::Transaction || (isOne && !blockVerbs.contains(info.verb));
        return isCommit ? Committed : Unknown;
    }
    const EngineError &error = *outcome.error;
    if (error.kind == EngineError::RolledBack || (isOne && plainVerbs.contains(info.verb))
        || (error.kind == EngineError::LinkLost && !error.mayHaveRun))
        return RolledBack;
    const bool isCommitted
        = info.changesSchema && commitsForSchema(outcome.dialect) && !lostLink(outcome);
    return isCommitted ? Committed : Unknown;
}

// There a BEGIN commits what is open before it opens the next one.
static bool beginsAnew(const StatementOutcome &outcome, const StatementInfo &info)
{
    return isMySqlType(outcome.dialect) && !outcome.error
        && (info.verb == "BEGIN"_L1 || info.verb == "START"_L1)
        && info.role == StatementRole::Transaction;
}

static void noteSuccess(RunEffects &effects, const StatementOutcome &outcome, QStringView statement,
                        const StatementInfo &info)
{
    effects.changedSchema = effects.changedSchema || info.changesSchema;
    const auto name = extractCreatedDatabaseName(outcome.dialect, statement);
    // One that may have been there before is new where the run went on inside it.
    const bool mayBeThere = statement.contains("EXISTS"_L1, Qt::CaseInsensitive);
    if (name
        && (!mayBeThere || name->compare(outcome.database, Qt::CaseInsensitive) == 0
            || copiedDatabaseName(outcome.dialect, statement)))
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
    bool isBehindCreation = false; // of a database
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
        bool leftTransaction = false;
        for (; outcome != outcomes.cend() && outcome->statement == statement; ++outcome) {
            wasSent = true;
            succeeded = succeeded && !outcome->error;
            // Refused here: the server has heard nothing, and the outcome knows nothing of it.
            if (outcome->error && outcome->error->kind == EngineError::NotSupported)
                continue;
            const bool isFollowed = beginsAnew(*outcome, info);
            if (transaction != TransactionState::None
                && (isFollowed || outcome->transaction == TransactionState::None)) {
                leftTransaction = true;
                effects.mayHaveWritten = false;
                effects.endedTransaction |= isFollowed
                    || (info.role != StatementRole::Transaction && !lostLink(*outcome));
            }
            transaction = outcome->transaction;
        }
        // Its last outcome has the error, if there is one.
        if (leftTransaction && before != TransactionState::None
            && effects.transactionEnd == TransactionEnd::None)
            effects.transactionEnd = endOfTransaction(*std::prev(outcome), info);
        if (!wasSent || std::prev(outcome)->isPlan)
            continue;
        effects.mayHaveWritten = effects.mayHaveWritten || info.role == StatementRole::Write
            || info.callsFunction || info.verb == "PRAGMA"_L1;
        // SQL Server gets it together with what follows, which may be all that has failed.
        effects.usedDatabase = effects.usedDatabase
            || (info.verb == "USE"_L1 && (succeeded || isSqlServerType(dialect)));
        // Oracle and MySQL commit what is open before they look whether they can do such a thing.
        const bool wasCommitted = succeeded
            ? info.verb != "ROLLBACK"_L1
            : info.changesSchema && commitsForSchema(dialect) && !lostLink(*std::prev(outcome));
        // What came before a failure stays done.
        if (succeeded) {
            noteSuccess(effects, *std::prev(outcome), text, info);
            const bool creates = extractCreatedDatabaseName(reading(), text).has_value();
            if (isBehindCreation && !creates)
                effects.wentOnIn = std::prev(outcome)->database;
            isBehindCreation = creates;
            openChanges += info.role == StatementRole::Write || info.role == StatementRole::Alone;
        }
        if (leftTransaction || transaction == TransactionState::None) {
            effects.keptChanges += wasCommitted ? openChanges : 0;
            openChanges = 0;
        }
    }
    const bool isLostBefore
        = !outcomes.isEmpty() && outcomes.last().statement < 0 && lostLink(outcomes.last());
    if (isLostBefore && before != TransactionState::None)
        effects.transactionEnd = TransactionEnd::RolledBack;
    if (!outcomes.isEmpty() && outcomes.last().isKept)
        effects.keptChanges += openChanges;
    return effects;
}
