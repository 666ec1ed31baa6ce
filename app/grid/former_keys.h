#pragma once

#include "engines/edit_source.h"

// Without a key, a row is told from others by all that stands in it. This knows how rows stood
// before the changes of the open transaction: a rollback brings them back like that.
class FormerKeys
{
public:
    void note(const EditSource &source, const QList<SqlValue> &key,
              const QList<ColumnValue> &written);
    // What the row of `key` may have again, the oldest first.
    QList<QList<SqlValue>> of(const EditSource &source, const QList<SqlValue> &key) const;
    void clear() { m_changes.clear(); }

private:
    struct Change
    {
        EditSource source;
        QList<SqlValue> before;
        QList<SqlValue> after;
    };

    QList<Change> m_changes;
};
