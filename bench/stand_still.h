#pragma once

#include <QObject>
#include <QTimerEvent>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

// The longest time for which the event loop of its thread did nothing else. Another thread measures
// it: a pause of the whole machine stops both and is nobody's fault.
class StandStill : public QObject
{
public:
    StandStill()
        : m_watcher([this] { watch(); })
    {
        startTimer(1, Qt::PreciseTimer);
    }
    ~StandStill() override
    {
        m_isOver = true;
        m_watcher.join();
    }

    double milliseconds() const { return double(m_longest) / 1e6; }

protected:
    void timerEvent(QTimerEvent *) override { m_current = 0; }

private:
    void watch()
    {
        using std::chrono::nanoseconds, std::chrono::steady_clock;
        constexpr std::chrono::milliseconds step{1};
        while (!m_isOver) {
            const auto before = steady_clock::now();
            std::this_thread::sleep_for(step);
            const nanoseconds passed = steady_clock::now() - before;
            m_current += std::min(passed, nanoseconds(2 * step)).count();
            m_longest = std::max(m_longest.load(), m_current.load());
        }
    }

    std::atomic<qint64> m_current = 0; // nanoseconds
    std::atomic<qint64> m_longest = 0;
    std::atomic<bool> m_isOver = false;
    std::thread m_watcher;
};
