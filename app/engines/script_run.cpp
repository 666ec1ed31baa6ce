/*
 * Runs one script on the session's thread, piece by piece, and logs an outcome for each result and
 * each failure. Modes that the run needs are set before it, and the statements that restore them
 * are held until it is over. Depending on options, engine and open transaction, the pieces run in
 * a transaction of their own or without one. What they have written is noted on the way, and
 * decides at the end whether the outcomes may be marked as undone. A statement's error goes into
 * its outcome, while errors from outside of a statement are thrown.
 */
#include "engines/script_run.h"

#include "engines/way_back.h"
#include "sql/code_reader.h"
#include "sql/script.h"
#include "sql/sqlcmd.h"
#include "sql/sqlplus.h"

#include <QElapsedTimer>

using namespace Qt::StringLiterals;

// If statement 7 gave three tables, beginning statement 8 with dropTables empties these three
// outcomes and stops at the first one of statement 6.
void OutcomeLog::begin(const StatementOutcome &place, bool dropTables)
{
    const std::lock_guard lock(m_mutex);
    // Only the statement before can still have tables; a script may have 100,000 of them.
    for (auto outcome = m_outcomes.rbegin();
         dropTables && outcome != m_outcomes.rend() && outcome->statement == m_current.statement;
         ++outcome)
        outcome->table.reset();
    // Replaced only now, because the loop above compares with the number of the statement before.
    m_current = place;
}

void OutcomeLog::append(const StatementOutcome &outcome)
{
    const std::lock_guard lock(m_mutex);
    m_outcomes.append(outcome);
}

void OutcomeLog::markUndone()
{
    const std::lock_guard lock(m_mutex);
    // The current statement may have no outcome yet. It gets the mark too, since takeFailed() may
    // still append it.
    m_current.isUndone = true;
    for (StatementOutcome &outcome : m_outcomes)
        outcome.isUndone = true;
}

void OutcomeLog::markKept()
{
    const std::lock_guard lock(m_mutex);
    m_current.isKept = true;
    if (!m_outcomes.isEmpty())
        m_outcomes.last().isKept = true;
}

void OutcomeLog::warn(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    // The first warning stays: a later one does not replace it, and without an outcome the text is
    // dropped.
    if (!m_outcomes.isEmpty() && m_outcomes.last().warning.isEmpty())
        m_outcomes.last().warning = text;
}

QList<StatementOutcome> OutcomeLog::take()
{
    const std::lock_guard lock(m_mutex);
    // The list is left empty, so each outcome is handed out once.
    return std::exchange(m_outcomes, {});
}

QList<StatementOutcome> OutcomeLog::takeFailed(const EngineError &error)
{
    const std::lock_guard lock(m_mutex);
    // A statement that failed by itself was logged with its error by runPiece(). Only an error
    // from elsewhere, such as a failed COMMIT, is put on the current statement here.
    if (m_outcomes.isEmpty() || !m_outcomes.last().error) {
        m_current.error = error;
        m_outcomes.append(m_current);
    }
    return std::exchange(m_outcomes, {});
}

// Only these may end at the row limit. EXPLAIN ANALYZE reads too, but its rows are not those of a
// table, and a function may write for every row.
static bool mayEndEarly(const StatementInfo &info)
{
    return info.role == StatementRole::PlainRead && !info.callsFunction
        && info.verb != "EXPLAIN"_L1;
}

void ScriptRun::operator()(EngineSession &session)
{
    constexpr std::chrono::milliseconds patience{500};
    // After half a second the run starts, whether what it waits behind is over or not.
    if (options.behind.valid())
        options.behind.wait_for(patience);
    const WayBack ownModes(session,
                           options.definesTable     ? rules->prepareDefinition(session)
                               : options.writesRows ? rules->prepareRows(session)
                                                    : prepareAside(session));
    // Sent before the other one: while a session makes plans it changes no modes.
    const WayBack wayBack(session, options.explains ? takeWayBack(session) : QStringList());
    // By now takeWayBack() may have cut the last piece off the script, so that piece is not run as
    // a statement here.
    runWhole(session);
}

// A transaction that is opened for the plan ends with it, and one that was open goes on behind a
// failure.
QStringList ScriptRun::prepareAside(EngineSession &session)
{
    // Read before the rules prepare anything, since they may open a transaction themselves.
    const TransactionState before = session.state().transaction;
    const QStringList wayBack = options.explains ? rules->prepareExplain(session, script)
        : options.isUnasked                      ? rules->prepareSparing(session)
                                                 : QStringList();
    // Kept only if there is something to restore. The outcomes then report this state instead of
    // the one that the preparation has caused.
    if (!wayBack.isEmpty())
        transactionBehind = before;
    return wayBack;
}

// The last piece, when it only sets the session.
QStringList ScriptRun::takeWayBack(const EngineSession &session)
{
    const Dialect dialect = dialectOf(session);
    const SqlPiece last = splitScript(dialect, script).last();
    const QStringView text = QStringView(script).sliced(last.start, last.length);
    if (statementInfo(dialect, text).role != StatementRole::Session)
        return {};
    // Copied before the script is truncated, because text is only a view into it.
    const QStringList wayBack{text.toString()};
    script.truncate(last.start);
    return wayBack;
}

void ScriptRun::runWhole(EngineSession &session)
{
    const bool wasIdle = session.state().transaction == TransactionState::None;
    // A BEGIN or COMMIT in the script would interfere with the transaction that the user has open,
    // so the run is refused before anything is sent.
    if (!wasIdle && options.definesTable && hasAny(session, {StatementRole::Transaction})) {
        throw EngineError(EngineError::TransactionOpen, u"Commit or roll back first."_s);
    }
    // No frame is opened here if none was asked for, if the user's transaction is already there,
    // or if the engine's row has no words to begin one.
    if (!options.undoesOnFailure || !wasIdle || !row.transaction.begin) {
        runAndCommit(session);
        return;
    }
    // Undoing was asked for, but these pieces cannot run in one transaction, so they run bare and
    // only what is still open in the end is rolled back.
    if (!canUndo(session)) {
        // What the script itself has opened must not stay open.
        const auto endTransaction = [&] {
            // With no transaction left, the outcomes count as undone only if nothing was written
            // and the failed statement cannot have run. Otherwise they stay as they are.
            if (session.isOpen() && session.state().transaction != TransactionState::None)
                takeBack(session);
            else if (!progress.hasWritten && !progress.mayHaveRun)
                log->markUndone();
        };
        try {
            if (!runPieces(session))
                endTransaction();
        } catch (...) {
            endTransaction();
            throw;
        }
        return;
    }
    session.execute(QString::fromLatin1(row.transaction.begin));
    try {
        // False means that the error is already in the log, so the rollback is all that is left to
        // do and nothing is thrown.
        if (runPieces(session))
            session.execute(QString::fromLatin1(row.transaction.commit));
        else
            takeBack(session);
    } catch (const EngineError &error) {
        // Nobody knows what became of a COMMIT without an answer.
        if (!error.mayHaveRun)
            takeBack(session);
        throw;
    } catch (...) {
        // Errors of other types, such as std::bad_alloc, must not leave the transaction open
        // either.
        takeBack(session);
        throw;
    }
}

bool ScriptRun::canUndo(const EngineSession &session) const
{
    // A database in memory is the editor's session, too.
    if (!row.undoesDdl || session.state().transaction != TransactionState::None
        || (row.isFile && isMemoryDatabase(session.state().database)))
        return false;
    // One such statement is enough to rule the frame out: a COMMIT in the middle would keep the
    // half before it, which the rollback could no longer reach.
    return !hasAny(session, {StatementRole::Alone, StatementRole::Transaction});
}

bool ScriptRun::hasAny(const EngineSession &session, const QList<StatementRole> &roles) const
{
    const Dialect dialect = dialectOf(session);
    return std::ranges::any_of(splitScript(dialect, script), [&](const SqlPiece &piece) {
        const QStringView text = QStringView(script).mid(piece.start, piece.length);
        return roles.contains(statementInfo(dialect, text).role);
    });
}

void ScriptRun::takeBack(EngineSession &session) const
{
    // If something was kept before this transaction, the outcomes cannot be called undone as a
    // whole. The mark is set ahead of the ROLLBACK because a failure of that closes the session,
    // which ends the transaction too.
    if (!progress.hasWritten)
        log->markUndone();
    try {
        session.goOnToCleanUp();
        session.execute(QString::fromLatin1(row.transaction.rollback));
    } catch (const EngineError &) {
        // Without its session the server takes all back.
        session.close();
    }
}

// Where the server opens transactions by itself, what was told to be done is kept in the end, also
// behind a failure or a Cancel.
void ScriptRun::runAndCommit(EngineSession &session)
{
    // Taken before the first piece. note() clears it once that transaction is over, so that one
    // which the server opens later is committed here.
    progress.isInUsersTransaction = session.state().transaction != TransactionState::None;
    const auto commit = [&] {
        const bool commits = !row.transaction.begin && autoCommit && !progress.isInUsersTransaction;
        // A read can write by a function: the session knows.
        const bool hasWritten
            = !progress.isPlainRead || session.state().transaction != TransactionState::None;
        if (!commits || !hasWritten || !session.isOpen())
            return;
        // Set in runPieces(), by an EXIT or by a statement that failed after a WHENEVER command
        // that asks for it.
        if (rollsBack) {
            takeBack(session);
            return;
        }
        session.goOnToCleanUp();
        session.execute(QString::fromLatin1(row.transaction.commit));
        log->markKept();
    };
    try {
        // The result is not looked at, because the commit follows a failed statement just as it
        // follows a complete run.
        runPieces(session);
    } catch (...) {
        commit();
        throw;
    }
    commit();
}

// Before any of it runs.
void ScriptRun::checkForSqlPlus(const Dialect &dialect) const
{
    // One client follows the commands through the whole script, so each statement is tested with
    // those in front of it already taken in.
    SqlPlusScript client;
    bool hasCommand = false;
    bool hasStatement = false;
    for (const SqlPiece &piece : splitScript(dialect, script)) {
        const QStringView text = QStringView(script).sliced(piece.start, piece.length);
        const bool isCommand = piece.kind == PieceKind::ClientCommand;
        hasCommand |= isCommand;
        hasStatement |= piece.kind == PieceKind::Statement;
        // Commands pass unless follow() finds them Unknown, and statements pass unless they hold a
        // variable. Comments pass whatever is in them.
        const bool isKnown = isCommand
            ? client.follow(text).kind != SqlPlusCommand::Unknown
            : piece.kind == PieceKind::Comment || !client.hasVariable(text);
        if (isKnown)
            continue;
        EngineError error(EngineError::NotSupported, sqlPlusRefusal(text, isCommand));
        // The start of the piece, counted from the beginning of the script.
        error.position = piece.start;
        throw error;
    }
    // A script of commands alone would send nothing and yet look like a success. One that holds
    // nothing but comments passes.
    if (hasCommand && !hasStatement) {
        throw EngineError(EngineError::NotSupported,
                          u"These are commands of SQL*Plus alone, and no statement."_s);
    }
}

// The same. A run ends at its first error, whatever the script says of that.
void ScriptRun::checkForSqlcmd(const Dialect &dialect) const
{
    for (const SqlPiece &piece : splitScript(dialect, script)) {
        const QStringView text = QStringView(script).sliced(piece.start, piece.length);
        // Three things pass: whatever is no client command, a GO line, and a command that
        // stopsAtErrors() accepts if its piece does not go on. The first other command ends the
        // check, and the message names just its first word, so ":r a.sql" gives ":r".
        if (piece.kind != PieceKind::ClientCommand || isGoLine(unitsOf(text))
            || (!piece.goesOn && stopsAtErrors(text)))
            continue;
        EngineError error(EngineError::NotSupported,
                          u"%1 is a command of sqlcmd that cannot be followed here."_s.arg(
                              text.toString().section(u' ', 0, 0)));
        error.position = piece.start;
        throw error;
    }
}

// False when an error ended the run.
bool ScriptRun::runPieces(EngineSession &session)
{
    // Client libraries end there: a DELETE would lose its WHERE.
    if (script.contains(QChar::Null)) {
        throw EngineError(EngineError::NotSupported, u"The script contains a character U+0000."_s);
    }
    const bool isOracle = isOracleType(dialectOf(session));
    const bool isSqlServer = isSqlServerType(dialectOf(session));
    if (isOracle)
        checkForSqlPlus(dialectOf(session));
    if (isSqlServer)
        checkForSqlcmd(dialectOf(session));
    SqlPlusScript client;
    bool rollsBackOnError = false;
    SqlScriptReader pieces(dialectOf(session), script);
    StatementOutcome place;
    for (;;) {
        // Asked anew for each piece, since the dialect comes from the session's state and the
        // statement before may have changed that.
        place.dialect = dialectOf(session);
        const std::optional<SqlPiece> piece = pieces.next(place.dialect);
        if (!piece)
            return true;
        if (piece->kind == PieceKind::Comment)
            continue;
        // Client commands raise the number as well, though comments do not, so the numbers in the
        // log can have gaps.
        ++place.statement;
        // checkForSqlcmd() has already refused those that matter, so what is left has nothing to
        // send.
        if (isSqlServer && piece->kind == PieceKind::ClientCommand)
            continue;
        if (isOracle && piece->kind == PieceKind::ClientCommand) {
            const SqlPlusCommand command
                = client.follow(QStringView(script).sliced(piece->start, piece->length));
            // An EXIT is no error: the pieces behind it are not read, and runAndCommit() finds in
            // rollsBack what to do with the open work.
            if (command.kind == SqlPlusCommand::Exit) {
                rollsBack = command.rollsBack;
                return true;
            }
            // place still describes the last statement here, because start and length are set only
            // further down. The warning goes to that statement's outcome.
            if (command.kind == SqlPlusCommand::Repeat) {
                log->warn(unrepeatedNote(QStringView(script).mid(place.start, place.length)));
            } else if (command.kind != SqlPlusCommand::Nothing) {
                // Holds until the next command of this kind, and takes effect only when a
                // statement fails.
                rollsBackOnError = command.rollsBack;
                asksToGoOn = command.kind == SqlPlusCommand::GoOnAfterError;
            }
            continue;
        }
        place.start = piece->start;
        place.length = piece->length;
        log->begin(place, options.lastTableOnly);
        // The log knows this piece by now, so takeFailed() can put the error thrown here on it.
        if (piece->kind != PieceKind::Statement) {
            throw EngineError(EngineError::NotSupported,
                              piece->kind == PieceKind::CopyFromStdin
                                  ? u"COPY FROM STDIN is not supported here."_s
                                  : u"Commands of the server's own command-line "
                                    "client are not supported here."_s);
        }
        if (!runPiece(session, place)) {
            rollsBack = rollsBackOnError;
            return false;
        }
    }
}

Dialect ScriptRun::dialectOf(const EngineSession &session) const
{
    return session.state().dialect(row.dialect().engine);
}

void ScriptRun::note(EngineSession &session, const StatementInfo &info)
{
    // Explaining a statement does not leave in the session what running it would, so such a run
    // sets no mark.
    if (isUsers && info.marksSession && !options.explains)
        session.setMarked(true);
    const bool isOpen = session.state().transaction != TransactionState::None;
    // Asked after the statement has run: in an open transaction its write is only pending,
    // otherwise it is done for good.
    if (info.role == StatementRole::Write || info.role == StatementRole::Alone)
        (isOpen ? progress.writesInTransaction : progress.hasWritten) = true;
    // With no transaction open any more, pending writes are settled. After BEGIN, INSERT and
    // COMMIT hasWritten becomes true, while a ROLLBACK in place of the COMMIT just drops the
    // pending write.
    if (!isOpen) {
        progress.isInUsersTransaction = false;
        const bool isRolledBack = info.verb == "ROLLBACK"_L1;
        progress.hasWritten
            = progress.hasWritten || (progress.writesInTransaction && !isRolledBack);
        progress.writesInTransaction = false;
    }
}

// False when an error ended the run.
bool ScriptRun::runPiece(EngineSession &session, const StatementOutcome &place)
{
    QElapsedTimer clock;
    clock.start();
    const QStringView text = QStringView(script).mid(place.start, place.length);
    const QStringView rest = QStringView(script).sliced(place.start + place.length);
    const bool isReadBack = rules->isReadBack(place.dialect, rest);
    const StatementInfo info = statementInfo(place.dialect, text);
    // Stays false after the first piece that is something else, and is set before sending so that
    // a failed statement counts too.
    progress.isPlainRead &= info.role == StatementRole::PlainRead;
    ResultSink sink({options.rowLimit, options.byteLimit, keepRows});
    std::optional<EngineError> error;
    bool inTransaction = false;
    try {
        // The database for the rest of the script could not be entered, so this statement fails
        // without being sent and the run ends with it.
        if (shutOut)
            throw EngineError(*shutOut);
        // When the rules return false the statement is neither sent nor noted, but an outcome is
        // still logged for it below.
        if (rules->prepare(session, text, info)) {
            // Without autocommit the transaction begins only at the first statement that may write
            // or needs one, so plain reads in front of it leave none open.
            if (row.transaction.begin && !autoCommit && (mayWrite(info) || info.needsTransaction)
                && session.state().transaction == TransactionState::None)
                session.beginTransaction(QString::fromLatin1(row.transaction.begin));
            // An engine without words to begin opens its transaction with the write itself. The
            // state still says None before sending, so the role has to tell.
            inTransaction = session.state().transaction != TransactionState::None
                || (!row.transaction.begin && info.role == StatementRole::Write);
            // Runs once, right before the first statement that may write, and inside the
            // transaction if one was just begun.
            if (options.checkBeforeWriting && !progress.isChecked && mayWrite(info)) {
                options.checkBeforeWriting(*catalog, session);
                progress.isChecked = true;
            }
            send(session, {.text = text, .plainRead = mayEndEarly(info), .isReadBack = isReadBack},
                 rest, sink);
            note(session, info);
        }
    } catch (const EngineError &failure) {
        error = failure;
        // The server counts from the start of the statement: position 7 in one that starts at 120
        // becomes 127 in the script. A negative position means none and stays.
        if (error->position >= 0)
            error->position += place.start;
        // A Cancel or a time-out cuts the link of a server that does not answer.
        const bool isCut = error->kind == EngineError::LinkLost || !session.isOpen();
        if (isCut && inTransaction && info.role != StatementRole::Transaction
            && rules->isUndoneWithTransaction(info))
            noteLostTransaction(*error);
        // The state from before the run went with the link, so the outcome shows the session's
        // own.
        if (isCut)
            transactionBehind.reset();
        progress.mayHaveRun = error->mayHaveRun;
        // The mark is cleared so that the same loss is not told twice. A run that nobody asked for
        // leaves it set.
        if (error->kind == EngineError::LinkLost && session.state().isMarked
            && !options.isUnasked) {
            error->hint = marksLostNote();
            session.setMarked(false);
        }
        if (asksToGoOn && error->hint.isEmpty() && !nextStatement(place.dialect, rest).isEmpty()) {
            error->hint
                = u"The first error ends a run here, whatever WHENEVER SQLERROR says: "
                  "nothing behind this statement has run. An import of the script goes on."_s;
        }
    }

    StatementOutcome outcome = place;
    outcome.warning = sink.warning();
    if (outcome.warning.isEmpty() && !error && !isReadBack)
        outcome.warning = warningOf(session, text, info);
    outcome.database = session.state().database;
    outcome.transaction = transactionBehind.value_or(session.state().transaction);
    outcome.milliseconds = clock.elapsed();
    // One statement can give several results. Each becomes an outcome of its own with the same
    // place, time and warning.
    for (const StatementResult &result : sink.results()) {
        outcome.table = result.table;
        outcome.count = result.count;
        outcome.moreRows = result.moreRows;
        log->append(outcome);
    }
    // An error gets its own entry behind the results that came before it: two tables and then a
    // failure make three. Being the last one, it also keeps takeFailed() from adding another.
    if (error || sink.results().isEmpty()) {
        StatementOutcome end = place;
        end.database = outcome.database;
        end.transaction = outcome.transaction;
        end.milliseconds = outcome.milliseconds;
        end.error = error;
        if (!error)
            end.warning = outcome.warning;
        log->append(end);
    }
    return !error;
}

// The statement has succeeded, whatever becomes of the question.
QString ScriptRun::warningOf(EngineSession &session, QStringView text,
                             const StatementInfo &info) const
{
    try {
        return rules->warning(session, text, info);
    } catch (const EngineError &) {
        return {};
    }
}

void ScriptRun::send(EngineSession &session, const EngineSession::Statement &statement,
                     QStringView rest, ResultSink &sink)
{
    // Asked before the statement is sent, but used only if run() has not thrown.
    const std::optional<QString> entered
        = rules->databaseToEnter(session, dialectOf(session), statement.text);
    session.run(statement, sink);
    // CockroachDB creates one in a transaction, which a new link would lose. And whoever writes the
    // database in front of its tables does not mean to be in it.
    if (!entered || session.state().transaction != TransactionState::None
        || namesDatabase(dialectOf(session), rest, *entered))
        return;
    // Where moving means a new link, the session's marks would be lost, which is worth it only if
    // another statement follows.
    const bool losesMarks = session.state().isMarked && session.movesByConnecting();
    if (losesMarks && nextStatement(dialectOf(session), rest).isEmpty()) // for nothing
        return;
    enterCreated(session, *entered, sink);
}

// The database is there, also when the server lets nobody in. Only what follows must not run
// elsewhere.
void ScriptRun::enterCreated(EngineSession &session, const QString &database, ResultSink &sink)
{
    // Read before the move, since the session's state is a different one behind it.
    const bool losesMarks = session.state().isMarked && session.movesByConnecting();
    try {
        session.useDatabase(database); // also when one of that name was dropped under the session
        if (losesMarks)
            sink.addWarning(marksLostNote());
    } catch (const EngineError &error) {
        // Either the server itself refused, or the connect failed while the present link still
        // works. Other errors, such as a Cancel, go up and become the statement's own.
        const bool isShutOut = error.kind == EngineError::Server
            || (error.kind == EngineError::ConnectFailed && session.isOpen()
                && session.isLinkAlive());
        if (!isShutOut)
            throw;
        // The CREATE stays a success with a warning, and runPiece() throws this error in front of
        // the next statement.
        shutOut
            = EngineError(EngineError::Server,
                          u"The database was created, but cannot be entered: "_s + error.message);
        sink.addWarning(shutOut->message);
    }
}
