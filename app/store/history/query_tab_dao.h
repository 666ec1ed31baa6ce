#pragma once

#include <QCoroTask>
#include <QList>
#include <QString>
#include <QStringList>

#include <atomic>
#include <memory>

class EncryptionService;
class LocalStore;

// One editor tab as it outlasts the program.
struct StoredQueryTab
{
    QString id;
    QString title;
    QString text;
    QString database; // empty: the tab runs where the session stands
    bool followsProfile = false; // nobody has chosen one, so the tab runs in that of its connection
    int index = 0; // its place among the tabs of the connection
    bool hasCustomTitle = false;
    bool standsOpen = false; // an earlier version wrote it, and a password with it

    bool operator==(const StoredQueryTab &) const = default;
};

// What a save writes. Tabs that are not named stay as they are.
struct TabChanges
{
    QList<StoredQueryTab> changed;
    QStringList removedIds;
};

// The editor tabs of each connection. A text that may hold a password is sealed with the device
// key. Throws StoreError.
class QueryTabDao
{
public:
    QueryTabDao(LocalStore &store, const EncryptionService &encryption);

    QList<StoredQueryTab> loadTabs(const QString &connectionId);
    // All of it or nothing. False when the connection is gone, and its tabs with it.
    bool saveTabs(const QString &connectionId, const TabChanges &changes);
    // The same beside the UI thread. Also false when it was outdated before its turn came.
    QCoro::Task<bool> saveBeside(const QString &connectionId, const TabChanges &changes,
                                 const std::shared_ptr<std::atomic_bool> &isOutdated);

private:
    LocalStore &m_store;
    const EncryptionService &m_encryption;
};
