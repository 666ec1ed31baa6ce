#pragma once

#include "store/profiles/edited_entries.h"
#include "sync/settled_entry.h"

// A connection or an SFTP profile with the new route of the SSH client that it is linked to.
struct LinkedEntry
{
    QString clientId;
    const SyncKind *kind;
    StoredEntry version;
};

// Profiles carry copies of the route of the SSH client that they are linked to. A version of a
// client that comes by sync gives them its route, as one that is saved here does.
class LinkedEntries
{
public:
    static constexpr ProfileLists lists
        = ProfileLists(ProfileList::Connections) | ProfileList::StorageHosts;

    // Of the clients among the entries, which are about to be written.
    LinkedEntries(SqliteDatabase &database, const DeletedQueries &deleted, const SyncKind &kind,
                  const QList<SettledEntry> &entries, const DeviceKey &deviceKey);

    // In a form, which would go over the new route.
    bool areEdited(const QString &clientId, const EditedEntries &edited) const;
    // Belongs into the transaction of the client. Answers whether there was something to write.
    bool write(SqliteDatabase &database, const QString &clientId) const;

private:
    QList<LinkedEntry> m_entries;
};
