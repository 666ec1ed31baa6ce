/*
 * Small tools for time and memory, which read the memory from Linux's /proc. For the growth of the
 * peak, call forgetPeak(), read peakKilobytes(), do the work and read it again.
 */
#pragma once

#include <QElapsedTimer>
#include <QFile>
#include <QList>

#include <malloc.h>

// Sorts its own copy and needs at least one value. Of an even number it takes the upper middle:
// index 2 of four.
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
            // A line such as "VmHWM:  5120 kB" loses its label and the last three characters, "
            // kB", which leaves 5120.
            if (line.startsWith("VmHWM:"))
                return line.mid(6).chopped(3).trimmed().toLongLong();
        }
    }
    throw std::runtime_error("the peak of the memory is unknown");
}

// What it needs now: without the pages that the system may take at any time.
inline double neededMegabytes()
{
    // Gives freed heap back first, so that it does not count as needed.
    malloc_trim(0);
    QFile sizes(QStringLiteral("/proc/self/smaps_rollup"));
    if (!sizes.open(QFile::ReadOnly))
        throw std::runtime_error("the size of the memory is unknown");
    qint64 kilobytes = 0;
    for (const QByteArray &line : sizes.readAll().split('\n')) {
        const qint64 size = line.mid(line.indexOf(':') + 1).chopped(3).trimmed().toLongLong();
        if (line.startsWith("Rss:"))
            kilobytes += size;
        else if (line.startsWith("LazyFree:"))
            kilobytes -= size;
    }
    return double(kilobytes) / 1024;
}

inline void forgetPeak()
{
    // Trimmed before the reset, because writing 5 sets the peak to what the process holds at that
    // moment.
    malloc_trim(0);
    QFile peak(QStringLiteral("/proc/self/clear_refs"));
    if (!peak.open(QFile::WriteOnly) || peak.write("5") != 1)
        throw std::runtime_error("the peak of the memory cannot be reset");
}
