/*
 * Runs the work on a file store in the thread of its connection. Work is called either with the
 * adapter or, once the connection has ended, with nullptr and the error that ended it. add()
 * queues work, Job::serve() takes it out in order, and finish() answers what is left. The owner,
 * the job and the route's watcher share one State, which lives on until the last of them is gone.
 */
#include "storage/storage_thread.h"

#include "ssh/route/host_key_verifier.h"

#include <condition_variable>
#include <deque>
#include <mutex>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// What the UI thread and the thread of the connection share.
struct StorageThread::State
{
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Work> waiting;
    std::optional<StorageError> end;
    // By the owner alone. The token of the route is cancelled by a lost jump host too.
    CancelToken closed;

    void finish(const StorageError &error)
    {
        std::deque<Work> unserved;
        {
            const std::lock_guard lock(mutex);
            // The first end stays. The job reports its StorageError before it passes the error on
            // to the route, so details such as the certificate are not replaced by what the route
            // reports later.
            if (!end)
                end = error;
            unserved.swap(waiting);
        }
        // Called without the lock, as work may call add() or hasEnded(), which lock the same
        // mutex. Reading the end is possible then, since it does not change once set.
        for (const Work &work : unserved)
            work(nullptr, *end);
    }
};

class StorageThread::Job : public HopJob
{
public:
    Job(std::shared_ptr<State> state, MakeStorageAdapter makeAdapter, StorageHost host,
        StoragePatience patience)
        : m_state(std::move(state))
        , m_makeAdapter(std::move(makeAdapter))
        , m_host(std::move(host))
        , m_patience(patience)
    { }

    void run(ssh_session_struct *session, const CancelToken &cancel) override
    {
        const auto watch = cancel.onCancel([state = m_state] {
            // The lock keeps the wake-up from falling between the waiting thread's check and its
            // sleep, where it would be missed for up to 15 seconds.
            const std::lock_guard lock(state->mutex);
            state->changed.notify_all();
        });
        try {
            const auto adapter = m_makeAdapter(m_host);
            adapter->connect({session, m_state->closed, m_patience});
            serve(*adapter, cancel);
        } catch (const StorageError &error) {
            m_state->finish(error);
            throw;
        }
    }

private:
    void serve(StorageAdapter &adapter, const CancelToken &cancel)
    {
        const StorageError none{QString()};
        for (;;) {
            Work work;
            {
                std::unique_lock lock(m_state->mutex);
                const bool hasWork = m_state->changed.wait_for(
                    lock, 15s, [&] { return !m_state->waiting.empty() || cancel.isCancelled(); });
                // Must come before front(): the wait also ends on cancelling, when the queue may
                // be empty. Work that still waits is left to finish().
                if (cancel.isCancelled())
                    return;
                if (hasWork) {
                    work = std::move(m_state->waiting.front());
                    m_state->waiting.pop_front();
                }
            }
            // Work is empty here only when 15 seconds passed without any.
            if (!work)
                adapter.keepAlive();
            else if (!work(&adapter, none))
                throw StorageError(u"The connection was lost"_s, StorageError::Lost);
        }
    }

    const std::shared_ptr<State> m_state;
    const MakeStorageAdapter m_makeAdapter;
    const StorageHost m_host;
    const StoragePatience m_patience;
};

static StorageError endOf(const std::optional<RouteError> &error)
{
    // No error means that the route ended without a failure; for work still waiting that is a lost
    // connection.
    if (!error)
        return StorageError(u"The connection was closed"_s, StorageError::Lost);
    switch (error->kind) {
    case RouteError::Cancelled:
        return StorageError(error->message, StorageError::Cancelled);
    case RouteError::HostKeyRefused:
        return StorageError(error->message, StorageError::NotTrusted);
    case RouteError::LoginRefused:
        return StorageError(error->message, StorageError::LoginRefused);
    case RouteError::Failed:
        break;
    }
    return StorageError(error->message);
}

StorageThread::StorageThread(const StorageHost &host, const MadeRouteSpec &route,
                             const QPointer<HostKeyVerifier> &verifier,
                             const StoragePatience &patience, const MakeStorageAdapter &makeAdapter,
                             std::shared_ptr<AcceptedHostKeys> accepted)
    : m_state(std::make_shared<State>())
{
    if (!route.error.isEmpty()) {
        // No route is opened and m_route stays empty: add() answers with this error, and close()
        // has to check the pointer.
        m_state->finish(StorageError(route.error));
        return;
    }
    RouteWatcher watcher;
    watcher.ended = [state = m_state](const std::optional<RouteError> &error) {
        state->finish(endOf(error));
    };
    m_route = openSshRoute(route.spec, verifier,
                           std::make_unique<Job>(m_state, makeAdapter, host, patience),
                           std::move(watcher), std::move(accepted));
}

StorageThread::~StorageThread()
{
    close();
}

void StorageThread::close()
{
    m_state->closed.cancel();
    if (m_route)
        m_route->close();
}

bool StorageThread::hasEnded() const
{
    const std::lock_guard lock(m_state->mutex);
    return m_state->end.has_value();
}

void StorageThread::add(Work work)
{
    {
        const std::lock_guard lock(m_state->mutex);
        if (!m_state->end) {
            m_state->waiting.push_back(std::move(work));
            m_state->changed.notify_all();
            return;
        }
    }
    // Here the work runs in the caller's thread, before add() returns.
    work(nullptr, *m_state->end);
}
