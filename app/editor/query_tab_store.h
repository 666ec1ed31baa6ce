#pragma once

#include "store/history/query_tab_dao.h"

#include <optional>

// Keeps the editor tabs of one connection in the store without ever losing one that it could not
// read: nothing is written before the stored tabs were read.
class QueryTabStore
{
public:
    QueryTabStore(LocalStore &store, QString connectionId);

    // None when the tabs cannot be read now.
    std::optional<QList<StoredQueryTab>> load();
    bool isLoaded() const { return m_isLoaded; }
    // Writes what changed since the last save. False when that failed.
    bool save(const QList<StoredQueryTab> &tabs);

private:
    QueryTabDao m_rows;
    const QString m_connectionId;
    QList<StoredQueryTab> m_saved;
    bool m_isLoaded = false;
};
