#include "store/profiles/ssh_clients_notifier.h"

#include "store/file/record_maps.h"
#include "store/profiles/linked_profiles.h"

static constexpr ProfileLists clientsAndLinked
    = ProfileLists(ProfileList::SshClients) | ProfileList::Connections | ProfileList::StorageHosts;

SshClientsNotifier::SshClientsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::SshClients, "Failed to load SSH clients from local SQLite", writer,
                    [&repositories] { return repositories.sshClients.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

WriteResult SshClientsNotifier::addClient(const QJsonObject &profile)
{
    return m_writer.write(ProfileList::SshClients,
                          [&] { return m_repositories.sshClients.insertClient(profile); });
}

WriteResult SshClientsNotifier::updateClient(const QString &id, const QJsonObject &profile)
{
    return m_writer.write(clientsAndLinked, [&] {
        const auto stored = m_repositories.sshClients.loadById(id);
        if (!stored || stored->sync.deleted != 0)
            return 0;
        return writeSshClientWithLinked(m_repositories, id, overlaid(stored->map(), profile));
    });
}

static int deleteAndUnlink(ProfileRepositories &repositories, const QString &id)
{
    unlinkSshClient(repositories, id);
    return repositories.sshClients.softDelete(id);
}

WriteResult SshClientsNotifier::deleteClient(const QString &id)
{
    return m_writer.write(clientsAndLinked, [&] { return deleteAndUnlink(m_repositories, id); });
}

WriteResult SshClientsNotifier::deleteClientsInFolder(const QString &folderId)
{
    return m_writer.write(clientsAndLinked, [&] {
        for (const SshClientProfile &client : m_repositories.sshClients.loadAllDecrypted().rows) {
            if (!folderId.isEmpty() && client.folderId == folderId)
                deleteAndUnlink(m_repositories, client.id);
        }
        return 1;
    });
}
