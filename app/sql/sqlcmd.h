#pragma once

#include "sql/blanks.h"
#include "sql/keyword.h"

#include <QStringView>

#include <limits>
#include <optional>

// sqlcmd, SQL Server's own client, reads lines for itself between the batches that it sends: GO
// behind each, and commands such as ":r more.sql".

// Whether it ends a script at the first error from this command on; none for all others, which
// would change what runs.
std::optional<bool> stopsAtErrors(QStringView command);

template <class Unit> constexpr bool isDigit(Unit unit)
{
    return unit >= '0' && unit <= '9';
}

// Among the lines for the client.
template <class Unit> bool isGoLine(std::basic_string_view<Unit> line)
{
    return Keyword(line.substr(0, 2)) == "GO";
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
