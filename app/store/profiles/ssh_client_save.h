#pragma once

#include "store/profiles/profile_writer.h"
#include "store/profiles/route_settings.h"

// All that one save of the SSH client form stores.
struct SshClientSave
{
    QString id; // empty: a new client
    QString name;
    RouteSettings route;
    // As SshKeyDao takes them, with the ids that the route names.
    QList<QJsonObject> newKeys;
    bool createSftpProfile = false; // for a new client
};

// The same for the form in its SFTP mode: a file store, and the SSH client behind it.
struct SftpProfileSave
{
    QString id; // of the storage profile; empty: a new one
    QString name;
    RouteSettings route;
    QList<QJsonObject> newKeys;
};

struct SavedSshClient
{
    WriteResult result; // Gone: the edited client was deleted meanwhile
    QString id;
};
