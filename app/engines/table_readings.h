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

    // Whether it is read in one place only, so that each result row is one of its present rows.
    bool isReadOnce(const QString &table) const;
    // For clients that name the table also for what a view or a subquery makes of it: whether that
    // one place is the statement's own, where the table is called by the given name.
    bool isReadOnceAs(const QString &table, const QString &name) const;
    // For clients that tell a table by its number: whether any name stands in two places, or a row
    // may be one of the past or a sum.
    bool hasRepeats() const
    {
        return m_hasOtherRows
            || std::any_of(m_readings.begin(), m_readings.end(),
                           [](const Reading &reading) { return reading.count > 1; });
    }
    // All of them, in lower case.
    QStringList names() const { return m_readings.keys(); }

private:
    struct Reading
    {
        int count = 0;
        bool isInSubquery = false;
        QString alias; // empty: none
    };

    QHash<QString, Reading> m_readings;
    QStringList m_subqueries; // the names that they have among the tables
    bool m_hasOtherRows = false; // than the present ones of its tables
    bool m_hasUnion = false;
};
