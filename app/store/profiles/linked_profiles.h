#pragma once

#include "store/profiles/profile_records.h"
#include "store/profiles/route_settings.h"

struct ProfileRepositories;

// Connections and SFTP profiles may be linked to an SSH client: they carry copies of its route.
// These are steps of a transaction, so they throw like the repositories.

// Stores the client's new map and gives its whole route to everything linked to it. Returns 0 when
// the client was deleted meanwhile.
int writeSshClientWithLinked(ProfileRepositories &repositories, const QString &clientId,
                             const QJsonObject &client);

// Takes the links to the clients away; the copies of their routes stay. Call it before the clients
// are deleted: SFTP profiles of earlier versions get their copy now.
void unlinkSshClients(ProfileRepositories &repositories, const QStringList &clientIds);

// Makes an SFTP profile that reaches the client's server, unless the client has one. Without a
// client's id it stands alone.
void createLinkedSftpProfile(ProfileRepositories &repositories, const QString &profileName,
                             const RouteSettings &route, const QString &clientId);

// The SFTP profile reaches the client's server by this route, and by nothing of its own.
void linkSftpProfile(StorageHost &host, const RouteSettings &route, const QString &clientId);

// The whole route of an SFTP profile: that of its SSH client, else the copy that it keeps, under
// the profile's own address and log-in.
struct SftpRoute
{
    RouteSettings settings;
    // A private key whose text the profile holds itself; the settings name it like a saved one.
    std::optional<SshKeyRecord> ownKey;
};
SftpRoute sftpRoute(const StorageHost &host, const QList<SshClientProfile> &clients);
