#pragma once

#include "engines/engine_session.h"
#include "flow/cancel_token.h"

#include <QCoroTask>
#include <QObject>
#include <QTimer>

#include <deque>
#include <future>

class KeptSessions;
class SessionWorker;
struct SessionStep;

// What a step of a session asks for besides its work.
struct StepOptions
{
    std::optional<QString> database; // the session goes there first; none: it stays where it is
    std::chrono::seconds timeout{0}; // from the start of the step; 0: none
    CancelToken cancel;
    // Names the databases that the work wants for itself: what the session keeps open there for its
    // user's return is closed. Called on the session's thread.
    std::function<QStringList()> freedDatabases;
    // Behind the work the session goes back to where its user has left it, as long as no
    // transaction that the work has opened keeps it there.
    bool returns = false;
};

// One server session on one worker thread. Steps run one after another in the order of the calls;
// before each the link is looked at and, where that harms nobody, opened anew. Lives on the UI
// thread, which never waits for it. What it returns raises EngineError at the co_await.
class SessionThread : public QObject
{
    Q_OBJECT

public:
    using SessionFactory = std::function<std::shared_ptr<EngineSession>()>;

    // The factory is called on the session's thread, as part of the first step.
    explicit SessionThread(SessionFactory factory, QObject *parent = nullptr);
    // Ends a running statement and closes the session, both without waiting.
    ~SessionThread() override;

    // Opens the session in place of the one before. Until it has, and after close(), every step
    // fails with NotConnected.
    QCoro::Task<void> connectTo(ServerLogin login, CancelToken cancel);
    // Lets the first step open the session.
    void connectLater(ServerLogin login);
    // Ends what runs or waits. Returns when the session is closed, at the latest after half a
    // second.
    QCoro::Task<void> close();

    // Closes the session if it is idle, which is done when the future is ready. The next step opens
    // it again, in that database.
    std::shared_future<void> release(const QString &database);

    // Closes what the session keeps open in that database for its user's return.
    void freeDatabase(const QString &name);

    // Runs straight-line blocking code as one step and returns what it returns. It may outlive
    // everything on the UI thread, so it owns what it uses.
    template <typename Work>
    QCoro::Task<std::invoke_result_t<Work, EngineSession &>> run(Work work, StepOptions options)
    {
        using Result = std::invoke_result_t<Work, EngineSession &>;
        if constexpr (std::is_void_v<Result>) {
            return perform(std::move(work), std::move(options));
        } else {
            auto result = std::make_shared<std::optional<Result>>();
            auto step = [result, work = std::move(work)](EngineSession &session) mutable {
                result->emplace(work(session));
            };
            return resultOf(result, perform(std::move(step), std::move(options)));
        }
    }

    bool isConnected() const { return m_login.has_value(); }
    bool isBusy() const { return m_running || !m_waiting.empty(); }
    const SessionState &state() const { return m_state; } // after the last step
    // It holds something of its user's, or a session does that waits for his return.
    bool isMarked() const;

Q_SIGNALS:
    void stateChanged();

private:
    using Work = std::function<void(EngineSession &)>;

    template <typename Result>
    static QCoro::Task<Result> resultOf(std::shared_ptr<std::optional<Result>> result,
                                        QCoro::Task<void> step)
    {
        co_await std::move(step);
        co_return std::move(**result);
    }

    QCoro::Task<void> perform(Work work, StepOptions options);
    void enqueue(const std::shared_ptr<SessionStep> &step);
    void startNext();
    void stepEnded(const std::shared_ptr<SessionStep> &step, const std::exception_ptr &error,
                   const SessionState &state);
    void endRunning(const std::exception_ptr &error);
    void interrupt(const std::shared_ptr<SessionStep> &step, const EngineError &reason);
    void leaveLostSession();
    void setState(const SessionState &state);
    void shutDown();
    void failWaiting();
    void letWorkerGo();

    const SessionFactory m_factory;
    std::shared_ptr<KeptSessions> m_kept;
    SessionWorker *m_worker = nullptr; // owned by its thread
    std::optional<ServerLogin> m_login;
    SessionState m_state;
    std::deque<std::shared_ptr<SessionStep>> m_waiting;
    std::shared_ptr<SessionStep> m_running;
    QTimer m_timeout;
    QTimer m_interrupted; // looks whether the session still comes back
};
