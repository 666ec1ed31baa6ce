#pragma once

#include "store/history/query_tab_dao.h"

#include <QCoroTask>
#include <QObject>

#include <atomic>
#include <memory>
#include <optional>

// Keeps the editor tabs of one connection in the store without ever losing one that it could not
// read: nothing is written before the stored tabs were read.
class QueryTabStore : public QObject
{
    Q_OBJECT

public:
    QueryTabStore(LocalStore &store, const EncryptionService &encryption, QString connectionId);

    // None when the tabs cannot be read now.
    std::optional<QList<StoredQueryTab>> load();
    bool isLoaded() const { return m_isLoaded; }
    // Writes what changed since the last save. False when that failed, also because the
    // connection was deleted. Replaces a save under way.
    bool save(const QList<StoredQueryTab> &tabs);
    // The same beside the UI thread, one save at a time. A failure is made up for by the next save.
    QCoro::Task<void> saveBeside(QList<StoredQueryTab> tabs);
    bool isSaving() const { return m_isOutdated != nullptr; }

private:
    TabChanges changesTo(const QList<StoredQueryTab> &tabs) const;

    QueryTabDao m_rows;
    const QString m_connectionId;
    QList<StoredQueryTab> m_saved;
    // What the store holds once the save under way has ended well; without one, the saved tabs.
    QList<StoredQueryTab> m_sent;
    std::shared_ptr<std::atomic_bool> m_isOutdated; // tells the save under way to write nothing
    bool m_isLoaded = false;
};
