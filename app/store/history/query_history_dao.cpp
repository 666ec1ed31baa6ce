#include "store/history/query_history_dao.h"

#include "store/file/local_store.h"
#include "store/file/sync_columns.h"

using namespace Qt::StringLiterals;

// So many runs of a connection are kept; saved queries come on top, or 51 of them would hide all
// recent runs.
static constexpr int keptRuns = 50;

// Those that no list shows any more. Earlier versions kept all runs, which go little by little,
// since nobody waits for them.
static void deleteOldRuns(SqliteDatabase &database, const QString &connectionName)
{
    constexpr int mostAtOnce = 100;
    database.run("DELETE FROM query_history WHERE id IN (SELECT id FROM query_history"
                 " WHERE connection_name = ? AND bookmarked IS NOT 1"
                 " ORDER BY id DESC LIMIT ? OFFSET ?)",
                 connectionName, mostAtOnce, keptRuns);
}

static HistoryEntry stamped(HistoryEntry entry)
{
    entry.uuid = generateUuidV4();
    entry.executedAt = localNowText();
    return entry;
}

static qint64 insertRow(SqliteDatabase &database, const HistoryEntry &entry)
{
    database.run("INSERT INTO query_history (uuid, connection_name, query, status, duration_ms,"
                 " error_message, row_count, bookmarked, executed_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?)",
                 entry.uuid, entry.connectionName, entry.query,
                 entry.succeeded ? u"success"_s : u"error"_s, entry.milliseconds,
                 entry.errorMessage, entry.rowCount, entry.executedAt);
    const qint64 id = database.lastInsertId();
    deleteOldRuns(database, entry.connectionName);
    return id;
}

// Only inside a transaction: else two writers could exchange the order of the runs.
static void insertWaiting(SqliteDatabase &database, UnwrittenRuns &runs)
{
    for (const HistoryEntry &entry : runs.takeAll())
        insertRow(database, entry);
}

QString UnwrittenRuns::add(HistoryEntry entry)
{
    const QMutexLocker lock(&m_mutex);
    m_entries.append(stamped(std::move(entry)));
    return m_entries.last().uuid;
}

void UnwrittenRuns::forget(const QString &uuid)
{
    const QMutexLocker lock(&m_mutex);
    m_entries.removeIf([&uuid](const HistoryEntry &entry) { return entry.uuid == uuid; });
}

QList<HistoryEntry> UnwrittenRuns::takeAll()
{
    const QMutexLocker lock(&m_mutex);
    return std::exchange(m_entries, {});
}

QueryHistoryDao::QueryHistoryDao(LocalStore &store)
    : m_store(store)
{ }

// The clock may be set back and the time zone changed, but a later run always has a higher number.
// Saved queries come from other devices too, where only their times tell. Texts may have megabytes,
// and a row that is sorted is copied: so the numbers come first.
static constexpr char selectIds[]
    = "SELECT id FROM query_history WHERE ?1 IS NULL OR connection_name = ?1"
      " ORDER BY bookmarked = 1 DESC, CASE WHEN bookmarked = 1 THEN executed_at END DESC, id DESC"
      " LIMIT ?2 + (SELECT count(*) FROM query_history"
      " WHERE bookmarked = 1 AND (?1 IS NULL OR connection_name = ?1))";

static HistoryEntry readEntry(SqliteDatabase &database, qint64 id)
{
    SqliteStatement select = database.prepare(
        "SELECT uuid, connection_name, query, status, duration_ms, row_count, error_message,"
        " bookmarked, executed_at FROM query_history WHERE id = ?");
    select.bind(id).next();
    return {.id = id,
            .uuid = select.text(0),
            .connectionName = select.text(1),
            .query = select.text(2),
            .succeeded = select.text(3) == "success"_L1,
            .milliseconds = select.integer(4),
            .rowCount = select.integer(5),
            .errorMessage = select.text(6),
            .bookmarked = select.integer(7) == 1,
            .executedAt = select.text(8)};
}

QList<HistoryEntry> QueryHistoryDao::loadRecent()
{
    return loadRecentForConnection(QString());
}

QList<HistoryEntry> QueryHistoryDao::loadRecentForConnection(const QString &connectionName)
{
    SqliteStatement ids = m_store.database().prepare(selectIds);
    ids.bind(connectionName).bind(keptRuns);
    QList<HistoryEntry> entries;
    while (ids.next()) // one look at the file, whatever others write meanwhile
        entries.append(readEntry(m_store.database(), ids.integer(0)));
    return entries;
}

qint64 QueryHistoryDao::insertEntry(const HistoryEntry &entry)
{
    return m_store.transaction(
        [this, &entry] { return insertRow(m_store.database(), stamped(entry)); });
}

void QueryHistoryDao::insertRuns(UnwrittenRuns &runs)
{
    m_store.transaction([this, &runs] { insertWaiting(m_store.database(), runs); });
}

QCoro::Task<bool> QueryHistoryDao::insertBeside(const std::shared_ptr<UnwrittenRuns> &runs)
{
    const auto insert = [runs](SqliteDatabase &database) {
        insertWaiting(database, *runs);
        return true;
    };
    return m_store.transactionBeside(insert);
}

int QueryHistoryDao::deleteById(qint64 id)
{
    return m_store.database().run("DELETE FROM query_history WHERE id = ?", id);
}

int QueryHistoryDao::setBookmarked(qint64 id, bool bookmarked)
{
    // What was saved again is new to the account, which may have deleted it meanwhile.
    return m_store.database().run("UPDATE query_history SET bookmarked = ?,"
                                  " sync_last_cloud_updated_at = NULL WHERE id = ?",
                                  bookmarked, id);
}

int QueryHistoryDao::clearUnbookmarked()
{
    return m_store.database().run("DELETE FROM query_history WHERE bookmarked IS NOT 1");
}

int QueryHistoryDao::countBookmarked()
{
    SqliteStatement count
        = m_store.database().prepare("SELECT count(*) FROM query_history WHERE bookmarked = 1");
    return count.next() ? int(count.integer(0)) : 0;
}

QStringList QueryHistoryDao::bookmarkedIds()
{
    QStringList ids;
    SqliteStatement select
        = m_store.database().prepare("SELECT uuid FROM query_history WHERE bookmarked = 1");
    while (select.next())
        ids.append(select.text(0));
    return ids;
}
