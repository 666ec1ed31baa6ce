#include "store/profiles/storage_hosts_notifier.h"

using namespace Qt::StringLiterals;

static LoadedRows<StorageHost> readOldestFirst(StorageHostDao &hosts)
{
    LoadedRows<StorageHost> loaded = hosts.loadAllDecrypted();
    std::ranges::stable_sort(loaded.rows, {}, &StorageHost::createdAt);
    return loaded;
}

StorageHostsNotifier::StorageHostsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::StorageHosts, "Failed to load storage hosts from local SQLite",
                    writer, [&repositories] { return readOldestFirst(repositories.storageHosts); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

const StorageHost *StorageHostsNotifier::find(const QString &id) const
{
    for (const StorageHost &host : list()) {
        if (host.id == id)
            return &host;
    }
    return nullptr;
}

WriteResult StorageHostsNotifier::addHost(const StorageHost &host)
{
    QJsonObject stored = host.storedForm();
    if (host.id.isEmpty())
        stored.remove("id"_L1);
    return m_writer.write(ProfileList::StorageHosts,
                          [&] { return m_repositories.storageHosts.insertHost(stored); });
}

WriteResult StorageHostsNotifier::replace(const QString &id,
                                          const std::function<void(StorageHost &)> &change)
{
    return m_writer.write(ProfileList::StorageHosts, [&] {
        for (StorageHost &stored : m_repositories.storageHosts.loadAllDecrypted().rows) {
            if (stored.id != id)
                continue;
            change(stored);
            return m_repositories.storageHosts.updateHost(id, stored.storedForm());
        }
        return 0;
    });
}

WriteResult StorageHostsNotifier::updateHost(const QString &id, const StorageHost &host)
{
    return replace(id, [&host](StorageHost &stored) {
        stored.displayName = host.displayName;
        stored.protocol = host.protocol;
        stored.fields = host.fields;
    });
}

WriteResult StorageHostsNotifier::changeFields(const QString &id,
                                               const QMap<QString, QString> &fields)
{
    return replace(id, [&fields](StorageHost &stored) {
        for (const auto &[name, value] : fields.asKeyValueRange())
            stored.setField(name, value);
    });
}

WriteResult StorageHostsNotifier::deleteHost(const QString &id)
{
    return m_writer.write(ProfileList::StorageHosts,
                          [&] { return m_repositories.storageHosts.softDeleteHost(id); });
}
