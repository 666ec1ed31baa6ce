#pragma once

#include <chrono>
#include <thread>

// Counts the threads of all routes. Nobody joins them, since some calls cannot be interrupted.
class RouteThreads
{
public:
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

    // Whether all have ended within the time.
    static bool waitForEnd(std::chrono::milliseconds limit);

private:
    class Place
    {
    public:
        Place();
        Place(Place &&other) noexcept;
        ~Place();

    private:
        bool m_taken = true;
    };
    static void ignoreBrokenPipes();
};
