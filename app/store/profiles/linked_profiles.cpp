#include "store/profiles/linked_profiles.h"

#include "store/file/record_maps.h"
#include "store/profiles/profile_repositories.h"

#include <functional>

using namespace Qt::StringLiterals;

QMap<QString, QString> linkedSftpStorageFields(const RouteSettings &route, const QString &clientId)
{
    const SshLoginSettings &server = route.server;
    const bool isPassword = server.usesPassword();
    QMap<QString, QString> fields{
        {u"Address"_s, server.host},
        {u"Port"_s, QString::number(server.port)},
        {u"Username"_s, server.username},
        {u"linkedSshClientId"_s, clientId},
        {u"Authentication"_s, isPassword ? u"Password"_s : u"SSH Key"_s},
        {u"Password"_s, isPassword ? server.password : QString()},
        {u"PasswordKeyPath"_s,
         !isPassword && server.usesSavedKey() ? server.privateKeyId : QString()},
    };
    // A null text would be stored as null.
    for (QString &value : fields) {
        if (value.isNull())
            value = u""_s;
    }
    return fields;
}

static QJsonObject storedForm(const StorageHost &host)
{
    QJsonObject fields;
    for (const auto &[name, value] : host.fields.asKeyValueRange())
        fields[name] = value;
    return {{"id"_L1, host.id},
            {"name"_L1, host.displayName},
            {"protocol"_L1, host.protocol},
            {"folder_id"_L1, textOrNull(host.folderId)},
            {"fields"_L1, fields},
            {"sync_last_cloud_updated_at"_L1, textOrNull(host.sync.lastCloudUpdatedAt)}};
}

static void changeLinkedConnections(ProfileRepositories &repositories, const QString &clientId,
                                    const std::function<void(QJsonObject &)> &change)
{
    for (const ConnectionProfile &connection : repositories.connections.loadAllDecrypted().rows) {
        QJsonObject map = connection.map();
        if (map.value("linkedSshClientId"_L1).toString() != clientId)
            continue;
        change(map);
        repositories.connections.updateConnection(connection.id, map);
    }
}

static void changeLinkedSftpProfiles(ProfileRepositories &repositories, const QString &clientId,
                                     const QMap<QString, QString> &fields)
{
    for (StorageHost &host : repositories.storageHosts.loadAllDecrypted().rows) {
        if (host.fields.value(u"linkedSshClientId"_s) != clientId)
            continue;
        host.fields.insert(fields);
        repositories.storageHosts.updateHost(host.id, storedForm(host));
    }
}

int writeSshClientWithLinked(ProfileRepositories &repositories, const QString &clientId,
                             const QJsonObject &client)
{
    const int written = repositories.sshClients.updateClient(clientId, client);
    if (written == 0 || clientId.isEmpty())
        return written;
    const RouteSettings route = RouteSettings::fromClient(client);
    changeLinkedConnections(repositories, clientId,
                            [&route](QJsonObject &map) { route.writeToConnection(map); });
    changeLinkedSftpProfiles(repositories, clientId, linkedSftpStorageFields(route, clientId));
    return written;
}

void unlinkSshClient(ProfileRepositories &repositories, const QString &clientId)
{
    if (clientId.isEmpty())
        return;
    changeLinkedConnections(repositories, clientId, [](QJsonObject &map) {
        map["linkedSshClientId"_L1] = QJsonValue::Null;
    });
    changeLinkedSftpProfiles(repositories, clientId, {{u"linkedSshClientId"_s, u""_s}});
}
