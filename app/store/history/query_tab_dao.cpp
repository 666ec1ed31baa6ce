#include "store/history/query_tab_dao.h"

#include "store/file/local_store.h"

#include <QDateTime>

#include <algorithm>

using namespace Qt::StringLiterals;

QueryTabDao::QueryTabDao(LocalStore &store)
    : m_store(store)
{ }

QList<StoredQueryTab> QueryTabDao::loadTabs(const QString &connectionId)
{
    SqliteStatement select = m_store.database().prepare(
        "SELECT id, title, query_text, database, tab_index, is_custom_title FROM query_tabs_table"
        " WHERE connection_id = ? ORDER BY tab_index");
    select.bind(connectionId);
    QList<StoredQueryTab> tabs;
    while (select.next()) {
        StoredQueryTab tab{.id = select.text(0),
                           .title = select.text(1),
                           .text = select.text(2),
                           .database = select.text(3),
                           .index = int(select.integer(4)),
                           .hasCustomTitle = select.integer(5) == 1};
        // Earlier versions marked tabs without a database in this way.
        if (tab.database == "__server__"_L1)
            tab.database.clear();
        tabs.append(tab);
    }
    return tabs;
}

static bool isOfAnotherCopy(SqliteDatabase &database, const QString &id, const QStringList &known)
{
    SqliteStatement row = database.prepare("SELECT query_text FROM query_tabs_table WHERE id = ?");
    row.bind(id);
    if (!row.next() || row.bytes(0).isEmpty())
        return false;
    return std::ranges::none_of(
        known, [&row](const QString &text) { return row.bytes(0) == text.toUtf8(); });
}

// Where this copy of the program keeps a tab.
static QString rowOf(SqliteDatabase &database, const QString &tabId, const TabChanges &changes)
{
    const QStringList known = changes.knownTexts.values(tabId);
    QString id = tabId;
    while (isOfAnotherCopy(database, id, known))
        id += changes.ownEnding;
    return id;
}

static bool writeTabs(SqliteDatabase &database, const QString &connectionId,
                      const TabChanges &changes)
{
    for (const QString &id : changes.removedIds)
        database.run("DELETE FROM query_tabs_table WHERE id = ?", rowOf(database, id, changes));
    const QString now = QDateTime::currentDateTime().toString(Qt::ISODateWithMs);
    // A null text would be stored as NULL.
    const auto notNull = [](const QString &text) { return text.isNull() ? u""_s : text; };
    bool areKept = true;
    for (const StoredQueryTab &tab : changes.changed) {
        // An editor that is still open may not bring back what was deleted with its connection.
        const int written = database.run(
            "INSERT OR REPLACE INTO query_tabs_table (id, connection_id, title,"
            " query_text, database, tab_index, created_at, is_custom_title)"
            " SELECT ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8 WHERE EXISTS"
            " (SELECT 1 FROM connections_table WHERE id = ?2 AND sync_deleted = 0)",
            rowOf(database, tab.id, changes), connectionId, notNull(tab.title), notNull(tab.text),
            tab.database.isEmpty() ? QString() : tab.database, tab.index, now, tab.hasCustomTitle);
        areKept = areKept && written > 0;
    }
    return areKept;
}

bool QueryTabDao::saveTabs(const QString &connectionId, const TabChanges &changes)
{
    return m_store.transaction(
        [&] { return writeTabs(m_store.database(), connectionId, changes); });
}

QCoro::Task<bool> QueryTabDao::saveBeside(const QString &connectionId, const TabChanges &changes,
                                          const std::shared_ptr<std::atomic_bool> &isOutdated)
{
    const auto write = [connectionId, changes, isOutdated](SqliteDatabase &database) {
        return !*isOutdated && writeTabs(database, connectionId, changes);
    };
    return m_store.transactionBeside(write);
}
