#pragma once

#include "store/profiles/connection_settings.h"
#include "store/profiles/profile_writer.h"

// All that one save of the connection form stores.
struct ConnectionSave
{
    ConnectionSettings connection; // without an id: a new one
    // Keys and certificates as SshKeyDao takes them, with the ids that the connection names.
    QList<QJsonObject> newKeys;
    // The user changed the route or imported a key for it: a linked SSH client, and all that is
    // linked to it, get the new route. Else the client stays as it is.
    bool routeChanged = false;
    bool createSshClient = false; // unless the connection has a link already
    bool createSftpProfile = false; // unless the SSH client has one already
};

struct SavedConnection
{
    WriteResult result; // Gone: the edited connection was deleted meanwhile
    ConnectionSettings connection; // as it was stored, with its id and link
};
