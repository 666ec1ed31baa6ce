#include "store/profiles/known_hosts_notifier.h"

#include "store/file/store_error.h"
#include "store/file/store_log.h"

KnownHostsNotifier::KnownHostsNotifier(KnownHostDao &knownHosts)
    : m_knownHosts(knownHosts)
{ }

void KnownHostsNotifier::load()
{
    try {
        LoadedRows<KnownHostRecord> loaded = m_knownHosts.loadAll();
        m_list = std::move(loaded.rows);
        m_unreadableCount = loaded.unreadableCount;
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to load SSH known hosts from local SQLite: %s", error.what());
    }
    Q_EMIT listChanged();
}

WriteResult KnownHostsNotifier::remove(const QString &id)
{
    WriteResult result;
    try {
        if (m_knownHosts.deleteById(id) == 0)
            result.outcome = WriteResult::Gone;
    } catch (const StoreError &error) {
        return {WriteResult::Failed, error.text()};
    }
    load();
    return result;
}
