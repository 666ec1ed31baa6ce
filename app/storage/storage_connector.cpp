/*
 * Turns a store profile into a running StorageThread and answers what belongs to that: which
 * server it means, and which host keys and certificates are accepted for it. For SFTP, open()
 * resolves the login and the hops through storageRoute(); other protocols get an empty route. A
 * bad login setting is no exception here but travels as the error of the route, and the thread
 * ends with it at once.
 */
#include "storage/storage_connector.h"

#include "ssh/ssh_holders.h"
#include "store/profiles/linked_profiles.h"
#include "store/profiles/profile_folders.h"
#include "store/store_holders.h"

using namespace Qt::StringLiterals;

static QString problemOf(const SshLoginSettings &server)
{
    if (server.host.trimmed().isEmpty() || server.username.trimmed().isEmpty())
        return u"SFTP: Host and username are required"_s;
    if (server.usesPassword())
        return server.password.isEmpty()
            ? u"SFTP: Password is required for password authentication"_s
            : QString();
    const QString &key = server.usesSavedKey() ? server.privateKeyId : server.privateKeyPath;
    return key.trimmed().isEmpty() ? u"SFTP: SSH key is required for key authentication"_s
                                   : QString();
}

MadeRouteSpec storageRoute(const StorageHost &host, const QList<SshClientProfile> &clients,
                           QList<SshKeyRecord> keys)
{
    if (!host.isSftp())
        return {};
    const SftpRoute route = sftpRoute(host, clients);
    const QString problem = problemOf(route.settings.server);
    if (!problem.isEmpty())
        return {{}, problem};
    // The list is a copy, so the profile's own key is added for this route alone.
    if (route.ownKey)
        keys.append(*route.ownKey);
    return makeRouteSpec(route.settings, keys);
}

StorageConnector::StorageConnector(StoreHolders &store, SshHolders &ssh)
    : m_store(store)
    , m_ssh(ssh)
{ }

const StorageHostsNotifier &StorageConnector::profiles() const
{
    return m_store.storageHosts;
}

StorageHost StorageConnector::profile(const QString &hostId) const
{
    const StorageHost *host = m_store.storageHosts.find(hostId);
    if (!host)
        throw StorageError(u"Storage Host config not found"_s);
    return *host;
}

// The hops count too: the same host name behind another jump host may be another machine.
static QStringList wayTo(const RouteSettings &route)
{
    QStringList way{route.server.username, route.server.host, QString::number(route.server.port)};
    if (route.useJumpHost)
        way << route.jump.host << QString::number(route.jump.port);
    if (route.useProxy)
        way << route.proxy.host << QString::number(route.proxy.port);
    return way;
}

QString StorageConnector::serverOf(const QString &hostId) const
{
    const StorageHost *host = m_store.storageHosts.find(hostId);
    if (!host)
        return {};
    // User, address and port, one per line, then the protocol: backup, nas, 21 and so on. SFTP
    // takes them from its route, and S3 has bucket, endpoint and region instead. Passwords and
    // keys are left out, so a new password is still the same place.
    QStringList way{host->readUsername(), host->readAddress(), QString::number(host->readPort(21))};
    if (host->isSftp())
        way = wayTo(sftpRoute(*host, m_store.sshClients.list()).settings);
    else if (host->isS3())
        way = {host->readBucketName(), host->readEndpointUrl(), host->readRegion()};
    return (way << host->protocol).join(u'\n');
}

void StorageConnector::trust(const QString &hostId, const QString &sha256) const
{
    const QString failure = failureOfChange(
        m_store.storageHosts.changeFields(hostId, {{u"FtpCertificate"_s, sha256}}));
    if (!failure.isEmpty())
        throw StorageError(failure);
}

std::shared_ptr<AcceptedHostKeys> StorageConnector::acceptedKeys(const QString &hostId) const
{
    // The map holds only weak pointers: the keys vanish with their last holder, and the next call
    // makes a new object.
    std::weak_ptr<AcceptedHostKeys> &kept = m_acceptedKeys[hostId];
    std::shared_ptr<AcceptedHostKeys> keys = kept.lock();
    if (!keys)
        kept = keys = std::make_shared<AcceptedHostKeys>();
    return keys;
}

std::unique_ptr<StorageThread> StorageConnector::open(const StorageHost &host) const
{
    // A replaced store needs no route, host key check or accepted keys.
    if (m_makeAdapter) {
        return std::make_unique<StorageThread>(host, MadeRouteSpec(), nullptr, m_patience,
                                               m_makeAdapter);
    }
    return std::make_unique<StorageThread>(
        host, storageRoute(host, m_store.sshClients.list(), m_store.sshKeys.list()),
        &m_ssh.hostKeys, m_patience, storageAdapterFor, acceptedKeys(host.id));
}
