#include "store/profiles/storage_hosts_notifier.h"

StorageHostsNotifier::StorageHostsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::StorageHosts, "Failed to load storage hosts from local SQLite",
                    writer,
                    [&repositories] { return repositories.storageHosts.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }
