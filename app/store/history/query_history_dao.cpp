#include "store/history/query_history_dao.h"

#include "store/file/local_store.h"

#include <QDateTime>

static QList<HistoryEntry> readEntries(SqliteStatement &select)
{
    QList<HistoryEntry> entries;
    while (select.next()) {
        entries.append({.id = select.integer(0),
                        .uuid = select.text(1),
                        .connectionName = select.text(2),
                        .query = select.text(3),
                        .succeeded = select.text(4) == QLatin1String("success"),
                        .milliseconds = select.integer(5),
                        .rowCount = select.integer(6),
                        .errorMessage = select.text(7),
                        .bookmarked = select.integer(8) == 1,
                        .executedAt = select.text(9)});
    }
    return entries;
}

QueryHistoryDao::QueryHistoryDao(LocalStore &store)
    : m_store(store)
{ }

// A limit over both kinds would let 51 saved queries hide all recent runs.
static constexpr char selectEntries[]
    = "SELECT id, uuid, connection_name, query, status, duration_ms, row_count, error_message,"
      " bookmarked, executed_at FROM query_history WHERE ?1 IS NULL OR connection_name = ?1"
      " ORDER BY bookmarked = 1 DESC, executed_at DESC, id DESC"
      " LIMIT 50 + (SELECT count(*) FROM query_history"
      " WHERE bookmarked = 1 AND (?1 IS NULL OR connection_name = ?1))";

QList<HistoryEntry> QueryHistoryDao::loadRecent()
{
    return loadRecentForConnection(QString());
}

QList<HistoryEntry> QueryHistoryDao::loadRecentForConnection(const QString &connectionName)
{
    SqliteStatement select = m_store.database().prepare(selectEntries);
    select.bind(connectionName);
    return readEntries(select);
}

qint64 QueryHistoryDao::insertEntry(const HistoryEntry &entry)
{
    SqliteDatabase &database = m_store.database();
    database.run("INSERT INTO query_history (uuid, connection_name, query, status, duration_ms,"
                 " error_message, row_count, bookmarked, executed_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?)",
                 generateUuidV4(), entry.connectionName, entry.query,
                 entry.succeeded ? QStringLiteral("success") : QStringLiteral("error"),
                 entry.milliseconds, entry.errorMessage, entry.rowCount,
                 QDateTime::currentDateTime().toString(Qt::ISODateWithMs));
    return database.lastInsertId();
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
