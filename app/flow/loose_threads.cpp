/*
 * Counts detached threads and decides at the end of the program between a normal return and an
 * immediate _exit(). A Place raises the shared count and lowers it when destroyed.
 * leaveEventLoop() looks at Qt's global pool, leaveProgram() at the counted threads.
 */
#include "flow/loose_threads.h"

#include <QCoreApplication>
#include <QThreadPool>

#include <csignal>

#include <condition_variable>
#include <mutex>
#include <utility>

#include <unistd.h>

static constexpr std::chrono::milliseconds patienceAtTheEnd{500};
static constexpr std::chrono::milliseconds patienceForSharedThreads{3000};

struct ThreadCount
{
    std::mutex mutex;
    std::condition_variable ended;
    int running = 0;

    bool waitForEnd(std::chrono::milliseconds limit)
    {
        std::unique_lock lock(mutex);
        return ended.wait_for(lock, limit, [this] { return running == 0; });
    }
};

// Never destroyed: a thread may end after the statics of the program.
static ThreadCount &threadCount()
{
    // The routine is registered with the first counted thread and runs in the destructor of the
    // application object.
    static auto *count = [] {
        // While the application object ends, so that no program forgets it.
        qAddPostRoutine([] { threadCount().waitForEnd(patienceAtTheEnd); });
        return new ThreadCount;
    }();
    return *count;
}

LooseThreads::Place::Place()
{
    const std::lock_guard lock(threadCount().mutex);
    ++threadCount().running;
}

// The source gives up its claim, so a place that moves into its thread is subtracted once, not
// twice.
LooseThreads::Place::Place(Place &&other) noexcept
    : m_taken(std::exchange(other.m_taken, false))
{ }

LooseThreads::Place::~Place()
{
    if (!m_taken)
        return;
    const std::lock_guard lock(threadCount().mutex);
    --threadCount().running;
    threadCount().ended.notify_all();
}

void LooseThreads::ignoreBrokenPipes()
{
    // With SIGPIPE blocked, writing to a cut link fails with EPIPE instead of ending the process.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

int leaveEventLoop(int exitCode)
{
    if (!QThreadPool::globalInstance()->waitForDone(int(patienceForSharedThreads.count())))
        _exit(exitCode);
    return exitCode;
}

int leaveProgram(int exitCode)
{
    // Zero only looks: the post routine has done the waiting.
    if (!threadCount().waitForEnd(std::chrono::milliseconds(0)))
        _exit(exitCode);
    return exitCode;
}
