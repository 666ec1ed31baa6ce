#pragma once

#include <thread>

// The threads that nobody joins, since some calls of theirs cannot be interrupted. The end of the
// program gives them a moment.
class LooseThreads
{
public:
    // Counts a thread for as long as it lives: the last thing that the thread lets go.
    class Place
    {
    public:
        Place();
        Place(Place &&other) noexcept;
        ~Place();

    private:
        bool m_taken = true;
    };

    // Starts a thread that owns all it touches. Throws std::system_error when there is none left.
    template <typename Work> static void start(Work work)
    {
        Place place;
        std::thread([place = std::move(place), work = std::move(work)]() mutable {
            ignoreBrokenPipes();
            // What the work owns is gone before the thread counts as ended.
            Work(std::move(work))();
        }).detach();
    }

private:
    static void ignoreBrokenPipes();
};

// Right behind the event loop: returns the exit code. The application object waits for all shared
// threads, and a dead network mount may keep one for ever: then the process ends here.
int leaveEventLoop(int exitCode);

// The last call of main(), after the application object is gone: returns the exit code. When
// threads are left it ends the process itself, since libraries that clean up pull the ground from
// under them.
int leaveProgram(int exitCode);
