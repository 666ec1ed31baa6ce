#pragma once

#include <QCoroTask>
#include <QList>
#include <QMutex>
#include <QString>
#include <QStringList>

#include <memory>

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
    qint64 rowCount = 0; // received or changed
    QString errorMessage; // null on success
    bool bookmarked = false;
    QString executedAt; // local time without a zone, as other devices write and read it
};

// Runs on their way into the store. Whoever has its turn to write there takes them all, so that
// each is written once, and in the order of the runs.
class UnwrittenRuns
{
public:
    // Gives the entry its time and its uuid, which it returns.
    QString add(HistoryEntry entry);
    void forget(const QString &uuid);
    QList<HistoryEntry> takeAll();

private:
    QMutex m_mutex;
    QList<HistoryEntry> m_entries;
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
    // Comes back when none of the runs is on its way any more.
    void insertRuns(UnwrittenRuns &runs);
    QCoro::Task<bool> insertBeside(const std::shared_ptr<UnwrittenRuns> &runs);
    int deleteById(qint64 id);
    int setBookmarked(qint64 id, bool bookmarked);
    int clearUnbookmarked();
    int countBookmarked();
    QStringList bookmarkedIds(); // their uuids

private:
    LocalStore &m_store;
};
