#include "store/profiles/linked_profiles.h"

#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/profiles/profile_repositories.h"

#include <QJsonDocument>

#include <functional>

using namespace Qt::StringLiterals;

// What the other fields cannot say: jump host, proxy and key file.
static QString routeText(const RouteSettings &route)
{
    QJsonObject map;
    route.writeToClient(map);
    return QString::fromUtf8(toJson(map));
}

static QMap<QString, QString> linkedFields(const RouteSettings &route, const QString &clientId)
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
        {u"sshRoute"_s, routeText(route)},
    };
    // A null text would be stored as null.
    for (QString &value : fields) {
        if (value.isNull())
            value = u""_s;
    }
    return fields;
}

void linkSftpProfile(StorageHost &host, const RouteSettings &route, const QString &clientId)
{
    for (const auto &[name, value] : linkedFields(route, clientId).asKeyValueRange())
        host.setField(name, value);
    host.fields.remove(u"Passphrase"_s); // it would lie over that of the route
}

static bool hasSftpProfile(ProfileRepositories &repositories, const QString &clientId)
{
    if (clientId.isEmpty())
        return false;
    const QList<StorageHost> hosts = repositories.storageHosts.loadAllDecrypted().rows;
    return std::any_of(hosts.cbegin(), hosts.cend(), [&](const StorageHost &host) {
        return host.fields.value(u"linkedSshClientId"_s) == clientId;
    });
}

void createLinkedSftpProfile(ProfileRepositories &repositories, const QString &profileName,
                             const RouteSettings &route, const QString &clientId)
{
    if (hasSftpProfile(repositories, clientId))
        return;
    StorageHost host;
    host.id = generateUuidV4();
    host.protocol = StorageHost::sftp;
    host.displayName = profileName + u" SFTP"_s;
    linkSftpProfile(host, route, clientId);
    repositories.storageHosts.insertHost(host.storedForm());
}

static void changeLinkedConnections(ProfileRepositories &repositories,
                                    const QSet<QString> &clientIds,
                                    const std::function<void(QJsonObject &)> &change)
{
    for (const ConnectionProfile &connection : repositories.connections.loadAllDecrypted().rows) {
        QJsonObject map = connection.map();
        if (!clientIds.contains(map.value("linkedSshClientId"_L1).toString()))
            continue;
        change(map);
        repositories.connections.updateConnection(connection.id, map);
    }
}

static void
changeLinkedSftpProfiles(ProfileRepositories &repositories, const QSet<QString> &clientIds,
                         const std::function<void(StorageHost &, const QString &clientId)> &change)
{
    for (StorageHost &host : repositories.storageHosts.loadAllDecrypted().rows) {
        const QString clientId = host.fields.value(u"linkedSshClientId"_s);
        if (!clientIds.contains(clientId))
            continue;
        change(host, clientId);
        repositories.storageHosts.updateHost(host.id, host.storedForm());
    }
}

int writeSshClientWithLinked(ProfileRepositories &repositories, const QString &clientId,
                             const QJsonObject &client)
{
    const int written = repositories.sshClients.updateClient(clientId, client);
    if (written == 0 || clientId.isEmpty())
        return written;
    const RouteSettings route = RouteSettings::fromClient(client);
    changeLinkedConnections(repositories, {clientId},
                            [&route](QJsonObject &map) { route.writeToConnection(map); });
    changeLinkedSftpProfiles(repositories, {clientId},
                             [&route](StorageHost &host, const QString &clientId) {
                                 linkSftpProfile(host, route, clientId);
                             });
    return written;
}

void unlinkSshClients(ProfileRepositories &repositories, const QStringList &clientIds)
{
    QSet<QString> ids(clientIds.begin(), clientIds.end());
    ids.remove(QString());
    if (ids.isEmpty())
        return;
    changeLinkedConnections(repositories, ids, [](QJsonObject &map) {
        map["linkedSshClientId"_L1] = QJsonValue::Null;
    });
    const auto unlink = [&repositories](StorageHost &host, const QString &clientId) {
        host.setField(u"linkedSshClientId"_s, u""_s);
        const auto client = repositories.sshClients.loadById(clientId);
        if (client && client->sync.deleted == 0)
            host.setField(u"sshRoute"_s, routeText(RouteSettings::fromClient(client->map())));
    };
    changeLinkedSftpProfiles(repositories, ids, unlink);
}

static RouteSettings inheritedRoute(const StorageHost &host, const QList<SshClientProfile> &clients)
{
    const QString clientId = host.field(u"linkedSshClientId"_s);
    for (const SshClientProfile &client : clients) {
        if (!clientId.isEmpty() && client.id == clientId)
            return RouteSettings::fromClient(client.map());
    }
    const QByteArray copy = host.fields.value(u"sshRoute"_s).toUtf8();
    return RouteSettings::fromClient(QJsonDocument::fromJson(copy).object());
}

static void takeIfSet(QString &setting, const QString &own)
{
    if (!own.isEmpty())
        setting = own;
}

SftpRoute sftpRoute(const StorageHost &host, const QList<SshClientProfile> &clients)
{
    SftpRoute route{inheritedRoute(host, clients), {}};
    SshLoginSettings &server = route.settings.server;
    takeIfSet(server.host, host.readAddress());
    takeIfSet(server.username, host.readUsername());
    server.port = host.readPort(server.port);
    if (!host.readAuthentication().isEmpty())
        server.authMethod = host.usesKeyAuth() ? u"privateKey"_s : u"password"_s;
    takeIfSet(server.password, host.readPassword());
    takeIfSet(server.passphrase, host.readPassphrase());
    const QString key = host.readKeyPath();
    if (server.usesPassword() || key.isEmpty())
        return route;
    server.privateKeySource = u"saved"_s;
    server.privateKeyId = key;
    if (key.contains("-----BEGIN"_L1)) {
        server.privateKeyId = u"key of storage profile "_s + host.id;
        route.ownKey.emplace();
        route.ownKey->id = server.privateKeyId;
        route.ownKey->privateKey = key;
    }
    return route;
}
