#pragma once

#include "sql/blanks.h"

#include <limits>

template <class Unit> constexpr bool isDigit(Unit unit)
{
    return unit >= '0' && unit <= '9';
}

// How often clients of SQL Server run the batch that a line with GO ends: "GO 5". 0 for a number
// that they do not take.
template <class Unit> int runsOfBatch(std::basic_string_view<Unit> goLine)
{
    size_t at = 2;
    while (at < goLine.size() && isBlank(goLine[at]))
        ++at;
    if (at == goLine.size() || !isDigit(goLine[at]))
        return 1;
    qint64 runs = 0;
    for (; at < goLine.size() && isDigit(goLine[at]); ++at) {
        runs = runs * 10 + (goLine[at] - '0');
        if (runs > std::numeric_limits<int>::max())
            return 0;
    }
    return int(runs);
}
