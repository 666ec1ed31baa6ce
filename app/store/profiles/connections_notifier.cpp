#include "store/profiles/connections_notifier.h"

#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/profiles/linked_profiles.h"

using namespace Qt::StringLiterals;

static QJsonObject withCardColor(QJsonObject profile)
{
    if (profile.value("color"_L1).isNull() || profile.value("color"_L1).isUndefined()) {
        const auto engine = EngineType::fromText(profile.value("type"_L1).toString());
        profile["color"_L1] = qint64(engine.row().cardColor);
    }
    return profile;
}

// The folder is changed by moves only, which may have happened since the caller read the profile.
// The cloud time is the row's own.
static int replaceConnection(ProfileRepositories &repositories, const QString &id,
                             QJsonObject profile)
{
    const auto stored = loadToReplace(repositories.connections, id);
    if (stored.isGone())
        return 0;
    profile["folder_id"_L1] = textOrNull(stored->folderId);
    profile["sync_last_cloud_updated_at"_L1] = textOrNull(stored->sync.lastCloudUpdatedAt);
    return repositories.connections.updateConnection(id, withCardColor(std::move(profile)));
}

// The steps of one save, all inside its transaction.
class ConnectionSaveSteps
{
public:
    ConnectionSaveSteps(ProfileRepositories &repositories, const ConnectionSave &save)
        : m_repositories(repositories)
        , m_save(save)
        , m_connection(save.connection)
    { }

    // 0: the edited connection is gone.
    qint64 run()
    {
        for (const QJsonObject &key : m_save.newKeys)
            m_repositories.sshKeys.insertKey(key);
        if (m_connection.useSSH) {
            shareRoute();
            if (m_save.createSftpProfile) {
                createLinkedSftpProfile(m_repositories, profileName(), m_connection.route,
                                        m_connection.linkedSshClientId);
            }
        } else {
            m_connection.linkedSshClientId.clear();
        }
        return writeConnection();
    }

    const ConnectionSettings &connection() const { return m_connection; }

private:
    QString profileName() const
    {
        return m_connection.name.isEmpty() ? u"New Connection"_s : m_connection.name;
    }

    void shareRoute()
    {
        QString &clientId = m_connection.linkedSshClientId;
        if (clientId.isEmpty()) {
            if (m_save.createSshClient)
                clientId = createSshClient();
            return;
        }
        const auto client = m_repositories.sshClients.loadById(clientId);
        if (client.isUnreadable())
            return; // the connection has its copy of the route
        if (client.isGone()) {
            clientId.clear();
            return;
        }
        QJsonObject map = client->map();
        if (m_save.routeChanged) {
            m_connection.route.writeToClient(map);
            writeSshClientWithLinked(m_repositories, clientId, map);
        }
        m_connection.route = RouteSettings::fromClient(map);
    }

    QString createSshClient()
    {
        const QString id = generateUuidV4();
        QJsonObject client{{"id"_L1, id}, {"name"_L1, profileName() + u" Tunnel"_s}};
        m_connection.route.writeToClient(client);
        m_repositories.sshClients.insertClient(client);
        return id;
    }

    qint64 writeConnection()
    {
        if (!m_connection.id.isEmpty())
            return replaceConnection(m_repositories, m_connection.id, m_connection.toMap());
        m_connection.id = generateUuidV4();
        return m_repositories.connections.insertConnection(withCardColor(m_connection.toMap()));
    }

    ProfileRepositories &m_repositories;
    const ConnectionSave &m_save;
    ConnectionSettings m_connection;
};

ConnectionsNotifier::ConnectionsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::Connections, "Failed to load connections", writer,
                    [&repositories] { return repositories.connections.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

SavedConnection ConnectionsNotifier::saveConnection(ConnectionSave save)
{
    ProfileLists touched = ProfileList::Connections;
    if (!save.newKeys.isEmpty())
        touched |= ProfileList::SshKeys;
    if (save.connection.useSSH)
        touched |= ProfileList::SshClients | ProfileList::StorageHosts;
    ConnectionSaveSteps steps(m_repositories, save);
    const WriteResult result = m_writer.write(touched, [&steps] { return steps.run(); });
    return {result, result.isOk() ? steps.connection() : save.connection};
}

WriteResult ConnectionsNotifier::addConnection(const QJsonObject &profile)
{
    return m_writer.write(ProfileList::Connections, [&] {
        return m_repositories.connections.insertConnection(withCardColor(profile));
    });
}

WriteResult ConnectionsNotifier::updateConnection(const QString &id, const QJsonObject &profile)
{
    return m_writer.write(ProfileList::Connections,
                          [&] { return replaceConnection(m_repositories, id, profile); });
}

WriteResult ConnectionsNotifier::changeKeys(const QString &id, const QJsonObject &changes)
{
    return m_writer.write(ProfileList::Connections, [&] {
        const auto stored = loadToReplace(m_repositories.connections, id);
        if (stored.isGone())
            return 0;
        return m_repositories.connections.updateConnection(id, overlaid(stored->map(), changes));
    });
}

WriteResult ConnectionsNotifier::deleteConnection(const QString &id)
{
    return m_writer.write(ProfileList::Connections,
                          [&] { return m_repositories.connections.softDelete(id); });
}
