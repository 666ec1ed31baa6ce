/*
 * Saves only the differences between the editor's tabs and what the store holds. m_saved is what
 * is known to be written, and m_sent what a save under way may have written. A direct save marks
 * the one under way as outdated and takes its place.
 */
#include "editor/query_tab_store.h"

#include "editor/editor_log.h"
#include "flow/flow.h"
#include "store/file/local_store.h"

#include <QSet>

QueryTabStore::QueryTabStore(LocalStore &store, const EncryptionService &encryption,
                             QString connectionId)
    : m_rows(store, encryption)
    , m_connectionId(std::move(connectionId))
{ }

std::optional<QList<StoredQueryTab>> QueryTabStore::load()
{
    // Without a connection there is nothing to read, and saving succeeds without writing.
    if (m_connectionId.isEmpty()) {
        m_isLoaded = true;
        return QList<StoredQueryTab>();
    }
    try {
        m_saved = m_rows.loadTabs(m_connectionId);
        m_sent = m_saved;
        m_isLoaded = true;
        return m_saved;
    } catch (const StoreError &error) {
        qCWarning(editorLog, "Failed to load saved tabs: %s", error.what());
        return std::nullopt;
    }
}

TabChanges QueryTabStore::changesTo(const QList<StoredQueryTab> &tabs) const
{
    TabChanges changes;
    QSet<QString> kept;
    for (const StoredQueryTab &tab : tabs) {
        kept.insert(tab.id);
        // A save under way may or may not have been written, so a tab is left out only if both
        // lists agree on it. With A saved and A, B sent, saving A alone removes B in either case.
        if (!m_saved.contains(tab) || !m_sent.contains(tab))
            changes.changed.append(tab);
    }
    for (const StoredQueryTab &tab : m_saved + m_sent) {
        if (!kept.contains(tab.id))
            changes.removedIds.append(tab.id);
    }
    return changes;
}

bool QueryTabStore::save(const QList<StoredQueryTab> &tabs)
{
    // Equal tabs are no reason to skip while a save is under way, as that one may write others.
    if (m_connectionId.isEmpty() || (tabs == m_saved && !isSaving()))
        return true;
    // Either it has its turn already, and this one comes behind it, or it writes nothing.
    if (isSaving())
        *m_isOutdated = true;
    try {
        if (!m_rows.saveTabs(m_connectionId, changesTo(tabs)))
            return false;
        m_saved = tabs;
        m_sent = tabs;
        m_isOutdated.reset();
        return true;
    } catch (const StoreError &error) {
        qCWarning(editorLog, "Failed to save query tabs: %s", error.what());
        return false;
    }
}

QCoro::Task<void> QueryTabStore::saveBeside(QList<StoredQueryTab> tabs)
{
    if (m_connectionId.isEmpty() || tabs == m_saved || isSaving())
        co_return;
    const TabChanges changes = changesTo(tabs);
    const auto isOutdated = std::make_shared<std::atomic_bool>(false);
    m_isOutdated = isOutdated;
    m_sent = tabs;
    bool isWritten = false;
    try {
        isWritten
            = co_await whileAlive(this, m_rows.saveBeside(m_connectionId, changes, isOutdated));
    } catch (const StoreError &error) {
        qCWarning(editorLog, "Failed to save query tabs: %s", error.what());
    }
    // The pointer tells whose turn it is: a successful save() has reset it meanwhile.
    if (m_isOutdated != isOutdated)
        co_return; // a later save has written everything
    m_isOutdated.reset();
    if (isWritten)
        m_saved = tabs;
    // After a failure this falls back to the old tabs, so the next save sends the changes again.
    m_sent = m_saved;
}
