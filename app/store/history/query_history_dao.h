#pragma once

#include <QList>
#include <QString>
#include <QStringList>

class LocalStore;

// One run of SQL as the history keeps it. Bookmarked entries are the user's saved queries.
struct HistoryEntry
{
    qint64 id = 0;
    QString uuid; // becomes the id of a cloud row, so it never changes
    QString connectionName;
    QString query;
    bool succeeded = true;
    qint64 milliseconds = 0;
    qint64 rowCount = 0; // 0 for writes
    QString errorMessage; // null on success
    bool bookmarked = false;
    QString executedAt; // local time without a zone, as other devices write and read it
};

// The rows of the query history. Throws StoreError.
class QueryHistoryDao
{
public:
    explicit QueryHistoryDao(LocalStore &store);

    // All bookmarked entries, then the newest others, each newest first.
    QList<HistoryEntry> loadRecent();
    QList<HistoryEntry> loadRecentForConnection(const QString &connectionName);
    // Gives the entry its uuid and time. Of its connection, the 50 newest and all bookmarked ones
    // stay.
    qint64 insertEntry(const HistoryEntry &entry);
    int deleteById(qint64 id);
    int setBookmarked(qint64 id, bool bookmarked);
    int clearUnbookmarked();
    int countBookmarked();
    QStringList bookmarkedIds(); // their uuids

private:
    LocalStore &m_store;
};
