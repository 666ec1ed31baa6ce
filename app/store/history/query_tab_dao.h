#pragma once

#include <QList>
#include <QString>
#include <QStringList>

class LocalStore;

// One editor tab as it outlasts the program.
struct StoredQueryTab
{
    QString id;
    QString title;
    QString text;
    QString database; // empty: the tab runs where the session stands
    int index = 0; // its place among the tabs of the connection
    bool hasCustomTitle = false;

    bool operator==(const StoredQueryTab &) const = default;
};

// The editor tabs of each connection. Throws StoreError.
class QueryTabDao
{
public:
    explicit QueryTabDao(LocalStore &store);

    QList<StoredQueryTab> loadTabs(const QString &connectionId);
    // All of it or nothing. Tabs that are not named stay as they are.
    void saveTabs(const QString &connectionId, const QList<StoredQueryTab> &changed,
                  const QStringList &removedIds);

private:
    LocalStore &m_store;
};
