/*
 * Lets callers await work on a blocking database session that lives on a thread of its own. Calls
 * become steps in a queue, and one at a time goes to the worker, which opens the link, does the
 * work and signals back the error and the new state. That ends the step and starts the next one. A
 * Cancel, a time-out or a shutdown interrupts the running step, and a worker that is not worth
 * waiting for is cut off and closes by itself. Sessions that wait in other databases lie in a
 * store that the next worker shares.
 */
#include "engines/session_thread.h"

#include "flow/answer.h"
#include "flow/loose_threads.h"

#include <QCoreApplication>
#include <QThread>

using namespace Qt::StringLiterals;

static constexpr std::chrono::milliseconds closePatience{500};

// One call into the queue, from the moment it is made until its caller goes on.
struct SessionStep
{
    std::function<void(EngineSession &)> work;
    StepOptions options;
    // Filled in together with lastState when the step starts, not when it is queued, so that it
    // shows what the steps before have changed.
    ServerLogin login;
    SessionState lastState; // what the session before this one left behind
    bool connects = false;

    CancelToken::Watch watch;
    std::exception_ptr error;
    Answer<bool> end;
};

// Takes the pointer by value: the coroutine's copy keeps the step alive while it waits.
static QCoro::Task<void> endOf(std::shared_ptr<SessionStep> step)
{
    co_await step->end.wait();
    if (step->error)
        std::rethrow_exception(step->error);
}

static void finish(const std::shared_ptr<SessionStep> &step, const std::exception_ptr &error = {})
{
    step->watch = {};
    // Stored before the answer is given, because endOf() reads it as soon as it goes on.
    step->error = error;
    step->end.give(true);
}

static void finish(const std::shared_ptr<SessionStep> &step, const EngineError &error)
{
    finish(step, std::make_exception_ptr(error));
}

// The sessions that wait in other databases for their user's return. They outlive a thread that is
// left alone with a connect that hangs.
class KeptSessions
{
public:
    bool contains(const QString &database) const
    {
        const std::lock_guard lock(m_mutex);
        return m_sessions.contains(database);
    }

    bool isEmpty() const
    {
        const std::lock_guard lock(m_mutex);
        return m_sessions.empty();
    }

    bool isAnyMarked() const
    {
        const std::lock_guard lock(m_mutex);
        return std::ranges::any_of(m_sessions,
                                   [](const auto &kept) { return kept.second->state().isMarked; });
    }

    void put(const QString &database, std::shared_ptr<EngineSession> session)
    {
        const std::lock_guard lock(m_mutex);
        m_sessions.insert_or_assign(database, std::move(session));
    }

    // The session leaves the store, so asking again for the same database gives null.
    std::shared_ptr<EngineSession> take(const QString &database)
    {
        const std::lock_guard lock(m_mutex);
        const auto node = m_sessions.extract(database);
        return node ? node.mapped() : nullptr;
    }

    // Whoever returns there hears that its marks are gone.
    void closeThoseIn(const QStringList &databases)
    {
        const std::lock_guard lock(m_mutex);
        // The entries stay in the map with their links closed, so that state and marks can still
        // be read when one is taken.
        for (const auto &[database, session] : m_sessions) {
            if (databases.contains(database))
                session->close();
        }
    }

private:
    mutable std::mutex m_mutex;
    std::map<QString, std::shared_ptr<EngineSession>> m_sessions; // by their databases
};

// Whoever awaits a step hears of EngineErrors alone.
static std::exception_ptr asEngineError(const std::exception_ptr &failure)
{
    try {
        std::rethrow_exception(failure);
    } catch (const EngineError &) {
        return failure;
    } catch (const std::bad_alloc &) {
        return std::make_exception_ptr(
            EngineError(EngineError::Server, u"There is not enough memory."_s));
    } catch (const std::exception &error) {
        return std::make_exception_ptr(
            EngineError(EngineError::Server, QString::fromUtf8(error.what())));
    } catch (...) {
        return failure;
    }
}

// The half of a SessionThread that lives on the thread itself.
class SessionWorker : public QObject
{
    Q_OBJECT

public:
    SessionWorker(SessionThread::SessionFactory factory, std::shared_ptr<KeptSessions> kept)
        : m_factory(std::move(factory))
        , m_kept(std::move(kept))
    { }

    // The next three are called on the UI thread.

    void beginStep()
    {
        const std::lock_guard lock(m_mutex);
        if (m_session)
            m_session->beginStep();
    }

    // True when nobody should wait for the end of what runs.
    bool interrupt(const EngineError &reason)
    {
        const std::lock_guard lock(m_mutex);
        if (m_session)
            return EngineSession::interrupt(m_session, reason);
        // There is no session yet, as the factory may still be at work. makeSession() throws the
        // reason later, and nobody has to wait for that.
        m_interruption = reason;
        return true;
    }

    std::optional<EngineError> lossOfSession()
    {
        // exchange() may swap the session on the other thread, so even this look at it needs the
        // lock.
        const std::lock_guard lock(m_mutex);
        return m_session ? m_session->lossOf() : std::nullopt;
    }

    void perform(const std::shared_ptr<SessionStep> &step)
    {
        std::exception_ptr error;
        // Where goHome() leads back to: the last known database, unless the session has a state of
        // its own, which is newer.
        QString home = step->lastState.database;
        try {
            // Made inside the try block, so that a failing factory ends the step like any other
            // error.
            if (!m_session)
                makeSession();
            if (m_session->hasState())
                home = m_session->state().database;
            openLink(*step);
            // Only now: the session may have left one of them by this very step.
            if (step->options.freedDatabases && !m_kept->isEmpty())
                m_kept->closeThoseIn(step->options.freedDatabases());
            if (step->work)
                step->work(*m_session);
        } catch (...) {
            error = asEngineError(std::current_exception());
        }
        // Outside of the try block, since the way home is due after failed work as well.
        if (step->options.returns && m_session && m_session->hasState())
            goHome(*step, home);
        const bool hasState = m_session && m_session->hasState();
        Q_EMIT ended(step, error, hasState ? m_session->state() : step->lastState);
    }

    void close()
    {
        if (m_session)
            m_session->close();
        // Set before the thread quits: whoever waits for it needs the session closed, not the
        // thread gone.
        m_closed.set_value();
        thread()->quit();
    }

    // A promise gives out its future only once, so this may be called once for each worker.
    std::shared_future<void> closed() { return m_closed.get_future().share(); }

Q_SIGNALS:
    void ended(const std::shared_ptr<SessionStep> &step, const std::exception_ptr &error,
               const SessionState &state);

private:
    void makeSession()
    {
        // The factory runs without the lock, because it can take long and the UI thread needs the
        // mutex to interrupt.
        std::shared_ptr<EngineSession> session = m_factory();
        const std::lock_guard lock(m_mutex);
        if (m_interruption)
            throw EngineError(*m_interruption);
        m_session = std::move(session);
    }

    void openLink(SessionStep &step)
    {
        const QString wanted = step.options.database.value_or(QString());
        // The link broke since the last step. With a transaction open the step has to fail,
        // because a new link would go on without the statements before. Otherwise it connects
        // again below.
        if (m_session->isOpen() && !m_session->isLinkAlive()) {
            const TransactionState transaction = m_session->state().transaction;
            m_session->close();
            if (transaction != TransactionState::None) {
                EngineError lost = transactionLostError();
                if (forgetMarks(step))
                    lost.hint = marksLostNote();
                throw EngineError(lost);
            }
        }
        if (m_session->isOpen()) {
            if (!wanted.isEmpty())
                moveTo(step, wanted, step.options.returns);
        } else {
            const QString database = wanted.isEmpty() ? step.lastState.database : wanted;
            // The marks belong to a database other than the one to be opened, so this step loses
            // nothing by them. The closed session is put aside for the return there instead of
            // failing the step.
            const bool isMissed = isMarkedElsewhere(database);
            if (isMissed) // whoever returns there hears of it
                m_kept->put(m_session->state().database, m_session);
            else
                tellOfLostMarks(step);
            std::shared_ptr<EngineSession> next = m_kept->take(database);
            // The old session lies in the store now, so another one has to take its place. If it
            // was not put there, it is connected again itself.
            if (!next && isMissed)
                next = m_factory();
            if (next)
                exchange(next);
        }
        if (m_session->isOpen() && !m_session->isLinkAlive()) // it had waited
            m_session->close();
        if (!m_session->isOpen()) {
            tellOfLostMarks(step);
            m_session->connectTo(step.login, wanted.isEmpty() ? step.lastState.database : wanted);
        }
    }

    bool isMarkedElsewhere(const QString &database) const
    {
        const SessionState &state = m_session->state();
        return m_session->movesByConnecting() && state.isMarked && state.database != database;
    }

    // A statement may need what only the old link had, such as the schema to look in.
    void tellOfLostMarks(SessionStep &step)
    {
        if (forgetMarks(step))
            throw marksLostError();
    }

    bool forgetMarks(SessionStep &step)
    {
        // The mark from an earlier worker counts only while this session has no state yet, and
        // only if no session is waiting in that database, for then nothing is lost.
        const bool wasMarked = std::exchange(step.lastState.isMarked, false);
        if (!m_session->hasState())
            return wasMarked && !m_kept->contains(step.lastState.database);
        const bool isMarked = m_session->state().isMarked;
        m_session->setMarked(false);
        return isMarked;
    }

    // Without its link it is there as soon as somebody needs it.
    void goHome(const SessionStep &step, const QString &home)
    {
        // An empty name means that no database was known before the step, so there is nowhere to
        // go back to.
        const bool isThere = home.isEmpty() || m_session->state().database == home;
        if (isThere || m_session->state().transaction != TransactionState::None)
            return;
        // A second interruption, such as the time-out behind a Cancel, may end the way back too.
        for (int attempt = 0; attempt < 2 && m_session->isOpen(); ++attempt) {
            m_session->goOnToCleanUp();
            try {
                return moveTo(step, home, false);
            } catch (const EngineError &) { }
        }
        // Reached when both attempts have failed or the link was gone already.
        m_session->closeIn(home);
    }

    // Where another database means another link, a session that holds something of the user's waits
    // for his return.
    void moveTo(const SessionStep &step, const QString &database, bool comesBack)
    {
        const SessionState before = m_session->state();
        const bool waits = m_session->movesByConnecting() && (before.isMarked || comesBack);
        // The session moves by itself if it is there already, is in a transaction, or has nothing
        // to keep while nobody waits in the other database. Otherwise sessions are exchanged: one
        // marked in "a" and asked for "b" goes to the store, and the one waiting in "b", or a new
        // one, takes over.
        if (before.database == database || before.transaction != TransactionState::None
            || (!waits && !m_kept->contains(database))) {
            m_session->moveTo(database);
            return;
        }
        if (waits)
            m_kept->put(before.database, m_session);
        std::shared_ptr<EngineSession> session = m_kept->take(database);
        const bool isNew = !session;
        if (isNew)
            session = m_factory();
        // From here on session holds the former one, which is released at the end unless it was
        // put into the store.
        exchange(session);
        if (!isNew)
            return;
        try {
            m_session->connectTo(step.login, database);
        } catch (EngineError &error) {
            // Nobody may wait for this thread any more: then the other session is for the next one.
            if (isInterrupted())
                throw;
            // The former session leaves the store and becomes the current one again, so a failed
            // move changes nothing for the user.
            m_kept->take(before.database);
            exchange(session);
            if (error.kind == EngineError::ConnectFailed && m_session->isLinkAlive())
                error.kind = EngineError::Server; // only that database is out of reach
            throw;
        }
    }

    bool isInterrupted()
    {
        const std::lock_guard lock(m_mutex);
        return m_session->m_interruption.has_value();
    }

    // The other one takes over what the user has asked for meanwhile.
    void exchange(std::shared_ptr<EngineSession> &session)
    {
        // Copying and swapping happen under one lock: an interruption between the two would reach
        // only the session that is going away.
        const std::lock_guard lock(m_mutex);
        session->m_interruption = m_session->m_interruption;
        m_session.swap(session);
    }

    const LooseThreads::Place m_place; // left when the session is closed
    const SessionThread::SessionFactory m_factory;
    const std::shared_ptr<KeptSessions> m_kept;
    std::mutex m_mutex; // guards the two below against the UI thread
    std::shared_ptr<EngineSession> m_session; // none until the first step has loaded its library
    std::optional<EngineError> m_interruption; // that came before it
    std::promise<void> m_closed;
};

SessionThread::SessionThread(SessionFactory factory, QObject *parent)
    : QObject(parent)
    , m_factory(std::move(factory))
    , m_kept(std::make_shared<KeptSessions>())
{
    m_timeout.setSingleShot(true);
    connect(&m_timeout, &QTimer::timeout, this, [this] {
        if (!m_running)
            return;
        const auto seconds = m_running->options.timeout.count();
        interrupt(m_running,
                  EngineError(EngineError::TimedOut,
                              u"Query timed out after %1 seconds."_s.arg(seconds)));
    });
    // Runs only while an interrupted step has not ended, and asks once a second whether its
    // session is lost.
    m_interrupted.setInterval(std::chrono::seconds(1));
    connect(&m_interrupted, &QTimer::timeout, this, &SessionThread::leaveLostSession);
}

SessionThread::~SessionThread()
{
    shutDown();
}

bool SessionThread::isMarked() const
{
    return m_state.isMarked || m_kept->isAnyMarked();
}

QCoro::Task<void> SessionThread::connectTo(ServerLogin login, CancelToken cancel)
{
    // Comes first, because it empties the queue and sets the login without which enqueue() refuses
    // the step.
    connectLater(std::move(login));
    const auto step = std::make_shared<SessionStep>();
    // The step has no work: opening the link is all that it does, and its failure ends the steps
    // behind it too.
    step->connects = true;
    step->options.cancel = std::move(cancel);
    enqueue(step);
    return endOf(step);
}

void SessionThread::connectLater(ServerLogin login)
{
    // Has to come before the login is set, since it clears it.
    shutDown();
    setState({.database = login.database});
    m_login = std::move(login);
}

QCoro::Task<void> SessionThread::close()
{
    const auto step = std::make_shared<SessionStep>();
    const auto end = [step] { finish(step); };
    // Tied to qApp and not to this object, since letWorkerGo() cuts the worker's connections to
    // the latter. Made before shutDown(), which forgets the worker.
    if (m_worker) {
        // It is gone as soon as its thread has left the event loop.
        connect(m_worker, &QObject::destroyed, qApp, end);
        QTimer::singleShot(closePatience, qApp, end);
    } else {
        end();
    }
    shutDown();
    return endOf(step);
}

QCoro::Task<void> SessionThread::perform(Work work, StepOptions options)
{
    const auto step = std::make_shared<SessionStep>();
    step->work = std::move(work);
    step->options = std::move(options);
    enqueue(step);
    return endOf(step);
}

void SessionThread::enqueue(const std::shared_ptr<SessionStep> &step)
{
    const EngineError cancelled(EngineError::Cancelled, u"The statement was cancelled."_s);
    if (!m_login)
        return finish(step, notConnectedError());
    if (step->options.cancel.isCancelled())
        return finish(step, cancelled);

    // The step holds this watch, so the callback holds the step only weakly, or the two would keep
    // each other alive. The queued call brings the Cancel to this object's thread, whichever
    // thread it came from.
    step->watch = step->options.cancel.onCancel([this, waiting = std::weak_ptr(step), cancelled] {
        QMetaObject::invokeMethod(
            this,
            [this, waiting, cancelled] {
                if (const auto step = waiting.lock())
                    interrupt(step, cancelled);
            },
            Qt::QueuedConnection);
    });
    m_waiting.push_back(step);
    startNext();
}

void SessionThread::startNext()
{
    if (m_running || m_waiting.empty())
        return;
    // A worker is made only when a step needs one: at first, and again after the last one was let
    // go.
    if (!m_worker) {
        m_worker = new SessionWorker(m_factory, m_kept);
        auto *thread = new QThread;
        thread->setObjectName(u"session"_s);
        m_worker->moveToThread(thread);
        connect(m_worker, &SessionWorker::ended, this, &SessionThread::stepEnded);
        // close() quits the thread, and its end then deletes both the worker and the thread
        // object.
        connect(thread, &QThread::finished, m_worker, &QObject::deleteLater);
        connect(thread, &QThread::finished, thread, &QObject::deleteLater);
        thread->start();
    }
    m_running = m_waiting.front();
    m_waiting.pop_front();
    m_running->login = *m_login;
    m_running->lastState = m_state;
    m_worker->beginStep();
    // The clock starts here, so the time that a step has spent in the queue does not count.
    if (m_running->options.timeout.count() > 0)
        m_timeout.start(m_running->options.timeout);
    // Worker and step are captured by value, since both members may have changed before the call
    // is run.
    QMetaObject::invokeMethod(m_worker,
                              [worker = m_worker, step = m_running] { worker->perform(step); });
}

void SessionThread::stepEnded(const std::shared_ptr<SessionStep> &step,
                              const std::exception_ptr &error, const SessionState &state)
{
    // A step that was given up meanwhile is no longer the running one, and its late state must not
    // replace the present one.
    if (step != m_running)
        return;
    setState(state);
    endRunning(error);
}

void SessionThread::endRunning(const std::exception_ptr &error)
{
    m_timeout.stop();
    m_interrupted.stop();
    // Emptied before finish(), so that a caller who goes on at once finds no step running.
    const auto step = std::exchange(m_running, {});
    finish(step, error);
    // If a connect fails with three queries behind it, all three fail as not connected instead of
    // each trying the server again.
    if (step->connects && error) {
        m_login.reset();
        failWaiting();
    }
    startNext();
}

void SessionThread::failWaiting()
{
    // The queue is emptied before the first step is finished, so a call made in answer to that
    // cannot disturb the loop.
    for (const auto &step : std::exchange(m_waiting, {}))
        finish(step, notConnectedError());
}

void SessionThread::interrupt(const std::shared_ptr<SessionStep> &step, const EngineError &reason)
{
    // A step that still waits is simply taken out of the queue. One that is in neither place has
    // ended already, and its late Cancel does nothing.
    if (step != m_running) {
        if (std::erase(m_waiting, step) > 0)
            finish(step, reason);
        return;
    }
    if (m_worker->interrupt(reason)) {
        // A connect can hang for long, and nobody needs its end: its thread is left alone with it.
        letWorkerGo();
        endRunning(std::make_exception_ptr(reason));
        return;
    }
    // The session is expected to end the step by itself. Until it does, leaveLostSession() keeps
    // asking.
    m_interrupted.start();
}

void SessionThread::leaveLostSession()
{
    // Without a loss the timer just goes on. endRunning() stops it in either case.
    if (const std::optional<EngineError> loss = m_worker->lossOfSession()) {
        m_worker->thread()->setPriority(QThread::IdlePriority); // it may run in circles
        letWorkerGo();
        endRunning(std::make_exception_ptr(*loss));
    }
}

// Its thread closes the session and ends, once what it does at the moment is over.
void SessionThread::letWorkerGo()
{
    // From now on no signal of this worker arrives here, so a step that it still ends changes
    // nothing.
    disconnect(m_worker, nullptr, this, nullptr);
    QMetaObject::invokeMethod(m_worker, &SessionWorker::close, Qt::QueuedConnection);
    m_worker = nullptr;
    // The transaction ends with the session, but database and marks stay in the state, so that the
    // next worker connects to the same place and can tell of lost marks.
    SessionState state = m_state;
    state.transaction = TransactionState::None;
    setState(state);
}

void SessionThread::freeDatabase(const QString &name)
{
    // Posted to the worker's thread, where it waits for the running step. The lambda holds the
    // store itself, which may have been replaced here by then.
    if (m_worker)
        QMetaObject::invokeMethod(m_worker, [kept = m_kept, name] { kept->closeThoseIn({name}); });
    else
        m_kept->closeThoseIn({name});
}

std::shared_future<void> SessionThread::release(const QString &database)
{
    // The empty future is not valid(), which tells the caller that there is nothing to wait for.
    if (!m_worker || m_running || m_state.transaction != TransactionState::None)
        return {};
    // Fetched first, because letWorkerGo() forgets the worker.
    const std::shared_future<void> closed = m_worker->closed();
    letWorkerGo();
    SessionState state = m_state;
    // The next step without a database of its own connects to this one.
    state.database = database;
    setState(state);
    return closed;
}

void SessionThread::shutDown()
{
    // Cleared first, so that nothing which the endings below wake up can queue a new step.
    m_login.reset();
    m_timeout.stop();
    m_interrupted.stop();
    failWaiting();
    // The waiting sessions belong to the old login. The old worker still shares the former store,
    // so that lives until it is done.
    m_kept = std::make_shared<KeptSessions>();
    if (!m_worker)
        return;
    EngineError closed(EngineError::Cancelled, u"The connection was closed."_s);
    m_worker->interrupt(closed);
    if (m_running) {
        // The running statement may have reached the server already, whatever its caller is told
        // now.
        closed.mayHaveRun = true;
        finish(std::exchange(m_running, {}), closed);
    }
    letWorkerGo();
}

void SessionThread::setState(const SessionState &state)
{
    // Each step ends with a call to this, and only a real change is signalled.
    if (m_state == state)
        return;
    m_state = state;
    Q_EMIT stateChanged();
}

#include "session_thread.moc"
