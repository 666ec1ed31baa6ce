#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QTimerEvent>

// The longest time for which the event loop of its thread did nothing else.
class StandStill : public QObject
{
public:
    StandStill()
    {
        m_clock.start();
        startTimer(1, Qt::PreciseTimer);
    }

    double milliseconds() const { return m_longest; }

protected:
    void timerEvent(QTimerEvent *) override
    {
        m_longest = std::max(m_longest, double(m_clock.nsecsElapsed()) / 1e6);
        m_clock.start();
    }

private:
    QElapsedTimer m_clock;
    double m_longest = 0;
};
