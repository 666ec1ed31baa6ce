#pragma once

#include "sql/dialect.h"

#include <QHash>
#include <QStringList>

// The tables that a statement reads, by name. Client libraries report the table behind a result
// column, but not which of two readings of it (a self-join) the value comes from, nor whether the
// name is that of a subquery. An edit by the key would then change another row.
class TableReadings
{
public:
    TableReadings(const Dialect &dialect, QStringView sql);

    // Whether it is read in one place only, so that each result row is one of its rows.
    bool isReadOnce(const QString &table) const { return m_counts.value(table.toLower()) == 1; }
    // For clients that tell a table by its number: whether any name stands in two places.
    bool hasRepeats() const
    {
        return std::any_of(m_counts.begin(), m_counts.end(), [](int count) { return count > 1; });
    }

    // All of them, in lower case.
    QStringList names() const { return m_counts.keys(); }

private:
    QHash<QString, int> m_counts;
};
