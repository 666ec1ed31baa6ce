/*
 * Saves, changes and deletes SSH clients together with the connections and storage hosts linked to
 * them. Each operation hands a function to ProfileWriter::write, along with the lists that it may
 * change, and the function does its reading and writing through the repositories. A result of 0
 * from that function means that the client was not there.
 */
#include "store/profiles/ssh_clients_notifier.h"

#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/profiles/linked_profiles.h"

using namespace Qt::StringLiterals;

// A new route in a client is carried into linked connections and storage hosts, so these lists
// change along with the clients.
static constexpr ProfileLists clientsAndLinked
    = ProfileLists(ProfileList::SshClients) | ProfileList::Connections | ProfileList::StorageHosts;

SshClientsNotifier::SshClientsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::SshClients, "Failed to load SSH clients from local SQLite", writer,
                    [&repositories] { return repositories.sshClients.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

// The steps of one save, all inside its transaction. 0: the edited client is gone.
static qint64 storeSave(ProfileRepositories &repositories, const SshClientSave &save,
                        const QString &id)
{
    // The route names these keys by id, so they are stored before the client that refers to them.
    for (const QJsonObject &key : save.newKeys)
        repositories.sshKeys.insertKey(key);
    QJsonObject client{{"id"_L1, id}};
    // An edit starts from the stored map, so keys that neither the name nor the route sets keep
    // their values. A new client starts from its id alone.
    if (!save.id.isEmpty()) {
        const auto stored = loadToReplace(repositories.sshClients, id);
        if (stored.isGone())
            return 0;
        client = stored->map();
    }
    client["name"_L1] = save.name;
    save.route.writeToClient(client);
    if (!save.id.isEmpty())
        return writeSshClientWithLinked(repositories, id, client);
    // Reached for new clients only, since an edit has returned above. The client is inserted last
    // because its rowid is the result of the whole save.
    if (save.createSftpProfile)
        createLinkedSftpProfile(repositories, save.name, save.route, id);
    return repositories.sshClients.insertClient(client);
}

SavedSshClient SshClientsNotifier::saveClient(const SshClientSave &save)
{
    // The id is chosen before the write, because the linked SFTP profile needs it and the caller
    // gets it back. It is returned even when the result says that the client is gone.
    const QString id = save.id.isEmpty() ? generateUuidV4() : save.id;
    const ProfileLists touched
        = clientsAndLinked | (save.newKeys.isEmpty() ? ProfileLists() : ProfileList::SshKeys);
    return {m_writer.write(touched, [&] { return storeSave(m_repositories, save, id); }), id};
}

WriteResult SshClientsNotifier::addClient(const QJsonObject &profile)
{
    return m_writer.write(ProfileList::SshClients,
                          [&] { return m_repositories.sshClients.insertClient(profile); });
}

WriteResult SshClientsNotifier::updateClient(const QString &id, const QJsonObject &profile)
{
    // The stored profile is read inside the write, so the given map is laid over what the table
    // holds at that moment and not over an older copy from the list.
    return m_writer.write(clientsAndLinked, [&] {
        const auto stored = loadToReplace(m_repositories.sshClients, id);
        if (stored.isGone())
            return 0;
        return writeSshClientWithLinked(m_repositories, id, overlaid(stored->map(), profile));
    });
}

WriteResult SshClientsNotifier::deleteClient(const QString &id)
{
    return m_writer.write(clientsAndLinked, [&] {
        // The links are dissolved in the same write as the deletion, so no linked profile is left
        // pointing at a deleted client. The result is that of softDelete alone.
        unlinkSshClients(m_repositories, {id});
        return m_repositories.sshClients.softDelete(id);
    });
}
