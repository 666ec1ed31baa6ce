/*
 * Runs texts, row changes and the end of transactions in one database session, one after the
 * other, and tells listeners what became of them. A flow waits until the session is free, holds a
 * Turn while it works, and the end of the Turn emits runningChanged, which wakes those that wait.
 * execute may rewrite the text on a worker, connects if needed, runs it and builds the
 * QueryResultState on a worker again. What a run did to transaction and schema goes out through
 * tellAbout; a failure goes through noteFailure, which refuses the statements still waiting in the
 * queue.
 */
#include "sessions/query_results_notifier.h"

#include "flow/flow.h"
#include "flow/next_signal.h"
#include "flow/on_worker.h"
#include "sessions/database_session.h"
#include "sql/format.h"
#include "sql/statement.h"
#include "store/history/query_history_notifier.h"
#include "ui/settings_notifier.h"

#include <QElapsedTimer>

using namespace Qt::StringLiterals;

// More than anybody reads; what lies behind it would only fill the memory.
static constexpr qint64 mostRows = 1'000'000;
static constexpr qint64 mostBytes = qint64(1) << 30;

// Holds the session's turn; the next text may begin when it is gone.
class QueryResultsNotifier::Turn
{
public:
    explicit Turn(QueryResultsNotifier &results, bool inDialog = false)
        : m_results(&results)
    {
        // The state of the run before is replaced first and the signal comes last, so that
        // listeners see the new run complete. The fresh token matters: with the old one, an
        // earlier cancel would also stop this run.
        results.m_runningInDialog = inDialog;
        results.m_cancel = CancelToken();
        results.m_endingFailure.clear();
        results.m_running = true;
        results.m_shortRun.start();
        Q_EMIT results.runningChanged();
    }
    ~Turn()
    {
        // A flow may still hold its Turn when the notifier is already destroyed; the QPointer is
        // null then.
        if (!m_results)
            return;
        // Cleared before the signals, because the waiting flows ask for it as soon as they wake.
        m_results->m_running = false;
        m_results->m_shortRun.stop();
        Q_EMIT m_results->runningLongChanged();
        Q_EMIT m_results->runningChanged();
    }
    Q_DISABLE_COPY_MOVE(Turn)

private:
    const QPointer<QueryResultsNotifier> m_results;
};

// The outcome carries nothing but the error. Its database stays empty, and execute fills in the
// one that the request was meant for.
static QList<StatementOutcome> failure(EngineError error)
{
    StatementOutcome outcome;
    outcome.error = std::move(error);
    return {outcome};
}

QueryResultsNotifier::QueryResultsNotifier(DatabaseSession &session, SettingsNotifier &settings,
                                           QueryHistoryNotifier &history)
    : QObject(&session)
    , m_session(session)
    , m_settings(settings)
    , m_history(history)
{
    m_shortRun.setSingleShot(true);
    // Turn starts the timer and its end stops it, so the timeout comes only for runs that take 200
    // ms or longer.
    m_shortRun.setInterval(200);
    connect(&m_shortRun, &QTimer::timeout, this, &QueryResultsNotifier::runningLongChanged);
    connect(&session, &DatabaseSession::statusChanged, this, [this] {
        // Notices a transaction that went away with its connection while it may have held changes.
        // The flag is cleared before the signal, so that one loss is told once, however many
        // status changes follow.
        if (!m_mayHoldChanges || m_session.hasOpenTransaction())
            return;
        m_mayHoldChanges = false;
        if (!m_running) // else the run tells what became of it
            Q_EMIT transactionEnded(TransactionEnd::RolledBack);
    });
}

QueryResultsNotifier::~QueryResultsNotifier()
{
    // The adapter got this token with the run, and nobody is left to use the result.
    m_cancel.cancel();
}

void QueryResultsNotifier::cancel()
{
    refuseWaiting(0, u"was cancelled"_s); // even if the running one ends well before it hears of it
    if (!m_running || m_cancel.isCancelled())
        return;
    // The running flow hears of it through the token. m_running stays true until its Turn ends;
    // the signal below is sent nevertheless, so that waiting flows wake and find their refusals.
    m_cancel.cancel();
    // connectToDatabase does not get the token, so closing the session is what ends the attempt.
    // connectIfNeeded then finds the token cancelled.
    if (m_session.status() == DatabaseSession::Connecting)
        m_session.close();
    Q_EMIT runningChanged();
}

// Takes back what the asker has waiting and leaves the running statement alone; false when there
// is nothing to take back. Whatever waits behind the asker's first statement is refused as well.
// With B1, A1, B2 and A2 waiting, withdrawing A cancels A1 and A2, refuses B2 and leaves B1 in the
// queue.
bool QueryResultsNotifier::withdraw(const QObject *asker)
{
    const auto isOwn = [asker](const std::shared_ptr<Waiting> &waiting) {
        return waiting->asker == asker && waiting->refusal.isEmpty();
    };
    const auto own = std::ranges::find_if(m_waiting, isOwn);
    if (own == m_waiting.end())
        return false;
    // The asker's own statements are marked first: refuseWaiting keeps a refusal that is already
    // there, and would otherwise tell them of a statement before them.
    for (const auto &waiting : std::as_const(m_waiting)) {
        if (isOwn(waiting))
            waiting->refusal = u"The statement was cancelled."_s;
    }
    refuseWaiting(own - m_waiting.begin(), u"was cancelled"_s);
    Q_EMIT runningChanged();
    return true;
}

// Only writes the refusals. The flows read them when runningChanged wakes them, from the caller or
// from the end of the running Turn.
void QueryResultsNotifier::refuseWaiting(qsizetype first, const QString &whatHappened)
{
    for (const auto &waiting : m_waiting.sliced(first)) {
        if (waiting->refusal.isEmpty())
            waiting->refusal = u"Nothing was sent: the statement before it %1."_s.arg(whatHappened);
    }
}

QCoro::Task<void> QueryResultsNotifier::waitForTurn()
{
    // A loop, because one signal wakes several flows: the first takes the turn, and the others
    // must find m_running true again and go on waiting. The signal also comes while a run merely
    // is being cancelled.
    while (m_running)
        co_await whileAlive(this, nextSignal(this, &QueryResultsNotifier::runningChanged));
}

// An empty answer means that the caller may take its turn; otherwise it is the reason why the
// statement must not be sent. The entry stands in m_waiting for as long as the flow waits, which
// is how cancel, withdraw and noteFailure reach it.
QCoro::Task<QString> QueryResultsNotifier::waitForSuccess(const QObject *asker)
{
    const auto waiting = std::make_shared<Waiting>(asker);
    m_waiting.append(waiting);
    while (m_running && waiting->refusal.isEmpty())
        co_await whileAlive(this, nextSignal(this, &QueryResultsNotifier::runningChanged));
    m_waiting.removeOne(waiting);
    co_return waiting->refusal;
}

// The words that explain stand before the statement, where the tab has none: an error is told by
// its place in the tab.
static void explainInPlace(QueryRequest &request, const Dialect &dialect)
{
    const QString typed = request.sql;
    request.sql = explainSql(dialect, typed);
    // There is nothing to explain; execute answers with an empty state.
    if (request.sql.isEmpty())
        return;
    const QStringView statement = explainedStatement(dialect, typed);
    // The subtraction of pointers gives an offset only because explainedStatement returns a view
    // into typed itself, not into a copy.
    const PlaceInTab inTab = placeInTab(typed, statement.data() - typed.data(), request.place);
    const PlaceInTab inScript = placeInTab(request.sql, request.sql.indexOf(statement), {});
    request.place = {inTab.line - inScript.line, inTab.column - inScript.column};
}

// Runs on a worker, therefore it works on its own copy of the request and gets the dialect from
// the caller instead of asking the session.
static QueryRequest changed(QueryRequest request, const Dialect &dialect)
{
    request.explains = request.change == QueryRequest::Explain;
    if (request.explains)
        explainInPlace(request, dialect);
    else if (request.change == QueryRequest::Format)
        request.sql = formatSql(dialect, request.sql);
    return request;
}

QCoro::Task<QueryResultState> QueryResultsNotifier::execute(QueryRequest request)
{
    try {
        // What runs before it, or a new link, may lead elsewhere: the text runs in the database
        // that its user sees, or not at all.
        if (request.database.isEmpty())
            request.database = m_session.currentDatabase();
        QString refusal;
        // An unasked run does not enter the queue, so a failure or a cancel before it does not
        // refuse it: it just waits until the session is free.
        if (request.isUnasked)
            co_await whileAlive(this, waitForTurn());
        else
            refusal = co_await whileAlive(this, waitForSuccess(request.asker));
        if (!refusal.isEmpty())
            co_return co_await notSent(std::move(request), refusal);
        // Taken right after the wait, with no other co_await between them, where another flow
        // could take the turn first.
        const Turn turn(*this);
        if (request.change != QueryRequest::None) {
            const auto change
                = [dialect = m_session.dialect(), request] { return changed(request, dialect); };
            request = co_await whileAlive(this, onWorker(change));
            // Leaves before anything is sent, told or put into the history.
            if (request.explains && request.sql.isEmpty())
                co_return QueryResultState();
        }
        const DatabaseAdapter *adapter = m_session.adapter();
        RunStart start{.database = request.database, .place = request.place};
        // effectsOfRun needs the state from before the run. Without an adapter it stays None.
        if (adapter)
            start.transaction = adapter->transactionState();
        // Started before connectAndRun, so the time includes a connect. 400,000 ns become 0 + 1 =
        // 1 ms below.
        QElapsedTimer clock;
        clock.start();
        QList<StatementOutcome> outcomes = co_await whileAlive(this, connectAndRun(request));
        // Comments alone have an empty result.
        if (outcomes.isEmpty()) {
            // From here on the list has at least one entry, which the calls of first() and last()
            // below rely on.
            outcomes.append({.table = ResultTableBuilder({}).take(),
                             .count = 0,
                             .database = m_session.currentDatabase()});
        }
        if (start.database.isEmpty()) // the session had not stood anywhere yet
            start.database = outcomes.first().database;
        // What was refused before it reached a database belongs to the one it was meant for:
        // running it again must not lead elsewhere.
        if (outcomes.last().error && outcomes.last().database.isEmpty())
            outcomes.last().database = request.database;
        // Rounded up: 0 means that nobody knows.
        const auto read = [dialect = m_session.dialect(), sql = request.sql, outcomes,
                           milliseconds = clock.nsecsElapsed() / 1'000'000 + 1, start] {
            return QueryResultState(dialect, sql, outcomes, milliseconds, start);
        };
        const QueryResultState state = co_await whileAlive(this, onWorker(read));
        tellAbout(state.effects());
        if (request.keepInHistory)
            record(state);
        // Still within the Turn: waiting statements have their refusal before the end of the Turn
        // wakes them.
        noteFailure(state.error());
        co_return state;
    } catch (const FlowAbandoned &) {
        co_return QueryResultState();
    }
}

// Makes a result for a statement that was refused while it waited. It takes no turn and needs no
// adapter, and its time of 0 says that nothing was measured.
QCoro::Task<QueryResultState> QueryResultsNotifier::notSent(QueryRequest request, QString refusal)
{
    const auto read = [dialect = m_session.dialect(), request, refusal] {
        // Running this again must explain again.
        const bool explains = request.change == QueryRequest::Explain;
        const QueryRequest meant = explains ? changed(request, dialect) : request;
        QList<StatementOutcome> outcomes = failure(EngineError(EngineError::Cancelled, refusal));
        outcomes.last().database = meant.database;
        outcomes.last().isPlan = meant.explains;
        return QueryResultState(dialect, meant.sql, outcomes, 0,
                                {.database = meant.database, .place = meant.place});
    };
    return onWorker(read);
}

// A failure to connect is the result of the run, never a page in front of the user's text.
QCoro::Task<void> QueryResultsNotifier::connectIfNeeded()
{
    // noteFailure sets the flag when it closes a marked adapter. The exchange clears it, so one
    // run is stopped with this error and the next one connects.
    if (std::exchange(m_hasLostMarks, false))
        throw marksLostError();
    if (m_session.adapter())
        co_return;
    const CancelToken cancel = m_cancel;
    co_await whileAlive(this, m_session.connectToDatabase());
    // Asked before the status, because cancel closes a session that is connecting, and the user
    // would otherwise read that it is not connected.
    if (cancel.isCancelled()) {
        throw EngineError(EngineError::Cancelled, u"The statement was cancelled."_s);
    }
    if (m_session.status() == DatabaseSession::Error) {
        // Copied before close(), after which the session need not hold the text any longer.
        // Closing also takes the session out of its Error status, so the failure appears in the
        // result alone.
        const EngineError error(EngineError::ConnectFailed, m_session.errorText());
        m_session.close();
        throw EngineError(error);
    }
    if (!m_session.adapter()) // closed meanwhile
        throw notConnectedError();
}

QCoro::Task<QList<StatementOutcome>> QueryResultsNotifier::connectAndRun(QueryRequest request)
{
    // execute has already put in the session's database where the request named none, so an empty
    // name means that the session stood nowhere when the text was handed in. Engines that are a
    // file are left out, as run clears their database anyway.
    const bool sawNoDatabase = request.database.isEmpty() && !m_session.profile().engine.isFile();
    if (sawNoDatabase && !m_session.currentDatabase().isEmpty()) {
        co_return failure(EngineError(EngineError::Server,
                                      u"Another run has chosen a database meanwhile. Nothing was "
                                      "sent: run again to go on there."_s));
    }
    try {
        co_await whileAlive(this, connectIfNeeded());
    } catch (const EngineError &error) {
        // Turned into an outcome, so that execute treats a failed connect like a failed statement.
        co_return failure(error);
    }
    co_return co_await run(std::move(request));
}

// Completes the sentence in refuseWaiting, as in "Nothing was sent: the statement before it timed
// out."
static QString whatHappened(const EngineError &error)
{
    switch (error.kind) {
    case EngineError::Cancelled:
        return u"was cancelled"_s;
    case EngineError::TimedOut:
        return u"timed out"_s;
    case EngineError::LinkLost:
        return u"lost its connection"_s;
    default:
        return u"failed"_s;
    }
}

void QueryResultsNotifier::noteFailure(const std::optional<EngineError> &error)
{
    if (!error)
        return;
    refuseWaiting(0, whatHappened(*error));
    // Without an adapter the refusals are all there is to do. Otherwise only a lost link or a
    // failed connect closes the session, so that the next run gets a new connection; after other
    // errors it stays open.
    if (!m_session.adapter())
        return;
    if (error->kind == EngineError::LinkLost || error->kind == EngineError::ConnectFailed) {
        // Read before close(), which lets the adapter go.
        m_hasLostMarks = m_session.adapter()->isMarked();
        m_session.close();
    }
}

QCoro::Task<RowsOutcome> QueryResultsNotifier::changeRows(RowWrite write)
{
    const QPointer<QueryResultsNotifier> guard(this);
    // Copied, because write is moved away further down while the callbacks still need its token.
    const CancelToken cancel = write.cancel;
    try {
        // Serves by its address alone, as the name under which withdraw finds this call in the
        // queue.
        const QObject asker;
        const auto waiting = cancel.onCancel([guard, &asker] {
            if (guard)
                guard->withdraw(&asker);
        });
        const QString refusal = co_await whileAlive(this, waitForSuccess(&asker));
        if (!refusal.isEmpty()) {
            RowsOutcome refused;
            refused.error = EngineError(EngineError::Cancelled, refusal);
            co_return refused;
        }
        const Turn turn(*this, write.inDialog);
        // While the write waited, a cancel took back just this entry; now it must stop the running
        // work. The first callback is still registered, but withdraw no longer finds the asker in
        // the queue and does nothing.
        const auto running = cancel.onCancel([guard] {
            if (guard)
                guard->cancel();
        });
        const bool wasOpen = m_session.hasOpenTransaction();
        const RowsOutcome outcome = co_await whileAlive(this, connectAndWrite(std::move(write)));
        RunEffects effects;
        // A transaction that was open before the write and is gone after it counts as rolled back.
        if (wasOpen && !m_session.hasOpenTransaction())
            effects.transactionEnd = TransactionEnd::RolledBack;
        effects.endedTransaction = outcome.endedTransaction;
        // Set for a failed write too; tellAbout remembers it only while a transaction is open.
        effects.mayHaveWritten = true;
        tellAbout(effects);
        noteFailure(outcome.error);
        co_return outcome;
    } catch (const FlowAbandoned &) {
        RowsOutcome abandoned;
        abandoned.error = notConnectedError();
        co_return abandoned;
    }
}

QCoro::Task<RowsOutcome> QueryResultsNotifier::connectAndWrite(RowWrite write)
{
    try {
        co_await whileAlive(this, connectIfNeeded());
        const std::chrono::seconds timeout(int(m_settings.queryTimeout()));
        // The token of the Turn, not the one in write: cancel() reaches it directly, and the
        // caller's token through the callback in changeRows.
        RowWriteOptions options{write.autoCommit, timeout, m_cancel};
        co_return co_await m_session.adapter()->changeRows(
            std::move(write.source), std::move(write.changes), std::move(options));
    } catch (const EngineError &error) {
        RowsOutcome refused;
        refused.error = error;
        co_return refused;
    }
}

// Needs a standing connection and neither makes one nor waits for a turn. As this is no coroutine,
// the error is thrown at the call, not at the co_await.
QCoro::Task<EditSource> QueryResultsNotifier::editSource(QueryResultState state)
{
    if (!m_session.adapter())
        throw notConnectedError();
    return m_session.adapter()->editSource(state.outcome(), state.statement());
}

QCoro::Task<QList<StatementOutcome>> QueryResultsNotifier::run(QueryRequest request)
{
    DatabaseAdapter *const adapter = m_session.adapter();
    if (!adapter)
        co_return failure(notConnectedError());
    // The session is its file, whatever path an older tab was saved with.
    if (m_session.profile().engine.isFile())
        request.database.clear();
    RunOptions options{.rowLimit = mostRows,
                       .byteLimit = mostBytes,
                       .lastTableOnly = true,
                       .timeout = std::chrono::seconds(int(m_settings.queryTimeout())),
                       .cancel = m_cancel};
    options.isUnasked = request.isUnasked;
    options.database = std::move(request.database);
    // The tab's switch only decides whether its runs open a transaction. While one is open, every
    // statement belongs to it.
    adapter->setAutoCommit(request.autoCommit);
    if (request.explains)
        co_return co_await adapter->explain(request.sql, options);
    QList<StatementOutcome> outcomes
        = co_await whileAlive(this, adapter->run(request.sql, options));
    // The tab's database may be gone, and the text the one that brings it back.
    const bool isShutOut = !outcomes.isEmpty() && outcomes.last().statement < 0
        && outcomes.last().error && outcomes.last().error->kind == EngineError::Server
        && outcomes.last().error->message != marksLostError().message; // which the user must read
    // A negative statement index means that no statement was reached, so the second run repeats
    // nothing. The pointer is compared because the session may have dropped the adapter during the
    // await. The retry names no database and is made once.
    if (!isShutOut || adapter != m_session.adapter()
        || !beginsAtServerLevel(m_session.dialect(), request.sql, options.database))
        co_return outcomes;
    options.database.clear();
    co_return co_await adapter->run(request.sql, options);
}

QCoro::Task<TransactionAnswer> QueryResultsNotifier::commit()
{
    // The words come from the engine's row, so an engine that ends transactions in its own way
    // needs no branch here.
    return endTransaction(u"Commit"_s, m_session.profile().engine.row().transaction.commit);
}

QCoro::Task<TransactionAnswer> QueryResultsNotifier::rollback()
{
    return endTransaction(u"Rollback"_s, m_session.profile().engine.row().transaction.rollback);
}

// Without an answer nothing has failed for certain.
static QString failureOfEnding(const QString &name, const EngineError &error, TransactionEnd end)
{
    QString text = name + u" failed: "_s + error.message;
    if (error.mayHaveRun && end == TransactionEnd::Unknown) {
        text = u"The commit may have been carried out. The connection ended before the server "
               "confirmed it."_s;
    }
    if (error.mayHaveRun && end == TransactionEnd::RolledBack)
        text = transactionLostError().message;
    // The hint follows whichever text was chosen above, but for a lost link only.
    const bool tellsMore = error.kind == EngineError::LinkLost && !error.hint.isEmpty();
    return tellsMore ? text + u' ' + error.hint : text;
}

QCoro::Task<TransactionAnswer> QueryResultsNotifier::endTransaction(QString name,
                                                                    const char *statement)
{
    try {
        // Not waitForSuccess: the user's commit or rollback must not be refused because the
        // statement before it failed.
        co_await whileAlive(this, waitForTurn());
        const Turn turn(*this);
        // Where the session stands: another database would be another connection.
        QueryRequest request;
        request.sql = QString::fromLatin1(statement);
        const QString sql = request.sql;
        const Dialect dialect = m_session.dialect();
        const TransactionState before = m_session.adapter()
            ? m_session.adapter()->transactionState()
            : TransactionState::None;
        // Goes to run directly and so never connects: a new connection would have no transaction
        // to end. Without an adapter the answer is the error that run gives.
        const QList<StatementOutcome> outcomes = co_await whileAlive(this, run(std::move(request)));
        noteFailure(outcomes.isEmpty() ? std::nullopt : outcomes.last().error);
        const RunEffects effects = effectsOfRun(dialect, sql, outcomes, before);
        tellAbout(effects);
        TransactionAnswer answer;
        if (!outcomes.isEmpty())
            answer.warning = outcomes.last().warning;
        if (!outcomes.isEmpty() && outcomes.last().error)
            answer.failure = failureOfEnding(name, *outcomes.last().error, effects.transactionEnd);
        // Empty after a success. A failure stays until the next Turn clears it.
        m_endingFailure = answer.failure;
        co_return answer;
    } catch (const FlowAbandoned &) {
        TransactionAnswer abandoned;
        abandoned.failure = notConnectedError().message;
        co_return abandoned;
    }
}

void QueryResultsNotifier::tellAbout(const RunEffects &effects)
{
    if (effects.transactionEnd != TransactionEnd::None)
        Q_EMIT transactionEnded(effects.transactionEnd);
    if (effects.endedTransaction)
        Q_EMIT transactionEndedByStatement();
    // Until its transaction ends, nobody but the editor's session sees a change.
    const bool isOpen = m_session.hasOpenTransaction();
    // A CREATE TABLE in an open transaction emits schemaChanged at once and is remembered. The
    // COMMIT changes no schema itself, but closes the transaction, and the signal goes out again
    // for those who could not see the table before. The old flag must be read before the next line
    // overwrites it.
    const bool becameVisible = m_schemaChangeWaits && !isOpen;
    m_schemaChangeWaits = isOpen && (m_schemaChangeWaits || effects.changedSchema);
    // If a transaction ended in this run, what it held is settled, even when the run has opened
    // another one. Changes then count as held only if this run may have written.
    const bool heldChanges = m_mayHoldChanges && effects.transactionEnd == TransactionEnd::None;
    m_mayHoldChanges = isOpen && (heldChanges || effects.mayHaveWritten);
    if (effects.changedSchema || becameVisible)
        Q_EMIT schemaChanged();
    if (!effects.createdDatabase.isEmpty())
        Q_EMIT databaseCreated(effects.createdDatabase);
}

void QueryResultsNotifier::record(const QueryResultState &state)
{
    // Masked, such a text could be run again and set the mask as the password.
    if (state.effects().setsPassword)
        return;
    // A count of -1, for a server that names none, is stored as 0. The error may be dereferenced
    // because failed() is asked first.
    m_history.addEntry({.connectionName = m_session.name(),
                        .query = state.sql(),
                        .succeeded = !state.failed(),
                        .milliseconds = state.milliseconds(),
                        .rowCount = qMax<qint64>(0, state.count()),
                        .errorMessage = state.failed() ? state.error()->message : QString()});
}
