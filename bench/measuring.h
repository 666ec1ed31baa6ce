#pragma once

#include <QElapsedTimer>
#include <QFile>
#include <QList>

#include <malloc.h>

inline double median(QList<double> values)
{
    std::sort(values.begin(), values.end());
    return values[values.size() / 2];
}

template <typename Work> double millisecondsOf(Work work)
{
    QElapsedTimer clock;
    clock.start();
    work();
    return double(clock.nsecsElapsed()) / 1e6;
}

// The most memory that this process has had since forgetPeak().
inline qint64 peakKilobytes()
{
    QFile status(QStringLiteral("/proc/self/status"));
    if (status.open(QFile::ReadOnly)) {
        for (const QByteArray &line : status.readAll().split('\n')) {
            if (line.startsWith("VmHWM:"))
                return line.mid(6).chopped(3).trimmed().toLongLong();
        }
    }
    throw std::runtime_error("the peak of the memory is unknown");
}

inline void forgetPeak()
{
    malloc_trim(0);
    QFile peak(QStringLiteral("/proc/self/clear_refs"));
    if (!peak.open(QFile::WriteOnly) || peak.write("5") != 1)
        throw std::runtime_error("the peak of the memory cannot be reset");
}
