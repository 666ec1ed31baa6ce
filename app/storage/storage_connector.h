#pragma once

#include "storage/storage_thread.h"
#include "store/profiles/profile_records.h"

class AcceptedHostKeys;
struct SshHolders;
struct StoreHolders;
class StorageHostsNotifier;

// Opens connections to saved file stores, each with its newest stored settings.
class StorageConnector
{
public:
    StorageConnector(StoreHolders &store, SshHolders &ssh);

    const StorageHostsNotifier &profiles() const;
    // Throws StorageError when the profile was deleted.
    StorageHost profile(const QString &hostId) const;
    // Names the server behind the profile, and whose files it shows. Another text is another place;
    // empty when the profile was deleted.
    QString serverOf(const QString &hostId) const;
    std::unique_ptr<StorageThread> open(const StorageHost &host) const;
    // The host keys that the user accepted without saving them hold for the profile while anybody
    // keeps this: its tab, and each of its transfers.
    std::shared_ptr<AcceptedHostKeys> acceptedKeys(const QString &hostId) const;
    // For tests and pictures.
    void replaceStores(const MakeStorageAdapter &makeAdapter) { m_makeAdapter = makeAdapter; }
    void setPatience(const StoragePatience &patience) { m_patience = patience; }
    // Keeps the hash of the server's certificate with the profile.
    void trust(const QString &hostId, const QString &sha256) const;

private:
    StoreHolders &m_store;
    SshHolders &m_ssh;
    MakeStorageAdapter m_makeAdapter; // none: real stores
    StoragePatience m_patience;
    mutable QHash<QString, std::weak_ptr<AcceptedHostKeys>> m_acceptedKeys;
};

// How the thread of a profile reaches its server: without hops for all but SFTP.
MadeRouteSpec storageRoute(const StorageHost &host, const QList<SshClientProfile> &clients,
                           QList<SshKeyRecord> keys);
