#pragma once

#include "ssh/terminal/terminal_emulator.h"

#include <atomic>
#include <functional>
#include <mutex>

// The emulator of one tab: the UI draws it while the thread of a shell feeds it.
class SharedTerminal
{
public:
    // `changed` runs on the feeding thread, once until noteSeen().
    explicit SharedTerminal(std::function<void()> changed)
        : m_changed(std::move(changed))
    { }

    // For the UI thread, which comes first: a mutex alone would let it wait behind a flood.
    template <typename Work> auto use(Work work)
    {
        ++m_uiWaits;
        const std::lock_guard lock(m_mutex);
        --m_uiWaits;
        return work(m_emulator);
    }
    // The next change is worth an announcement again.
    void noteSeen() { m_isAnnounced = false; }

    // Bytes of a connection that was cut are dropped. Answers to them are the caller's to send.
    std::string feed(std::string_view bytes, const std::atomic_bool &isCut);

private:
    std::mutex m_mutex;
    std::atomic_int m_uiWaits = 0;
    std::atomic_bool m_isAnnounced = false;
    TerminalEmulator m_emulator;
    const std::function<void()> m_changed;
};
