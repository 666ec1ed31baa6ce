#include "editor/query_tab_store.h"

#include "editor/editor_log.h"
#include "store/file/store_error.h"

#include <QSet>

QueryTabStore::QueryTabStore(LocalStore &store, QString connectionId)
    : m_rows(store)
    , m_connectionId(std::move(connectionId))
{ }

std::optional<QList<StoredQueryTab>> QueryTabStore::load()
{
    if (m_connectionId.isEmpty()) {
        m_isLoaded = true;
        return QList<StoredQueryTab>();
    }
    try {
        m_saved = m_rows.loadTabs(m_connectionId);
        m_isLoaded = true;
        return m_saved;
    } catch (const StoreError &error) {
        qCWarning(editorLog, "Failed to load saved tabs: %s", error.what());
        return std::nullopt;
    }
}

bool QueryTabStore::save(const QList<StoredQueryTab> &tabs)
{
    if (m_connectionId.isEmpty() || tabs == m_saved)
        return true;
    QList<StoredQueryTab> changed;
    QSet<QString> kept;
    for (const StoredQueryTab &tab : tabs) {
        kept.insert(tab.id);
        if (!m_saved.contains(tab))
            changed.append(tab);
    }
    QStringList removed;
    for (const StoredQueryTab &tab : std::as_const(m_saved)) {
        if (!kept.contains(tab.id))
            removed.append(tab.id);
    }
    try {
        m_rows.saveTabs(m_connectionId, changed, removed);
        m_saved = tabs;
        return true;
    } catch (const StoreError &error) {
        qCWarning(editorLog, "Failed to save query tabs: %s", error.what());
        return false;
    }
}
