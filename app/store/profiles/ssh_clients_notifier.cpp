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
        const auto stored = loadToReplace(m_repositories.sshClients, id);
        if (stored.isGone())
            return 0;
        return writeSshClientWithLinked(m_repositories, id, overlaid(stored->map(), profile));
    });
}

WriteResult SshClientsNotifier::deleteClient(const QString &id)
{
    return m_writer.write(clientsAndLinked, [&] {
        unlinkSshClient(m_repositories, id);
        return m_repositories.sshClients.softDelete(id);
    });
}
