/*
 * Runs the steps of a blocking database session and gathers what each statement yields. Connecting
 * and running both go through enter(), then the engine's virtual function, then leave(); the mutex
 * guards phase and interruption, but is free while the engine works. interrupt() comes from
 * another thread: it records the reason and, for a running statement, starts one thread that
 * repeats the request to stop and one that cuts the link when patience ends. explain() then
 * decides whether the caller sees the engine's error or the recorded reason. That reason stays in
 * force until beginStep(), so further calls of the same step fail in enter().
 */
#include "engines/engine_session.h"

#include "flow/descriptor.h"
#include "flow/loose_threads.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

// How long a server may take to confirm that a statement has ended before its link is cut.
static constexpr std::chrono::seconds stopPatience{5};

// And how long the call may then still take to return.
static constexpr std::chrono::seconds severPatience{5};

// A request that reached the server before the statement did is lost; then it is sent again.
static constexpr std::chrono::milliseconds stopPause{200};

// No count reaches this, so wantsRow() gets by with the same two comparisons whether there is a
// limit or not.
static constexpr qint64 noStop = std::numeric_limits<qint64>::max();

// 8 MiB, or 8388608 bytes. The size is tested before a row is added, so the last row can take a
// batch beyond it.
static constexpr qint64 batchBytes = 8 << 20;

ResultTableBuilder &ResultSink::beginTable(QList<ResultColumn> columns)
{
    m_builder = std::make_unique<ResultTableBuilder>(std::move(columns));
    m_droppedRows = 0;
    // With a limit of 100, wantsRow() lets 100 rows in; from the next one on it goes to
    // wantsRowAtStop(), which drops and counts.
    m_rowStop = m_limits.rows > 0 ? m_limits.rows : noStop;
    m_byteStop = m_limits.bytes > 0 ? m_limits.bytes : noStop;
    // At a stop of 0 even the first row is refused, so rows are counted as dropped and none is
    // built.
    if (!m_limits.keepRows)
        m_rowStop = 0;
    // For a consumer the stops mean the end of a batch, not a limit: wantsRowAtStop() hands the
    // batch on and reading continues.
    if (m_consumer) {
        m_consumer(m_builder->take());
        m_rowStop = ResultTableBuilder::chunkRows;
        m_byteStop = batchBytes;
    }
    return *m_builder;
}

bool ResultSink::wantsRowAtStop()
{
    if (m_consumer) {
        m_consumer(m_builder->take());
        return true;
    }
    ++m_droppedRows;
    return false;
}

void ResultSink::endTable()
{
    // The rest that filled no batch. When it is empty nothing is sent, since the consumer has had
    // the columns from beginTable().
    if (m_consumer && m_builder->rowCount() > 0)
        m_consumer(m_builder->take());
    StatementResult result;
    result.count = m_builder->rowCount();
    result.table = m_builder->take();
    // Of 1500 rows under a limit of 1000 the count is 1000 and moreRows is true. With keepRows
    // false the count becomes 1500, taken from the dropped ones, and moreRows stays false.
    result.moreRows = m_limits.keepRows && m_droppedRows > 0;
    if (!m_limits.keepRows)
        result.count = m_droppedRows;
    m_results.append(std::move(result));
    m_builder.reset();
}

void ResultSink::addWarning(const QString &text)
{
    if (++m_warnings == 1)
        m_firstWarning = text;
}

QString ResultSink::warning() const
{
    // Three warnings give the first text with "(and 2 more)"; a single one stands without an
    // addition.
    return m_warnings < 2
        ? m_firstWarning
        : u"%1 (and %2 more)"_s.arg(m_firstWarning, QString::number(m_warnings - 1));
}

void ResultSink::addCount(qint64 affectedRows)
{
    m_results.append(StatementResult{.count = affectedRows});
}

// Some client libraries take a list of hosts for as many places to log in, and "name=value" for
// settings of theirs. A changed profile could so lead the password elsewhere.
static void requireOneHost(const QString &host)
{
    // Only "://" is refused, not a colon alone, so an IPv6 address like ::1 passes. So does an
    // empty host, which a file database has.
    const bool isOne = host.indexOf(u',') < 0 && host.indexOf(u';') < 0 && host.indexOf(u'=') < 0
        && !host.contains("://"_L1);
    if (!isOne) {
        throw EngineError(
            EngineError::ConnectFailed,
            u"\"%1\" is not a host. Enter the name or the address of one server."_s.arg(host));
    }
}

// Errors are held back until leave() has ended the phase. An interruption then outranks them, and
// success too: a link that was opened in spite of it is closed again.
void EngineSession::connectTo(const ServerLogin &login, const QString &database)
{
    enter(Phase::Connecting);
    std::exception_ptr failure;
    try {
        requireOneHost(login.host);
        open(login, database);
    } catch (const EngineError &) {
        failure = std::current_exception();
    } catch (const std::exception &error) {
        failure = std::make_exception_ptr(
            EngineError(EngineError::ConnectFailed, QString::fromUtf8(error.what())));
    }
    leave();
    std::optional<EngineError> interruption;
    {
        // Copied under the lock, because another thread may write it; close() then runs without
        // holding the mutex.
        const std::lock_guard lock(m_mutex);
        interruption = m_interruption;
    }
    if (interruption) {
        close();
        throw *interruption;
    }
    if (failure)
        std::rethrow_exception(failure);
    // Reached only with a new link, so a failed connect leaves the former state as it was. Unlike
    // refreshState(), this does not carry the user's mark over to the new session.
    m_state = readState();
    m_hasState = true;
}

void EngineSession::close()
{
    closeLink();
    m_state.transaction = TransactionState::None;
}

void EngineSession::closeIn(const QString &database)
{
    close();
    m_state.database = database;
}

void EngineSession::moveTo(const QString &database)
{
    if (database == m_state.database)
        return;
    // A Failed transaction is refused like an Open one: it also has to be rolled back first.
    if (m_state.transaction != TransactionState::None) {
        throw EngineError(EngineError::TransactionOpen, u"Commit or roll back first."_s);
    }
    try {
        useDatabase(database);
    } catch (EngineError &error) {
        // Only that database is out of reach: the session still stands where it was.
        if (error.kind == EngineError::ConnectFailed && isOpen() && isLinkAlive())
            error.kind = EngineError::Server;
        throw;
    }
}

void EngineSession::run(const Statement &statement, ResultSink &sink)
{
    // Tested before perform(), so nothing is sent and the session remains as it was.
    if (statement.text.contains(QChar::Null) || statement.bytes.contains('\0')) {
        // Client libraries end there: a DELETE would lose its WHERE.
        throw EngineError(EngineError::NotSupported,
                          u"The statement contains a character U+0000."_s);
    }
    perform(statement.plainRead, [&] { runStatement(statement, sink); });
}

qint64 EngineSession::insertRows(const InsertTarget &target, const ResultTable &rows)
{
    qint64 count = 0;
    perform(false, [&] { count = writeRows(target, rows); });
    return count;
}

qint64 EngineSession::writeRows(const InsertTarget &, const ResultTable &)
{
    throw EngineError(EngineError::NotSupported, u"This engine does not import rows yet."_s);
}

// The work may throw only EngineError or std::bad_alloc: another exception would skip leave() and
// the phase would stay Running. The error is passed on last, once the link is closed or the state
// read anew.
void EngineSession::perform(bool plainRead, const std::function<void()> &work)
{
    if (!isOpen())
        throw notConnectedError();
    enter(Phase::Running);
    std::optional<EngineError> failure;
    try {
        work();
    } catch (const EngineError &error) {
        failure = error;
    } catch (const std::bad_alloc &) {
        failure
            = EngineError(EngineError::Server, u"The result needs more memory than there is."_s);
        // A plain read leaves nothing behind; after anything else the caller has to reckon with
        // its effects.
        failure->mayHaveRun = !plainRead;
    }
    const bool severed = leave();
    // A cut link counts only together with an error. When the work returned normally, its result
    // stands.
    const bool lost = failure && (severed || failure->kind == EngineError::LinkLost);
    if (lost)
        close();
    else
        refreshState();
    if (failure)
        throw explain(*failure, severed);
}

void EngineSession::refreshState()
{
    // The mark comes from setMarked(), not from the engine, so it has to survive the fresh
    // reading.
    const bool isMarked = m_state.isMarked;
    m_state = readState();
    m_state.isMarked = isMarked;
}

std::shared_ptr<const ResultTable> EngineSession::query(const QString &statement)
{
    ResultSink sink;
    run({.text = statement}, sink);
    // Searched from the end, past results without columns: a table followed by a mere count still
    // gives the table.
    for (auto result = sink.results().crbegin(); result != sink.results().crend(); ++result) {
        if (result->table)
            return result->table;
    }
    return ResultTableBuilder({}).take();
}

QStringList EngineSession::ask(const QString &question)
{
    const auto answer = query(question);
    QStringList cells;
    for (int column = 0; column < answer->columns().size(); ++column) {
        if (!answer->cell(0, column).isNull())
            cells.append(answer->cell(0, column).toText());
    }
    // Cells that are NULL were left out above, so two columns with one NULL give 1 < 2 and the
    // question counts as unanswered.
    if (cells.isEmpty() || cells.size() < answer->columns().size()) {
        throw EngineError(EngineError::Server,
                          u"The server did not answer a question about the session."_s);
    }
    return cells;
}

qint64 EngineSession::execute(const QString &statement)
{
    ResultSink sink(ResultSink::Limits{.keepRows = false});
    run({.text = statement}, sink);
    // Only the last result counts, and the -1 for "none named" becomes 0. For a statement with a
    // table this is the number of its rows.
    return sink.results().isEmpty() ? 0 : std::max(qint64(0), sink.results().last().count);
}

void EngineSession::beginStep()
{
    const std::lock_guard lock(m_mutex);
    m_interruption.reset();
}

void EngineSession::enter(Phase phase)
{
    const std::lock_guard lock(m_mutex);
    if (m_interruption)
        throw *m_interruption;
    m_phase = phase;
    m_severed = false;
    m_isLeaving = false;
    m_stopping = 0;
    // The first phase gets 1, which leaves 0 free in m_stopping to mean that no request is on its
    // way.
    ++m_entered;
}

bool EngineSession::leave()
{
    std::unique_lock lock(m_mutex);
    // Keeps the stopping thread from sending another request; the notification wakes it from its
    // pause.
    m_isLeaving = true;
    m_changed.notify_all();
    // A request to stop that is still on its way would end the next statement.
    m_changed.wait(lock, [this] { return m_stopping == 0 || m_severed; });
    m_phase = Phase::Idle;
    // This copy of the socket is the session's own. The -1 keeps a later interrupt() from shutting
    // down whatever gets that number next.
    if (m_connecting >= 0)
        ::close(std::exchange(m_connecting, -1));
    // Wakes the watcher of interrupt(), which waits for the phase to change.
    m_changed.notify_all();
    return m_severed;
}

EngineSession::ConnectWait EngineSession::waitWhileConnecting(int socket, short events,
                                                              const QDeadlineTimer &end)
{
    const auto isInterrupted = [this] {
        const std::lock_guard lock(m_mutex);
        return m_interruption.has_value();
    };
    keepFromPrograms(socket); // not every library does
    {
        // A handle of its own: the library may close the socket at any time, and its number could
        // then be that of another one.
        const std::lock_guard lock(m_mutex);
        // open() may wait more than once, so the copy from the last time is closed before a new
        // one takes its place.
        if (m_connecting >= 0)
            ::close(m_connecting);
        m_connecting = fcntl(socket, F_DUPFD_CLOEXEC, 0);
    }
    pollfd link{socket, events, 0};
    int ready = 0;
    do {
        // An interruption from before the copy existed found no socket to shut down, so it has to
        // be noticed here.
        if (isInterrupted())
            return ConnectWait::Interrupted;
        // After a signal only the rest of the time is waited for. A deadline set to forever gives
        // -1, which poll() takes as no limit.
        ready = poll(&link, 1, int(end.remainingTime()));
    } while (ready < 0 && errno == EINTR);
    // The shutdown() in interrupt() also makes the socket ready, so being ready alone does not
    // tell that the connect went on.
    if (isInterrupted())
        return ConnectWait::Interrupted;
    return ready == 0 ? ConnectWait::TimedOut : ConnectWait::Ready;
}

std::optional<EngineError> EngineSession::lossOf() const
{
    {
        const std::lock_guard lock(m_mutex);
        // Stop asked for at 0 s, link cut at 5 s: if the call has still not returned at 10 s, the
        // session is given up.
        if (m_phase != Phase::Running || !m_severed || !m_patience.hasExpired())
            return std::nullopt;
    }
    // explain() takes the same mutex, which is not recursive, so the lock above has to be released
    // by now.
    return explain(EngineError(EngineError::LinkLost), true);
}

EngineError EngineSession::explain(const EngineError &error, bool severed) const
{
    const std::lock_guard lock(m_mutex);
    // An ordinary error that arrived before the request took effect is no result of the
    // interruption and keeps its own words.
    if (m_interruption && (severed || error.kind == EngineError::Cancelled)) {
        EngineError reason = *m_interruption;
        reason.mayHaveRun = severed;
        if (severed) {
            reason.detail = u"The server did not confirm the end of the statement, so "
                            "the connection was closed. The statement may have been "
                            "carried out."_s;
        }
        return reason;
    }
    EngineError plain = error;
    // Ended by somebody else, such as an administrator: the server's words tell.
    if (error.kind == EngineError::Cancelled)
        plain.kind = EngineError::Server;
    return plain;
}

bool EngineSession::interrupt(const std::shared_ptr<EngineSession> &session,
                              const EngineError &reason)
{
    const std::lock_guard lock(session->m_mutex);
    // The first reason stays, whatever follows while the step is being ended.
    if (!session->m_interruption)
        session->m_interruption = reason;
    if (session->m_connecting >= 0)
        shutdown(session->m_connecting, SHUT_RDWR);
    // One request for each phase is enough. When idle, the recorded reason does the work: the next
    // enter() throws it.
    if (session->m_phase != Phase::Running || session->m_stopping != 0)
        return session->m_phase == Phase::Connecting;

    const quint64 own = session->m_entered;
    // Set here and not in the thread, so that leave() waits for the request even if the thread has
    // not started yet. Both threads hold the shared pointer, which keeps the session alive for
    // them.
    session->m_stopping = own;
    LooseThreads::start([session, own] {
        std::unique_lock lock(session->m_mutex);
        const auto isOver = [&] {
            return session->m_isLeaving || session->m_severed || session->m_stopping != own;
        };
        while (!isOver()) {
            // stop() may block, and leave() and the watcher need the mutex meanwhile.
            lock.unlock();
            session->stop();
            lock.lock();
            session->m_changed.wait_for(lock, stopPause, isOver);
        }
        // After a cut leave() no longer waits, so a later phase may have put its own number here
        // by now; that one must stay.
        if (session->m_stopping == own)
            session->m_stopping = 0;
        session->m_changed.notify_all();
    });
    // The request itself may hang, hence a watcher of its own.
    LooseThreads::start([session, own] {
        std::unique_lock lock(session->m_mutex);
        // The next statement may be running before this thread wakes, so the phase alone would not
        // do: the number tells them apart.
        const bool ended = session->m_changed.wait_for(lock, stopPatience, [&] {
            return session->m_phase != Phase::Running || session->m_entered != own;
        });
        if (ended)
            return;
        // Frees leave() from waiting for a request that hangs. The lock is held through sever(),
        // so the phase cannot end and the link be closed between test and cut.
        session->m_severed = true;
        session->m_patience.setRemainingTime(severPatience);
        session->sever();
        session->m_changed.notify_all();
    });
    return false;
}
