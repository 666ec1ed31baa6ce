/*
 * Counts the running route threads, so that a caller can wait a limited time for detached threads
 * to end. A place is taken on the starting thread, before the new one exists, and travels into it;
 * its destructor gives it back.
 */
#include "ssh/route_thread.h"

#include <csignal>

#include <condition_variable>
#include <mutex>
#include <utility>

struct ThreadCount
{
    std::mutex mutex;
    std::condition_variable ended;
    int running = 0;
};

// Never destroyed: a thread may end after the statics of the program.
static ThreadCount &threadCount()
{
    static auto *count = new ThreadCount;
    return *count;
}

RouteThreads::Place::Place()
{
    const std::lock_guard lock(threadCount().mutex);
    ++threadCount().running;
}

// The count moves along: the emptied place must not lower it a second time.
RouteThreads::Place::Place(Place &&other) noexcept
    : m_taken(std::exchange(other.m_taken, false))
{ }

RouteThreads::Place::~Place()
{
    if (!m_taken)
        return;
    const std::lock_guard lock(threadCount().mutex);
    --threadCount().running;
    threadCount().ended.notify_all();
}

bool RouteThreads::waitForEnd(std::chrono::milliseconds limit)
{
    std::unique_lock lock(threadCount().mutex);
    return threadCount().ended.wait_for(lock, limit, [] { return threadCount().running == 0; });
}

void RouteThreads::ignoreBrokenPipes()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    // Writing to a closed socket then fails with EPIPE instead of killing the process.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}
