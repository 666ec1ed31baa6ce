/*
 * Offers the saved file stores, oldest first, and writes their changes through ProfileWriter.
 * Simple edits go through replace, which loads the stored host, lets a function change it and
 * stores it again. Saving an SFTP profile does more: in one write it stores new keys, updates or
 * creates the SSH client behind the profile, and then stores the profile itself with its link to
 * that client.
 */
#include "store/profiles/storage_hosts_notifier.h"

#include "store/file/local_store.h"
#include "store/profiles/linked_profiles.h"

using namespace Qt::StringLiterals;

static LoadedRows<StorageHost> readOldestFirst(StorageHostDao &hosts)
{
    LoadedRows<StorageHost> loaded = hosts.loadAllDecrypted();
    // The sort is stable, so hosts with the same creation time keep the order in which they were
    // loaded.
    std::ranges::stable_sort(loaded.rows, {}, &StorageHost::createdAt);
    return loaded;
}

StorageHostsNotifier::StorageHostsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::StorageHosts, "Failed to load storage hosts from local SQLite",
                    writer, [&repositories] { return readOldestFirst(repositories.storageHosts); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

WriteResult StorageHostsNotifier::addHost(const StorageHost &host)
{
    QJsonObject stored = host.storedForm();
    // storedForm writes the id even when it is empty. Without the key, insertHost makes a new id.
    if (host.id.isEmpty())
        stored.remove("id"_L1);
    return m_writer.write(ProfileList::StorageHosts,
                          [&] { return m_repositories.storageHosts.insertHost(stored); });
}

WriteResult StorageHostsNotifier::replace(const QString &id,
                                          const std::function<void(StorageHost &)> &change)
{
    return m_writer.write(ProfileList::StorageHosts, [&] {
        // The loaded rows are a temporary that lives as long as the loop, so change() may alter
        // them in place. Reading inside the write makes the change apply to the newest stored
        // host; an unknown id falls through to 0.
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
        // The fields are exchanged as a whole: one that is missing in the given host is gone
        // afterwards. This includes "linkedSshClientId", which ties an SFTP profile to its client,
        // so the caller must pass it along.
        stored.fields = host.fields;
    });
}

WriteResult StorageHostsNotifier::changeFields(const QString &id,
                                               const QMap<QString, QString> &fields)
{
    return replace(id, [&fields](StorageHost &stored) {
        // Fields that are not named keep their values. Should the map hold two names of one field,
        // the later in key order wins, so "port" replaces "Port".
        for (const auto &[name, value] : fields.asKeyValueRange())
            stored.setField(name, value);
    });
}

WriteResult StorageHostsNotifier::deleteHost(const QString &id)
{
    return m_writer.write(ProfileList::StorageHosts,
                          [&] { return m_repositories.storageHosts.softDeleteHost(id); });
}

// Gives the linked client the route, and answers its id.
static QString writeClientOf(ProfileRepositories &repositories, const StorageHost &host,
                             const SftpProfileSave &save)
{
    const QString linked = host.field(u"linkedSshClientId"_s);
    const auto stored = repositories.sshClients.loadById(linked);
    // loadById also finds clients marked deleted, so that has to be checked here. A profile whose
    // client is missing or deleted gets a new client below.
    if (!linked.isEmpty() && stored && stored->sync.deleted == 0) {
        QJsonObject client = stored->map();
        save.route.writeToClient(client);
        // Other profiles linked to the same client receive the new route as well.
        writeSshClientWithLinked(repositories, linked, client);
        return linked;
    }
    const QString id = generateUuidV4();
    QJsonObject client{{"id"_L1, id}, {"name"_L1, save.name}};
    save.route.writeToClient(client);
    repositories.sshClients.insertClient(client);
    return id;
}

// The steps of one save, all inside its transaction. 0: the edited profile is gone.
static qint64 storeSave(ProfileRepositories &repositories, const SftpProfileSave &save,
                        const QString &id)
{
    // A new host has no valid creation time yet; storedForm then leaves it out and insertHost sets
    // it.
    StorageHost host{.id = id, .protocol = StorageHost::sftp};
    // This comes before any writing, so a profile that is gone leaves no new keys or client
    // behind. Copying the stored host keeps its folder and its link, which writeClientOf reads.
    if (!save.id.isEmpty()) {
        const QList<StorageHost> all = repositories.storageHosts.loadAllDecrypted().rows;
        const auto stored = std::ranges::find(all, id, &StorageHost::id);
        if (stored == all.cend())
            return 0;
        host = *stored;
    }
    for (const QJsonObject &key : save.newKeys)
        repositories.sshKeys.insertKey(key);
    // The client is written first because the profile stores its id. The profile comes last, so
    // its new name and route stand even if the linked update has just rewritten the same row.
    const QString clientId = writeClientOf(repositories, host, save);
    host.displayName = save.name;
    linkSftpProfile(host, save.route, clientId);
    return save.id.isEmpty() ? repositories.storageHosts.insertHost(host.storedForm())
                             : repositories.storageHosts.updateHost(id, host.storedForm());
}

SavedSshClient StorageHostsNotifier::saveSftpProfile(const SftpProfileSave &save)
{
    const QString id = save.id.isEmpty() ? generateUuidV4() : save.id;
    // All four lists are named whatever the save holds: the client's route can reach linked
    // connections, and new keys may come with it.
    const ProfileLists touched = ProfileLists(ProfileList::SshClients) | ProfileList::Connections
        | ProfileList::StorageHosts | ProfileList::SshKeys;
    return {m_writer.write(touched, [&] { return storeSave(m_repositories, save, id); }), id};
}
