#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>

// Ends a wait from outside: copies share one state, and cancel() may be called on any thread.
class CancelToken
{
    struct State
    {
        std::atomic_bool cancelled = false;
        // Recursive, so that a function may drop its own watch.
        std::recursive_mutex mutex;
        std::list<std::function<void()>> functions;
    };

public:
    // Keeps a function registered; once it is destroyed the function neither runs nor is running.
    class Watch
    {
    public:
        Watch() = default;
        Watch(Watch &&other) noexcept
            : m_state(std::move(other.m_state))
            , m_place(other.m_place)
        { }
        Watch &operator=(Watch &&other) noexcept
        {
            std::swap(m_state, other.m_state);
            std::swap(m_place, other.m_place);
            return *this;
        }
        ~Watch()
        {
            if (!m_state)
                return;
            const std::lock_guard lock(m_state->mutex);
            // A running cancel() may stand at this very place: then it must stay.
            if (m_state->cancelled)
                *m_place = nullptr;
            else
                m_state->functions.erase(m_place);
        }

    private:
        friend class CancelToken;
        std::shared_ptr<State> m_state;
        std::list<std::function<void()>>::iterator m_place;
    };

    bool isCancelled() const { return m_state->cancelled; }

    void cancel() const
    {
        const std::lock_guard lock(m_state->mutex);
        if (m_state->cancelled.exchange(true))
            return;
        for (const auto &place : m_state->functions) {
            if (const auto function = place)
                function();
        }
    }

    // Runs the function once on the thread that cancels, or at once when that has happened already.
    // It must not wait for a thread that may be dropping the watch.
    [[nodiscard]] Watch onCancel(std::function<void()> function) const
    {
        const std::lock_guard lock(m_state->mutex);
        if (m_state->cancelled)
            function();
        Watch watch;
        watch.m_state = m_state;
        watch.m_place = m_state->functions.insert(m_state->functions.end(), std::move(function));
        return watch;
    }

private:
    std::shared_ptr<State> m_state = std::make_shared<State>();
};
