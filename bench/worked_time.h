#pragma once

#include <ctime>

// What the thread worked, so that a busy machine does not add to it.
inline double workedMilliseconds()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}
